import { effectLatencyFrames, MAX_LOOKAHEAD_FRAMES } from "@corvane/agent/audioEngine";
import { Ramps } from "../../dsp/ramps.ts";
import { TRUE_PEAK_DELAY_FRAMES, TruePeaks } from "../../dsp/truePeaks.ts";
import { BLOCK_FRAMES } from "../../engine/parts.ts";
import type { EffectCore } from "../effectCore.ts";
import type { DescriptorOf } from "../effectKind.ts";
import { LatencyDelay } from "../latencyDelay.ts";
import { dbToGain, gainToDb } from "./decibels.ts";
import { DynamicsMeter } from "./dynamicsMeter.ts";
import { PeakHold } from "./peakHold.ts";
import { RunningMean } from "./runningMean.ts";

const THRESHOLD_DB = 0;
const CEILING_DB = 1;
const CEILING = 2;

const MIN_HOLD_SECONDS = 0.005;

/** A threshold that falls faster than this during a loud sound causes a click. */
const GLIDE_SECONDS = 0.05;

// First the level of each frame, then the gain that it asks for. Shared, since effects run one after the other.
const gains = new Float64Array(BLOCK_FRAMES);

/**
 * Leaves everything below the threshold as it is. Peaks above it are compressed ever more and never pass the ceiling.
 * Mode 1 has a lookahead: it turns down before a peak arrives, and also hears the peaks between the samples.
 */
export class LimiterEffect implements EffectCore<DescriptorOf<"limiter">> {
  latencyFrames = 0;
  tailFrames = 0;
  readonly meter: DynamicsMeter;
  readonly #sampleRate: number;
  readonly #ramps = new Ramps(3);
  readonly #truePeaks = new TruePeaks();
  readonly #peaks = new PeakHold();
  readonly #mean = new RunningMean(MAX_LOOKAHEAD_FRAMES + 1);
  readonly #delay = new LatencyDelay(MAX_LOOKAHEAD_FRAMES);
  #threshold = 1;
  #hearsTruePeaks = false;
  #meanFrames = 1;
  #release = 1;
  #gain = 1;
  /** The lowest gain in this block. */
  #lowestGain = 1;

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
    this.meter = new DynamicsMeter(sampleRate);
    this.#lookAhead(0);
  }

  configure(descriptor: DescriptorOf<"limiter">, frames: number): void {
    const ramps = this.#ramps;
    const thresholdDb = Math.min(descriptor.thresholdDb, descriptor.ceilingDb);
    this.#threshold = 10 ** (thresholdDb / 20);
    ramps.aim(THRESHOLD_DB, thresholdDb);
    ramps.aim(CEILING_DB, descriptor.ceilingDb);
    ramps.aim(CEILING, highestSample(descriptor.ceilingDb));
    ramps.start(frames === 0 ? 0 : Math.max(frames, GLIDE_SECONDS * this.#sampleRate));
    this.#release = 1 - Math.exp(-1000 / (descriptor.releaseMs * this.#sampleRate));
    const latencyFrames = effectLatencyFrames(descriptor, this.#sampleRate);
    if (latencyFrames !== this.latencyFrames) this.#lookAhead(latencyFrames);
    this.tailFrames = Math.ceil((0.02 * descriptor.releaseMs + 0.1) * this.#sampleRate);
  }

  canGlideTo(descriptor: DescriptorOf<"limiter">): boolean {
    return effectLatencyFrames(descriptor, this.#sampleRate) === this.latencyFrames;
  }

  process(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.#listen(left, right, from, to);
    let loudest = 0;
    for (let frame = 0; frame < to - from; frame++) if (gains[frame]! > loudest) loudest = gains[frame]!;
    const isIdle = this.latencyFrames === 0 && this.#gain === 1 && !this.#ramps.isMoving;
    if (isIdle && loudest <= this.#threshold) {
      this.meter.update(loudest, 0, to - from);
      return;
    }
    this.#delay.process(left, right, from, to);
    this.#lowestGain = 1;
    for (let start = from; start < to; ) {
      const end = this.#ramps.corner(start, to);
      this.#chooseGains(start - from, end - from);
      if (this.latencyFrames > 0) this.#mean.process(gains, start - from, end - from);
      this.#turnDown(left, right, start, end, start - from);
      this.#ramps.advance(end - start);
      start = end;
    }
    this.meter.update(loudest, -gainToDb(this.#lowestGain), to - from);
  }

  clear(): void {
    this.#gain = 1;
    this.#truePeaks.clear();
    this.#peaks.clear();
    this.#mean.reset(this.#meanFrames, 1);
    this.#delay.clear();
    this.meter.clear();
  }

  #lookAhead(frames: number) {
    this.latencyFrames = frames;
    this.#hearsTruePeaks = frames > 2 * TRUE_PEAK_DELAY_FRAMES;
    // Gains are averaged over the lookahead. Each is held for as long as the average is wide, so that the average has
    // fallen all the way when the peak comes out.
    this.#meanFrames = frames + 1 - (this.#hearsTruePeaks ? TRUE_PEAK_DELAY_FRAMES : 0);
    this.#peaks.setSpan(Math.max(frames + 1, MIN_HOLD_SECONDS * this.#sampleRate));
    this.#delay.frames = frames;
    this.clear();
  }

  #listen(left: Float32Array, right: Float32Array, from: number, to: number) {
    for (let frame = from; frame < to; frame++) {
      const levelLeft = Math.abs(left[frame]!);
      const levelRight = Math.abs(right[frame]!);
      gains[frame - from] = Math.max(levelLeft, levelRight);
    }
    if (this.#hearsTruePeaks) {
      this.#truePeaks.raise(gains, left, right, from, to, this.#threshold);
    }
    this.#peaks.hold(gains, to - from);
  }

  #chooseGains(from: number, to: number) {
    const { now, step } = this.#ramps;
    let threshold = now[THRESHOLD_DB]!;
    let ceiling = now[CEILING_DB]!;
    let gain = this.#gain;
    const release = this.#release;
    const isMoving = this.#ramps.isMoving;
    let heard = -1;
    let wanted = 1;
    for (let frame = from; frame < to; frame++) {
      threshold += step[THRESHOLD_DB]!;
      ceiling += step[CEILING_DB]!;
      gain += release * (1 - gain);
      // While a peak is held, its gain needn't be calculated again.
      if (isMoving || gains[frame]! !== heard) {
        heard = gains[frame]!;
        wanted = wantedGain(gainToDb(heard) - threshold, ceiling - threshold);
      }
      if (wanted < gain) gain = wanted;
      gains[frame] = gain;
    }
    this.#gain = gain > 0.9999999 ? 1 : gain;
  }

  #turnDown(left: Float32Array, right: Float32Array, from: number, to: number, firstGain: number) {
    const step = this.#ramps.step[CEILING]!;
    let ceiling = this.#ramps.now[CEILING]!;
    let lowest = this.#lowestGain;
    for (let frame = from, index = firstGain; frame < to; frame++, index++) {
      ceiling += step;
      const gain = gains[index]!;
      if (gain < lowest) lowest = gain;
      // The gains keep the sound below the ceiling. This only catches their rounding errors.
      left[frame] = Math.min(Math.max(left[frame]! * gain, -ceiling), ceiling);
      right[frame] = Math.min(Math.max(right[frame]! * gain, -ceiling), ceiling);
    }
    this.#lowestGain = lowest;
  }
}

/** The gain for a peak `over` dB above the threshold, when the ceiling lies `room` dB above the threshold. */
function wantedGain(over: number, room: number): number {
  if (over <= 0) return 1;
  return dbToGain(over < 2 * room ? -(over ** 2) / (4 * room) : room - over);
}

/** The highest value that a sample can take without passing the ceiling. */
function highestSample(ceilingDb: number): number {
  const ceiling = 10 ** (ceilingDb / 20);
  const nearest = Math.fround(ceiling);
  return nearest > ceiling ? Math.fround(ceiling * (1 - 2 ** -23)) : nearest;
}
