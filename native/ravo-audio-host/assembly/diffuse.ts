import { rampOf } from "./lanes";

/** For each all-pass: where its ring is, how many frames it has, and at which of them it goes on. */
const STAGE_BYTES: i32 = 12;

/**
 * Sends one channel through a row of all-passes, one after the other. `back` is how much returns in them, and changes by
 * `step` with every frame. `unheard` is added first: it keeps numbers from getting so small that they take long.
 */
export function diffuse(
  stages: usize,
  count: i32,
  sound: usize,
  frames: i32,
  back: f32,
  step: f32,
  unheard: f32,
): void {
  for (let frame = 0; frame < frames; frame += 4) {
    const to = sound + 4 * frame;
    v128.store(to, f32x4.add(v128.load(to), f32x4.splat(unheard)));
  }
  for (let index = 0; index < count; index++) {
    const stage = stages + index * STAGE_BYTES;
    const at = passAll(load<i32>(stage), load<i32>(stage, 4), load<i32>(stage, 8), sound, frames, back, step);
    store<i32>(stage, at, 8);
  }
}

function passAll(ring: usize, length: i32, at: i32, sound: usize, frames: i32, back: f32, step: f32): i32 {
  const change = f32x4.splat(4 * step);
  for (let frame = 0; frame < frames; ) {
    // Nothing that is written here is read again before the ring has gone round.
    const end = frame + min(frames - frame, length - at);
    let backs = rampOf(back + <f32>(frame + 1) * step, step);
    for (; frame + 4 <= end; frame += 4, at += 4) {
      const held = v128.load(ring + 4 * at);
      const next = f32x4.sub(v128.load(sound + 4 * frame), f32x4.mul(backs, held));
      v128.store(ring + 4 * at, next);
      v128.store(sound + 4 * frame, f32x4.add(held, f32x4.mul(backs, next)));
      backs = f32x4.add(backs, change);
    }
    for (; frame < end; frame++, at++) {
      const share = back + <f32>(frame + 1) * step;
      const held = load<f32>(ring + 4 * at);
      const next = load<f32>(sound + 4 * frame) - share * held;
      store<f32>(ring + 4 * at, next);
      store<f32>(sound + 4 * frame, held + share * next);
    }
    if (at == length) at = 0;
  }
  return at;
}
