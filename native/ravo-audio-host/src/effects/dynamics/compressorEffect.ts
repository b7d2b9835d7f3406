import { Ramps } from "../../dsp/ramps.ts";
import { settled } from "../../dsp/settled.ts";
import { BLOCK_FRAMES } from "../../engine/parts.ts";
import type { EffectCore } from "../effectCore.ts";
import type { DescriptorOf } from "../effectKind.ts";
import { dbToGain, gainToDb } from "./decibels.ts";
import { DynamicsMeter } from "./dynamicsMeter.ts";
import { PeakHold } from "./peakHold.ts";

const THRESHOLD = 0;
const SLOPE = 1;
const KNEE = 2;
const MAKEUP = 3;

const MAX_HOLD_SECONDS = 0.005;
const RMS_SECONDS = 0.01;

// What the detector hears, frame by frame; shared, since effects run one after the other.
const levels = new Float64Array(BLOCK_FRAMES);

/** Both channels are turned down together, by what the louder one asks for. */
export class CompressorEffect implements EffectCore<DescriptorOf<"compressor">> {
  readonly latencyFrames = 0;
  tailFrames = 0;
  readonly meter: DynamicsMeter;
  readonly #sampleRate: number;
  readonly #ramps = new Ramps(4);
  readonly #peaks = new PeakHold();
  readonly #averaging: number;
  #averages = false;
  #attack = 1;
  #release = 1;
  #lowCut = 1;
  #lowLeft = 0;
  #lowRight = 0;
  #power = 0;
  #reductionDb = 0;
  /** In this block. */
  #mostReducedDb = 0;

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
    this.meter = new DynamicsMeter(sampleRate);
    this.#averaging = approach(RMS_SECONDS, sampleRate);
  }

  configure(descriptor: DescriptorOf<"compressor">, frames: number): void {
    const ramps = this.#ramps;
    ramps.aim(THRESHOLD, descriptor.thresholdDb);
    ramps.aim(SLOPE, 1 - 1 / Math.max(1, descriptor.ratio));
    ramps.aim(KNEE, Math.max(0.001, descriptor.kneeDb));
    ramps.aim(MAKEUP, descriptor.makeupDb);
    ramps.start(frames);
    const releaseSeconds = descriptor.releaseMs / 1000;
    this.#attack = approach(descriptor.attackMs / 1000, this.#sampleRate);
    // The hold, of one and a half spans in the mean, is part of the release.
    const holdSeconds = Math.min(MAX_HOLD_SECONDS, releaseSeconds / 10);
    this.#release = approach(releaseSeconds - 1.5 * holdSeconds, this.#sampleRate);
    this.#peaks.setSpan(holdSeconds * this.#sampleRate);
    this.#lowCut = approach(1 / (2 * Math.PI * descriptor.sidechainHpfHz), this.#sampleRate);
    this.#averages = descriptor.detectorMode === "rms";
    this.tailFrames = Math.ceil((12 * releaseSeconds + 0.1) * this.#sampleRate);
  }

  process(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.#listen(left, right, from, to);
    if (this.#averages) this.#average(to - from);
    else this.#peaks.hold(levels, to - from);
    let loudest = 0;
    for (let frame = 0; frame < to - from; frame++) if (levels[frame]! > loudest) loudest = levels[frame]!;
    this.#mostReducedDb = 0;
    for (let start = from; start < to; ) {
      const end = this.#ramps.corner(start, to);
      this.#turnDown(left, right, start, end, start - from);
      this.#ramps.advance(end - start);
      start = end;
    }
    this.meter.update(loudest, this.#mostReducedDb, to - from);
  }

  clear(): void {
    this.#lowLeft = this.#lowRight = this.#power = this.#reductionDb = 0;
    this.#peaks.clear();
    this.meter.clear();
  }

  /** Without the lows, so that a bass drum doesn't make everything else duck. */
  #listen(left: Float32Array, right: Float32Array, from: number, to: number) {
    const lowCut = this.#lowCut;
    let lowLeft = this.#lowLeft;
    let lowRight = this.#lowRight;
    for (let frame = from; frame < to; frame++) {
      const highLeft = left[frame]! - lowLeft;
      const highRight = right[frame]! - lowRight;
      lowLeft += lowCut * highLeft;
      lowRight += lowCut * highRight;
      const levelLeft = Math.abs(highLeft);
      const levelRight = Math.abs(highRight);
      levels[frame - from] = Math.max(levelLeft, levelRight);
    }
    this.#lowLeft = settled(lowLeft);
    this.#lowRight = settled(lowRight);
  }

  #average(frames: number) {
    const averaging = this.#averaging;
    let power = this.#power;
    for (let frame = 0; frame < frames; frame++) {
      power += averaging * (levels[frame]! ** 2 - power);
      levels[frame] = Math.sqrt(power);
    }
    this.#power = settled(power);
  }

  #turnDown(left: Float32Array, right: Float32Array, from: number, to: number, firstLevel: number) {
    const { now, step } = this.#ramps;
    let threshold = now[THRESHOLD]!;
    let slope = now[SLOPE]!;
    let knee = now[KNEE]!;
    let makeup = now[MAKEUP]!;
    let reduction = this.#reductionDb;
    let most = this.#mostReducedDb;
    const isMoving = this.#ramps.isMoving;
    let heard = -1;
    let wanted = 0;
    for (let frame = from, level = firstLevel; frame < to; frame++, level++) {
      threshold += step[THRESHOLD]!;
      slope += step[SLOPE]!;
      knee += step[KNEE]!;
      makeup += step[MAKEUP]!;
      // A held peak asks for the same all along.
      if (isMoving || levels[level]! !== heard) {
        heard = levels[level]!;
        const intoKnee = gainToDb(heard) - threshold + knee / 2;
        if (intoKnee >= knee) wanted = slope * (intoKnee - knee / 2);
        else wanted = intoKnee > 0 ? (slope * intoKnee ** 2) / (2 * knee) : 0;
      }
      reduction += (wanted > reduction ? this.#attack : this.#release) * (wanted - reduction);
      if (reduction > most) most = reduction;
      const gain = dbToGain(makeup - reduction);
      left[frame]! *= gain;
      right[frame]! *= gain;
    }
    this.#reductionDb = reduction < 1e-6 ? 0 : reduction;
    this.#mostReducedDb = most;
  }
}

/** The share of the way that a one-pole average goes with every frame. */
function approach(seconds: number, sampleRate: number): number {
  return 1 - Math.exp(-1 / (seconds * sampleRate));
}
