/** Copies a stretch of both channels to the beginning of two others. (`subarray` would allocate a view each time.) */
export function copyStretch(
  left: Float32Array,
  right: Float32Array,
  from: number,
  to: number,
  copyLeft: Float32Array,
  copyRight: Float32Array,
): void {
  for (let frame = from, index = 0; frame < to; frame++, index++) {
    copyLeft[index] = left[frame]!;
    copyRight[index] = right[frame]!;
  }
}
