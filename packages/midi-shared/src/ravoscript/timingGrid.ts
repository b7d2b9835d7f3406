// Beats live on a grid of a millionth of a beat: places that were reached on different ways then compare exactly.

export const ENGINE_TIMING_SERIALIZATION_DECIMAL_PLACES = 6;
export const ENGINE_TIMING_SCALE = 10 ** ENGINE_TIMING_SERIALIZATION_DECIMAL_PLACES;

export function normalizeEngineTimingBeats(beats: number): number {
  // Adding 0 turns a negative zero into zero.
  return Math.round(beats * ENGINE_TIMING_SCALE) / ENGINE_TIMING_SCALE + 0;
}

/**
 * The agent writes a grid of triplets rounded. One of 0.333 would be an eighth of a beat too early after 32 bars, and one of
 * 0.333333 would still put what begins a bar into the bar before.
 */
export function exactGridBeats(gridBeats: number): number {
  const exact = Math.round(gridBeats * 12) / 12;
  return exact > 0 && Math.abs(exact - gridBeats) < 0.007 ? exact : gridBeats;
}
