import { createKernel, interpolate } from "../dsp/interpolation.ts";
import { joined } from "./soundSource.ts";

/** The interpolation filter: longer and steeper than a voice can afford in real time. */
const TAPS = 64;
const CUTOFF = 0.97;
const KAISER_BETA = 9;
const MAX_PHASES = 4096;

/** Converts one or two channels to another sample rate, block by block. */
export async function* resample(
  blocks: AsyncIterable<Float32Array[]>,
  fromRate: number,
  toRate: number,
): AsyncGenerator<Float32Array[]> {
  if (fromRate === toRate) return yield* blocks;

  const step = fromRate / toRate;
  const speed = Math.max(1, step);
  // Between the usual rates, output frames fall on few different places between two input frames. Each place gets
  // filter coefficients of its own.
  const phases = Math.min(toRate / greatestDivisor(fromRate, toRate), MAX_PHASES);
  const kernel = createKernel(2 * Math.ceil((TAPS * speed) / 2), CUTOFF / speed, phases, KAISER_BETA);
  const reach = kernel.taps / 2;
  let pending: Float32Array[] = [];
  /** The place in `pending` of the next output frame. */
  let position = reach;

  function convert(block: Float32Array[]): Float32Array[] {
    pending = block.map((channel, index) => joined([pending[index] ?? new Float32Array(reach), channel]));
    const frames = Math.max(0, Math.floor((pending[0].length - reach - 1 - position) / step) + 1);
    const output = block.map(() => new Float32Array(frames));
    const last = block.length - 1;
    interpolate(kernel, pending[0], pending[last], position, step, output[0], output[last], 0, frames);
    position += frames * step;
    const passed = Math.floor(position) - reach;
    pending = pending.map((channel) => channel.slice(passed));
    position -= passed;
    return output;
  }

  let framesRead = 0;
  let framesWritten = 0;
  for await (const block of blocks) {
    const output = convert(block);
    framesRead += block[0].length;
    framesWritten += output[0].length;
    yield output;
  }
  const missing = Math.max(1, Math.round(framesRead / step)) - framesWritten;
  const silence = pending.map(() => new Float32Array(reach + Math.ceil(step) + 1));
  if (missing > 0) yield convert(silence).map((channel) => channel.subarray(0, missing));
}

function greatestDivisor(a: number, b: number): number {
  return b === 0 ? a : greatestDivisor(b, a % b);
}
