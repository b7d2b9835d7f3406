import { addTaps, TAPS_AT_ONCE } from "../../dsp/addTaps.ts";
import { BLOCK_FRAMES } from "../../engine/parts.ts";
import type { ShapingCurve } from "./shapingCurve.ts";

const RATIO = 4;

// Two linear-phase low-passes for the oversampling, which together delay the sound by exactly 6 frames. They were
// fitted to one another: flat to 12 kHz at 48 kHz, 0.4 dB down at 15 kHz, and what the distortion adds above 28 kHz
// causes no aliasing.
const RAISE = [
  -0.00578816, -0.02344126, -0.05105081, -0.06848203, -0.03588917, 0.08583492, 0.30350815, 0.56848203, 0.78921998,
  0.87521269,
];
// biome-ignore format: the first half, the second mirrors it
const LOWER = [
  0.00085374, 0.00504579, 0.0115544, 0.01773792, 0.0186203, 0.00935373, -0.01069067, -0.03540637, -0.0529845,
  -0.04996413, -0.01701893, 0.04521753, 0.12351566, 0.1955594, 0.23860612,
];

/** The taps of the first low-pass for each of the four samples that a frame becomes, for the oldest frame first. */
const RAISE_PHASES = [0, 1, 2, 3].map((phase) => {
  const taps = [...RAISE, ...RAISE.slice(0, -1).toReversed()].filter((_, tap) => tap % RATIO === phase);
  return Float64Array.from([...Array(TAPS_AT_ONCE - taps.length).fill(0), ...taps.toReversed()]);
});
const LOWER_TAPS = Float64Array.from([0, 0, ...LOWER, ...LOWER.toReversed()]);

const RAISE_HISTORY = TAPS_AT_ONCE - 1;
const LOWER_HISTORY = LOWER_TAPS.length - 1;

const raised = new Float64Array(RATIO * BLOCK_FRAMES);

/**
 * Distorts one channel at four times its sample rate. It takes the mean of the curve between two samples instead of its
 * value at them, so that even a hard corner causes no audible aliasing.
 */
export class OversampledShaper {
  readonly #input = new Float64Array(RAISE_HISTORY + BLOCK_FRAMES);
  readonly #shaped = new Float64Array(LOWER_HISTORY + RATIO * BLOCK_FRAMES);
  #lastInput = 0;

  process(sound: Float64Array, frames: number, curve: ShapingCurve): void {
    this.#raise(sound, frames);
    this.#shape(frames * RATIO, curve);
    this.#lower(sound, frames);
  }

  clear(): void {
    this.#input.fill(0);
    this.#shaped.fill(0);
    this.#lastInput = 0;
  }

  #raise(sound: Float64Array, frames: number) {
    const input = this.#input;
    for (let frame = 0; frame < frames; frame++) input[RAISE_HISTORY + frame] = sound[frame]!;
    raised.fill(0, 0, frames * RATIO);
    for (let phase = 0; phase < RATIO; phase++) {
      addTaps(RAISE_PHASES[phase]!, 0, input, 1, raised, phase, RATIO, frames);
    }
    input.copyWithin(0, frames, frames + RAISE_HISTORY);
  }

  #shape(count: number, curve: ShapingCurve) {
    const shaped = this.#shaped;
    let last = this.#lastInput;
    let lastArea = curve.area(last);
    for (let index = 0; index < count; index++) {
      const input = raised[index]!;
      const area = curve.area(input);
      const way = input - last;
      shaped[LOWER_HISTORY + index] =
        way > 1e-6 || way < -1e-6 ? (area - lastArea) / way : curve.value((input + last) / 2);
      last = input;
      lastArea = area;
    }
    this.#lastInput = last;
  }

  #lower(sound: Float64Array, frames: number) {
    const shaped = this.#shaped;
    sound.fill(0, 0, frames);
    for (let tap = 0; tap < LOWER_TAPS.length; tap += TAPS_AT_ONCE) {
      addTaps(LOWER_TAPS, tap, shaped, RATIO, sound, 0, 1, frames);
    }
    shaped.copyWithin(0, frames * RATIO, frames * RATIO + LOWER_HISTORY);
  }
}
