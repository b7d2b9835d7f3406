// Beats live on a grid of a millionth of a beat: places that were reached on different ways then compare exactly.

export const ENGINE_TIMING_SERIALIZATION_DECIMAL_PLACES = 6;
export const ENGINE_TIMING_SCALE = 10 ** ENGINE_TIMING_SERIALIZATION_DECIMAL_PLACES;

export function normalizeEngineTimingBeats(beats: number): number {
  // Adding 0 turns a negative zero into zero.
  return Math.round(beats * ENGINE_TIMING_SCALE) / ENGINE_TIMING_SCALE + 0;
}

/** A grid of triplets has no last decimal: one of 0.333 would be an eighth of a beat too early after 32 bars. */
export function exactGridBeats(gridBeats: number): number {
  const exact = normalizeEngineTimingBeats(Math.round(gridBeats * 12) / 12);
  return exact > 0 && Math.abs(exact - gridBeats) < 0.004 ? exact : gridBeats;
}
