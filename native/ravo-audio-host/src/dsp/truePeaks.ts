import { BLOCK_FRAMES } from "../engine/parts.ts";
import { addTaps, TAPS_AT_ONCE } from "./addTaps.ts";
import { core, newCoreFloats } from "./core.ts";

/** After how many frames a peak is known: finding it takes the sound on both sides. */
export const TRUE_PEAK_DELAY_FRAMES = 8;

/** A sound stays below this many times its highest sample. */
const MAX_OVERSHOOT = 2.2;

const TAPS = 2 * TRUE_PEAK_DELAY_FRAMES;
const INTERPOLATIONS = [0.25, 0.5, 0.75].map(interpolation);

const between = new Float64Array(BLOCK_FRAMES);
const blockLevels = new Float64Array(BLOCK_FRAMES);

/** One channel with the samples before it, for the core's loop, and what that loop needs of the filters. */
const coreSound = newCoreFloats(TAPS - 1 + BLOCK_FRAMES);
const coreTaps = newCoreFloats((3 * TAPS) / 2);
for (let tap = 0; tap < TAPS / 2; tap++) {
  const [quarter, half] = INTERPOLATIONS;
  const [one, other] = [quarter![tap]!, quarter![TAPS - 1 - tap]!];
  coreTaps.set([half![tap]!, (one + other) / 2, (one - other) / 2], 3 * tap);
}

/** Finds true peaks: how high the sound rises between its samples. */
export class TruePeaks {
  readonly #left = new Float64Array(TAPS - 1 + BLOCK_FRAMES);
  readonly #right = new Float64Array(TAPS - 1 + BLOCK_FRAMES);
  #peakBefore = 0;

  /**
   * Raises each level to the peak between the two frames that came in `TRUE_PEAK_DELAY_FRAMES` before. While that
   * can't reach `relevant`, it saves itself the work.
   */
  raise(levels: Float64Array, left: Float32Array, right: Float32Array, from: number, to: number, relevant: number) {
    const frames = to - from;
    let peak = 0;
    for (let frame = 0; frame < frames; frame++) {
      this.#left[TAPS - 1 + frame] = left[from + frame]!;
      this.#right[TAPS - 1 + frame] = right[from + frame]!;
      if (levels[frame]! > peak) peak = levels[frame]!;
    }
    if (Math.max(peak, this.#peakBefore) * MAX_OVERSHOOT > relevant) {
      for (const taps of INTERPOLATIONS) {
        raiseBy(taps, this.#left, levels, frames);
        raiseBy(taps, this.#right, levels, frames);
      }
    }
    this.#peakBefore = frames < TAPS ? Math.max(peak, this.#peakBefore) : peak;
    this.#left.copyWithin(0, frames, frames + TAPS - 1);
    this.#right.copyWithin(0, frames, frames + TAPS - 1);
  }

  /** How high the sound rises, and what is `known` at least: lower peaks aren't looked for. */
  highest(left: Float32Array, right: Float32Array, from: number, to: number, known: number): number {
    const frames = to - from;
    let peak = 0;
    for (let frame = 0; frame < frames; frame++) {
      const level = Math.max(Math.abs(left[from + frame]!), Math.abs(right[from + frame]!));
      blockLevels[frame] = level;
      if (level > peak) peak = level;
    }
    if (!core) {
      this.raise(blockLevels, left, right, from, to, known);
      return blockLevels.subarray(0, frames).reduce((most, level) => Math.max(most, level), known);
    }
    const isRelevant = Math.max(peak, this.#peakBefore) * MAX_OVERSHOOT > known;
    this.#peakBefore = frames < TAPS ? Math.max(peak, this.#peakBefore) : peak;
    const onLeft = peakInCore(this.#left, left, from, frames, isRelevant);
    const onRight = peakInCore(this.#right, right, from, frames, isRelevant);
    return Math.max(known, peak, onLeft, onRight);
  }

  clear(): void {
    this.#left.fill(0);
    this.#right.fill(0);
    this.#peakBefore = 0;
  }
}

/** How high one channel rises between its samples. `before` holds the last of them, also for the next time. */
function peakInCore(before: Float64Array, sound: Float32Array, from: number, frames: number, isRelevant: boolean) {
  for (let frame = 0; frame < TAPS - 1; frame++) coreSound[frame] = before[frame]!;
  for (let frame = 0; frame < frames; frame++) coreSound[TAPS - 1 + frame] = sound[from + frame]!;
  for (let frame = 0; frame < TAPS - 1; frame++) before[frame] = coreSound[frames + frame]!;
  return isRelevant ? core!.peakBetween(coreSound.byteOffset, frames, coreTaps.byteOffset) : 0;
}

function raiseBy(taps: Float64Array, sound: Float64Array, levels: Float64Array, frames: number) {
  between.fill(0, 0, frames);
  for (let tap = 0; tap < TAPS; tap += TAPS_AT_ONCE) addTaps(taps, tap, sound, 1, between, 0, 1, frames);
  for (let frame = 0; frame < frames; frame++) {
    const level = Math.abs(between[frame]!);
    if (level > levels[frame]!) levels[frame] = level;
  }
}

/** A windowed sinc that gives the sound at a part of the way from one sample to the next. */
function interpolation(part: number): Float64Array {
  const taps = Float64Array.from({ length: TAPS }, (_, tap) => {
    const distance = tap - (TRUE_PEAK_DELAY_FRAMES - 1) - part;
    const sinc = Math.sin(Math.PI * distance) / (Math.PI * distance);
    return sinc * Math.cos((Math.PI * distance) / (TAPS + 1)) ** 1.5;
  });
  const sum = taps.reduce((total, tap) => total + tap, 0);
  return taps.map((tap) => tap / sum);
}
