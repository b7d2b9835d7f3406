/*
 * Lends, clears and mixes the stereo buffers of a block, in the core's memory where it can be had
 * and in plain arrays otherwise. The core's routines are used only if all channels concerned lie
 * in its memory; loops in JavaScript do the same work for the rest.
 */
import { borrowCoreFloats, core, isInCore, returnCoreFloats } from "../dsp/core.ts";
import { BLOCK_FRAMES } from "./parts.ts";

/** The sound of one block. */
export interface StereoBlock {
  readonly left: Float32Array;
  readonly right: Float32Array;
}

export function newStereoBlock(): StereoBlock {
  const channel = () => borrowCoreFloats(BLOCK_FRAMES) ?? new Float32Array(BLOCK_FRAMES);
  return { left: channel(), right: channel() };
}

/** Gives its memory back. It must not be used any more. */
export function releaseBlock({ left, right }: StereoBlock): void {
  returnCoreFloats(left);
  returnCoreFloats(right);
}

export function silence({ left, right }: StereoBlock, from: number, to: number): void {
  if (core && isInCore(left, right)) {
    // The core takes byte addresses, and a sample has 4 bytes: `from` = 32 begins 128 bytes into
    // the channel. `to` is exclusive.
    core.silence(left.byteOffset + 4 * from, right.byteOffset + 4 * from, to - from);
    return;
  }
  left.fill(0, from, to);
  right.fill(0, from, to);
}

export function addSound({ left, right }: StereoBlock, sound: StereoBlock, frames: number): void {
  if (core && isInCore(left, right) && isInCore(sound.left, sound.right)) {
    core.add(left.byteOffset, right.byteOffset, sound.left.byteOffset, sound.right.byteOffset, frames);
    return;
  }
  for (let frame = 0; frame < frames; frame++) {
    left[frame] += sound.left[frame];
    right[frame] += sound.right[frame];
  }
}
