import { highestOf, rampOf, sumOfLanes } from "./lanes";

// What is done to whole blocks of sound, left and right. Unlike in other loops, nothing behind the last frame is touched:
// a block may be made in parts.

export function silence(left: usize, right: usize, frames: i32): void {
  const bytes: usize = 4 * frames;
  let at: usize = 0;
  for (; at + 16 <= bytes; at += 16) {
    v128.store(left + at, f32x4.splat(0));
    v128.store(right + at, f32x4.splat(0));
  }
  for (; at < bytes; at += 4) {
    store<f32>(left + at, 0);
    store<f32>(right + at, 0);
  }
}

/** Adds one sound to another. */
export function add(toLeft: usize, toRight: usize, left: usize, right: usize, frames: i32): void {
  const bytes: usize = 4 * frames;
  let at: usize = 0;
  for (; at + 16 <= bytes; at += 16) {
    v128.store(toLeft + at, f32x4.add(v128.load(toLeft + at), v128.load(left + at)));
    v128.store(toRight + at, f32x4.add(v128.load(toRight + at), v128.load(right + at)));
  }
  for (; at < bytes; at += 4) {
    store<f32>(toLeft + at, load<f32>(toLeft + at) + load<f32>(left + at));
    store<f32>(toRight + at, load<f32>(toRight + at) + load<f32>(right + at));
  }
}

/** 0 for silence, and not finite as soon as one sample isn't. */
export function sumOf(left: usize, right: usize, frames: i32): f64 {
  const bytes: usize = 4 * frames;
  let sums = f32x4.splat(0);
  let at: usize = 0;
  for (; at + 16 <= bytes; at += 16) {
    sums = f32x4.add(sums, f32x4.add(f32x4.abs(v128.load(left + at)), f32x4.abs(v128.load(right + at))));
  }
  let sum = sumOfLanes(sums);
  for (; at < bytes; at += 4) sum += abs(load<f32>(left + at)) + abs(load<f32>(right + at));
  return sum;
}

/** Multiplies each side by a gain that gains its step before every frame. The answer is how loud the sound was before. */
export function fade(
  left: usize,
  right: usize,
  frames: i32,
  leftGain: f32,
  leftStep: f32,
  rightGain: f32,
  rightStep: f32,
): f32 {
  const leftChange = f32x4.splat(4 * leftStep);
  const rightChange = f32x4.splat(4 * rightStep);
  let leftGains = rampOf(leftGain + leftStep, leftStep);
  let rightGains = rampOf(rightGain + rightStep, rightStep);
  let peaks = f32x4.splat(0);
  let frame = 0;
  for (; frame + 4 <= frames; frame += 4) {
    const leftSound = v128.load(left + 4 * frame);
    const rightSound = v128.load(right + 4 * frame);
    peaks = f32x4.pmax(peaks, f32x4.pmax(f32x4.abs(leftSound), f32x4.abs(rightSound)));
    v128.store(left + 4 * frame, f32x4.mul(leftSound, leftGains));
    v128.store(right + 4 * frame, f32x4.mul(rightSound, rightGains));
    leftGains = f32x4.add(leftGains, leftChange);
    rightGains = f32x4.add(rightGains, rightChange);
  }
  let peak = highestOf(peaks);
  for (; frame < frames; frame++) {
    const leftSound = load<f32>(left + 4 * frame);
    const rightSound = load<f32>(right + 4 * frame);
    peak = max(peak, max(abs(leftSound), abs(rightSound)));
    store<f32>(left + 4 * frame, leftSound * (leftGain + <f32>(frame + 1) * leftStep));
    store<f32>(right + 4 * frame, rightSound * (rightGain + <f32>(frame + 1) * rightStep));
  }
  return peak;
}

/** Writes the highest sample and the sum of all squares to `result`. */
export function measure(left: usize, right: usize, frames: i32, result: usize): void {
  let peaks = f32x4.splat(0);
  let powers = f32x4.splat(0);
  let frame = 0;
  for (; frame + 4 <= frames; frame += 4) {
    const leftSound = v128.load(left + 4 * frame);
    const rightSound = v128.load(right + 4 * frame);
    peaks = f32x4.pmax(peaks, f32x4.pmax(f32x4.abs(leftSound), f32x4.abs(rightSound)));
    powers = f32x4.add(
      powers,
      f32x4.add(f32x4.mul(leftSound, leftSound), f32x4.mul(rightSound, rightSound)),
    );
  }
  let peak = highestOf(peaks);
  let power = sumOfLanes(powers);
  for (; frame < frames; frame++) {
    const leftSound = load<f32>(left + 4 * frame);
    const rightSound = load<f32>(right + 4 * frame);
    peak = max(peak, max(abs(leftSound), abs(rightSound)));
    power += leftSound * leftSound + rightSound * rightSound;
  }
  store<f64>(result, peak);
  store<f64>(result + 8, power);
}

/** Adds a sound at its own level for each frame, and to each side what that side gets of both channels. */
export function place(
  left: usize,
  right: usize,
  levels: usize,
  toLeft: usize,
  toRight: usize,
  frames: i32,
  leftToLeft: f32,
  leftToRight: f32,
  rightToLeft: f32,
  rightToRight: f32,
): void {
  const bytes: usize = 4 * frames;
  let at: usize = 0;
  for (; at + 16 <= bytes; at += 16) {
    const level = v128.load(levels + at);
    const leftSound = f32x4.mul(v128.load(left + at), level);
    const rightSound = f32x4.mul(v128.load(right + at), level);
    const newLeft = f32x4.add(
      f32x4.mul(leftSound, f32x4.splat(leftToLeft)),
      f32x4.mul(rightSound, f32x4.splat(rightToLeft)),
    );
    const newRight = f32x4.add(
      f32x4.mul(leftSound, f32x4.splat(leftToRight)),
      f32x4.mul(rightSound, f32x4.splat(rightToRight)),
    );
    v128.store(toLeft + at, f32x4.add(v128.load(toLeft + at), newLeft));
    v128.store(toRight + at, f32x4.add(v128.load(toRight + at), newRight));
  }
  for (; at < bytes; at += 4) {
    const leftSound = load<f32>(left + at) * load<f32>(levels + at);
    const rightSound = load<f32>(right + at) * load<f32>(levels + at);
    const newLeft = leftSound * leftToLeft + rightSound * rightToLeft;
    const newRight = leftSound * leftToRight + rightSound * rightToRight;
    store<f32>(toLeft + at, load<f32>(toLeft + at) + newLeft);
    store<f32>(toRight + at, load<f32>(toRight + at) + newRight);
  }
}

export function copy(left: usize, right: usize, toLeft: usize, toRight: usize, frames: i32): void {
  const bytes: usize = 4 * frames;
  let at: usize = 0;
  for (; at + 16 <= bytes; at += 16) {
    v128.store(toLeft + at, v128.load(left + at));
    v128.store(toRight + at, v128.load(right + at));
  }
  for (; at < bytes; at += 4) {
    store<f32>(toLeft + at, load<f32>(left + at));
    store<f32>(toRight + at, load<f32>(right + at));
  }
}

/** Puts a share of another sound in the place of the same share of this one. The share gains its step before every frame. */
export function blend(
  left: usize,
  right: usize,
  otherLeft: usize,
  otherRight: usize,
  frames: i32,
  share: f32,
  step: f32,
): void {
  const change = f32x4.splat(4 * step);
  const one = f32x4.splat(1);
  let shares = rampOf(share + step, step);
  let frame = 0;
  for (; frame + 4 <= frames; frame += 4) {
    const at = 4 * frame;
    const rest = f32x4.sub(one, shares);
    const newLeft = f32x4.mul(shares, v128.load(otherLeft + at));
    const newRight = f32x4.mul(shares, v128.load(otherRight + at));
    v128.store(left + at, f32x4.add(f32x4.mul(rest, v128.load(left + at)), newLeft));
    v128.store(right + at, f32x4.add(f32x4.mul(rest, v128.load(right + at)), newRight));
    shares = f32x4.add(shares, change);
  }
  for (; frame < frames; frame++) {
    const at = 4 * frame;
    const part = share + <f32>(frame + 1) * step;
    store<f32>(left + at, (1 - part) * load<f32>(left + at) + part * load<f32>(otherLeft + at));
    store<f32>(right + at, (1 - part) * load<f32>(right + at) + part * load<f32>(otherRight + at));
  }
}

/** Gives a sound so much of what both sides have in common, and of what they don't. */
export function widen(
  left: usize,
  right: usize,
  toLeft: usize,
  toRight: usize,
  frames: i32,
  mid: f32,
  midStep: f32,
  side: f32,
  sideStep: f32,
): void {
  const midChange = f32x4.splat(4 * midStep);
  const sideChange = f32x4.splat(4 * sideStep);
  let mids = rampOf(mid + midStep, midStep);
  let sides = rampOf(side + sideStep, sideStep);
  let frame = 0;
  for (; frame + 4 <= frames; frame += 4) {
    const at = 4 * frame;
    const leftSound = v128.load(left + at);
    const rightSound = v128.load(right + at);
    const both = f32x4.mul(mids, f32x4.add(leftSound, rightSound));
    const apart = f32x4.mul(sides, f32x4.sub(leftSound, rightSound));
    v128.store(toLeft + at, f32x4.add(both, apart));
    v128.store(toRight + at, f32x4.sub(both, apart));
    mids = f32x4.add(mids, midChange);
    sides = f32x4.add(sides, sideChange);
  }
  for (; frame < frames; frame++) {
    const at = 4 * frame;
    const both = (mid + <f32>(frame + 1) * midStep) * (load<f32>(left + at) + load<f32>(right + at));
    const apart = (side + <f32>(frame + 1) * sideStep) * (load<f32>(left + at) - load<f32>(right + at));
    store<f32>(toLeft + at, both + apart);
    store<f32>(toRight + at, both - apart);
  }
}

/** Lets a sound pass through a ring, out of which it comes so many frames later. */
export function hold(
  ringLeft: usize,
  ringRight: usize,
  mask: i32,
  position: i32,
  distance: i32,
  left: usize,
  right: usize,
  toLeft: usize,
  toRight: usize,
  frames: i32,
): void {
  putInto(ringLeft, mask, position, left, frames);
  putInto(ringRight, mask, position, right, frames);
  takeFrom(ringLeft, mask, position - distance, toLeft, frames);
  takeFrom(ringRight, mask, position - distance, toRight, frames);
}

function putInto(ring: usize, mask: i32, position: i32, sound: usize, frames: i32): void {
  const at = position & mask;
  const beforeEnd = min(frames, mask + 1 - at);
  memory.copy(ring + 4 * at, sound, 4 * beforeEnd);
  if (beforeEnd < frames) memory.copy(ring, sound + 4 * beforeEnd, 4 * (frames - beforeEnd));
}

function takeFrom(ring: usize, mask: i32, position: i32, sound: usize, frames: i32): void {
  const at = position & mask;
  const beforeEnd = min(frames, mask + 1 - at);
  memory.copy(sound, ring + 4 * at, 4 * beforeEnd);
  if (beforeEnd < frames) memory.copy(sound + 4 * beforeEnd, ring, 4 * (frames - beforeEnd));
}
