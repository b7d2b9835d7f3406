/*
 * Merges the engine's diagnostics with those of its helpers into one report of the same shape.
 * Counts are added up, cost lists are merged and ranked anew, and a helper's entry for a track
 * replaces the engine's own.
 */
import type { EngineDiagnostics } from "../../../engine/readout/describeEngine.ts";

/** What all helpers and the engine itself know together. */
export function joinDiagnostics(own: EngineDiagnostics, others: readonly EngineDiagnostics[]): EngineDiagnostics {
  const all = [own, ...others];
  // A count that is left out adds nothing.
  const sumOf = (read: (diagnostics: EngineDiagnostics) => number | undefined) =>
    all.reduce((sum, diagnostics) => sum + (read(diagnostics) ?? 0), 0);
  // Each tells of the tracks that it plays.
  const played = new Map(others.flatMap(({ tracks = [] }) => tracks).map((track) => [track.trackId, track]));
  // The engine's own comes first in `all`, so it wins over those of helpers.
  const synthModulation = all.find((each) => each.synthModulation)?.synthModulation;
  // Cut to the length of the engine's own list: with 3 entries there, the 3 dearest of all remain.
  // Without such a list, `slice` gets undefined and keeps everything.
  const mostExpensive = <Cost extends { renderMs: number }>(costs: readonly Cost[]) =>
    costs.toSorted((one, other) => other.renderMs - one.renderMs).slice(0, own.renderCostTopTracks?.length);
  // Fields not named below keep the engine's own value, so a new count has to be added here to
  // include the helpers.
  return {
    ...own,
    pendingScheduledCommandCount: sumOf((each) => each.pendingScheduledCommandCount),
    activeSamplerVoiceCount: sumOf((each) => each.activeSamplerVoiceCount),
    activeSynthVoiceCount: sumOf((each) => each.activeSynthVoiceCount),
    activePlaybackSamplerVoiceCount: sumOf((each) => each.activePlaybackSamplerVoiceCount),
    activePlaybackSynthVoiceCount: sumOf((each) => each.activePlaybackSynthVoiceCount),
    rejectedNoteOnCount: sumOf((each) => each.rejectedNoteOnCount),
    stolenVoiceCount: sumOf((each) => each.stolenVoiceCount),
    nonFiniteOutputCount: sumOf((each) => each.nonFiniteOutputCount),
    effectiveEffectCount: sumOf((each) => each.effectiveEffectCount),
    routedEffectCount: sumOf((each) => each.routedEffectCount),
    tailActiveCount: sumOf((each) => each.tailActiveCount),
    renderCostTopTracks: mostExpensive(all.flatMap(({ renderCostTopTracks = [] }) => renderCostTopTracks)),
    renderCostTopEffects: mostExpensive(all.flatMap(({ renderCostTopEffects = [] }) => renderCostTopEffects)),
    tracks: own.tracks?.map((track) => played.get(track.trackId) ?? track),
    ...(synthModulation && { synthModulation }),
  };
}
