import { mostAtOnce } from "../plan/mostAtOnce.ts";
import type { PlannedSound } from "../plan/plannedNotes.ts";
import { noteLengths } from "./noteLengths.ts";
import type { OfflineJob } from "./offlineRun.ts";

/**
 * Whether all notes find a voice without another one ending early. Only then do tracks sound the same when each is
 * rendered by itself.
 */
export function fitsVoices(job: OfflineJob): boolean {
  const { maxVoices, maxSynthVoices = maxVoices } = job.config;
  return mostNotes(job, "synth") < maxSynthVoices && mostNotes(job, "sampler") < maxVoices;
}

function mostNotes(job: OfflineJob, kind: PlannedSound["kind"]): number {
  const starts: number[] = [];
  const ends: number[] = [];
  for (const track of job.plan?.tracks ?? []) {
    const { notes } = track;
    for (const [index, length] of noteLengths(track, job).entries()) {
      if (notes.palette[notes.sounds[index]].kind !== kind) continue;
      starts.push(notes.starts[index]);
      ends.push(notes.starts[index] + length);
    }
  }
  return mostAtOnce(Float64Array.from(starts), Float64Array.from(ends));
}
