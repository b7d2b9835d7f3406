import { decodeListeningPcm } from "../../files/decodeListeningPcm.ts";
import { loadPreview, loadRegisteredSample } from "../../files/loadSample.ts";
import { normalizeSoundCandidate } from "../../files/normalizeSoundCandidate.ts";
import { probeSampleFile } from "../../files/probeSampleFile.ts";
import { collectGarbage } from "../device/collectGarbage.ts";
import { serveTasks } from "../threads/serveTasks.ts";

/** To read so much takes far longer than to clear the memory. */
const MAX_UNCLEARED_BYTES = 32 * 2 ** 20;

let uncleared = 0;

const tasks = {
  probe: probeSampleFile,
  load: async (...args: Parameters<typeof loadRegisteredSample>) => thenClear(await loadRegisteredSample(...args)),
  loadPreview: async (path: string) => thenClear(await loadPreview(path)),
  normalize: normalizeSoundCandidate,
  decodeListening: decodeListeningPcm,
};
export type FileTasks = typeof tasks;

serveTasks(tasks);

/**
 * A sound is read in pieces as large as itself together, and left to themselves those of dozens of files add up. What the
 * system has once given for them it doesn't get back.
 */
function thenClear<Sound extends { channels: readonly Float32Array[] }>(sound: Sound): Sound {
  for (const { byteLength } of sound.channels) uncleared += byteLength;
  if (uncleared > MAX_UNCLEARED_BYTES) {
    uncleared = 0;
    // By then the sound is on its way.
    setImmediate(collectGarbage);
  }
  return sound;
}
