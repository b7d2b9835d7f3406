import { core, newCoreFloats, newCoreInts } from "./core.ts";
import { FourierTransform } from "./fourierTransform.ts";

type Floats = Float32Array | Float64Array;

/** Finds the power spectrum of a stretch of sound, both channels together, under a window that fades it in and out. */
export class WindowSpectrum {
  readonly powers: Float64Array;
  readonly #spectrum: (left: Float32Array, right: Float32Array) => readonly [real: Floats, imaginary: Floats];

  /** `size` is a power of two. */
  constructor(size: number) {
    this.powers = new Float64Array(size / 2 + 1);
    this.#spectrum = core ? inCore(size, core) : inTypeScript(size);
  }

  measure(left: Float32Array, right: Float32Array): void {
    const { powers } = this;
    // The channels share one transform, as its real and its imaginary input.
    const [real, imaginary] = this.#spectrum(left, right);
    powers[0] = real[0]! ** 2 + imaginary[0]! ** 2;
    for (let bin = 1, mirror = real.length - 1; bin < powers.length; bin++, mirror--) {
      const positive = real[bin]! * real[bin]! + imaginary[bin]! * imaginary[bin]!;
      const negative = real[mirror]! * real[mirror]! + imaginary[mirror]! * imaginary[mirror]!;
      powers[bin] = (positive + negative) / 2;
    }
  }
}

const shareOf = (frame: number, size: number) => Math.sin((Math.PI * (frame + 0.5)) / size);

function inTypeScript(size: number) {
  const transform = new FourierTransform(size);
  const { order } = transform;
  const window = Float64Array.from(order, (frame) => shareOf(frame, size));
  const [real, imaginary] = [new Float64Array(size), new Float64Array(size)];
  return (left: Float32Array, right: Float32Array) => {
    for (let place = 0; place < size; place++) {
      const frame = order[place]!;
      real[place] = left[frame]! * window[place]!;
      imaginary[place] = right[frame]! * window[place]!;
    }
    transform.transformOrdered(real, imaginary);
    return [real, imaginary] as const;
  };
}

function inCore(size: number, { transform }: NonNullable<typeof core>) {
  const order = newCoreInts(size);
  const window = newCoreFloats(size);
  order.set(new FourierTransform(size).order);
  window.set(Float32Array.from(order, (frame) => shareOf(frame, size)));
  const turns = turnsOf(size);
  const coreTurns = newCoreFloats(turns.length);
  coreTurns.set(turns);
  const [leftSound, rightSound, real, imaginary] = Array.from({ length: 4 }, () => newCoreFloats(size));
  const [leftAddress, rightAddress, orderAddress, windowAddress, realAddress, imaginaryAddress, turnsAddress] = [
    ...[leftSound!, rightSound!, order, window, real!, imaginary!, coreTurns],
  ].map(({ byteOffset }) => byteOffset) as [number, number, number, number, number, number, number];
  return (left: Float32Array, right: Float32Array) => {
    leftSound!.set(left);
    rightSound!.set(right);
    transform(
      leftAddress,
      rightAddress,
      orderAddress,
      windowAddress,
      realAddress,
      imaginaryAddress,
      turnsAddress,
      size,
    );
    return [real!, imaginary!] as const;
  };
}

/** Four numbers at a time, as a vector has four lanes. */
const LANES = 4;

/** How the core's loop turns the numbers that it joins: of each stage, the cosines and sines for four places in a row. */
function turnsOf(size: number): number[] {
  const turns: number[] = [];
  const add = (length: number, parts: number, factors: readonly number[]) => {
    for (let first = 0; first < length; first += LANES) {
      for (const factor of factors) {
        const angles = Array.from({ length: LANES }, (_, lane) => {
          return (2 * Math.PI * factor * (first + lane)) / (parts * length);
        });
        turns.push(...angles.map(Math.cos), ...angles.map((angle) => -Math.sin(angle)));
      }
    }
  };
  let length = LANES;
  for (; 4 * length <= size; length *= 4) add(length, 4, [2, 1, 3]);
  if (length < size) add(length, 2, [1]);
  return turns;
}
