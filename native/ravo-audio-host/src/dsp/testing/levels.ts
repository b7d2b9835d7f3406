// How loud a sound is, or what of it should not be there. Levels are parts of full scale.

export function peakOf(sound: Float32Array, from = 0, to = sound.length): number {
  let peak = 0;
  for (let frame = Math.round(from); frame < Math.round(to); frame++) peak = Math.max(peak, Math.abs(sound[frame]));
  return peak;
}

export function rmsOf(sound: Float32Array, from = 0, to = sound.length): number {
  let power = 0;
  for (let frame = from; frame < to; frame++) power += sound[frame] ** 2;
  return Math.sqrt(power / (to - from));
}

export function decibels(level: number): number {
  return 20 * Math.log10(Math.max(level, 1e-12));
}

/** What a sound of low partials must not hold: the peak, in dBFS, of all that lies above 5 kHz. */
export function clickIn(sound: Float32Array, from: number, to: number): number {
  let click = 0;
  for (let frame = Math.max(from, 0); frame < Math.min(to, sound.length - HIGH_PASS.length); frame++) {
    let sum = 0;
    for (let tap = 0; tap < HIGH_PASS.length; tap++) sum += HIGH_PASS[tap] * sound[frame + tap];
    click = Math.max(click, Math.abs(sum));
  }
  return decibels(click);
}

const HIGH_PASS = Float64Array.from({ length: 255 }, (_, tap) => {
  const x = tap - 127;
  const cutoff = 5000 / 24000;
  const fade = 0.42 + 0.5 * Math.cos((Math.PI * x) / 128) + 0.08 * Math.cos((2 * Math.PI * x) / 128);
  return x === 0 ? 1 - cutoff : -fade * (Math.sin(Math.PI * cutoff * x) / (Math.PI * x));
});
