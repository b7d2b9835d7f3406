import type { TrackEffectKind } from "@corvane/sound-catalog";
import type { PlannedTrack } from "../plan/preparePlan.ts";
import { noteLengths } from "./noteLengths.ts";
import type { OfflineJob } from "./offlineRun.ts";

// What things cost for as long as they sound, next to one note of a synthesizer, as measured.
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

/** Divides tracks among threads so that all of them have about as much to do. */
export function shareOut(tracks: readonly PlannedTrack[], job: OfflineJob, threads: number): number[][] {
  const groups = Array.from({ length: Math.min(threads, tracks.length) }, () => ({ ids: [] as number[], cost: 0 }));
  const costs = tracks.map((track) => ({ id: track.id, cost: costOf(track, job) }));
  for (const { id, cost } of costs.sort((a, b) => b.cost - a.cost)) {
    const least = groups.reduce((one, other) => (other.cost < one.cost ? other : one));
    least.ids.push(id);
    least.cost += cost;
  }
  return groups.map(({ ids }) => ids);
}

function costOf(track: PlannedTrack, job: OfflineJob): number {
  const noteFrames = noteLengths(track, job).reduce((sum, frames) => sum + frames, 0);
  const notes = (noteFrames / job.config.sampleRate) * (track.instrument.kind === "sampler" ? SAMPLER_NOTE : 1);
  const always = track.effects.reduce((sum, effect) => sum + (effect?.enabled ? EFFECTS[effect.kind] : 0), REGION);
  return notes + always * job.durationSeconds;
}
