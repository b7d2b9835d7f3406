import { clampWaveformPosition, type SynthWaveform } from "@corvane/sound-catalog";

/** How far a tone of 440 Hz gets from one sample to the next: the shapes are drawn as rounded as that tone has them. */
const STEP = 440 / 48_000;

const SHAPES: readonly SynthWaveform[] = ["sine", "triangle", "saw", "square"];

/** One point of an oscillator's wave, from -1 to 1. The position runs from sine (0) to square (3), the phase from 0 to 1. */
export function morphWaveSample(position: number, phase: number): number {
  const at = clampWaveformPosition(position);
  const first = Math.min(3, Math.floor(at));
  const blend = at - first;
  const sample = shapeSample(SHAPES[first]!, phase);
  if (blend <= 0.000001 || first === 3) return sample;
  return sample + (shapeSample(SHAPES[first + 1]!, phase) - sample) * blend;
}

function shapeSample(shape: SynthWaveform, phase: number): number {
  const t = wrapPhase(phase);
  const half = wrapPhase(t + 0.5);
  switch (shape) {
    case "sine":
      return Math.sin(2 * Math.PI * t);
    case "saw":
      return 2 * t - 1 - polyBlep(t, STEP);
    case "square":
      return (t < 0.5 ? 1 : -1) + polyBlep(t, STEP) - polyBlep(half, STEP);
    case "triangle": {
      const corners = polyBlamp(t, STEP) + polyBlamp(1 - t, STEP) - polyBlamp(half, STEP) - polyBlamp(1 - half, STEP);
      return 2 * Math.abs(2 * t - 1) - 1 + corners;
    }
  }
}

export const wrapPhase = (phase: number): number => phase - Math.floor(phase);

/** What rounds a jump in a wave. */
export function polyBlep(t: number, dt: number): number {
  if (dt <= 0) return 0;
  if (t < dt) {
    const n = t / dt;
    return 2 * n - n * n - 1;
  }
  if (t > 1 - dt) {
    const n = (t - 1) / dt;
    return n * n + 2 * n + 1;
  }
  return 0;
}

/** What rounds a corner in a wave. */
export function polyBlamp(t: number, dt: number): number {
  if (dt <= 0 || t < 0 || t >= 2 * dt) return 0;
  const n = t / dt;
  const residual = -((2 - n) ** 5) + (t < dt ? 4 * (1 - n) ** 5 : 0);
  return (residual * dt) / 15;
}
