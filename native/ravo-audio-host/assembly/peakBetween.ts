import { highestOf } from "./lanes";

/** How many samples lie on each side of the place that is looked at. */
const REACH = 8;

/**
 * The highest level at a quarter, a half and three quarters of the way between samples. `sound` begins so many samples
 * earlier as the filter has taps but one. `taps` are, for each pair of samples at the same distance, its share at the half,
 * what is common to both quarters, and what one adds and the other takes away.
 */
export function peakBetween(sound: usize, frames: i32, taps: usize): f32 {
  let highest = f32x4.splat(0);
  for (let frame = 0; frame < frames; frame += 4) {
    const first = sound + 4 * frame;
    let half = f32x4.splat(0);
    let common = f32x4.splat(0);
    let apart = f32x4.splat(0);
    for (let tap = 0; tap < REACH; tap++) {
      const before = v128.load(first + 4 * tap);
      const after = v128.load(first + 4 * (2 * REACH - 1 - tap));
      const sum = f32x4.add(before, after);
      const shares = taps + 12 * tap;
      half = f32x4.add(half, f32x4.mul(sum, f32x4.splat(load<f32>(shares))));
      common = f32x4.add(common, f32x4.mul(sum, f32x4.splat(load<f32>(shares, 4))));
      apart = f32x4.add(apart, f32x4.mul(f32x4.sub(before, after), f32x4.splat(load<f32>(shares, 8))));
    }
    let levels = f32x4.pmax(f32x4.abs(half), f32x4.add(f32x4.abs(common), f32x4.abs(apart)));
    const left = frames - frame;
    if (left < 4) levels = v128.and(levels, i32x4.lt_s(i32x4(0, 1, 2, 3), i32x4.splat(left)));
    highest = f32x4.pmax(highest, levels);
  }
  return highestOf(highest);
}
