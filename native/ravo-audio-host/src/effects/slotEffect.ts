import type { EffectDescriptor } from "@corvane/agent/audioEngine";
import { Ramps } from "../dsp/ramps.ts";
import { BLOCK_FRAMES, type Effect } from "../engine/parts.ts";
import { copyStretch } from "./copyStretch.ts";
import type { DynamicsMeter } from "./dynamics/dynamicsMeter.ts";
import type { EffectCore } from "./effectCore.ts";
import type { EffectKind } from "./effectKind.ts";
import { EffectPath, type EffectPlace } from "./effectPath.ts";
import { SpectrumEffect } from "./spectrum/spectrumEffect.ts";
import type { SpectrumTap } from "./spectrum/spectrumTap.ts";

/** Short enough to seem at once, long enough not to click. */
const MIN_FADE_SECONDS = 0.005;

/** A new path first gets the sound for this long, and then fades over from the old one in the same time. */
const TAKEOVER_SECONDS = 0.01;

const SHARE = 0;

const leavingLeft = new Float32Array(BLOCK_FRAMES);
const leavingRight = new Float32Array(BLOCK_FRAMES);

/**
 * The effect in a slot, as the engine uses it. Where it can't glide to new settings, a second path is made ready with
 * them and takes over from the first.
 */
export class SlotEffect implements Effect<EffectDescriptor> {
  readonly kind: EffectKind;
  /** Set while the effect's spectrum is displayed. */
  tap: SpectrumTap | null = null;
  /** True until it has processed anything. */
  isNew = true;
  readonly #sampleRate: number;
  readonly #paths: EffectPath[];
  /** Stands for having no effect: the sound as it is, or silence on a bus. */
  readonly #none: EffectPath;
  #path: EffectPath;
  #leaving: EffectPath | null = null;
  readonly #takeover = new Ramps(1);
  #warmUpFrames = 0;
  #spectrumDecay = 0;

  constructor(
    descriptor: EffectDescriptor,
    sampleRate: number,
    place: EffectPlace,
    createCore: () => EffectCore<EffectDescriptor>,
  ) {
    this.kind = descriptor.kind;
    this.#sampleRate = sampleRate;
    this.#path = new EffectPath(createCore(), place);
    this.#paths = this.#path.core.canGlideTo ? [this.#path, new EffectPath(createCore(), place)] : [this.#path];
    this.#none = new EffectPath(new SpectrumEffect(), place);
    this.configure(descriptor);
  }

  get latencyFrames(): number {
    return this.#path.core.latencyFrames;
  }

  get isRinging(): boolean {
    return this.#path.isRinging || this.#leaving?.isRinging === true;
  }

  /** The input level and gain reduction of a compressor or limiter; null for the other kinds. */
  get meter(): DynamicsMeter | null {
    return this.#path.core.meter ?? null;
  }

  /** The spectrum as 128 levels in dB; null while nobody displays it. */
  readSpectrum(): Float32Array | null {
    return this.tap?.read(this.#spectrumDecay) ?? null;
  }

  configure(descriptor: EffectDescriptor): void {
    if (this.#path === this.#none) return;
    if (descriptor.kind === "spectrum") this.#spectrumDecay = descriptor.decay;
    const { canGlideTo } = this.#path.core;
    if (this.#path.isAtRest || !canGlideTo || canGlideTo.call(this.#path.core, descriptor)) {
      const glideFrames = Math.round((descriptor.rampMs / 1000) * this.#sampleRate);
      const fadeFrames = Math.max(glideFrames, Math.round(MIN_FADE_SECONDS * this.#sampleRate));
      this.#path.configure(descriptor, glideFrames, fadeFrames);
      return;
    }
    const next = this.#paths.find((path) => path !== this.#path)!;
    next.clear();
    next.configure(descriptor, 0, 0);
    this.#changeTo(next);
  }

  passTime(frames: number): void {
    for (const { core } of this.#paths) core.passTime?.(frames);
  }

  /** Fades in an effect that joins a sounding chain. */
  fadeIn(): void {
    const path = this.#path;
    this.#path = this.#none;
    this.#changeTo(path);
  }

  /** Fades out an effect that leaves a sounding chain. It can be removed once `isGone`. */
  fadeOut(): void {
    if (this.#path !== this.#none) this.#changeTo(this.#none);
  }

  get isGone(): boolean {
    return this.#path === this.#none && this.#leaving === null;
  }

  process(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.isNew = false;
    for (let start = from; start < to; start += BLOCK_FRAMES) {
      const end = Math.min(to, start + BLOCK_FRAMES);
      if (this.#leaving) this.#takeOver(this.#leaving, left, right, start, end);
      else this.#path.process(left, right, start, end);
      this.tap?.write(left, right, start, end);
    }
  }

  clear(): void {
    for (const path of this.#paths) path.clear();
    this.#leaving = null;
    this.tap?.clear();
  }

  /** Gives its memory back. It must not be used any more. */
  release(): void {
    for (const { core } of this.#paths) core.release?.();
  }

  /** If a third path comes within these few milliseconds, the first one is cut off. */
  #changeTo(next: EffectPath) {
    this.#leaving = this.#path;
    this.#path = next;
    this.#takeover.aim(SHARE, 0);
    this.#takeover.start(0);
    const takeoverFrames = Math.round(TAKEOVER_SECONDS * this.#sampleRate);
    next.enter(takeoverFrames);
    this.#warmUpFrames = this.latencyFrames + takeoverFrames;
  }

  #takeOver(leaving: EffectPath, left: Float32Array, right: Float32Array, from: number, to: number) {
    copyStretch(left, right, from, to, leavingLeft, leavingRight);
    leaving.process(leavingLeft, leavingRight, 0, to - from);
    this.#path.process(left, right, from, to);
    if (this.#warmUpFrames > 0) {
      this.#warmUpFrames -= to - from;
      if (this.#warmUpFrames <= 0) {
        this.#takeover.aim(SHARE, 1);
        this.#takeover.start(TAKEOVER_SECONDS * this.#sampleRate);
      }
    }
    for (let start = from; start < to; ) {
      const end = this.#takeover.corner(start, to);
      this.#blend(left, right, start, end, start - from);
      this.#takeover.advance(end - start);
      start = end;
    }
    if (this.#takeover.now[SHARE] === 1) this.#leaving = null;
  }

  #blend(left: Float32Array, right: Float32Array, from: number, to: number, firstLeaving: number) {
    const step = this.#takeover.step[SHARE]!;
    let share = this.#takeover.now[SHARE]!;
    for (let frame = from, index = firstLeaving; frame < to; frame++, index++) {
      share += step;
      left[frame] = leavingLeft[index]! + share * (left[frame]! - leavingLeft[index]!);
      right[frame] = leavingRight[index]! + share * (right[frame]! - leavingRight[index]!);
    }
  }
}
