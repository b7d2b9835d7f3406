import { mostAtOnce } from "../plan/mostAtOnce.ts";
import type { PlannedSound } from "../plan/plannedNotes.ts";
import { noteLengths } from "./noteLengths.ts";
import type { OfflineJob } from "./offlineRun.ts";

/**
 * The kinds of notes for which there aren't enough voices, so that voice stealing ends some of them early. Tracks with
 * such notes only sound the same when they are rendered together.
 */
export function crowdedKinds(job: OfflineJob): ReadonlySet<PlannedSound["kind"]> {
  const { maxVoices, maxSynthVoices = maxVoices } = job.config;
  const crowded = new Set<PlannedSound["kind"]>();
  if (mostNotes(job, "synth") >= maxSynthVoices) crowded.add("synth");
  if (mostNotes(job, "sampler") >= maxVoices) crowded.add("sampler");
  return crowded;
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
