import { weightsAt } from "./curve";
import { lastOf, rampOf, storeFrames } from "./lanes";

// Eight delay lines that feed one another. What is known of them comes in a list of numbers of 64 bits, in this order:
// for each line how much it takes in, for each how much its damping keeps, how much the whole takes in; what each of
// these gains with every frame; for each line where it sways from, where to, its length in seconds, and its damped
// sound, which is written back; the size, the next size, how far the lines have come from one to the other before and
// after the stretch, and the sample rate.
const LINES: i32 = 8;
const KEEP: i32 = LINES;
const INPUT: i32 = 2 * LINES;
const STEPS: i32 = 2 * LINES + 1;
const SWAYS: i32 = 2 * STEPS;
const NEXT_SWAYS: i32 = SWAYS + LINES;
const SECONDS: i32 = NEXT_SWAYS + LINES;
const DAMPED: i32 = SECONDS + LINES;
const SIZE: i32 = DAMPED + LINES;
const NEXT_SIZE: i32 = SIZE + 1;
const RESIZED: i32 = SIZE + 2;
const NEXT_RESIZED: i32 = SIZE + 3;
const SAMPLE_RATE: i32 = SIZE + 4;

/** Some settings move in straight lines over so many frames. */
const STRETCH_FRAMES: i32 = 64;
/** A line's frames lie in its ring, and so many of its first ones behind its end once more. */
const MARGIN: i32 = 8;
/** Of what a line gives; a little more than a stretch, since four frames are made at a time. */
const OUTPUT_BYTES: i32 = 4 * (STRETCH_FRAMES + 4);

const SHARE: f32 = 0.35355339059327373;
const EARLY: f32 = 0.5;

/** Replaces both channels' sound by what comes out of the lines, for a part of the stretch that begins `gone` frames in. */
export function reverberate(
  ring: usize,
  lineFrames: i32,
  settings: usize,
  outputs: usize,
  position: i32,
  gone: i32,
  left: usize,
  right: usize,
  frames: i32,
): void {
  for (let line = 0; line < LINES; line++) {
    const start = ring + 4 * line * (lineFrames + MARGIN);
    const output = outputs + line * OUTPUT_BYTES;
    memory.fill(output, 0, OUTPUT_BYTES);
    addLine(start, lineFrames, settings, line, false, position - gone, gone, output, frames);
    if (numberAt(settings, NEXT_RESIZED) > 0) {
      addLine(start, lineFrames, settings, line, true, position - gone, gone, output, frames);
    }
  }
  damp(settings, 0, outputs, frames);
  damp(settings, 4, outputs, frames);
  mix(ring, lineFrames, settings, outputs, position, left, right, frames);
}

/** Four frames of the line make each new one, on a curve through them. */
function addLine(
  start: usize,
  lineFrames: i32,
  settings: usize,
  line: i32,
  isComing: bool,
  position: i32,
  gone: i32,
  output: usize,
  frames: i32,
): void {
  const size = numberAt(settings, isComing ? NEXT_SIZE : SIZE);
  const resized = numberAt(settings, RESIZED);
  const nextResized = numberAt(settings, NEXT_RESIZED);
  const level = isComing ? resized : 1 - resized;
  const nextLevel = isComing ? nextResized : 1 - nextResized;
  const rate = numberAt(settings, SAMPLE_RATE);
  const sway = numberAt(settings, SWAYS + line);
  const place = <f64>position - (numberAt(settings, SECONDS + line) * size + sway) * rate;
  const whole = Math.floor(place);
  const part = place - whole;
  const nextPart = part - (numberAt(settings, NEXT_SWAYS + line) - sway) * rate;

  // What each of the four counts, now and at the end of the stretch.
  const first = f32x4.mul(f32x4.splat(<f32>level), weightsAt(<f32>part));
  const last = f32x4.mul(f32x4.splat(<f32>nextLevel), weightsAt(<f32>nextPart));
  const steps = f32x4.mul(f32x4.sub(last, first), f32x4.splat(1 / <f32>STRETCH_FRAMES));
  const now = f32x4.add(first, f32x4.mul(f32x4.splat(<f32>gone), steps));
  let weights0 = rampOf(f32x4.extract_lane(now, 0), f32x4.extract_lane(steps, 0));
  let weights1 = rampOf(f32x4.extract_lane(now, 1), f32x4.extract_lane(steps, 1));
  let weights2 = rampOf(f32x4.extract_lane(now, 2), f32x4.extract_lane(steps, 2));
  let weights3 = rampOf(f32x4.extract_lane(now, 3), f32x4.extract_lane(steps, 3));
  const changes = f32x4.mul(steps, f32x4.splat(4));
  const change0 = v128.shuffle<f32>(changes, changes, 0, 0, 0, 0);
  const change1 = v128.shuffle<f32>(changes, changes, 1, 1, 1, 1);
  const change2 = v128.shuffle<f32>(changes, changes, 2, 2, 2, 2);
  const change3 = v128.shuffle<f32>(changes, changes, 3, 3, 3, 3);
  const oldest = <i32>whole + gone - 1;
  for (let frame = 0; frame < frames; frame += 4) {
    const from = start + 4 * ((oldest + frame) & (lineFrames - 1));
    const older = f32x4.add(
      f32x4.mul(weights0, v128.load(from)),
      f32x4.mul(weights1, v128.load(from, 4)),
    );
    const newer = f32x4.add(
      f32x4.mul(weights2, v128.load(from, 8)),
      f32x4.mul(weights3, v128.load(from, 12)),
    );
    const to = output + 4 * frame;
    v128.store(to, f32x4.add(v128.load(to), f32x4.add(older, newer)));
    weights0 = f32x4.add(weights0, change0);
    weights1 = f32x4.add(weights1, change1);
    weights2 = f32x4.add(weights2, change2);
    weights3 = f32x4.add(weights3, change3);
  }
}

/** Four lines side by side, since each frame has to wait for the one before. */
function damp(settings: usize, line: i32, outputs: usize, frames: i32): void {
  let take = fourAt(settings, line);
  let keep = fourAt(settings, KEEP + line);
  const takeStep = fourAt(settings, STEPS + line);
  const keepStep = fourAt(settings, STEPS + KEEP + line);
  let damped = fourAt(settings, DAMPED + line);
  const row0 = outputs + line * OUTPUT_BYTES;
  const row1 = row0 + OUTPUT_BYTES;
  const row2 = row1 + OUTPUT_BYTES;
  const row3 = row2 + OUTPUT_BYTES;
  for (let frame = 0; frame < frames; frame += 4) {
    const at = 4 * frame;
    // Turned round: a vector holds one frame of all four lines instead of four frames of one.
    const a = v128.load(row0 + at);
    const b = v128.load(row1 + at);
    const c = v128.load(row2 + at);
    const d = v128.load(row3 + at);
    const ab = v128.shuffle<f32>(a, b, 0, 4, 1, 5);
    const cd = v128.shuffle<f32>(c, d, 0, 4, 1, 5);
    const ab2 = v128.shuffle<f32>(a, b, 2, 6, 3, 7);
    const cd2 = v128.shuffle<f32>(c, d, 2, 6, 3, 7);
    take = f32x4.add(take, takeStep);
    keep = f32x4.add(keep, keepStep);
    const damped0 = f32x4.add(
      f32x4.mul(take, v128.shuffle<f32>(ab, cd, 0, 1, 4, 5)),
      f32x4.mul(keep, damped),
    );
    take = f32x4.add(take, takeStep);
    keep = f32x4.add(keep, keepStep);
    const damped1 = f32x4.add(
      f32x4.mul(take, v128.shuffle<f32>(ab, cd, 2, 3, 6, 7)),
      f32x4.mul(keep, damped0),
    );
    take = f32x4.add(take, takeStep);
    keep = f32x4.add(keep, keepStep);
    const damped2 = f32x4.add(
      f32x4.mul(take, v128.shuffle<f32>(ab2, cd2, 0, 1, 4, 5)),
      f32x4.mul(keep, damped1),
    );
    take = f32x4.add(take, takeStep);
    keep = f32x4.add(keep, keepStep);
    const damped3 = f32x4.add(
      f32x4.mul(take, v128.shuffle<f32>(ab2, cd2, 2, 3, 6, 7)),
      f32x4.mul(keep, damped2),
    );
    damped = lastOf(frames - frame, damped0, damped1, damped2, damped3);
    const first = v128.shuffle<f32>(damped0, damped1, 0, 4, 1, 5);
    const second = v128.shuffle<f32>(damped2, damped3, 0, 4, 1, 5);
    const first2 = v128.shuffle<f32>(damped0, damped1, 2, 6, 3, 7);
    const second2 = v128.shuffle<f32>(damped2, damped3, 2, 6, 3, 7);
    v128.store(row0 + at, v128.shuffle<f32>(first, second, 0, 1, 4, 5));
    v128.store(row1 + at, v128.shuffle<f32>(first, second, 2, 3, 6, 7));
    v128.store(row2 + at, v128.shuffle<f32>(first2, second2, 0, 1, 4, 5));
    v128.store(row3 + at, v128.shuffle<f32>(first2, second2, 2, 3, 6, 7));
  }
  store<f64>(settings + 8 * (DAMPED + line), f32x4.extract_lane(damped, 0));
  store<f64>(settings + 8 * (DAMPED + line + 1), f32x4.extract_lane(damped, 1));
  store<f64>(settings + 8 * (DAMPED + line + 2), f32x4.extract_lane(damped, 2));
  store<f64>(settings + 8 * (DAMPED + line + 3), f32x4.extract_lane(damped, 3));
}

/** Every line takes in a share of all the others, as a Hadamard matrix deals them out, which keeps the energy. */
function mix(
  ring: usize,
  lineFrames: i32,
  settings: usize,
  outputs: usize,
  position: i32,
  left: usize,
  right: usize,
  frames: i32,
): void {
  const lineBytes = 4 * (lineFrames + MARGIN);
  const inputStep = <f32>numberAt(settings, STEPS + INPUT);
  let inputs = rampOf(<f32>numberAt(settings, INPUT) + inputStep, inputStep);
  const inputChange = f32x4.splat(4 * inputStep);
  const share = f32x4.splat(SHARE);
  const early = f32x4.splat(EARLY);
  const late = f32x4.splat(2 * SHARE);
  for (let frame = 0; frame < frames; frame += 4) {
    const from = outputs + 4 * frame;
    const a0 = v128.load(from);
    const a1 = v128.load(from, OUTPUT_BYTES);
    const a2 = v128.load(from, 2 * OUTPUT_BYTES);
    const a3 = v128.load(from, 3 * OUTPUT_BYTES);
    const a4 = v128.load(from, 4 * OUTPUT_BYTES);
    const a5 = v128.load(from, 5 * OUTPUT_BYTES);
    const a6 = v128.load(from, 6 * OUTPUT_BYTES);
    const a7 = v128.load(from, 7 * OUTPUT_BYTES);
    const b0 = f32x4.add(a0, a4);
    const b1 = f32x4.add(a1, a5);
    const b2 = f32x4.add(a2, a6);
    const b3 = f32x4.add(a3, a7);
    const b4 = f32x4.sub(a0, a4);
    const b5 = f32x4.sub(a1, a5);
    const b6 = f32x4.sub(a2, a6);
    const b7 = f32x4.sub(a3, a7);
    const c0 = f32x4.add(b0, b2);
    const c1 = f32x4.add(b1, b3);
    const c2 = f32x4.sub(b0, b2);
    const c3 = f32x4.sub(b1, b3);
    const c4 = f32x4.add(b4, b6);
    const c5 = f32x4.add(b5, b7);
    const c6 = f32x4.sub(b4, b6);
    const c7 = f32x4.sub(b5, b7);

    const leftAt = left + 4 * frame;
    const rightAt = right + 4 * frame;
    const leftSound = v128.load(leftAt);
    const rightSound = v128.load(rightAt);
    const inLeft = f32x4.mul(inputs, leftSound);
    const inRight = f32x4.mul(inputs, rightSound);
    inputs = f32x4.add(inputs, inputChange);
    const at = (position + frame) & (lineFrames - 1);
    let to = ring + 4 * at;
    v128.store(to, f32x4.add(f32x4.mul(share, f32x4.add(c0, c1)), inLeft));
    to += lineBytes;
    v128.store(to, f32x4.add(f32x4.mul(share, f32x4.sub(c0, c1)), inRight));
    to += lineBytes;
    v128.store(to, f32x4.add(f32x4.mul(share, f32x4.add(c2, c3)), inLeft));
    to += lineBytes;
    v128.store(to, f32x4.add(f32x4.mul(share, f32x4.sub(c2, c3)), inRight));
    to += lineBytes;
    v128.store(to, f32x4.sub(f32x4.mul(share, f32x4.add(c4, c5)), inLeft));
    to += lineBytes;
    v128.store(to, f32x4.sub(f32x4.mul(share, f32x4.sub(c4, c5)), inRight));
    to += lineBytes;
    v128.store(to, f32x4.sub(f32x4.mul(share, f32x4.add(c6, c7)), inLeft));
    to += lineBytes;
    v128.store(to, f32x4.sub(f32x4.mul(share, f32x4.sub(c6, c7)), inRight));
    if (at < MARGIN || at + 4 > lineFrames) joinEnds(ring, lineFrames, at);

    // (a0 - a2 + a4 - a6) and (a1 - a3 + a5 - a7).
    storeFrames(leftAt, f32x4.add(f32x4.mul(early, leftSound), f32x4.mul(late, c2)), frames - frame);
    storeFrames(rightAt, f32x4.add(f32x4.mul(early, rightSound), f32x4.mul(late, c3)), frames - frame);
  }
}

/** Four frames were written at a place next to the rings' ends: all that lies there twice is made the same again. */
function joinEnds(ring: usize, lineFrames: i32, at: i32): void {
  for (let line = 0; line < LINES; line++) {
    const start = ring + 4 * line * (lineFrames + MARGIN);
    for (let frame = at; frame < at + 4; frame++) {
      const sample = load<f32>(start + 4 * frame);
      if (frame >= lineFrames) store<f32>(start + 4 * (frame - lineFrames), sample);
      else if (frame < MARGIN) store<f32>(start + 4 * (frame + lineFrames), sample);
    }
  }
}

// @ts-ignore: decorator
@inline
function numberAt(numbers: usize, index: i32): f64 {
  return load<f64>(numbers + 8 * index);
}

// @ts-ignore: decorator
@inline
function fourAt(numbers: usize, index: i32): v128 {
  return f32x4(
    <f32>numberAt(numbers, index),
    <f32>numberAt(numbers, index + 1),
    <f32>numberAt(numbers, index + 2),
    <f32>numberAt(numbers, index + 3),
  );
}
