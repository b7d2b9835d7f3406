import type { TrackEffectKind } from "@corvane/sound-catalog";
import type { PlannedTrack } from "../plan/preparePlan.ts";
import { crowdedKinds } from "./crowdedKinds.ts";
import { noteLengths } from "./noteLengths.ts";
import type { OfflineJob } from "./offlineRun.ts";

// How much time the parts take while they sound, compared with one note of a synthesizer. These are measured values.
const SAMPLER_NOTE = 1.6;
const REGION = 0.5;
const EFFECTS: Record<TrackEffectKind, number> = {
  filter: 0.5,
  eq: 1,
  compressor: 1.2,
  distortion: 1.5,
  limiter: 1.2,
  chorus: 2.5,
  delay: 1,
  reverb: 6,
  spectrum: 0,
};

/** The tracks for one thread, and how much work they are. */
interface TrackGroup {
  readonly ids: number[];
  cost: number;
}

/** Divides the tracks among threads so that each has about the same work. The group with the least comes first. */
export function shareOut(tracks: readonly PlannedTrack[], job: OfflineJob, threads: number): TrackGroup[] {
  const units = unitsOf(tracks, job).map((unit) => {
    return { ids: unit.map(({ id }) => id), cost: workOf(unit, job) };
  });
  const groups = Array.from({ length: Math.min(threads, units.length) }, (): TrackGroup => ({ ids: [], cost: 0 }));
  for (const { ids, cost } of units.sort((a, b) => b.cost - a.cost)) {
    const least = groups.reduce((one, other) => (other.cost < one.cost ? other : one));
    least.ids.push(...ids);
    least.cost += cost;
  }
  return groups.sort((a, b) => a.cost - b.cost);
}

/** How much work all tracks are. */
export function workOf(tracks: readonly PlannedTrack[], job: OfflineJob): number {
  return tracks.reduce((sum, track) => sum + costOf(track, job), 0);
}

/** Groups the tracks that steal voices from each other, which have to stay together. */
function unitsOf(tracks: readonly PlannedTrack[], job: OfflineJob): PlannedTrack[][] {
  const crowded = crowdedKinds(job);
  const { free = [], ...together } = Object.groupBy(tracks, ({ notes }) => {
    return notes.palette.map(({ kind }) => kind).find((kind) => crowded.has(kind)) ?? "free";
  });
  return [...Object.values(together), ...free.map((track) => [track])];
}

function costOf(track: PlannedTrack, job: OfflineJob): number {
  const noteFrames = noteLengths(track, job).reduce((sum, frames) => sum + frames, 0);
  const notes = (noteFrames / job.config.sampleRate) * (track.instrument.kind === "sampler" ? SAMPLER_NOTE : 1);
  const always = track.effects.reduce((sum, effect) => sum + (effect?.enabled ? EFFECTS[effect.kind] : 0), REGION);
  return notes + always * job.durationSeconds;
}
