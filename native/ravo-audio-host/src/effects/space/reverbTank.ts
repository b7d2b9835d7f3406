import {
  borrowCoreFloats,
  type CoreFloats,
  core,
  newCoreDoubles,
  newCoreFloats,
  returnCoreFloats,
} from "../../dsp/core.ts";
import { powerOfTwoFrom } from "../../dsp/powerOfTwo.ts";
import { Ramps } from "../../dsp/ramps.ts";
import { settled } from "../../dsp/settled.ts";

// The delay times of the lines, chosen so that their echoes rarely fall together.
const LINE_SECONDS = [0.0317, 0.0373, 0.0429, 0.0497, 0.0563, 0.0631, 0.0719, 0.0803];
const LINES = LINE_SECONDS.length;
const MAX_SIZE = 1.5;

/**
 * The delay lines are processed in stretches of this many frames, whatever the length that is asked for. The shortest
 * line is longer even at the lowest sample rate, so that all of a stretch can be read before any of it is written.
 */
const STRETCH_FRAMES = 64;

// The lengths of the lines are modulated, by less than is heard as a change of pitch, so that long tails don't ring
// like metal.
const SWAY_SECONDS = 0.0001;
const SWAY_HZ = 0.5;

/** A line crossfades to another length: gliding there would bend the pitch of the tail. */
const RESIZE_SECONDS = 0.05;

// At the damping frequency the tail dies away one and a half times as fast as below, where a line's own loss allows.
const DAMPING_SHARE = 0.5;
const MOST_DAMPING = 0.35;

/** How much of the input is heard directly, since even the shortest line takes a while to give something back. */
const EARLY = 0.5;

// The places of the ramps: the gain of each line, the coefficient of its damping, and the gain of the tank's input.
const KEEP = LINES;
const INPUT = 2 * LINES;

/** The WebAssembly core's loops need the first frames of each line repeated behind its end. */
const MARGIN_FRAMES = 8;

// The settings for the WebAssembly core's loops, in the order that these expect.
const settings = newCoreDoubles(2 * INPUT + 2 + 4 * LINES + 5);
const STEPS = INPUT + 1;
const SWAYS = 2 * STEPS;
const DAMPED = SWAYS + 3 * LINES;
const SIZES = DAMPED + LINES;
settings.set(LINE_SECONDS, SWAYS + 2 * LINES);
const coreOutputs = newCoreFloats(LINES * (STRETCH_FRAMES + 4));

const outputs = LINE_SECONDS.map(() => new Float64Array(STRETCH_FRAMES));

/**
 * A feedback delay network: eight delay lines that feed one another, so that the echoes get ever denser and die away.
 */
export class ReverbTank {
  readonly longestFrames: number;
  readonly #sampleRate: number;
  readonly #ramps = new Ramps(2 * LINES + 1);
  /** The memory of all lines, one after the other. */
  readonly #ring: Float32Array;
  readonly #coreRing: CoreFloats | null;
  readonly #lineFrames: number;
  /** The distance from the start of one line to that of the next. */
  readonly #stride: number;
  readonly #damped = new Float64Array(LINES);
  /** The modulation of each line's length at the start and at the end of this stretch, in seconds. */
  readonly #sways = new Float64Array(LINES);
  readonly #nextSways = new Float64Array(LINES);
  #swayAngle = 0;
  #position = 0;
  #size = 1;
  #nextSize = 1;
  #wantedSize = 1;
  /** How far the crossfade from `#size` to `#nextSize` has come at the start and at the end of this stretch. */
  #resized = 0;
  #nextResized = 0;
  #stretchFrame = 0;

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
    this.longestFrames = Math.ceil((LINE_SECONDS.at(-1)! * MAX_SIZE + SWAY_SECONDS) * sampleRate) + 2;
    this.#lineFrames = powerOfTwoFrom(this.longestFrames + STRETCH_FRAMES);
    this.#stride = this.#lineFrames + MARGIN_FRAMES;
    this.#coreRing = borrowCoreFloats(LINES * this.#stride);
    this.#ring = this.#coreRing ?? new Float32Array(LINES * this.#stride);
  }

  configure(decaySeconds: number, size: number, dampingHz: number, frames: number): void {
    const rate = this.#sampleRate;
    const dampingAngle = (2 * Math.PI * Math.min(dampingHz, 0.45 * rate)) / rate;
    let power = 0;
    for (let line = 0; line < LINES; line++) {
      const gain = 10 ** ((-3 * LINE_SECONDS[line]! * size) / decaySeconds);
      const keep = poleFor(Math.max(gain ** DAMPING_SHARE, MOST_DAMPING), dampingAngle);
      this.#ramps.aim(line, gain * (1 - keep));
      this.#ramps.aim(KEEP + line, keep);
      power += gain ** 2 / LINES;
    }
    // Keeps a steady sound equally loud at any decay.
    this.#ramps.aim(INPUT, Math.sqrt(1 - power));
    this.#ramps.start(frames === 0 ? 0 : Math.max(frames, RESIZE_SECONDS * rate));
    this.#wantedSize = size;
    if (frames === 0) {
      this.#size = this.#nextSize = size;
      this.#nextResized = 0;
    }
  }

  /** Replaces the sound that goes into the tank by the sound that comes out. */
  process(left: CoreFloats, right: CoreFloats, from: number, to: number): void {
    for (let start = from; start < to; ) {
      const end = Math.min(this.#ramps.corner(start, to), start + STRETCH_FRAMES - this.#stretchFrame);
      if (this.#stretchFrame === 0) this.#moveOn();
      if (this.#coreRing) this.#processInCore(this.#coreRing, left, right, start, end);
      else {
        for (let line = 0; line < LINES; line++) this.#read(line, end - start);
        for (let line = 0; line < LINES; line += 2) this.#damp(line, end - start);
        this.#mix(left, right, start, end);
      }
      this.#position = (this.#position + end - start) & (this.#lineFrames - 1);
      this.#ramps.advance(end - start);
      this.#stretchFrame = (this.#stretchFrame + end - start) % STRETCH_FRAMES;
      start = end;
    }
  }

  /** The modulation runs on through silence: otherwise, what sounded before would change what comes after it. */
  passTime(frames: number): void {
    const passed = this.#stretchFrame + frames;
    const begun = Math.ceil(passed / STRETCH_FRAMES) - Math.ceil(this.#stretchFrame / STRETCH_FRAMES);
    this.#sway(begun * STRETCH_FRAMES);
    this.#stretchFrame = passed % STRETCH_FRAMES;
  }

  clear(): void {
    this.#ring.fill(0);
    this.#damped.fill(0);
  }

  /** Gives its memory back. It must not be used any more. */
  release(): void {
    if (this.#coreRing) returnCoreFloats(this.#coreRing);
  }

  #processInCore(ring: CoreFloats, left: CoreFloats, right: CoreFloats, from: number, to: number) {
    const { now, step } = this.#ramps;
    for (let index = 0; index < STEPS; index++) {
      settings[index] = now[index]!;
      settings[STEPS + index] = step[index]!;
    }
    for (let line = 0; line < LINES; line++) {
      settings[SWAYS + line] = this.#sways[line]!;
      settings[SWAYS + LINES + line] = this.#nextSways[line]!;
      settings[DAMPED + line] = this.#damped[line]!;
    }
    settings[SIZES] = this.#size;
    settings[SIZES + 1] = this.#nextSize;
    settings[SIZES + 2] = this.#resized;
    settings[SIZES + 3] = this.#nextResized;
    settings[SIZES + 4] = this.#sampleRate;
    core!.reverberate(
      ring.byteOffset,
      this.#lineFrames,
      settings.byteOffset,
      coreOutputs.byteOffset,
      this.#position,
      this.#stretchFrame,
      left.byteOffset + 4 * from,
      right.byteOffset + 4 * from,
      to - from,
    );
    for (let line = 0; line < LINES; line++) this.#damped[line] = settled(settings[DAMPED + line]!);
  }

  #sway(frames: number) {
    this.#swayAngle = (this.#swayAngle + (2 * Math.PI * SWAY_HZ * frames) / this.#sampleRate) % (2 * Math.PI);
  }

  #moveOn() {
    this.#sway(STRETCH_FRAMES);
    for (let line = 0; line < LINES; line++) {
      this.#sways[line] = this.#nextSways[line]!;
      this.#nextSways[line] = SWAY_SECONDS * Math.sin(this.#swayAngle + line);
    }
    this.#resized = this.#nextResized;
    if (this.#resized === 1) {
      this.#size = this.#nextSize;
      this.#resized = 0;
    }
    if (this.#resized === 0) this.#nextSize = this.#wantedSize;
    const isResizing = this.#nextSize !== this.#size;
    const change = STRETCH_FRAMES / (RESIZE_SECONDS * this.#sampleRate);
    this.#nextResized = isResizing ? Math.min(1, this.#resized + change) : 0;
  }

  #read(line: number, count: number) {
    outputs[line]!.fill(0, 0, count);
    this.#addLine(line, false, count);
    if (this.#nextResized > 0) this.#addLine(line, true, count);
  }

  /**
   * Adds a line's output, at its present size or at the one that it fades to. Each frame is interpolated between four,
   * with weights that change in straight lines over the whole stretch.
   */
  #addLine(line: number, isComing: boolean, count: number) {
    const size = isComing ? this.#nextSize : this.#size;
    const level = isComing ? this.#resized : 1 - this.#resized;
    const nextLevel = isComing ? this.#nextResized : 1 - this.#nextResized;
    const output = outputs[line]!;
    const ring = this.#ring;
    const start = line * this.#stride;
    const mask = this.#lineFrames - 1;
    const gone = this.#stretchFrame;
    const place = this.#position - gone - (LINE_SECONDS[line]! * size + this.#sways[line]!) * this.#sampleRate;
    const whole = Math.floor(place) | 0;
    const part = place - whole;
    const nextPart = part - (this.#nextSways[line]! - this.#sways[line]!) * this.#sampleRate;
    const step0 = (nextLevel * weightBefore(nextPart) - level * weightBefore(part)) / STRETCH_FRAMES;
    const step1 = (nextLevel * weightAt(nextPart) - level * weightAt(part)) / STRETCH_FRAMES;
    const step2 = (nextLevel * weightAt(1 - nextPart) - level * weightAt(1 - part)) / STRETCH_FRAMES;
    const step3 = (nextLevel * weightBefore(1 - nextPart) - level * weightBefore(1 - part)) / STRETCH_FRAMES;
    let weight0 = level * weightBefore(part) + gone * step0;
    let weight1 = level * weightAt(part) + gone * step1;
    let weight2 = level * weightAt(1 - part) + gone * step2;
    let weight3 = level * weightBefore(1 - part) + gone * step3;
    let before = ring[start + ((whole + gone - 1) & mask)]!;
    let at = ring[start + ((whole + gone) & mask)]!;
    let next = ring[start + ((whole + gone + 1) & mask)]!;
    for (let index = 0, ahead = whole + gone + 2; index < count; index++, ahead++) {
      const after = ring[start + (ahead & mask)]!;
      output[index]! += weight0 * before + weight1 * at + (weight2 * next + weight3 * after);
      weight0 += step0;
      weight1 += step1;
      weight2 += step2;
      weight3 += step3;
      before = at;
      at = next;
      next = after;
    }
  }

  /**
   * Damps two lines at once: each frame waits for the one before, and the processor can do the other line meanwhile.
   */
  #damp(line: number, count: number) {
    const { now, step } = this.#ramps;
    const first = outputs[line]!;
    const second = outputs[line + 1]!;
    let take1 = now[line]!;
    let take2 = now[line + 1]!;
    let keep1 = now[KEEP + line]!;
    let keep2 = now[KEEP + line + 1]!;
    let damped1 = this.#damped[line]!;
    let damped2 = this.#damped[line + 1]!;
    for (let index = 0; index < count; index++) {
      take1 += step[line]!;
      take2 += step[line + 1]!;
      keep1 += step[KEEP + line]!;
      keep2 += step[KEEP + line + 1]!;
      damped1 = take1 * first[index]! + keep1 * damped1;
      damped2 = take2 * second[index]! + keep2 * damped2;
      first[index] = damped1;
      second[index] = damped2;
    }
    this.#damped[line] = settled(damped1);
    this.#damped[line + 1] = settled(damped2);
  }

  /** Feeds every line with a mix of all lines. The mix is a Hadamard matrix, which keeps the energy. */
  #mix(left: Float32Array, right: Float32Array, from: number, to: number) {
    const out0 = outputs[0]!;
    const out1 = outputs[1]!;
    const out2 = outputs[2]!;
    const out3 = outputs[3]!;
    const out4 = outputs[4]!;
    const out5 = outputs[5]!;
    const out6 = outputs[6]!;
    const out7 = outputs[7]!;
    const ring = this.#ring;
    const size = this.#stride;
    const share = 1 / Math.sqrt(LINES);
    let input = this.#ramps.now[INPUT]!;
    for (let frame = from, index = 0; frame < to; frame++, index++) {
      input += this.#ramps.step[INPUT]!;
      const a0 = out0[index]!;
      const a1 = out1[index]!;
      const a2 = out2[index]!;
      const a3 = out3[index]!;
      const a4 = out4[index]!;
      const a5 = out5[index]!;
      const a6 = out6[index]!;
      const a7 = out7[index]!;
      const b0 = a0 + a4;
      const b1 = a1 + a5;
      const b2 = a2 + a6;
      const b3 = a3 + a7;
      const b4 = a0 - a4;
      const b5 = a1 - a5;
      const b6 = a2 - a6;
      const b7 = a3 - a7;
      const c0 = b0 + b2;
      const c1 = b1 + b3;
      const c2 = b0 - b2;
      const c3 = b1 - b3;
      const c4 = b4 + b6;
      const c5 = b5 + b7;
      const c6 = b4 - b6;
      const c7 = b5 - b7;
      const inLeft = input * left[frame]!;
      const inRight = input * right[frame]!;
      const at = (this.#position + index) & (this.#lineFrames - 1);
      ring[at] = share * (c0 + c1) + inLeft;
      ring[at + size] = share * (c0 - c1) + inRight;
      ring[at + 2 * size] = share * (c2 + c3) + inLeft;
      ring[at + 3 * size] = share * (c2 - c3) + inRight;
      ring[at + 4 * size] = share * (c4 + c5) - inLeft;
      ring[at + 5 * size] = share * (c4 - c5) - inRight;
      ring[at + 6 * size] = share * (c6 + c7) - inLeft;
      ring[at + 7 * size] = share * (c6 - c7) - inRight;
      left[frame] = EARLY * left[frame]! + 2 * share * (a0 - a2 + a4 - a6);
      right[frame] = EARLY * right[frame]! + 2 * share * (a1 - a3 + a5 - a7);
    }
  }
}

/** The pole of a one-pole low-pass that has this level at a frequency, which is given as an angle. */
function poleFor(level: number, angle: number): number {
  const power = level ** 2;
  if (power > 0.999999) return 0;
  const middle = (1 - power * Math.cos(angle)) / (1 - power);
  return middle - Math.sqrt(middle ** 2 - 1);
}

// The cubic interpolation between the second and the third of four frames: the weights of the first two, which those of
// the others mirror.

function weightBefore(part: number): number {
  return part * (-0.5 + part * (1 - 0.5 * part));
}

function weightAt(part: number): number {
  return 1 + part ** 2 * (1.5 * part - 2.5);
}
