/*
 * Turns the sound in a pair of buffers into its reverberation, in place. Each call of `process`
 * copies the input through the pre-delay into two scratch buffers, where the low cut, a diffuser
 * for each channel and the tank work on it one after the other; widening then writes the result
 * over the input. `configure` sets the targets that ramps and filters glide to, and makes room in
 * the pre-delay ring, so it has to come before the first sound. The loops use the WebAssembly core
 * where the buffers lie in its memory, and plain TypeScript otherwise.
 */
import { core, isInCore, newCoreFloats } from "../../dsp/core.ts";
import { Ramps } from "../../dsp/ramps.ts";
import { StateVariableFilter, warpedFrequency } from "../../dsp/stateVariableFilter.ts";
import { BLOCK_FRAMES } from "../../engine/parts.ts";
import type { EffectCore } from "../effectCore.ts";
import type { DescriptorOf } from "../effectKind.ts";
import { Diffuser } from "./diffuser.ts";
import { ReadingHead } from "./readingHead.ts";
import { ReverbTank } from "./reverbTank.ts";
import { SoundRing } from "./soundRing.ts";

const MID = 0;
const SIDE = 1;
const SMEAR = 2;

const MAX_PRE_DELAY_SECONDS = 0.2;
const FADE_SECONDS = 0.02;

/**
 * The times differ between the channels, so that the same input is smeared differently on each
 * side. The third on the left is the longest of all eight, which `configure` relies on.
 */
const LEFT_SECONDS = [0.00477, 0.00359, 0.01273, 0.00931] as const;
const RIGHT_SECONDS = [0.00431, 0.00398, 0.0119, 0.0101];
const MOST_SMEAR = 0.65;

/**
 * Shared by all reverbs: they hold nothing from one `process` call to the next, and limit a call
 * to `BLOCK_FRAMES` frames.
 */
const wetLeft = newCoreFloats(BLOCK_FRAMES);
const wetRight = newCoreFloats(BLOCK_FRAMES);

export class ReverbEffect implements EffectCore<DescriptorOf<"reverb">> {
  readonly latencyFrames = 0;
  tailFrames = 0;
  readonly #sampleRate: number;
  readonly #ramps = new Ramps(3);
  readonly #preDelay = new SoundRing();
  readonly #preDelayHead: ReadingHead;
  readonly #lowCut = new StateVariableFilter();
  readonly #leftDiffuser: Diffuser;
  readonly #rightDiffuser: Diffuser;
  readonly #tank: ReverbTank;

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
    this.#preDelayHead = new ReadingHead(sampleRate);
    this.#leftDiffuser = new Diffuser(LEFT_SECONDS.map((seconds) => seconds * sampleRate));
    this.#rightDiffuser = new Diffuser(RIGHT_SECONDS.map((seconds) => seconds * sampleRate));
    this.#tank = new ReverbTank(sampleRate);
  }

  /**
   * With `frames` at 0 the settings apply at once; otherwise they are reached over at least that
   * many frames.
   */
  configure(descriptor: DescriptorOf<"reverb">, frames: number): void {
    const rate = this.#sampleRate;
    const { width } = descriptor;
    // Keeps the loudness the same at any width.
    const level = Math.sqrt(2 / (1 + width ** 2));
    // Both gains are halved because `#widen` applies them to the sum and the difference of the
    // channels. Width 1 gives 0.5 and 0.5, which leaves the channels as they are; width 0 gives
    // 0.707 and 0, the same sound on both sides.
    this.#ramps.aim(MID, level / 2);
    this.#ramps.aim(SIDE, (level * width) / 2);
    // The diffusion has to be over well before a short decay is.
    const longest = LEFT_SECONDS[2];
    // A level that shrinks by this factor every 12.73 ms falls by 60 dB in half the decay time. A
    // decay of 0.1 s gives 0.17; from about 0.41 s on, the upper limit holds.
    this.#ramps.aim(SMEAR, Math.min(MOST_SMEAR, 10 ** ((-6 * longest) / descriptor.decaySeconds)));
    this.#ramps.start(frames);

    const preDelay = Math.round(Math.min(descriptor.preDelayMs / 1000, MAX_PRE_DELAY_SECONDS) * rate);
    // `#delay` writes a whole block before it reads, so the ring needs a block more than the
    // delay, or the oldest frames would be overwritten unread.
    this.#preDelay.reserve(preDelay + BLOCK_FRAMES);
    this.#preDelayHead.moveTo(preDelay, false, frames === 0 ? 0 : Math.max(frames, Math.round(FADE_SECONDS * rate)));

    const lowCut = warpedFrequency(Math.min(descriptor.lowCutHz, 0.45 * rate), rate);
    // The input less √2 times the band and less the lows leaves a second-order high-pass.
    this.#lowCut.aim(lowCut, Math.SQRT2, 1, -Math.SQRT2, -1, frames);
    this.#tank.configure(descriptor.decaySeconds, descriptor.size, descriptor.dampingHz, frames);
    // The decay is the time in which the sound falls by 60 dB; nothing is left once it has fallen by 140.
    this.tailFrames = preDelay + Math.ceil(descriptor.decaySeconds * (140 / 60) * rate) + this.#tank.longestFrames;
  }

  process(left: Float32Array, right: Float32Array, from: number, to: number): void {
    const count = to - from;
    this.#delay(left, right, from, count);
    this.#lowCut.process(wetLeft, wetRight, 0, count);
    // The ramps advance only in the loop below, so one value serves the whole call.
    const smear = this.#ramps.now[SMEAR]!;
    this.#leftDiffuser.process(wetLeft, count, smear);
    this.#rightDiffuser.process(wetRight, count, smear);
    this.#tank.process(wetLeft, wetRight, 0, count);
    // Split where a ramp has its corner, so that `#widen` can add the same step at each frame.
    for (let start = from; start < to; ) {
      const end = this.#ramps.corner(start, to);
      this.#widen(left, right, start, end, start - from);
      this.#ramps.advance(end - start);
      start = end;
    }
  }

  passTime(frames: number): void {
    this.#tank.passTime(frames);
  }

  /**
   * Silences everything that is remembered but keeps the settings. The ring's position can stay,
   * since all its frames are 0.
   */
  clear(): void {
    this.#preDelay.clear();
    this.#preDelayHead.arrive();
    this.#lowCut.clear();
    this.#leftDiffuser.clear();
    this.#rightDiffuser.clear();
    this.#tank.clear();
  }

  release(): void {
    this.#leftDiffuser.release();
    this.#rightDiffuser.release();
    this.#tank.release();
    this.#preDelay.release();
  }

  #delay(left: Float32Array, right: Float32Array, from: number, count: number) {
    const ring = this.#preDelay;
    const distance = this.#preDelayHead.restingDistance;
    // The core is given byte offsets into its own memory, so all buffers have to lie there. It
    // also reads at one fixed distance, which the head lacks while it moves.
    if (core && distance !== undefined && isInCore(left, right) && isInCore(ring.left, ring.right)) {
      core.hold(
        ring.left.byteOffset,
        ring.right.byteOffset,
        ring.mask,
        ring.position,
        distance,
        left.byteOffset + 4 * from,
        right.byteOffset + 4 * from,
        wetLeft.byteOffset,
        wetRight.byteOffset,
        count,
      );
      ring.position = (ring.position + count) & ring.mask;
      return;
    }
    for (let index = 0, at = ring.position; index < count; index++, at++) {
      ring.left[at & ring.mask] = left[from + index]!;
      ring.right[at & ring.mask] = right[from + index]!;
    }
    // The head reads before the position moves on, so the position still marks the first frame of
    // this block. As the block is already written, a delay of 0 works too.
    this.#preDelayHead.read(ring, wetLeft, wetRight, count);
    ring.position = (ring.position + count) & ring.mask;
  }

  #widen(left: Float32Array, right: Float32Array, from: number, to: number, firstWet: number) {
    const { now, step } = this.#ramps;
    let mid = now[MID]!;
    let side = now[SIDE]!;
    if (core && isInCore(left, right)) {
      core.widen(
        wetLeft.byteOffset + 4 * firstWet,
        wetRight.byteOffset + 4 * firstWet,
        left.byteOffset + 4 * from,
        right.byteOffset + 4 * from,
        to - from,
        mid,
        step[MID]!,
        side,
        step[SIDE]!,
      );
      return;
    }
    // The gains step before they are used, and on local copies: `process` advances the ramps
    // themselves afterwards.
    for (let frame = from, wet = firstWet; frame < to; frame++, wet++) {
      mid += step[MID]!;
      side += step[SIDE]!;
      const both = mid * (wetLeft[wet]! + wetRight[wet]!);
      const apart = side * (wetLeft[wet]! - wetRight[wet]!);
      left[frame] = both + apart;
      right[frame] = both - apart;
    }
  }
}
