import { weightsAt } from "./curve";
import { sumOfLanes } from "./lanes";

// Voices that read a ring of sound at a distance that swings. Places are numbers of 64 bits: a ring is long, and the
// places between its frames have to be fine.

const SETTLING: f32 = 1e-20;

/** Takes in the sound, along with what the voice gives back, and leaves the voice's share in its place. */
export function feedSwinging(
  ring: usize,
  mask: i32,
  position: i32,
  swing: usize,
  sound: usize,
  frames: i32,
  base: f64,
  baseStep: f64,
  feedback: f32,
  feedbackStep: f32,
  share: f32,
  shareStep: f32,
): void {
  for (let frame = 0; frame < frames; frame++) {
    base += baseStep;
    feedback += feedbackStep;
    share += shareStep;
    const at = position + frame;
    const voice = soundAt(ring, mask, <f64>at - base - load<f64>(swing + 8 * frame));
    // The more goes round, the less comes in, so that the whole stays as loud.
    const input = sqrt<f32>(1 - feedback * feedback);
    const next = input * load<f32>(sound + 4 * frame) + feedback * voice;
    store<f32>(ring + 4 * (at & mask), next + SETTLING - SETTLING);
    store<f32>(sound + 4 * frame, share * voice);
  }
}

/** Adds another voice, which is ahead on the same circle. */
export function addSwinging(
  ring: usize,
  mask: i32,
  position: i32,
  sines: usize,
  cosines: usize,
  sound: usize,
  frames: i32,
  base: f64,
  baseStep: f64,
  share: f32,
  shareStep: f32,
  cosine: f64,
  sine: f64,
): void {
  for (let frame = 0; frame < frames; frame++) {
    base += baseStep;
    share += shareStep;
    const swing = cosine * load<f64>(sines + 8 * frame) + sine * load<f64>(cosines + 8 * frame);
    const voice = soundAt(ring, mask, <f64>(position + frame) - base - swing);
    store<f32>(sound + 4 * frame, load<f32>(sound + 4 * frame) + share * voice);
  }
}

/** On a curve through the four frames around a place. */
// @ts-ignore: decorator
@inline
function soundAt(ring: usize, mask: i32, place: f64): f32 {
  const whole = Math.floor(place);
  const first = (<i32>whole - 1) & mask;
  let around: v128;
  if (first + 3 <= mask) around = v128.load(ring + 4 * first);
  else {
    around = f32x4(
      load<f32>(ring + 4 * first),
      load<f32>(ring + 4 * ((first + 1) & mask)),
      load<f32>(ring + 4 * ((first + 2) & mask)),
      load<f32>(ring + 4 * ((first + 3) & mask)),
    );
  }
  return sumOfLanes(f32x4.mul(around, weightsAt(<f32>(place - whole))));
}
