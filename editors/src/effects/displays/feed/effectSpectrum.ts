import { EFFECT_KIND_NUMBERS, EFFECT_SPECTRUM_BINS, type SidecarTrackDiagnostics } from "@corvane/agent";
import type { TrackEffectKind } from "@corvane/sound-catalog";
import { getTrackEngineDiagnostics } from "../../readings/engineReadings.ts";

export const SPECTRUM_BIN_COUNT = EFFECT_SPECTRUM_BINS;
export const SPECTRUM_FLOOR_DB = -50;
export const SPECTRUM_MIN_HZ = 40;
export const SPECTRUM_MAX_HZ = 20_000;

/** Older hosts report four of the kinds in fields of their own. */
const OLDER_FIELDS: Partial<Record<TrackEffectKind, keyof SidecarTrackDiagnostics>> = {
  spectrum: "spectrumDb",
  filter: "filterSpectrumDb",
  eq: "eqSpectrumDb",
  distortion: "distortionSpectrumDb",
};

/** What the engine last measured behind one effect of a track, in dB; null when it tells nothing that can be drawn. */
export function readEffectSpectrumBins(trackId: string, kind: TrackEffectKind): readonly number[] | null {
  const track = getTrackEngineDiagnostics(trackId);
  if (!track) return null;
  if (track.effectSpectrumDb) return checkBins(track.effectSpectrumDb[EFFECT_KIND_NUMBERS[kind] - 1]);
  const field = OLDER_FIELDS[kind];
  return field ? checkBins(track[field]) : null;
}

const checkBins = (bins: unknown): readonly number[] | null =>
  Array.isArray(bins) && bins.length === SPECTRUM_BIN_COUNT && bins.every(Number.isFinite) ? bins : null;

/** Of bin `index` among `count`: evenly spaced to the ear. */
export const spectrumBinHz = (index: number, count: number): number =>
  count > 1 ? SPECTRUM_MIN_HZ * (SPECTRUM_MAX_HZ / SPECTRUM_MIN_HZ) ** (index / (count - 1)) : SPECTRUM_MIN_HZ;
