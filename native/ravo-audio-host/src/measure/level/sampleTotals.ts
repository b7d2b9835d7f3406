/*
 * Gathers the peak, the clipped samples and the sums from which power, balance and correlation are
 * derived later. The totals grow with each call of `measure` and nothing here resets them, so one
 * instance serves one measurement. Having no `prepare` or `follow`, it leaves out frames before
 * and after the range.
 */
import { AUDIO_EVIDENCE_THRESHOLDS } from "@corvane/agent-contracts";
import type { Listener } from "../meter.ts";

const CLIPPED = AUDIO_EVIDENCE_THRESHOLDS.clippedSampleAbsolute;

/** Sums over all samples: what can be measured without regard to their order. */
export class SampleTotals implements Listener {
  frames = 0;
  peak = 0;
  clippedSamples = 0;
  leftSum = 0;
  rightSum = 0;
  leftEnergy = 0;
  rightEnergy = 0;
  /** The sum of each left sample times the right one, for the correlation. */
  productSum = 0;

  measure(left: Float32Array, right: Float32Array, from: number, to: number): void {
    let highest = 0;
    let leftSum = 0;
    let rightSum = 0;
    let leftEnergy = 0;
    let rightEnergy = 0;
    let productSum = 0;
    for (let frame = from; frame < to; frame++) {
      const l = left[frame];
      const r = right[frame];
      leftSum += l;
      rightSum += r;
      leftEnergy += l * l;
      rightEnergy += r * r;
      productSum += l * r;
      const level = Math.max(Math.abs(l), Math.abs(r));
      if (level > highest) highest = level;
    }
    // Only a block whose highest level reaches the threshold is searched again, as no other can
    // hold a clipped sample. A frame that clips on both sides counts twice.
    if (highest >= CLIPPED) this.clippedSamples += countClipped(left, from, to) + countClipped(right, from, to);
    if (highest > this.peak) this.peak = highest;
    this.frames += to - from;
    this.leftSum += leftSum;
    this.rightSum += rightSum;
    this.leftEnergy += leftEnergy;
    this.rightEnergy += rightEnergy;
    this.productSum += productSum;
  }

  /** The mean power of both channels. */
  get power(): number {
    // A sound on one side only thus reads 3 dB lower than the same sound on both. Before the first
    // frame the result is 0, not a division by zero.
    return (this.leftEnergy + this.rightEnergy) / (2 * Math.max(1, this.frames));
  }
}

function countClipped(channel: Float32Array, from: number, to: number): number {
  let count = 0;
  for (let frame = from; frame < to; frame++) if (Math.abs(channel[frame]) >= CLIPPED) count++;
  return count;
}
