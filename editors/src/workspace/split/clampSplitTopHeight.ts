/**
 * Keeps a wanted height between the upper pane's minimum and what the lower pane and handle leave
 * free.
 */
interface SplitBounds {
  readonly minTopPixels: number;
  readonly minBottomPixels: number;
  readonly maxTopPixels?: number;
  readonly handlePixels: number;
}

/** Where both panes can't have their smallest height, the upper one has it. */
export function clampSplitTopHeight(candidate: number, containerHeight: number, bounds: SplitBounds): number {
  const { minTopPixels, minBottomPixels, maxTopPixels = Number.POSITIVE_INFINITY, handlePixels } = bounds;
  const wanted = Number.isNaN(candidate) ? minTopPixels : Math.max(minTopPixels, candidate);
  // Before the container has a height there is no room to reckon with, so only the minimum
  // applies, not `maxTopPixels`.
  if (!(Number.isFinite(containerHeight) && containerHeight > 0)) return wanted;
  const room = Math.min(maxTopPixels, containerHeight - minBottomPixels - handlePixels);
  return Math.min(wanted, Math.max(minTopPixels, room));
}
