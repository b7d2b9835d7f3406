import { BLOCK_FRAMES } from "./parts.ts";

/** The sound of one block. */
export interface StereoBlock {
  readonly left: Float32Array;
  readonly right: Float32Array;
}

export function newStereoBlock(): StereoBlock {
  return { left: new Float32Array(BLOCK_FRAMES), right: new Float32Array(BLOCK_FRAMES) };
}

export function silence({ left, right }: StereoBlock, from: number, to: number): void {
  left.fill(0, from, to);
  right.fill(0, from, to);
}

export function addSound({ left, right }: StereoBlock, sound: StereoBlock, frames: number): void {
  for (let frame = 0; frame < frames; frame++) {
    left[frame] += sound.left[frame];
    right[frame] += sound.right[frame];
  }
}

/** 0 for silence, and not finite as soon as one sample isn't. */
export function soundSum({ left, right }: StereoBlock, from: number, to: number): number {
  let sum = 0;
  for (let frame = from; frame < to; frame++) sum += Math.abs(left[frame]) + Math.abs(right[frame]);
  return sum;
}
