import type { SidecarDiagnostics } from "@corvane/agent";

/** The engine knows tracks by number and effects by slot; these are the names that the user knows. */
export interface RenderCostNames {
  trackName(engineTrackId: number): string | undefined;
  effectLabel(engineTrackId: number, slot: number): string | undefined;
}

/** Of one audio block. What costs less isn't worth naming. */
export const TRACK_RENDER_COST_WARN_MS = 0.1;

/** " Costliest: Pads (1.4 ms), Reverb on Pads (0.9 ms)." or nothing */
export function describeCostliestRenders(diagnostics: SidecarDiagnostics, names: RenderCostNames | undefined): string {
  if (!names) return "";
  const isWorthNaming = ({ renderMs }: { renderMs: number }) => renderMs >= TRACK_RENDER_COST_WARN_MS;
  const parts: string[] = [];

  const track = diagnostics.renderCostTopTracks?.find(isWorthNaming);
  const trackName = track && names.trackName(track.trackId);
  if (trackName) parts.push(`${trackName} (${track.renderMs.toFixed(1)} ms)`);

  const effect = diagnostics.renderCostTopEffects?.find(isWorthNaming);
  const effectTrackName = effect && names.trackName(effect.trackId);
  const effectLabel = effect && names.effectLabel(effect.trackId, effect.slot);
  if (effectTrackName && effectLabel) {
    parts.push(`${effectLabel} on ${effectTrackName} (${effect.renderMs.toFixed(1)} ms)`);
  }
  return parts.length > 0 ? ` Costliest: ${parts.join(", ")}.` : "";
}
