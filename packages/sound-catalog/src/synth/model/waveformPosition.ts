import { clampNumber } from "../../clamp.ts";
import type { SynthWaveform } from "./nameSets.ts";

/**
 * An oscillator's shape is one number from 0 to 3. Whole numbers are the four plain waveforms, everything between two
 * of them is a blend.
 */
export const SYNTH_WAVEFORM_ANCHOR_POSITIONS: Readonly<Record<SynthWaveform, number>> = Object.freeze({
  sine: 0,
  triangle: 1,
  saw: 2,
  square: 3,
});

export const SYNTH_WAVEFORM_MORPH_MIN = 0;
export const SYNTH_WAVEFORM_MORPH_MAX = 3;
export const SYNTH_WAVEFORM_KEY_STEP = 0.25;
export const SYNTH_WAVEFORM_FINE_KEY_STEP = 0.01;
export const SYNTH_WAVEFORM_SNAP_TOLERANCE = 0.12;
export const SYNTH_WAVEFORM_MAGNET_RADIUS = 0.24;

const WAVEFORM_BY_ANCHOR = Object.keys(SYNTH_WAVEFORM_ANCHOR_POSITIONS) as SynthWaveform[];

export function clampWaveformPosition(value: unknown, fallback = 0): number {
  return clampNumber(value, SYNTH_WAVEFORM_MORPH_MIN, SYNTH_WAVEFORM_MORPH_MAX, fallback);
}

export function waveformPositionFromLegacyWaveform(waveform: SynthWaveform): number;
export function waveformPositionFromLegacyWaveform(waveform: string): number | undefined;
export function waveformPositionFromLegacyWaveform(waveform: string): number | undefined {
  return Object.hasOwn(SYNTH_WAVEFORM_ANCHOR_POSITIONS, waveform)
    ? SYNTH_WAVEFORM_ANCHOR_POSITIONS[waveform as SynthWaveform]
    : undefined;
}

export function nearestSynthWaveform(position: unknown): SynthWaveform {
  return WAVEFORM_BY_ANCHOR[nearestAnchor(clampWaveformPosition(position))];
}

/** What a drag feels near a plain waveform: a pull towards it that grows as the distance shrinks. */
export function magnetizeWaveformPosition(position: unknown): number {
  const from = clampWaveformPosition(position);
  const anchor = nearestAnchor(from);
  const distance = Math.abs(from - anchor);
  if (distance > SYNTH_WAVEFORM_MAGNET_RADIUS) return from;
  const pull = (1 - distance / SYNTH_WAVEFORM_MAGNET_RADIUS) ** 1.35 * 0.75;
  return clampWaveformPosition(from + (anchor - from) * pull, from);
}

export function snapWaveformPosition(position: unknown, tolerance = SYNTH_WAVEFORM_SNAP_TOLERANCE): number {
  const from = clampWaveformPosition(position);
  for (let anchor = SYNTH_WAVEFORM_MORPH_MIN; anchor <= SYNTH_WAVEFORM_MORPH_MAX; anchor += 1) {
    // 1.12 lies 0.1200000000000001 from 1 and still has to snap.
    if (Math.abs(from - anchor) <= tolerance + 1e-9) return anchor;
  }
  return from;
}

export function magnetizeAndSnapWaveformPosition(position: unknown): number {
  return snapWaveformPosition(magnetizeWaveformPosition(position));
}

/** Halfway between two waveforms the lower one counts as nearest. */
function nearestAnchor(position: number): number {
  return Math.max(SYNTH_WAVEFORM_MORPH_MIN, Math.ceil(position - 0.5));
}
