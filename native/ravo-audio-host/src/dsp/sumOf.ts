import { core, isInCore } from "./core.ts";

/** 0 for silence, and not finite as soon as one sample isn't. */
export function sumOf(left: Float32Array, right: Float32Array, from: number, to: number): number {
  if (core && isInCore(left, right)) {
    return core.sumOf(left.byteOffset + 4 * from, right.byteOffset + 4 * from, to - from);
  }
  let sum = 0;
  for (let frame = from; frame < to; frame++) sum += Math.abs(left[frame]!) + Math.abs(right[frame]!);
  return sum;
}
