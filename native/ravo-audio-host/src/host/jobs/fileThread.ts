import { decodeListeningPcm } from "../../files/decodeListeningPcm.ts";
import { loadRegisteredSample, loadSampleBuffer } from "../../files/loadSample.ts";
import { normalizeSoundCandidate } from "../../files/normalizeSoundCandidate.ts";
import { probeSampleFile } from "../../files/probeSampleFile.ts";
import { serveTasks } from "../threads/serveTasks.ts";

const tasks = {
  probe: probeSampleFile,
  load: loadRegisteredSample,
  loadPreview: (path: string) => loadSampleBuffer(0, path),
  normalize: normalizeSoundCandidate,
  decodeListening: decodeListeningPcm,
};
export type FileTasks = typeof tasks;

serveTasks(tasks);
