import { RESIZE_SEPARATOR_SIZE } from "@corvane/page/ui";

/** The left pane's share for a pointer so far from the split's left edge. Where both panes can't fit, the left one does. */
export function splitPercent({
  distance,
  width,
  minLeft,
  minRight,
}: {
  readonly distance: number;
  readonly width: number;
  readonly minLeft: number;
  readonly minRight: number;
}): number {
  const least = (minLeft / width) * 100;
  const most = 100 - ((minRight + RESIZE_SEPARATOR_SIZE) / width) * 100;
  return Math.max(least, Math.min(most, (distance / width) * 100));
}
