// Beats live on a grid of a millionth of a beat: places that were reached on different ways then compare exactly.

export const ENGINE_TIMING_SERIALIZATION_DECIMAL_PLACES = 6;
export const ENGINE_TIMING_SCALE = 10 ** ENGINE_TIMING_SERIALIZATION_DECIMAL_PLACES;

export function normalizeEngineTimingBeats(beats: number): number {
  // Adding 0 turns a negative zero into zero.
  return Math.round(beats * ENGINE_TIMING_SCALE) / ENGINE_TIMING_SCALE + 0;
}
