/** Short enough for "at once", long enough that it can't be heard as a click. */
const SOFT_EDGE_SECONDS = 0.003;

export function softEdgeFrames(sampleRate: number): number {
  return Math.round(SOFT_EDGE_SECONDS * sampleRate);
}

/** From 0 to 1 without a corner. A rise and a fall at the same time always make up 1. */
export function softEdge(progress: number): number {
  return 0.5 - 0.5 * Math.cos(Math.PI * progress);
}
