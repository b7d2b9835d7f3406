// Both channels side by side, in numbers of 64 bits: a low filter adds up many small steps.

/**
 * A filter with two states. `numbers` are how much of the input and of each state comes out, how much of each state is
 * left of itself, what the states take of one another, how much each takes of the input, then both states, left and right.
 * The next two frames are worked out at once, since each would have to wait for the one before.
 */
export function filter(left: usize, right: usize, frames: i32, numbers: usize): void {
  const outInput = load<f64>(numbers);
  const out1 = load<f64>(numbers, 8);
  const out2 = load<f64>(numbers, 16);
  const keep1 = load<f64>(numbers, 24);
  const keep2 = load<f64>(numbers, 32);
  const cross = load<f64>(numbers, 40);
  const take1 = load<f64>(numbers, 48);
  const take2 = load<f64>(numbers, 56);
  let state1 = v128.load(numbers, 64);
  let state2 = v128.load(numbers, 80);

  const outs = f64x2.splat(outInput);
  const outs1 = f64x2.splat(out1);
  const outs2 = f64x2.splat(out2);
  // Of the states now and of the first input, the second frame has:
  const later1 = f64x2.splat(out1 * keep1 + out2 * cross);
  const later2 = f64x2.splat(out2 * keep2 - out1 * cross);
  const laterInput = f64x2.splat(out1 * take1 + out2 * take2);
  // And the states after it:
  const keep11 = f64x2.splat(keep1 * keep1 - cross * cross);
  const keep12 = f64x2.splat(-cross * (keep1 + keep2));
  const keep21 = f64x2.splat(cross * (keep1 + keep2));
  const keep22 = f64x2.splat(keep2 * keep2 - cross * cross);
  const first1 = f64x2.splat(keep1 * take1 - cross * take2);
  const first2 = f64x2.splat(cross * take1 + keep2 * take2);
  const second1 = f64x2.splat(take1);
  const second2 = f64x2.splat(take2);

  let at: usize = 0;
  const pairsEnd: usize = 8 * (frames >> 1);
  for (; at < pairsEnd; at += 8) {
    const leftSound = v128.load64_zero(left + at);
    const rightSound = v128.load64_zero(right + at);
    const both = v128.shuffle<f32>(leftSound, rightSound, 0, 4, 1, 5);
    const input0 = f64x2.promote_low_f32x4(both);
    const input1 = f64x2.promote_low_f32x4(v128.shuffle<f32>(both, both, 2, 3, 2, 3));
    const output0 = f64x2.add(
      f64x2.mul(outs, input0),
      f64x2.add(f64x2.mul(outs1, state1), f64x2.mul(outs2, state2)),
    );
    const output1 = f64x2.add(
      f64x2.add(f64x2.mul(outs, input1), f64x2.mul(laterInput, input0)),
      f64x2.add(f64x2.mul(later1, state1), f64x2.mul(later2, state2)),
    );
    const new1 = f64x2.add(f64x2.mul(first1, input0), f64x2.mul(second1, input1));
    const new2 = f64x2.add(f64x2.mul(first2, input0), f64x2.mul(second2, input1));
    const next1 = f64x2.add(new1, f64x2.add(f64x2.mul(keep11, state1), f64x2.mul(keep12, state2)));
    const next2 = f64x2.add(new2, f64x2.add(f64x2.mul(keep21, state1), f64x2.mul(keep22, state2)));
    state1 = next1;
    state2 = next2;
    const heard0 = f32x4.demote_f64x2_zero(output0);
    const heard1 = f32x4.demote_f64x2_zero(output1);
    v128.store64_lane(left + at, v128.shuffle<f32>(heard0, heard1, 0, 4, 0, 4), 0);
    v128.store64_lane(right + at, v128.shuffle<f32>(heard0, heard1, 1, 5, 1, 5), 0);
  }
  if (frames & 1) {
    const input = f64x2(<f64>load<f32>(left + at), <f64>load<f32>(right + at));
    const output = f64x2.add(
      f64x2.mul(outs, input),
      f64x2.add(f64x2.mul(outs1, state1), f64x2.mul(outs2, state2)),
    );
    store<f32>(left + at, <f32>f64x2.extract_lane(output, 0));
    store<f32>(right + at, <f32>f64x2.extract_lane(output, 1));
    const crossed = f64x2.splat(cross);
    const next1 = f64x2.add(
      f64x2.mul(second1, input),
      f64x2.sub(f64x2.mul(f64x2.splat(keep1), state1), f64x2.mul(crossed, state2)),
    );
    state2 = f64x2.add(
      f64x2.mul(second2, input),
      f64x2.add(f64x2.mul(crossed, state1), f64x2.mul(f64x2.splat(keep2), state2)),
    );
    state1 = next1;
  }
  v128.store(numbers, state1, 64);
  v128.store(numbers, state2, 80);
}
