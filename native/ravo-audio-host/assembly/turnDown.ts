import { storeFrames } from "./lanes";

const DB_PER_OCTAVE: f64 = 6.020599913279624;

/**
 * A compressor's work on a stretch whose levels have been found. `numbers` are threshold, slope, knee and makeup; what
 * each of them gains with every frame; the shares of the way that attack and release go with each; how far the sound is
 * turned down now, and the most that it has been, which are both written back.
 */
export function turnDown(
  left: usize,
  right: usize,
  levels: usize,
  frames: i32,
  isMoving: bool,
  numbers: usize,
): void {
  let threshold = load<f64>(numbers);
  let slope = load<f64>(numbers, 8);
  let knee = load<f64>(numbers, 16);
  let makeup = load<f64>(numbers, 24);
  const thresholdStep = load<f64>(numbers, 32);
  const slopeStep = load<f64>(numbers, 40);
  const kneeStep = load<f64>(numbers, 48);
  const makeupStep = load<f64>(numbers, 56);
  const attack = load<f64>(numbers, 64);
  const release = load<f64>(numbers, 72);
  let reduction = load<f64>(numbers, 80);
  let most = load<f64>(numbers, 88);
  let heard: f64 = -1;
  let wanted: f64 = 0;
  for (let frame = 0; frame < frames; frame += 4) {
    const count = min(4, frames - frame);
    // Each frame waits for the one before; what comes of it is worked out for four at a time.
    let gains = f32x4.splat(0);
    for (let lane = 0; lane < count; lane++) {
      threshold += thresholdStep;
      slope += slopeStep;
      knee += kneeStep;
      makeup += makeupStep;
      const level = load<f64>(levels + 8 * (frame + lane));
      // A held peak asks for the same all along.
      if (isMoving || level != heard) {
        heard = level;
        const intoKnee = gainToDb(heard) - threshold + knee / 2;
        if (intoKnee >= knee) wanted = slope * (intoKnee - knee / 2);
        else wanted = intoKnee > 0 ? (slope * intoKnee * intoKnee) / (2 * knee) : 0;
      }
      reduction += (wanted > reduction ? attack : release) * (wanted - reduction);
      if (reduction > most) most = reduction;
      gains = v128.shuffle<f32>(gains, f32x4.splat(<f32>(makeup - reduction)), 1, 2, 3, 4);
    }
    // The latest came in last.
    for (let lane = count; lane < 4; lane++) gains = v128.shuffle<f32>(gains, gains, 1, 2, 3, 0);
    gains = dbToGain(gains);
    storeFrames(left + 4 * frame, f32x4.mul(v128.load(left + 4 * frame), gains), count);
    storeFrames(right + 4 * frame, f32x4.mul(v128.load(right + 4 * frame), gains), count);
  }
  store<f64>(numbers, reduction, 80);
  store<f64>(numbers, most, 88);
}

// As in the effects' own decibels, whose curves these are.

// @ts-ignore: decorator
@inline
function gainToDb(gain: f64): f64 {
  const raw = reinterpret<i32>(<f32>gain);
  const t = <f64>reinterpret<f32>((raw & 0x7fffff) | 0x3f800000) - 1;
  const curve = 0.44183587 + t * (-0.26653628 + t * (0.14701877 - t * 0.04424374));
  return (<f64>((raw >> 23) - 127) + t * (1 + (1 - t) * curve)) * DB_PER_OCTAVE;
}

// @ts-ignore: decorator
@inline
function dbToGain(db: v128): v128 {
  const one = f32x4.splat(1);
  let octaves = f32x4.mul(db, f32x4.splat(<f32>(1 / DB_PER_OCTAVE)));
  octaves = f32x4.pmin(f32x4.pmax(octaves, f32x4.splat(-126)), f32x4.splat(127));
  const whole = f32x4.floor(octaves);
  const t = f32x4.sub(octaves, whole);
  // Added to this number, a small whole one stands in the lowest bits.
  const bits = f32x4.add(whole, f32x4.splat(<f32>(127 + 0x80_0000)));
  const power = i32x4.shl(bits, 23);
  const curve = f32x4.add(
    f32x4.splat(0.30699512),
    f32x4.mul(t, f32x4.add(f32x4.splat(0.06545551), f32x4.mul(t, f32x4.splat(0.01368946)))),
  );
  const rise = f32x4.mul(t, f32x4.sub(one, f32x4.mul(f32x4.sub(one, t), curve)));
  return f32x4.mul(power, f32x4.add(one, rise));
}
