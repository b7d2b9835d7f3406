import { decodeListeningPcm } from "../../files/decodeListeningPcm.ts";
import { loadRegisteredSample } from "../../files/loadSample.ts";
import { normalizeSoundCandidate } from "../../files/normalizeSoundCandidate.ts";
import { probeSampleFile } from "../../files/probeSampleFile.ts";
import { serveTasks } from "../threads/serveTasks.ts";

const tasks = {
  probe: probeSampleFile,
  load: loadRegisteredSample,
  normalize: normalizeSoundCandidate,
  decodeListening: decodeListeningPcm,
};
export type FileTasks = typeof tasks;

serveTasks(tasks);
