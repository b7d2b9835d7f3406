import { FourierTransform } from "../../dsp/fourierTransform.ts";

/** The strength of each frequency, a sine of level 1 being 1; bin i is at i · sampleRate / length. */
export function spectrumOf(sound: Float32Array): Float64Array {
  const size = 2 ** Math.floor(Math.log2(sound.length));
  const real = new Float64Array(size);
  const imaginary = new Float64Array(size);
  let weight = 0;
  for (let index = 0; index < size; index++) {
    const fade = windowAt(index / size);
    real[index] = sound[index] * fade;
    weight += fade;
  }
  new FourierTransform(size).transform(real, imaginary);
  return Float64Array.from({ length: size / 2 }, (_, bin) => (2 * Math.hypot(real[bin], imaginary[bin])) / weight);
}

/** Four terms of a cosine series, which keep what is next to a partial at -92 dB. */
function windowAt(x: number): number {
  const turn = 2 * Math.PI * x;
  return 0.35875 - 0.48829 * Math.cos(turn) + 0.14128 * Math.cos(2 * turn) - 0.01168 * Math.cos(3 * turn);
}

/** The frequency of the partial next to a guess, exact to a thousandth of a cent. */
export function frequencyNear(sound: Float32Array, guess: number, sampleRate: number): number {
  const length = Math.floor(sound.length / 2);
  const first = phaseAt(sound, 0, length, guess, sampleRate);
  const second = phaseAt(sound, length, length, guess, sampleRate);
  const drift = second - first - 2 * Math.PI * Math.round((second - first) / (2 * Math.PI));
  return guess + (drift * sampleRate) / (2 * Math.PI * length);
}

/** Of one frequency, against a wave that begins with the sound. */
function phaseAt(sound: Float32Array, start: number, length: number, frequency: number, sampleRate: number): number {
  let real = 0;
  let imaginary = 0;
  for (let index = 0; index < length; index++) {
    const value = sound[start + index] * windowAt(index / length);
    const angle = (-2 * Math.PI * frequency * (start + index)) / sampleRate;
    real += value * Math.cos(angle);
    imaginary += value * Math.sin(angle);
  }
  return Math.atan2(imaginary, real);
}
