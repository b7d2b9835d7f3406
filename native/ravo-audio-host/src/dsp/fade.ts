import { core, isInCore } from "./core.ts";

/**
 * Multiplies each side by a gain that changes by its step with every frame. Returns the peak that the sound had before.
 */
export function fade(
  left: Float32Array,
  right: Float32Array,
  from: number,
  to: number,
  leftGain: number,
  leftStep: number,
  rightGain: number,
  rightStep: number,
): number {
  if (core && isInCore(left, right)) {
    const leftAt = left.byteOffset + 4 * from;
    return core.fade(leftAt, right.byteOffset + 4 * from, to - from, leftGain, leftStep, rightGain, rightStep);
  }
  let loudest = 0;
  for (let frame = from; frame < to; frame++) {
    leftGain += leftStep;
    rightGain += rightStep;
    loudest = Math.max(loudest, Math.abs(left[frame]!), Math.abs(right[frame]!));
    left[frame]! *= leftGain;
    right[frame]! *= rightGain;
  }
  return loudest;
}
