import { borrowCoreFloats, core, isInCore, newCoreDoubles, returnCoreFloats } from "../../dsp/core.ts";
import { powerOfTwoFrom } from "../../dsp/powerOfTwo.ts";
import { Ramps } from "../../dsp/ramps.ts";
import { SETTLING } from "../../dsp/settled.ts";
import { BLOCK_FRAMES } from "../../engine/parts.ts";
import type { EffectCore } from "../effectCore.ts";
import type { DescriptorOf } from "../effectKind.ts";
import { readBetween } from "./readBetween.ts";
import { repeatsUntilSilent } from "./repeatsUntilSilent.ts";

const BASE = 0;
const SWING = 1;
const FEEDBACK = 2;
const SIDE_SINE = 3;
const SIDE_COSINE = 4;
const THIRD_VOICE = 5;

const MAX_SWING_SECONDS = 0.008;
const MAX_DELAY_SECONDS = 0.02;

/** The interpolation needs two frames on either side that have been written already. */
const MIN_DELAY_FRAMES = 3;

// A delay that changes bends the pitch, so it changes slowly.
const GLIDE_SECONDS = 0.05;

const OTHER_VOICES = [voiceAhead(1 / 2), voiceAhead(1 / 3), voiceAhead(2 / 3)];

const swingLeft = swingOf(BLOCK_FRAMES);
const swingRight = swingOf(BLOCK_FRAMES);

/**
 * Two or three delayed copies of the sound. An LFO moves their delay, with a different phase for each copy and for each
 * side.
 */
export class ChorusEffect implements EffectCore<DescriptorOf<"chorus">> {
  readonly latencyFrames = 0;
  tailFrames = 0;
  readonly #sampleRate: number;
  readonly #ramps = new Ramps(6);
  readonly #left: Float32Array;
  readonly #right: Float32Array;
  readonly #mask: number;
  #position = 0;
  // The LFO, as the angle of a point that goes round a circle.
  #angle = 0;
  #anglePerFrame = 0;

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
    const frames = (MAX_DELAY_SECONDS + MAX_SWING_SECONDS) * sampleRate + MIN_DELAY_FRAMES + BLOCK_FRAMES;
    const size = powerOfTwoFrom(frames);
    this.#left = borrowCoreFloats(size) ?? new Float32Array(size);
    this.#right = borrowCoreFloats(size) ?? new Float32Array(size);
    this.#mask = size - 1;
  }

  configure(descriptor: DescriptorOf<"chorus">, frames: number): void {
    const ramps = this.#ramps;
    const rate = this.#sampleRate;
    const base = Math.max(MIN_DELAY_FRAMES, Math.min(descriptor.delayTimeMs / 1000, MAX_DELAY_SECONDS) * rate);
    const swing = Math.min(descriptor.depth * MAX_SWING_SECONDS * rate, base - MIN_DELAY_FRAMES);
    const side = (descriptor.stereoPhaseDeg * Math.PI) / 180;
    ramps.aim(BASE, base);
    ramps.aim(SWING, swing);
    ramps.aim(FEEDBACK, descriptor.feedback);
    ramps.aim(SIDE_SINE, Math.sin(side));
    ramps.aim(SIDE_COSINE, Math.cos(side));
    ramps.aim(THIRD_VOICE, Math.round(descriptor.voices) === 3 ? 1 : 0);
    ramps.start(frames === 0 ? 0 : Math.max(frames, GLIDE_SECONDS * rate));
    this.#anglePerFrame = (2 * Math.PI * descriptor.frequencyHz) / rate;
    this.tailFrames = Math.ceil((base + swing) * repeatsUntilSilent(Math.abs(descriptor.feedback)));
  }

  process(left: Float32Array, right: Float32Array, from: number, to: number): void {
    for (let start = from; start < to; ) {
      const end = this.#ramps.corner(start, to);
      this.#turn(end - start);
      this.#feed(this.#left, swingLeft, left, start, end);
      this.#feed(this.#right, swingRight, right, start, end);
      const third = this.#ramps.now[THIRD_VOICE]!;
      const isChanging = this.#ramps.isMoving;
      for (const voice of OTHER_VOICES) {
        if (!isChanging && third !== (voice.isOfThree ? 1 : 0)) continue;
        this.#addVoice(voice, this.#left, swingLeft, left, start, end);
        this.#addVoice(voice, this.#right, swingRight, right, start, end);
      }
      this.#position = (this.#position + end - start) & this.#mask;
      this.#ramps.advance(end - start);
      start = end;
    }
  }

  /** The LFO runs on through silence, so that a slow sweep doesn't wait for the next note. */
  passTime(frames: number): void {
    this.#angle = (this.#angle + this.#anglePerFrame * frames) % (2 * Math.PI);
  }

  clear(): void {
    this.#left.fill(0);
    this.#right.fill(0);
  }

  release(): void {
    returnCoreFloats(this.#left);
    returnCoreFloats(this.#right);
  }

  /** Calculates the LFO of both channels frame by frame, in frames of delay. */
  #turn(count: number) {
    const { now, step } = this.#ramps;
    const turnSine = Math.sin(this.#anglePerFrame);
    const turnCosine = Math.cos(this.#anglePerFrame);
    const swingStep = step[SWING]!;
    const sideSineStep = step[SIDE_SINE]!;
    const sideCosineStep = step[SIDE_COSINE]!;
    let sine = Math.sin(this.#angle);
    let cosine = Math.cos(this.#angle);
    let swing = now[SWING]!;
    let sideSine = now[SIDE_SINE]!;
    let sideCosine = now[SIDE_COSINE]!;
    for (let index = 0; index < count; index++) {
      swing += swingStep;
      sideSine += sideSineStep;
      sideCosine += sideCosineStep;
      const turned = sine * turnCosine + cosine * turnSine;
      cosine = cosine * turnCosine - sine * turnSine;
      sine = turned;
      swingLeft.sines[index] = swing * sine;
      swingLeft.cosines[index] = swing * cosine;
      swingRight.sines[index] = swing * (sine * sideCosine + cosine * sideSine);
      swingRight.cosines[index] = swing * (cosine * sideCosine - sine * sideSine);
    }
    this.passTime(count);
  }

  /**
   * Writes the sound into the ring, along with the feedback of the first voice, and replaces it by that voice's share
   * of the output.
   */
  #feed(ring: Float32Array, swing: Swing, sound: Float32Array, from: number, to: number) {
    const { now, step } = this.#ramps;
    const { sines } = swing;
    const mask = this.#mask;
    const baseStep = step[BASE]!;
    const feedbackStep = step[FEEDBACK]!;
    const shareStep = -step[THIRD_VOICE]! / 6;
    let base = now[BASE]!;
    let feedback = now[FEEDBACK]!;
    let share = 1 / 2 - now[THIRD_VOICE]! / 6;
    if (core && isInCore(ring, sound)) {
      core.feedSwinging(
        ring.byteOffset,
        mask,
        this.#position,
        sines.byteOffset,
        sound.byteOffset + 4 * from,
        to - from,
        base,
        baseStep,
        feedback,
        feedbackStep,
        share,
        shareStep,
      );
      return;
    }
    for (let frame = from, index = 0, at = this.#position; frame < to; frame++, index++, at++) {
      base += baseStep;
      feedback += feedbackStep;
      share += shareStep;
      const voice = readBetween(ring, mask, at - base - sines[index]!);
      // The more feedback, the less input, so that the loudness stays the same.
      const input = Math.sqrt(1 - feedback * feedback);
      ring[at & mask] = input * sound[frame]! + feedback * voice + SETTLING - SETTLING;
      sound[frame] = share * voice;
    }
  }

  #addVoice(
    { sine, cosine, isOfThree }: Voice,
    ring: Float32Array,
    swing: Swing,
    sound: Float32Array,
    from: number,
    to: number,
  ) {
    const { now, step } = this.#ramps;
    const { sines, cosines } = swing;
    const mask = this.#mask;
    const baseStep = step[BASE]!;
    const shareStep = isOfThree ? step[THIRD_VOICE]! / 3 : -step[THIRD_VOICE]! / 2;
    let base = now[BASE]!;
    let share = isOfThree ? now[THIRD_VOICE]! / 3 : (1 - now[THIRD_VOICE]!) / 2;
    if (core && isInCore(ring, sound)) {
      core.addSwinging(
        ring.byteOffset,
        mask,
        this.#position,
        sines.byteOffset,
        cosines.byteOffset,
        sound.byteOffset + 4 * from,
        to - from,
        base,
        baseStep,
        share,
        shareStep,
        cosine,
        sine,
      );
      return;
    }
    for (let frame = from, index = 0, at = this.#position; frame < to; frame++, index++, at++) {
      base += baseStep;
      share += shareStep;
      sound[frame]! += share * readBetween(ring, mask, at - base - cosine * sines[index]! - sine * cosines[index]!);
    }
  }
}

/**
 * The LFO of a channel's first voice, frame by frame, in frames of delay. The phases of the other voices follow from
 * it.
 */
interface Swing {
  sines: Float64Array;
  cosines: Float64Array;
}

function swingOf(frames: number): Swing {
  return { sines: newCoreDoubles(frames), cosines: newCoreDoubles(frames) };
}

/**
 * How far the LFO of a voice is ahead of that of the first. A third of a turn is for three voices, half a turn for two.
 */
interface Voice {
  sine: number;
  cosine: number;
  isOfThree: boolean;
}

function voiceAhead(turns: number): Voice {
  const angle = 2 * Math.PI * turns;
  return { sine: Math.sin(angle), cosine: Math.cos(angle), isOfThree: turns !== 1 / 2 };
}
