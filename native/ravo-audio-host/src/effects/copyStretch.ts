import { core, isInCore } from "../dsp/core.ts";

/** Copies a stretch of both channels to the beginning of two others. (`subarray` would allocate a view each time.) */
export function copyStretch(
  left: Float32Array,
  right: Float32Array,
  from: number,
  to: number,
  copyLeft: Float32Array,
  copyRight: Float32Array,
): void {
  if (core && isInCore(left, right) && isInCore(copyLeft, copyRight)) {
    const leftAt = left.byteOffset + 4 * from;
    core.copy(leftAt, right.byteOffset + 4 * from, copyLeft.byteOffset, copyRight.byteOffset, to - from);
    return;
  }
  for (let frame = from, index = 0; frame < to; frame++, index++) {
    copyLeft[index] = left[frame]!;
    copyRight[index] = right[frame]!;
  }
}
