/** What each of four neighbouring frames counts for a sound that lies on a curve through them, on the way from the second to the third. */
// @ts-ignore: decorator
@inline
export function weightsAt(part: f32): v128 {
  const parts = f32x4.splat(part);
  let weights = f32x4.mul(parts, f32x4(-0.5, 1.5, -1.5, 0.5));
  weights = f32x4.mul(parts, f32x4.add(weights, f32x4(1, -2.5, 2, -0.5)));
  weights = f32x4.mul(parts, f32x4.add(weights, f32x4(-0.5, 0, 0.5, 0)));
  return f32x4.add(weights, f32x4(0, 1, 0, 0));
}
