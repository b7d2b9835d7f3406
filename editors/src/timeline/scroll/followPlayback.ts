// A view that follows the playhead keeps it a quarter of the way in, so that most of what it shows is still to come.

/** A smaller change of the scroll isn't worth drawing. */
export const FOLLOW_SCROLL_EPSILON_BEATS = 0.001;

interface FollowedTimeline {
  /** All in beats. */
  readonly playheadBeats: number;
  readonly timelineLength: number;
  readonly displayedLength: number;
}

export function followPlaybackScrollStart({
  playheadBeats,
  timelineLength,
  displayedLength,
  anchorFraction = 0.25,
}: FollowedTimeline & { readonly anchorFraction?: number }): number {
  const last = Math.max(0, timelineLength - displayedLength);
  return Math.min(last, Math.max(0, playheadBeats - displayedLength * anchorFraction));
}

interface PlayheadView extends FollowedTimeline {
  readonly scrollX: number;
  readonly pianoKeyWidth: number;
  readonly width: number;
  readonly followPlayback: boolean;
}

/** While a view follows, the line goes by where the view will be, not by where it was last drawn. */
export function playheadPixelX(view: PlayheadView): number {
  const { playheadBeats, scrollX, displayedLength, pianoKeyWidth, width, followPlayback } = view;
  const gridWidth = width - pianoKeyWidth;
  if (displayedLength <= 0 || gridWidth <= 0) return pianoKeyWidth;
  const start = followPlayback ? followPlaybackScrollStart(view) : scrollX;
  return pianoKeyWidth + ((playheadBeats - start) * gridWidth) / displayedLength;
}
