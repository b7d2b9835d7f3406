import { rampOf } from "./lanes";

// The voices of the synthesizer, in stretches: the middle and the side are numbers of 64 bits that all parts of a voice
// add to. A wavetable has two numbers of 32 bits for each place: the sample, and its distance to the next one as a
// factor for the phase's fraction.

/** Adds a waveform to the middle. */
export function drawWave(
  table: usize,
  shift: i32,
  fraction: i32,
  phase: i32,
  step: i32,
  middle: usize,
  frames: i32,
  level: f32,
  levelStep: f32,
): void {
  const stepOfFour = i32x4.splat(4 * step);
  const change = f32x4.splat(4 * levelStep);
  let phases = phasesFrom(phase, step);
  let levels = rampOf(level + levelStep, levelStep);
  for (let frame = 0; frame < frames; frame += 4) {
    const sound = f32x4.mul(levels, samplesAt(table, shift, fraction, phases));
    addFrames(middle + 8 * frame, sound, frames - frame);
    phases = i32x4.add(phases, stepOfFour);
    levels = f32x4.add(levels, change);
  }
}

/** Adds one that is a little higher and one that is a little lower, and to the side what parts them. */
export function drawPair(
  table: usize,
  shift: i32,
  fraction: i32,
  upper: i32,
  upperStep: i32,
  lower: i32,
  lowerStep: i32,
  middle: usize,
  side: usize,
  frames: i32,
  level: f32,
  levelStep: f32,
  width: f32,
  widthStep: f32,
): void {
  const upperStepOfFour = i32x4.splat(4 * upperStep);
  const lowerStepOfFour = i32x4.splat(4 * lowerStep);
  const levelChange = f32x4.splat(4 * levelStep);
  const widthChange = f32x4.splat(4 * widthStep);
  let uppers = phasesFrom(upper, upperStep);
  let lowers = phasesFrom(lower, lowerStep);
  let levels = rampOf(level + levelStep, levelStep);
  let widths = rampOf(width + widthStep, widthStep);
  for (let frame = 0; frame < frames; frame += 4) {
    const high = samplesAt(table, shift, fraction, uppers);
    const low = samplesAt(table, shift, fraction, lowers);
    addFrames(middle + 8 * frame, f32x4.mul(levels, f32x4.add(high, low)), frames - frame);
    addFrames(side + 8 * frame, f32x4.mul(widths, f32x4.sub(low, high)), frames - frame);
    uppers = i32x4.add(uppers, upperStepOfFour);
    lowers = i32x4.add(lowers, lowerStepOfFour);
    levels = f32x4.add(levels, levelChange);
    widths = f32x4.add(widths, widthChange);
  }
}

// @ts-ignore: decorator
@inline
function phasesFrom(phase: i32, step: i32): v128 {
  return i32x4.add(i32x4.splat(phase), i32x4.mul(i32x4.splat(step), i32x4(0, 1, 2, 3)));
}

// @ts-ignore: decorator
@inline
function samplesAt(table: usize, shift: i32, fraction: i32, phases: v128): v128 {
  // Always an even place, of 4 bytes each.
  const places = i32x4.shl(v128.and(i32x4.shr_u(phases, shift), i32x4.splat(0xff_fffe)), 2);
  let first = v128.load64_zero(table + i32x4.extract_lane(places, 0));
  first = v128.load64_lane(table + i32x4.extract_lane(places, 1), first, 1);
  let second = v128.load64_zero(table + i32x4.extract_lane(places, 2));
  second = v128.load64_lane(table + i32x4.extract_lane(places, 3), second, 1);
  const samples = v128.shuffle<f32>(first, second, 0, 2, 4, 6);
  const slopes = v128.shuffle<f32>(first, second, 1, 3, 5, 7);
  const parts = f32x4.convert_i32x4_s(v128.and(phases, i32x4.splat(fraction)));
  return f32x4.add(samples, f32x4.mul(parts, slopes));
}

/** Adds four numbers of 32 bits to numbers of 64, or as many of them as are wanted. */
// @ts-ignore: decorator
@inline
function addFrames(to: usize, sound: v128, count: i32): void {
  const first = f64x2.promote_low_f32x4(sound);
  const second = f64x2.promote_low_f32x4(v128.shuffle<f32>(sound, sound, 2, 3, 2, 3));
  if (count >= 4) {
    v128.store(to, f64x2.add(v128.load(to), first));
    v128.store(to, f64x2.add(v128.load(to, 16), second), 16);
    return;
  }
  store<f64>(to, load<f64>(to) + f64x2.extract_lane(first, 0));
  if (count > 1) store<f64>(to, load<f64>(to, 8) + f64x2.extract_lane(first, 1), 8);
  if (count > 2) store<f64>(to, load<f64>(to, 16) + f64x2.extract_lane(second, 0), 16);
}

/**
 * The filter of a voice, for middle and side at once. `numbers` are its turn, coupling and shrinking and how much is
 * heard of input, band and low part, as they are before the stretch; the same six as they are to be at its end; then band
 * and low part of its state.
 */
export function filterVoice(middle: usize, side: usize, frames: i32, numbers: usize): void {
  let isSteady = true;
  for (let at: usize = 0; at < 48; at += 8) {
    if (load<f64>(numbers + at) != load<f64>(numbers + at, 48)) isSteady = false;
  }
  if (isSteady) runFilter(middle, side, frames, numbers, false);
  else runFilter(middle, side, frames, numbers, true);
}

// @ts-ignore: decorator
@inline
function runFilter(middle: usize, side: usize, frames: i32, numbers: usize, moves: bool): void {
  const one = f64x2.splat(1);
  let turn = f64x2.splat(load<f64>(numbers));
  let coupling = f64x2.splat(load<f64>(numbers, 8));
  let shrinking = f64x2.splat(load<f64>(numbers, 16));
  let input = f64x2.splat(load<f64>(numbers, 24));
  let band = f64x2.splat(load<f64>(numbers, 32));
  let low = f64x2.splat(load<f64>(numbers, 40));
  const turnStep = stepOf(numbers, frames);
  const couplingStep = stepOf(numbers + 8, frames);
  const shrinkingStep = stepOf(numbers + 16, frames);
  const inputStep = stepOf(numbers + 24, frames);
  const bandStep = stepOf(numbers + 32, frames);
  const lowStep = stepOf(numbers + 40, frames);
  let bandState = v128.load(numbers, 96);
  let lowState = v128.load(numbers, 112);
  for (let frame = 0; frame < frames; frame++) {
    if (moves) {
      turn = f64x2.add(turn, turnStep);
      coupling = f64x2.add(coupling, couplingStep);
      shrinking = f64x2.add(shrinking, shrinkingStep);
      input = f64x2.add(input, inputStep);
      band = f64x2.add(band, bandStep);
      low = f64x2.add(low, lowStep);
    }
    const at = 8 * frame;
    const sound = v128.load64_lane(side + at, v128.load64_zero(middle + at), 1);
    // Each frame waits for the states of the one before: all that doesn't need them is added last.
    const nextBand = f64x2.add(
      f64x2.sub(f64x2.mul(turn, bandState), f64x2.mul(coupling, lowState)),
      f64x2.mul(coupling, sound),
    );
    const nextLow = f64x2.add(
      f64x2.add(f64x2.mul(coupling, bandState), f64x2.mul(f64x2.sub(one, shrinking), lowState)),
      f64x2.mul(shrinking, sound),
    );
    const heard = f64x2.add(
      f64x2.mul(input, sound),
      f64x2.add(
        f64x2.mul(band, f64x2.add(bandState, nextBand)),
        f64x2.mul(low, f64x2.add(lowState, nextLow)),
      ),
    );
    v128.store64_lane(middle + at, heard, 0);
    v128.store64_lane(side + at, heard, 1);
    bandState = nextBand;
    lowState = nextLow;
  }
  v128.store(numbers, bandState, 96);
  v128.store(numbers, lowState, 112);
}

// @ts-ignore: decorator
@inline
function stepOf(numbers: usize, frames: i32): v128 {
  return f64x2.splat((load<f64>(numbers, 48) - load<f64>(numbers)) / <f64>frames);
}

/** Adds a voice's sound to both sides, at gains that gain their steps before every frame, and leaves silence behind. */
export function releaseVoice(
  middle: usize,
  side: usize,
  left: usize,
  right: usize,
  frames: i32,
  leftGain: f64,
  leftStep: f64,
  rightGain: f64,
  rightStep: f64,
): void {
  const silence = f64x2.splat(0);
  const leftChange = f64x2.splat(2 * leftStep);
  const rightChange = f64x2.splat(2 * rightStep);
  let leftGains = f64x2(leftGain + leftStep, leftGain + 2 * leftStep);
  let rightGains = f64x2(rightGain + rightStep, rightGain + 2 * rightStep);
  for (let frame = 0; frame < frames; frame += 2) {
    const at = 8 * frame;
    const both = v128.load(middle + at);
    const apart = v128.load(side + at);
    v128.store(middle + at, silence);
    v128.store(side + at, silence);
    const leftSound = f32x4.demote_f64x2_zero(f64x2.mul(leftGains, f64x2.add(both, apart)));
    const rightSound = f32x4.demote_f64x2_zero(f64x2.mul(rightGains, f64x2.sub(both, apart)));
    leftGains = f64x2.add(leftGains, leftChange);
    rightGains = f64x2.add(rightGains, rightChange);
    const leftAt = left + 4 * frame;
    const rightAt = right + 4 * frame;
    if (frame + 1 < frames) {
      v128.store64_lane(leftAt, f32x4.add(v128.load64_zero(leftAt), leftSound), 0);
      v128.store64_lane(rightAt, f32x4.add(v128.load64_zero(rightAt), rightSound), 0);
    } else {
      store<f32>(leftAt, load<f32>(leftAt) + f32x4.extract_lane(leftSound, 0));
      store<f32>(rightAt, load<f32>(rightAt) + f32x4.extract_lane(rightSound, 0));
    }
  }
}
