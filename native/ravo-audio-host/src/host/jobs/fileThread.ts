import { decodeListeningPcm } from "../../files/decodeListeningPcm.ts";
import { loadPreview, loadRegisteredSample } from "../../files/loadSample.ts";
import { normalizeSoundCandidate } from "../../files/normalizeSoundCandidate.ts";
import { probeSampleFile } from "../../files/probeSampleFile.ts";
import { collectGarbage } from "../device/collectGarbage.ts";
import { serveTasks } from "../threads/serveTasks.ts";

/** A minute and a half. To read so much takes far longer than to clear the memory. */
const MAX_UNCLEARED_FRAMES = 2 ** 22;

let uncleared = 0;

const tasks = {
  probe: async (...args: Parameters<typeof probeSampleFile>) => thenClear(await probeSampleFile(...args)),
  load: async (...args: Parameters<typeof loadRegisteredSample>) => thenClear(await loadRegisteredSample(...args)),
  loadPreview: async (path: string) => thenClear(await loadPreview(path)),
  normalize: normalizeSoundCandidate,
  decodeListening: decodeListeningPcm,
};
export type FileTasks = typeof tasks;

serveTasks(tasks);

/**
 * A sound is read in pieces as large as itself together, and left to themselves those of dozens of files add up. What a
 * compressed file was decoded to even counts as a few bytes: that of an hour stayed, and had another gigabyte beside it
 * when the sound was loaded. What the system has once given for them it doesn't get back.
 */
function thenClear<Sound extends { frameCount: number }>(sound: Sound): Sound {
  uncleared += sound.frameCount;
  if (uncleared > MAX_UNCLEARED_FRAMES) {
    uncleared = 0;
    // By then the sound is on its way.
    setImmediate(collectGarbage);
  }
  return sound;
}
