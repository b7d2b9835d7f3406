/**
 * Converts between scroll offsets and thumb pixels. scrollbarThumbGeometry gives the sizes and
 * ranges, scrollbarThumbState places an offset in them, and scrollOffsetFromThumb goes the other
 * way; raw sizes and offsets pass through usable, so NaN, infinite and negative numbers count as
 * 0.
 */
export const MIN_SCROLL_THUMB = 18;

/** All in the unit of what scrolls, but for the track and the thumb, which are in pixels. */
interface ScrollbarThumb {
  readonly hasOverflow: boolean;
  readonly maxOffset: number;
  readonly thumbLength: number;
  readonly maxThumbOffset: number;
}

export interface ScrollbarThumbState extends ScrollbarThumb {
  readonly clampedOffset: number;
  readonly thumbOffset: number;
}

export function scrollbarThumbGeometry(
  viewportSize: number,
  contentSize: number,
  trackLength: number,
  minThumb = MIN_SCROLL_THUMB,
): ScrollbarThumb {
  const [viewport, content, track, shortest] = [viewportSize, contentSize, trackLength, minThumb].map(usable) as [
    number,
    number,
    number,
    number,
  ];
  const hasOverflow = content > viewport && track > 0;
  // Proportional, but not below the minimum nor above the track: a track of 200 with 10 of 1000 in
  // view would give 2, so 18 is taken, and maxThumbOffset is 182.
  const thumbLength = hasOverflow ? Math.min(track, Math.max(shortest, (track * viewport) / content)) : track;
  return {
    hasOverflow,
    maxOffset: hasOverflow ? content - viewport : 0,
    thumbLength,
    maxThumbOffset: track - thumbLength,
  };
}

export function scrollbarThumbState(thumb: ScrollbarThumb, offset: number): ScrollbarThumbState {
  const { maxOffset, maxThumbOffset } = thumb;
  const clampedOffset = Math.min(maxOffset, usable(offset));
  return { ...thumb, clampedOffset, thumbOffset: maxOffset > 0 ? (clampedOffset / maxOffset) * maxThumbOffset : 0 };
}

export function scrollOffsetFromThumb({ maxOffset, maxThumbOffset }: ScrollbarThumb, thumbOffset: number): number {
  // Nothing to scroll, or a thumb as long as its track: without this, the division below could be
  // by 0.
  if (maxOffset === 0 || maxThumbOffset === 0) return 0;
  return (Math.min(maxThumbOffset, usable(thumbOffset)) / maxThumbOffset) * maxOffset;
}

/** A click on the track puts the thumb's middle there. */
export const scrollOffsetAtTrack = (thumb: ScrollbarThumb, position: number): number =>
  scrollOffsetFromThumb(thumb, position - thumb.thumbLength / 2);

const usable = (size: number): number => (Number.isFinite(size) ? Math.max(0, size) : 0);
