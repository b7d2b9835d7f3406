/** The sound between two frames of a ring, by cubic interpolation of the four frames around the place. */
export function readBetween(ring: Float32Array, mask: number, place: number): number {
  const frame = Math.floor(place) | 0;
  const part = place - frame;
  const before = ring[(frame - 1) & mask]!;
  const at = ring[frame & mask]!;
  const next = ring[(frame + 1) & mask]!;
  const after = ring[(frame + 2) & mask]!;
  const slope = (next - before) / 2;
  const bend = before - 2.5 * at + 2 * next - after / 2;
  const twist = (after - before) / 2 + 1.5 * (at - next);
  return at + part * (slope + part * (bend + part * twist));
}
