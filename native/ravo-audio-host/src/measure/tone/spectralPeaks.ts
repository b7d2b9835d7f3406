export interface SpectralPeak {
  hz: number;
  energy: number;
}

const LOWEST_HZ = 30;
const HIGHEST_HZ = 4000;
/** Peaks whose power is this many times less than the highest one's are left out. */
const MAX_DISTANCE = 1e5;
/** How many times a peak's power exceeds the median around it. Noise never reaches this. */
const MIN_PROMINENCE = 50;
const SURROUNDING_BINS = 12;
/** A steady tone spreads over this many bins to both sides. */
const TONE_BINS = 2;

/** The steady tones in a spectrum. */
export function findSpectralPeaks(powers: Float64Array, binHz: number): SpectralPeak[] {
  const peaks: SpectralPeak[] = [];
  const last = Math.min(Math.floor(HIGHEST_HZ / binHz), powers.length - SURROUNDING_BINS - 1);
  const weakest = powers.reduce((max, power) => Math.max(max, power), 0) / MAX_DISTANCE;
  for (let bin = Math.max(TONE_BINS, Math.ceil(LOWEST_HZ / binHz)); bin < last; bin++) {
    const power = powers[bin];
    if (power <= weakest || power <= powers[bin - 1] || power < powers[bin + 1]) continue;
    if (!isProminent(powers, bin)) continue;
    const energy = powers.subarray(bin - TONE_BINS, bin + TONE_BINS + 1).reduce((sum, value) => sum + value, 0);
    peaks.push({ hz: (bin + summitOffset(powers, bin)) * binHz, energy });
  }
  return peaks;
}

/** Whether it exceeds the median around it by enough: then it exceeds more than half of all by that. */
function isProminent(powers: Float64Array, bin: number): boolean {
  const from = Math.max(0, bin - SURROUNDING_BINS);
  const to = bin + SURROUNDING_BINS + 1;
  let lower = 0;
  for (let other = from; other < to; other++) if (MIN_PROMINENCE * powers[other] <= powers[bin]) lower++;
  return lower > (to - from) >> 1;
}

/** How far the tone lies from the bin's centre, by the parabola through the levels of three neighbouring bins. */
function summitOffset(powers: Float64Array, bin: number): number {
  const [before, top, after] = [-1, 0, 1].map((offset) => Math.log(powers[bin + offset] + Number.MIN_VALUE));
  return (0.5 * (before - after)) / (before - 2 * top + after);
}
