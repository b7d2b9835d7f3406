/**
 * The spectrum of a stretch of sound, the left channel as its real part and the right one as its imaginary part. `order` has
 * the frame that each place begins with, `window` its share, and `turns` the cosines and sines of all stages, in the
 * order in which they are needed.
 */
export function transform(
  left: usize,
  right: usize,
  order: usize,
  window: usize,
  real: usize,
  imaginary: usize,
  turns: usize,
  size: i32,
): void {
  const bytes: usize = size * 4;
  for (let place: usize = 0; place < bytes; place += 16) joinSamples(left, right, order, window, real, imaginary, place);
  let length: usize = 16;
  for (; length * 4 <= bytes; length *= 4) turns = joinFours(real, imaginary, turns, length, bytes);
  if (length < bytes) joinHalves(real, imaginary, turns, length);
}

// @ts-ignore: decorator
@inline
function joinSamples(
  left: usize,
  right: usize,
  order: usize,
  window: usize,
  real: usize,
  imaginary: usize,
  place: usize,
): void {
  const a: usize = load<u32>(order + place) * 4;
  const b: usize = load<u32>(order + place, 4) * 4;
  const c: usize = load<u32>(order + place, 8) * 4;
  const d: usize = load<u32>(order + place, 12) * 4;
  const aShare = load<f32>(window + place);
  const bShare = load<f32>(window + place, 4);
  const cShare = load<f32>(window + place, 8);
  const dShare = load<f32>(window + place, 12);
  const aReal = load<f32>(left + a) * aShare;
  const bReal = load<f32>(left + b) * bShare;
  const cReal = load<f32>(left + c) * cShare;
  const dReal = load<f32>(left + d) * dShare;
  const aOther = load<f32>(right + a) * aShare;
  const bOther = load<f32>(right + b) * bShare;
  const cOther = load<f32>(right + c) * cShare;
  const dOther = load<f32>(right + d) * dShare;
  const sumReal = aReal + bReal;
  const awayReal = aReal - bReal;
  const laterReal = cReal + dReal;
  const apartReal = cReal - dReal;
  const sumOther = aOther + bOther;
  const awayOther = aOther - bOther;
  const laterOther = cOther + dOther;
  const apartOther = cOther - dOther;
  store<f32>(real + place, sumReal + laterReal);
  store<f32>(real + place, awayReal + apartOther, 4);
  store<f32>(real + place, sumReal - laterReal, 8);
  store<f32>(real + place, awayReal - apartOther, 12);
  store<f32>(imaginary + place, sumOther + laterOther);
  store<f32>(imaginary + place, awayOther - apartReal, 4);
  store<f32>(imaginary + place, sumOther - laterOther, 8);
  store<f32>(imaginary + place, awayOther + apartReal, 12);
}

/** Joins four parts of `length` bytes each, again and again up to the end. The answer is where the next turns begin. */
// @ts-ignore: decorator
@inline
function joinFours(real: usize, imaginary: usize, turns: usize, length: usize, bytes: usize): usize {
  for (let start: usize = 0; start < bytes; start += length * 4) {
    let turn = turns;
    for (let a = start; a < start + length; a += 16, turn += 96) {
      const b = a + length;
      const c = b + length;
      const d = c + length;
      const bCosine = v128.load(turn);
      const bSine = v128.load(turn, 16);
      const cCosine = v128.load(turn, 32);
      const cSine = v128.load(turn, 48);
      const dCosine = v128.load(turn, 64);
      const dSine = v128.load(turn, 80);
      const aReal = v128.load(real + a);
      const aOther = v128.load(imaginary + a);
      const bReal = turnedReal(v128.load(real + b), v128.load(imaginary + b), bCosine, bSine);
      const bOther = turnedOther(v128.load(real + b), v128.load(imaginary + b), bCosine, bSine);
      const cReal = turnedReal(v128.load(real + c), v128.load(imaginary + c), cCosine, cSine);
      const cOther = turnedOther(v128.load(real + c), v128.load(imaginary + c), cCosine, cSine);
      const dReal = turnedReal(v128.load(real + d), v128.load(imaginary + d), dCosine, dSine);
      const dOther = turnedOther(v128.load(real + d), v128.load(imaginary + d), dCosine, dSine);
      const sumReal = f32x4.add(aReal, bReal);
      const sumOther = f32x4.add(aOther, bOther);
      const awayReal = f32x4.sub(aReal, bReal);
      const awayOther = f32x4.sub(aOther, bOther);
      const laterReal = f32x4.add(cReal, dReal);
      const laterOther = f32x4.add(cOther, dOther);
      const apartReal = f32x4.sub(cReal, dReal);
      const apartOther = f32x4.sub(cOther, dOther);
      v128.store(real + a, f32x4.add(sumReal, laterReal));
      v128.store(imaginary + a, f32x4.add(sumOther, laterOther));
      v128.store(real + b, f32x4.add(awayReal, apartOther));
      v128.store(imaginary + b, f32x4.sub(awayOther, apartReal));
      v128.store(real + c, f32x4.sub(sumReal, laterReal));
      v128.store(imaginary + c, f32x4.sub(sumOther, laterOther));
      v128.store(real + d, f32x4.sub(awayReal, apartOther));
      v128.store(imaginary + d, f32x4.add(awayOther, apartReal));
    }
  }
  return turns + length * 6;
}

/** For sizes that are no power of four. */
// @ts-ignore: decorator
@inline
function joinHalves(real: usize, imaginary: usize, turns: usize, length: usize): void {
  for (let a: usize = 0; a < length; a += 16, turns += 32) {
    const b = a + length;
    const cosine = v128.load(turns);
    const sine = v128.load(turns, 16);
    const aReal = v128.load(real + a);
    const aOther = v128.load(imaginary + a);
    const bReal = turnedReal(v128.load(real + b), v128.load(imaginary + b), cosine, sine);
    const bOther = turnedOther(v128.load(real + b), v128.load(imaginary + b), cosine, sine);
    v128.store(real + a, f32x4.add(aReal, bReal));
    v128.store(imaginary + a, f32x4.add(aOther, bOther));
    v128.store(real + b, f32x4.sub(aReal, bReal));
    v128.store(imaginary + b, f32x4.sub(aOther, bOther));
  }
}

// @ts-ignore: decorator
@inline
function turnedReal(real: v128, other: v128, cosine: v128, sine: v128): v128 {
  return f32x4.sub(f32x4.mul(real, cosine), f32x4.mul(other, sine));
}

// @ts-ignore: decorator
@inline
function turnedOther(real: v128, other: v128, cosine: v128, sine: v128): v128 {
  return f32x4.add(f32x4.mul(real, sine), f32x4.mul(other, cosine));
}
