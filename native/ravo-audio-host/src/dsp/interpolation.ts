import { type CoreFloats, core, newCoreFloats } from "./core.ts";

// Plays recordings at any speed, by calculating the sound between their frames. Each frame of the output is a weighted
// sum of the frames around its place. The faster the recording is played, the more frames are added up, which keeps out
// what would cause aliasing.

export interface Kernel {
  /** The same weights for the WebAssembly core. Null without that, and for kernels that `SampleReader` doesn't use. */
  readonly core: CoreKernel | null;
  /** An even number. */
  readonly taps: number;
  /** How many places between two frames of the recording have weights of their own. */
  readonly phases: number;
  /** A row of taps for each phase, and one for the next frame itself. */
  readonly weights: Float32Array;
}

/** A recording at 48 kHz keeps its level within 0.2 dB up to 18 kHz, and is mirrored at less than -74 dB. */
const TAPS = 16;
const CUTOFF = 0.94;
const KAISER_BETA = 6.5;

const TAPS_AT_ONCE = 8;

/** With this number, most conversions between usual sample rates, such as 44.1 to 48 kHz, meet these places exactly. */
const PHASES = 1920;
const KERNELS_PER_OCTAVE = 4;
export const KERNEL_OCTAVES = 3;
/** How far the longest kernel looks to either side. */
export const MAX_REACH = (TAPS / 2) * 2 ** KERNEL_OCTAVES;

const KERNELS = Array.from({ length: KERNEL_OCTAVES * KERNELS_PER_OCTAVE + 1 }, (_, index) => {
  const speed = 2 ** (index / KERNELS_PER_OCTAVE);
  const phases = PHASES / 2 ** Math.floor(index / KERNELS_PER_OCTAVE);
  const kernel = createKernel(2 * Math.ceil((TAPS * speed) / 2), CUTOFF / speed, phases);
  return { ...kernel, core: coreKernelOf(kernel) };
});

/** The kernel for a speed, given as frames of the recording for each frame of the output. */
export function kernelFor(step: number): Kernel {
  const index = Math.round(Math.log2(step) * KERNELS_PER_OCTAVE);
  return KERNELS[Math.min(Math.max(index, 0), KERNELS.length - 1)];
}

/**
 * Makes a low-pass. `cutoff` is a part of half the recording's sample rate; a higher `beta` lets less pass above it.
 */
export function createKernel(taps: number, cutoff: number, phases: number, beta = KAISER_BETA): Kernel {
  const half = taps / 2;
  const weights = new Float32Array(taps * (phases + 1));
  for (let phase = 0; phase <= phases / 2; phase++) {
    const row = weights.subarray(phase * taps, (phase + 1) * taps);
    let sum = 0;
    for (let tap = 0; tap < taps; tap++) {
      const distance = tap - (half - 1) - phase / phases;
      row[tap] = sinc(cutoff * distance) * kaiserWindow(distance / half, beta);
      sum += row[tap];
    }
    for (let tap = 0; tap < taps; tap++) row[tap] /= sum;
    // The mirrored weights are those of the phase that lies as far from the next frame as this one from the frame
    // before.
    weights.set(row.toReversed(), (phases - phase) * taps);
  }
  return { taps, phases, weights, core: null };
}

/**
 * Fills both outputs from `start` up to `end`, the first frame from `position`. The sources hold all frames that the
 * kernel looks at: half its taps to either side.
 */
export function interpolate(
  kernel: Kernel,
  sourceLeft: Float32Array,
  sourceRight: Float32Array,
  position: number,
  step: number,
  left: Float32Array,
  right: Float32Array,
  start: number,
  end: number,
): void {
  const { taps, phases, weights } = kernel;
  const before = taps / 2 - 1;
  for (let frame = start; frame < end; frame++) {
    const place = Math.floor(position);
    let weight = Math.round((position - place) * phases) * taps;
    const last = place - before + taps;
    // Two sums for each channel: the processor needn't wait for one addition to begin the next.
    let left1 = 0;
    let left2 = 0;
    let right1 = 0;
    let right2 = 0;
    for (let index = place - before; index < last; index += 2) {
      const first = weights[weight];
      const second = weights[weight + 1];
      left1 += sourceLeft[index] * first;
      right1 += sourceRight[index] * first;
      left2 += sourceLeft[index + 1] * second;
      right2 += sourceRight[index + 1] * second;
      weight += 2;
    }
    left[frame] = left1 + left2;
    right[frame] = right1 + right2;
    position += step;
  }
}

/** A kernel where the core's loops reach it, each row filled up to what they take at a time. */
export interface CoreKernel {
  readonly weights: CoreFloats;
  readonly rowBytes: number;
}

function coreKernelOf({ taps, phases, weights }: Kernel): CoreKernel | null {
  if (!core) return null;
  const row = Math.ceil(taps / TAPS_AT_ONCE) * TAPS_AT_ONCE;
  const rows = newCoreFloats(row * (phases + 1));
  for (let phase = 0; phase <= phases; phase++) {
    rows.set(weights.subarray(phase * taps, (phase + 1) * taps), phase * row);
  }
  return { weights: rows, rowBytes: 4 * row };
}

function sinc(x: number): number {
  return x === 0 ? 1 : Math.sin(Math.PI * x) / (Math.PI * x);
}

/** The Kaiser window from -1 to 1, without its usual scale, which doesn't matter here. */
function kaiserWindow(x: number, beta: number): number {
  return Math.abs(x) < 1 ? bessel(beta * Math.sqrt(1 - x * x)) : 0;
}

function bessel(x: number): number {
  let sum = 1;
  let term = 1;
  for (let index = 1; term > sum * 1e-7; index++) {
    term *= (x / (2 * index)) ** 2;
    sum += term;
  }
  return sum;
}
