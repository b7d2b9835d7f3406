import { sumsOf } from "./lanes";

// Places in the recording are counted in parts of a frame, so small that no rounding can be heard.
const PART_BITS = 44;
const FRAME: f64 = <f64>(<i64>1 << PART_BITS);
const HALF: i64 = <i64>1 << (PART_BITS - 1);
const PARTS: i64 = (<i64>1 << PART_BITS) - 1;

/**
 * Recorded sound between its frames, for both channels. A kernel has a row of weights for each phase, `rowBytes` long;
 * the first frame that a row weighs lies `before` frames in front of the place. Makes four frames at a time, and so up
 * to three more than it is asked for.
 */
export function interpolate(
  weights: usize,
  rowBytes: i32,
  phases: i32,
  before: i32,
  sourceLeft: usize,
  sourceRight: usize,
  position: f64,
  step: f64,
  left: usize,
  right: usize,
  frames: i32,
): void {
  const partsPerStep = <i64>Math.round(step * FRAME);
  let at = <i64>Math.round(position * FRAME);
  for (let frame = 0; frame < frames; frame += 4) {
    let left0 = f32x4.splat(0);
    let left1 = f32x4.splat(0);
    let left2 = f32x4.splat(0);
    let left3 = f32x4.splat(0);
    let right0 = f32x4.splat(0);
    let right1 = f32x4.splat(0);
    let right2 = f32x4.splat(0);
    let right3 = f32x4.splat(0);

    const row0 = rowAt(weights, rowBytes, phases, at);
    const from0 = bytesTo(at, before);
    at += partsPerStep;
    const row1 = rowAt(weights, rowBytes, phases, at);
    const from1 = bytesTo(at, before);
    at += partsPerStep;
    const row2 = rowAt(weights, rowBytes, phases, at);
    const from2 = bytesTo(at, before);
    at += partsPerStep;
    const row3 = rowAt(weights, rowBytes, phases, at);
    const from3 = bytesTo(at, before);
    at += partsPerStep;

    // Eight taps at a time: the second half costs no addresses of its own.
    for (let tap = 0; tap < rowBytes; tap += 32) {
      let weights0 = v128.load(row0 + tap);
      let weights1 = v128.load(row1 + tap);
      let weights2 = v128.load(row2 + tap);
      let weights3 = v128.load(row3 + tap);
      left0 = f32x4.add(left0, f32x4.mul(weights0, v128.load(sourceLeft + from0 + tap)));
      left1 = f32x4.add(left1, f32x4.mul(weights1, v128.load(sourceLeft + from1 + tap)));
      left2 = f32x4.add(left2, f32x4.mul(weights2, v128.load(sourceLeft + from2 + tap)));
      left3 = f32x4.add(left3, f32x4.mul(weights3, v128.load(sourceLeft + from3 + tap)));
      right0 = f32x4.add(right0, f32x4.mul(weights0, v128.load(sourceRight + from0 + tap)));
      right1 = f32x4.add(right1, f32x4.mul(weights1, v128.load(sourceRight + from1 + tap)));
      right2 = f32x4.add(right2, f32x4.mul(weights2, v128.load(sourceRight + from2 + tap)));
      right3 = f32x4.add(right3, f32x4.mul(weights3, v128.load(sourceRight + from3 + tap)));
      weights0 = v128.load(row0 + tap, 16);
      weights1 = v128.load(row1 + tap, 16);
      weights2 = v128.load(row2 + tap, 16);
      weights3 = v128.load(row3 + tap, 16);
      left0 = f32x4.add(left0, f32x4.mul(weights0, v128.load(sourceLeft + from0 + tap, 16)));
      left1 = f32x4.add(left1, f32x4.mul(weights1, v128.load(sourceLeft + from1 + tap, 16)));
      left2 = f32x4.add(left2, f32x4.mul(weights2, v128.load(sourceLeft + from2 + tap, 16)));
      left3 = f32x4.add(left3, f32x4.mul(weights3, v128.load(sourceLeft + from3 + tap, 16)));
      right0 = f32x4.add(right0, f32x4.mul(weights0, v128.load(sourceRight + from0 + tap, 16)));
      right1 = f32x4.add(right1, f32x4.mul(weights1, v128.load(sourceRight + from1 + tap, 16)));
      right2 = f32x4.add(right2, f32x4.mul(weights2, v128.load(sourceRight + from2 + tap, 16)));
      right3 = f32x4.add(right3, f32x4.mul(weights3, v128.load(sourceRight + from3 + tap, 16)));
    }
    v128.store(left + 4 * frame, sumsOf(left0, left1, left2, left3));
    v128.store(right + 4 * frame, sumsOf(right0, right1, right2, right3));
  }
}

/** The row of the phase that lies next to a place. */
// @ts-ignore: decorator
@inline
function rowAt(weights: usize, rowBytes: i32, phases: i32, at: i64): usize {
  const phase = <i32>(((at & PARTS) * phases + HALF) >> PART_BITS);
  return weights + phase * rowBytes;
}

// @ts-ignore: decorator
@inline
function bytesTo(at: i64, before: i32): usize {
  return 4 * (<i32>(at >> PART_BITS) - before);
}
