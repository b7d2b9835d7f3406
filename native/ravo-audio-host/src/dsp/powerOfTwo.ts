/**
 * The first power of two that is at least so large: the length of a ring whose places are found by a mask. It is
 * shifted, not raised, since loops run faster over what the compiler knows to be a whole number.
 */
export function powerOfTwoFrom(least: number): number {
  return 1 << Math.ceil(Math.log2(least));
}
