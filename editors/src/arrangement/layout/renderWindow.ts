// Clips are laid out for more than is in view, and what they lie on is moved: scrolling lays out nothing until it has
// gone on by a whole view.

/** The least width of a clip. With a larger one, a short clip would cover the next one and take its clicks. */
export const MIN_CLIP_WIDTH_PX = 3;

export interface RenderWindow {
  readonly startBeat: number;
  readonly lengthBeats: number;
}

/** The view-sized page that the scroll is in, and its two neighbours. */
export function computeRenderWindow(scrollX: number, displayedBeats: number): RenderWindow {
  if (!(displayedBeats > 0)) return { startBeat: 0, lengthBeats: 0 };
  const page = Math.floor(Math.max(0, scrollX) / displayedBeats);
  const first = Math.max(0, page - 1);
  return { startBeat: first * displayedBeats, lengthBeats: (page + 2 - first) * displayedBeats };
}

interface LayerPlace {
  /** The beat at the layer's left edge. */
  readonly renderWindowStartBeat: number;
  readonly scrollX: number;
  readonly pixelsPerBeat: number;
  readonly devicePixelRatio: number;
}

/** The layer's offset from the view, rounded to device pixels: otherwise text is blurred. */
export function renderWindowOffsetPx({
  renderWindowStartBeat,
  scrollX,
  pixelsPerBeat,
  devicePixelRatio,
}: LayerPlace): number {
  const ratio = devicePixelRatio > 0 ? devicePixelRatio : 1;
  return Math.round((renderWindowStartBeat - scrollX) * pixelsPerBeat * ratio) / ratio;
}

interface ClipInLane {
  readonly startBeat: number;
  readonly lengthBeats: number;
  readonly scrollX: number;
  readonly pixelsPerBeat: number;
  readonly laneWidthPx: number;
  readonly minWidthPx?: number;
}

export function isClipInView(clip: ClipInLane): boolean {
  const { startBeat, lengthBeats, scrollX, pixelsPerBeat, laneWidthPx, minWidthPx = MIN_CLIP_WIDTH_PX } = clip;
  if (!(pixelsPerBeat > 0 && laneWidthPx > 0)) return false;
  const x = (startBeat - scrollX) * pixelsPerBeat;
  return x + Math.max(minWidthPx, lengthBeats * pixelsPerBeat) >= 0 && x <= laneWidthPx;
}
