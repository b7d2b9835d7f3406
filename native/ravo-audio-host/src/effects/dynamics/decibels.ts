// The dynamics need a logarithm and a power for every frame. These are three times faster than `Math`'s, good to
// 0.001 dB, and for finite numbers always finite.

const DB_PER_OCTAVE = 20 * Math.log10(2);

const float = new Float32Array(1);
const bits = new Int32Array(float.buffer);

export function gainToDb(gain: number): number {
  float[0] = gain;
  const raw = bits[0]!;
  bits[0] = (raw & 0x7fffff) | 0x3f800000;
  const t = float[0]! - 1;
  const curve = 0.44183587 + t * (-0.26653628 + t * (0.14701877 - t * 0.04424374));
  return ((raw >> 23) - 127 + t * (1 + (1 - t) * curve)) * DB_PER_OCTAVE;
}

export function dbToGain(db: number): number {
  const octaves = Math.min(Math.max(db / DB_PER_OCTAVE, -126), 127);
  const whole = Math.floor(octaves);
  const t = octaves - whole;
  bits[0] = (whole + 127) << 23;
  const curve = 0.30699512 + t * (0.06545551 + t * 0.01368946);
  return float[0]! * (1 + t * (1 - (1 - t) * curve));
}
