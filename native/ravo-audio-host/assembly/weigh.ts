/**
 * The energy of a sound, weighted as the ear does by two filters in a row, for both channels at once. `numbers` are b0,
 * b1, b2, a1 and a2 of the first filter, a1 and a2 of the second, and, written back, what both remember of the left and
 * the right channel.
 */
export function weigh(left: usize, right: usize, frames: i32, numbers: usize): f64 {
  const b0 = f64x2.splat(load<f64>(numbers));
  const b1 = f64x2.splat(load<f64>(numbers, 8));
  const b2 = f64x2.splat(load<f64>(numbers, 16));
  const a1 = f64x2.splat(load<f64>(numbers, 24));
  const a2 = f64x2.splat(load<f64>(numbers, 32));
  const c1 = f64x2.splat(load<f64>(numbers, 40));
  const c2 = f64x2.splat(load<f64>(numbers, 48));
  const minusTwo = f64x2.splat(-2);
  let s1 = v128.load(numbers, 56);
  let s2 = v128.load(numbers, 72);
  let h1 = v128.load(numbers, 88);
  let h2 = v128.load(numbers, 104);
  let energy = f64x2.splat(0);
  for (let frame = 0; frame < frames; frame++) {
    const both = f64x2.replace_lane(f64x2.splat(load<f32>(left + 4 * frame)), 1, load<f32>(right + 4 * frame));
    const raised = f64x2.add(f64x2.mul(b0, both), s1);
    s1 = f64x2.add(f64x2.sub(f64x2.mul(b1, both), f64x2.mul(a1, raised)), s2);
    s2 = f64x2.sub(f64x2.mul(b2, both), f64x2.mul(a2, raised));
    const output = f64x2.add(raised, h1);
    h1 = f64x2.add(f64x2.sub(f64x2.mul(minusTwo, raised), f64x2.mul(c1, output)), h2);
    h2 = f64x2.sub(raised, f64x2.mul(c2, output));
    energy = f64x2.add(energy, f64x2.mul(output, output));
  }
  v128.store(numbers, s1, 56);
  v128.store(numbers, s2, 72);
  v128.store(numbers, h1, 88);
  v128.store(numbers, h2, 104);
  return f64x2.extract_lane(energy, 0) + f64x2.extract_lane(energy, 1);
}
