import { type EffectDescriptor, MAX_LOOKAHEAD_FRAMES } from "@corvane/agent/audioEngine";
import { core, isInCore, newCoreFloats } from "../dsp/core.ts";
import { Gain } from "../dsp/gain.ts";
import { Ramps } from "../dsp/ramps.ts";
import { sumOf } from "../dsp/sumOf.ts";
import { BLOCK_FRAMES } from "../engine/parts.ts";
import { copyStretch } from "./copyStretch.ts";
import type { EffectCore } from "./effectCore.ts";
import { LatencyDelay } from "./latencyDelay.ts";

/** An insert blends its wet sound with the dry one. A shared bus has only the wet, as loud as it was sent there. */
export type EffectPlace = "insert" | "bus";

const WET = 0;

const AT_REST = Number.POSITIVE_INFINITY;

const wetLeft = newCoreFloats(BLOCK_FRAMES);
const wetRight = newCoreFloats(BLOCK_FRAMES);

/** An effect's core with the dry sound beside it. Switched off, it passes the dry sound with the same latency. */
export class EffectPath {
  readonly core: EffectCore<EffectDescriptor>;
  readonly #place: EffectPlace;
  readonly #mix = new Ramps(1);
  readonly #dry = new LatencyDelay(MAX_LOOKAHEAD_FRAMES);
  #isOn = false;
  #silentFrames = AT_REST;
  /** The level at which the core gets its input. */
  readonly #entry = new Gain();

  constructor(core: EffectCore<EffectDescriptor>, place: EffectPlace) {
    this.core = core;
    this.#place = place;
  }

  /** True while the effect is silent and nothing in it rings on. */
  get isAtRest(): boolean {
    return this.#silentFrames === AT_REST;
  }

  get isBypassed(): boolean {
    return !this.#isOn && !this.#mix.isMoving;
  }

  get isRinging(): boolean {
    const isHeard = this.#mix.now[WET]! > 0 || this.#mix.isMoving;
    return this.#silentFrames < this.core.latencyFrames + (isHeard ? this.core.tailFrames : 0);
  }

  /** Fades in the core's input, where the sound has already begun: a sudden start would click in every echo of it. */
  enter(frames: number): void {
    this.#entry.glideTo(0, 0);
    this.#entry.glideTo(1, frames);
  }

  /** While nothing is heard of the effect, new settings hold at once, without a glide. */
  configure(descriptor: EffectDescriptor, glideFrames: number, fadeFrames: number): void {
    const { isAtRest } = this;
    if (this.isBypassed && descriptor.enabled && !isAtRest) this.enter(fadeFrames);
    const tailFrames = this.core.tailFrames;
    this.core.configure(descriptor, isAtRest || this.isBypassed ? 0 : glideFrames);
    this.#dry.frames = this.core.latencyFrames;
    this.#isOn = descriptor.enabled;
    this.#mix.aim(WET, descriptor.enabled ? wetShare(descriptor, this.#place) : 0);
    this.#mix.start(isAtRest ? 0 : fadeFrames);
    // What rings on from the old settings may last longer than the new tail, so its time is counted anew.
    if (!isAtRest && this.core.tailFrames < tailFrames) this.#silentFrames = 0;
  }

  process(left: Float32Array, right: Float32Array, from: number, to: number): void {
    if (!this.#hasSound(left, right, from, to)) return;
    if (this.isBypassed) {
      this.#passDry(left, right, from, to);
      return;
    }
    const isAllWet = this.#mix.now[WET] === 1 && !this.#mix.isMoving;
    if (!isAllWet || this.core.latencyFrames > 0) copyStretch(left, right, from, to, wetLeft, wetRight);
    if (isAllWet) {
      // The dry sound isn't heard now, but its delay is kept filled for when it is.
      this.#dry.process(wetLeft, wetRight, 0, to - from);
      this.#entry.process(left, right, from, to);
      this.core.process(left, right, from, to);
      return;
    }
    this.#entry.process(wetLeft, wetRight, 0, to - from);
    this.core.process(wetLeft, wetRight, 0, to - from);
    this.#passDry(left, right, from, to);
    for (let start = from; start < to; ) {
      const end = this.#mix.corner(start, to);
      this.#blend(left, right, start, end, start - from);
      this.#mix.advance(end - start);
      start = end;
    }
    if (this.isBypassed) this.core.clear();
  }

  clear(): void {
    this.#entry.glideTo(1, 0);
    this.core.clear();
    this.#dry.clear();
    this.#silentFrames = AT_REST;
  }

  /**
   * False once the input is silent and nothing rings on. The effect is then cleared, so that no tail decays for ever.
   */
  #hasSound(left: Float32Array, right: Float32Array, from: number, to: number): boolean {
    const sum = sumOf(left, right, from, to);
    if (sum === 0) {
      // The tail may end in the middle of this stretch.
      const isOver = this.#silentFrames >= this.core.latencyFrames + this.core.tailFrames;
      this.#silentFrames += to - from;
      if (!isOver) return true;
      if (!this.isAtRest) this.clear();
      this.core.passTime?.(to - from);
      return false;
    }
    this.#silentFrames = 0;
    if (!Number.isFinite(sum)) {
      silenceBroken(left, from, to);
      silenceBroken(right, from, to);
    }
    return true;
  }

  #passDry(left: Float32Array, right: Float32Array, from: number, to: number) {
    if (this.#place === "insert") {
      this.#dry.process(left, right, from, to);
    } else {
      left.fill(0, from, to);
      right.fill(0, from, to);
    }
  }

  #blend(left: Float32Array, right: Float32Array, from: number, to: number, firstWet: number) {
    const step = this.#mix.step[WET]!;
    let share = this.#mix.now[WET]!;
    // Without any wet sound, the dry sound stays the same to the bit.
    if (share === 0 && step === 0) return;
    if (core && isInCore(left, right)) {
      const wetAt = 4 * firstWet;
      core.blend(
        left.byteOffset + 4 * from,
        right.byteOffset + 4 * from,
        wetLeft.byteOffset + wetAt,
        wetRight.byteOffset + wetAt,
        to - from,
        share,
        step,
      );
      return;
    }
    for (let frame = from, wet = firstWet; frame < to; frame++, wet++) {
      share += step;
      const dryShare = 1 - share;
      left[frame] = dryShare * left[frame]! + share * wetLeft[wet]!;
      right[frame] = dryShare * right[frame]! + share * wetRight[wet]!;
    }
  }
}

function wetShare(descriptor: EffectDescriptor, place: EffectPlace): number {
  if (place === "bus") return 1;
  if ("mix" in descriptor) return descriptor.mix;
  return "wet" in descriptor ? descriptor.wet : 1;
}

/** A single sample that isn't a number would stay in a delay or a filter for ever. */
function silenceBroken(sound: Float32Array, from: number, to: number) {
  for (let frame = from; frame < to; frame++) if (!Number.isFinite(sound[frame]!)) sound[frame] = 0;
}
