/*
 * Turns both channels down by one gain that follows their louder level. For each block the
 * detector first fills the shared `levels`, either with held peaks or with a running RMS. Then
 * stretch by stretch those levels become a wanted reduction in decibels, which attack and release
 * smooth before it is applied together with the make-up gain. Both steps have a loop in the core
 * and one here, chosen by where the buffers lie, and the state is carried over in the fields, so
 * that blocks may alternate between them.
 */
import { type CoreLoops, core, isInCore, newCoreDoubles } from "../../dsp/core.ts";
import { Ramps } from "../../dsp/ramps.ts";
import { settled } from "../../dsp/settled.ts";
import { BLOCK_FRAMES } from "../../engine/parts.ts";
import type { EffectCore } from "../effectCore.ts";
import type { DescriptorOf } from "../effectKind.ts";
import { dbToGain, gainToDb } from "./decibels.ts";
import { DynamicsMeter } from "./dynamicsMeter.ts";
import { PeakHold } from "./peakHold.ts";

/**
 * The core's loop gets the ramps in this order, as the first four `numbers`, so it can't be
 * changed here alone.
 */
const THRESHOLD = 0;
const SLOPE = 1;
const KNEE = 2;
const MAKEUP = 3;

const MAX_HOLD_SECONDS = 0.005;
const RMS_SECONDS = 0.01;

// What the detector hears, frame by frame; shared, since effects run one after the other.
const levels = newCoreDoubles(BLOCK_FRAMES);

/** For the core's loop: the ramps and their steps, attack and release, and what has been turned down so far. */
const numbers = newCoreDoubles(12);

/** Both channels get the same gain reduction, which the louder one decides. */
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
  /** The highest gain reduction in this block. */
  #mostReducedDb = 0;

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
    this.meter = new DynamicsMeter(sampleRate);
    this.#averaging = approach(RMS_SECONDS, sampleRate);
  }

  configure(descriptor: DescriptorOf<"compressor">, frames: number): void {
    const ramps = this.#ramps;
    ramps.aim(THRESHOLD, descriptor.thresholdDb);
    // Decibels of reduction per decibel above the threshold: 0.75 for ratio 4, and 0 for ratios up
    // to 1.
    ramps.aim(SLOPE, 1 - 1 / Math.max(1, descriptor.ratio));
    // The knee is a divisor in `#turnDown`, so it mustn't reach 0.
    ramps.aim(KNEE, Math.max(0.001, descriptor.kneeDb));
    ramps.aim(MAKEUP, descriptor.makeupDb);
    ramps.start(frames);
    const releaseSeconds = descriptor.releaseMs / 1000;
    this.#attack = approach(descriptor.attackMs / 1000, this.#sampleRate);
    // The release time includes the time for which a peak is held, which is one and a half spans on average.
    const holdSeconds = Math.min(MAX_HOLD_SECONDS, releaseSeconds / 10);
    // A release of 100 ms holds for 5 ms and leaves 92.5 ms here. As the hold is at most a tenth
    // of the release, at least 85 % of it remains.
    this.#release = approach(releaseSeconds - 1.5 * holdSeconds, this.#sampleRate);
    this.#peaks.setSpan(holdSeconds * this.#sampleRate);
    // A one-pole filter with its corner at f has the time constant 1 / (2 * pi * f), which is 0.32
    // ms for 500 Hz.
    this.#lowCut = approach(1 / (2 * Math.PI * descriptor.sidechainHpfHz), this.#sampleRate);
    this.#averages = descriptor.detectorMode === "rms";
    // After 12 time constants less than a hundred-thousandth of the reduction is left. A release
    // of 100 ms gives 1.3 s.
    this.tailFrames = Math.ceil((12 * releaseSeconds + 0.1) * this.#sampleRate);
  }

  process(left: Float32Array, right: Float32Array, from: number, to: number): void {
    // Must come before `#turnDown`, which overwrites the sound that is measured here.
    const loudest = this.#findLevels(left, right, from, to);
    this.#mostReducedDb = 0;
    for (let start = from; start < to; ) {
      const end = this.#ramps.corner(start, to);
      // `levels` counts from the start of the block, not of the stretch, hence the last argument.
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

  /** Measures the level of each frame and returns the highest. */
  #findLevels(left: Float32Array, right: Float32Array, from: number, to: number): number {
    // The core's loop covers listening and holding peaks, but not the average, so RMS takes the
    // path below. `#turnDown` can still use the core afterwards, as `levels` is allocated for it.
    if (core && isInCore(left, right) && !this.#averages) return this.#listenInCore(core, left, right, from, to);
    this.#listen(left, right, from, to);
    if (this.#averages) this.#average(to - from);
    else this.#peaks.hold(levels, to - from);
    let loudest = 0;
    for (let frame = 0; frame < to - from; frame++) if (levels[frame]! > loudest) loudest = levels[frame]!;
    return loudest;
  }

  #listenInCore(loops: CoreLoops, left: Float32Array, right: Float32Array, from: number, to: number): number {
    // Entry 0 is the filter's coefficient, 1 and 2 are its states, those from 3 on belong to the
    // peak hold, and 7 returns the loudest level. `#turnDown` reuses the same array, so the
    // results have to be fetched before it runs.
    numbers[0] = this.#lowCut;
    numbers[1] = this.#lowLeft;
    numbers[2] = this.#lowRight;
    this.#peaks.lend(numbers, 3);
    const leftAt = left.byteOffset + 4 * from;
    // The loops take byte offsets: 4 bytes for each sample of the sound, 8 for each level.
    loops.listen(leftAt, right.byteOffset + 4 * from, levels.byteOffset, to - from, numbers.byteOffset);
    this.#lowLeft = settled(numbers[1]!);
    this.#lowRight = settled(numbers[2]!);
    this.#peaks.takeBack(numbers, 3);
    return numbers[7]!;
  }

  /** Measures without the low frequencies, so that a bass drum doesn't make everything else duck. */
  #listen(left: Float32Array, right: Float32Array, from: number, to: number) {
    const lowCut = this.#lowCut;
    const keep = 1 - lowCut;
    let lowLeft = this.#lowLeft;
    let lowRight = this.#lowRight;
    for (let frame = from; frame < to; frame++) {
      const highLeft = left[frame]! - lowLeft;
      const highRight = right[frame]! - lowRight;
      // Written so that few operations depend on the frame before: the processor can do the others early.
      lowLeft = keep * lowLeft + lowCut * left[frame]!;
      lowRight = keep * lowRight + lowCut * right[frame]!;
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
      // Averages the squares and takes the root afterwards, so a steady sine of peak 1 settles
      // near 0.707.
      power += averaging * (levels[frame]! ** 2 - power);
      levels[frame] = Math.sqrt(power);
    }
    this.#power = settled(power);
  }

  #turnDown(left: Float32Array, right: Float32Array, from: number, to: number, firstLevel: number) {
    const { now, step } = this.#ramps;
    if (core && isInCore(left, right)) {
      for (let index = 0; index < 4; index++) {
        numbers[index] = now[index]!;
        numbers[4 + index] = step[index]!;
      }
      numbers[8] = this.#attack;
      numbers[9] = this.#release;
      numbers[10] = this.#reductionDb;
      numbers[11] = this.#mostReducedDb;
      core.turnDown(
        left.byteOffset + 4 * from,
        right.byteOffset + 4 * from,
        levels.byteOffset + 8 * firstLevel,
        to - from,
        this.#ramps.isMoving,
        numbers.byteOffset,
      );
      // Ends the release at 0, as the loop below does, instead of letting it shrink towards 0
      // forever.
      this.#reductionDb = numbers[10]! < 1e-6 ? 0 : numbers[10]!;
      this.#mostReducedDb = numbers[11]!;
      return;
    }
    let threshold = now[THRESHOLD]!;
    let slope = now[SLOPE]!;
    let knee = now[KNEE]!;
    let makeup = now[MAKEUP]!;
    let reduction = this.#reductionDb;
    let most = this.#mostReducedDb;
    const isMoving = this.#ramps.isMoving;
    // No level is negative, so the first frame of a stretch gets its reduction calculated.
    let heard = -1;
    let wanted = 0;
    for (let frame = from, level = firstLevel; frame < to; frame++, level++) {
      threshold += step[THRESHOLD]!;
      slope += step[SLOPE]!;
      knee += step[KNEE]!;
      makeup += step[MAKEUP]!;
      // While a peak is held, its gain reduction needn't be calculated again.
      if (isMoving || levels[level]! !== heard) {
        heard = levels[level]!;
        // Counts from the lower edge of the knee. With threshold -20 and knee 10, a level of -20
        // is 5 dB in. The two formulas meet at the upper edge, where both give `slope * knee / 2`.
        const intoKnee = gainToDb(heard) - threshold + knee / 2;
        if (intoKnee >= knee) wanted = slope * (intoKnee - knee / 2);
        else wanted = intoKnee > 0 ? (slope * intoKnee ** 2) / (2 * knee) : 0;
      }
      // Smoothed in decibels: attack while more reduction is wanted, release otherwise.
      reduction += (wanted > reduction ? this.#attack : this.#release) * (wanted - reduction);
      if (reduction > most) most = reduction;
      // Make-up joins only here, so neither the smoothed reduction nor the meter contains it.
      const gain = dbToGain(makeup - reduction);
      left[frame]! *= gain;
      right[frame]! *= gain;
    }
    this.#reductionDb = reduction < 1e-6 ? 0 : reduction;
    this.#mostReducedDb = most;
  }
}

/** The coefficient of a one-pole average with this time constant. */
function approach(seconds: number, sampleRate: number): number {
  // The share of the remaining distance covered in one frame, so that 63 % is covered after
  // `seconds`. For 10 ms at 48000 Hz it is about 0.0021, and for 0 seconds it is 1, an immediate
  // jump.
  return 1 - Math.exp(-1 / (seconds * sampleRate));
}
