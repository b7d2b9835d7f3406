// A vector has four lanes, each a number of 32 bits.

/** Four numbers from `first` on, each `step` more than the one before. */
// @ts-ignore: decorator
@inline
export function rampOf(first: f32, step: f32): v128 {
  return f32x4.add(f32x4.splat(first), f32x4.mul(f32x4.splat(step), f32x4(0, 1, 2, 3)));
}

/** The sum of each vector's own lanes, in their order. */
// @ts-ignore: decorator
@inline
export function sumsOf(a: v128, b: v128, c: v128, d: v128): v128 {
  const ab = f32x4.add(v128.shuffle<f32>(a, b, 0, 1, 4, 5), v128.shuffle<f32>(a, b, 2, 3, 6, 7));
  const cd = f32x4.add(v128.shuffle<f32>(c, d, 0, 1, 4, 5), v128.shuffle<f32>(c, d, 2, 3, 6, 7));
  return f32x4.add(v128.shuffle<f32>(ab, cd, 0, 2, 4, 6), v128.shuffle<f32>(ab, cd, 1, 3, 5, 7));
}

/** One of the lanes, of which only the first `count` are wanted: the last of those. */
// @ts-ignore: decorator
@inline
export function lastOf(count: i32, first: v128, second: v128, third: v128, fourth: v128): v128 {
  if (count >= 4) return fourth;
  if (count == 3) return third;
  return count == 2 ? second : first;
}

// @ts-ignore: decorator
@inline
export function sumOfLanes(vector: v128): f32 {
  return (
    f32x4.extract_lane(vector, 0) +
    f32x4.extract_lane(vector, 1) +
    (f32x4.extract_lane(vector, 2) + f32x4.extract_lane(vector, 3))
  );
}

// @ts-ignore: decorator
@inline
export function highestOf(vector: v128): f32 {
  const pairs = f32x4.pmax(vector, v128.shuffle<f32>(vector, vector, 2, 3, 2, 3));
  return f32x4.extract_lane(f32x4.pmax(pairs, v128.shuffle<f32>(pairs, pairs, 1, 1, 1, 1)), 0);
}

/** Writes only the first `count`, where what lies behind is still wanted. */
// @ts-ignore: decorator
@inline
export function storeFrames(to: usize, sound: v128, count: i32): void {
  if (count >= 4) {
    v128.store(to, sound);
    return;
  }
  store<f32>(to, f32x4.extract_lane(sound, 0));
  if (count > 1) store<f32>(to, f32x4.extract_lane(sound, 1), 4);
  if (count > 2) store<f32>(to, f32x4.extract_lane(sound, 2), 8);
}
