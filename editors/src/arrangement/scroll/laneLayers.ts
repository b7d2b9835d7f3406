// The lanes' content lies on layers: a scroll translates them and a zoom scales them, which costs the same for ten
// clips and for thousands. Rendering a lane's clips for another part of the song ("laying it out") happens lane after
// lane, within a time budget for each frame. At first the clips are only drawn; once the
// view rests, a lane is "settled": its clips get the elements that can be clicked and dragged.

import { slideTo, startFrameStep, stretchTo } from "@corvane/page/ui";
import { computeRenderWindow, type RenderWindow, renderWindowOffsetPx } from "../layout/renderWindow.ts";
import type { ScrollValueStore } from "../layout/scrollValueStore.ts";

/** The part of the song for which a lane has rendered its clips, and the zoom at which it did. */
export interface LaneLayout extends RenderWindow {
  readonly pixelsPerBeat: number;
  /** The length of one page: a canvas is drawn page by page. */
  readonly pageBeats: number;
  /**
   * Where the clips show their notes or waveforms. Those that come into view during a zoom are only boxes until it
   * ends.
   */
  readonly detailed: RenderWindow;
}

interface LaneScale {
  /** 0 until the lanes have been measured. */
  readonly pixelsPerBeat: number;
  readonly displayedBeats: number;
}

export interface LaneLayer {
  /** Its left edge is beat 0. */
  readonly element: HTMLElement;
  /** The lane's number, by which lanes are laid out at different scroll positions and not all in one frame. */
  readonly index: number;
  /** Whether the lane is in view, or at most `reach` pixels away from it. */
  isInView(reach: number): boolean;
  /** Renders the lane for this layout, synchronously. */
  lay(layout: LaneLayout): void;
  /** Renders the clickable elements of the clips in this window. Called once the view rests. */
  settle?(window: RenderWindow): void;
}

export interface LaneLayers {
  /** To be called when the zoom or the lanes in view have changed; the scroll is followed anyway. */
  refresh(): void;
  /** Answers the operation that takes the layer away. */
  add(layer: LaneLayer): () => void;
  /** The layout with which a lane begins to show another track: only the part of the song that is in view now. */
  forNextTrack(layout: LaneLayout, index: number): LaneLayout;
  /** Notes that the lane has rendered another track with that layout. Its clips have no clickable elements yet. */
  reuse(layer: LaneLayer, layout: LaneLayout | null): void;
  /**
   * Settles the lanes in view at once, though the view still moves. Answers whether a press could have missed its clip.
   */
  settleNow(): boolean;
  /** Follows the scroll until the answered operation is called. */
  connect(): () => void;
}

interface Laid {
  readonly layout: LaneLayout;
  /** The window whose clips have their clickable elements; null if none has. */
  readonly settled: RenderWindow | null;
}

/** Lanes this near to the view, in pixels, are laid out before they are scrolled into it. */
const SOON_IN_VIEW = 160;
/** The time for layouts in each frame, in milliseconds. The browser needs the rest. */
const FRAME_BUDGET = 2;
/** During a zoom, rendered clips are only scaled, by at most this factor; beyond it they are rendered anew. */
const MOST_STRETCH = 8;
/** A scroll or zoom is over after this long without a movement. */
const PAUSE_MS = 100;
/** The most that one frame counts towards the pause: a slow frame must not pass for a view that rests. */
const LONGEST_FRAME_MS = 20;
/**
 * Slower scrolls than this, in view widths per frame, count as rest: a view that follows playback moves for minutes.
 */
const CREEP = 1 / 50;

export function createLaneLayers(
  scrollX: ScrollValueStore,
  scrollY: ScrollValueStore,
  /** Covers the lanes while they move, to spare the browser its hit test: that takes a millisecond of each frame. */
  glass: { readonly current: HTMLElement | null },
  readScale: () => LaneScale,
): LaneLayers {
  let scale: LaneScale = { pixelsPerBeat: 0, displayedBeats: 0 };
  /** In the order of their last layout, the oldest first. */
  const layers = new Map<LaneLayer, Laid | null>();
  /** Where each layer was put last. In a vertical scroll that stays the same, and no style is written. */
  const places = new WeakMap<LaneLayer, { readonly left: number; readonly stretch: number }>();
  let stopStep: (() => void) | null = null;
  /** Set when lanes or the zoom change during a step, as rendering a lane may do: then the next frame goes on. */
  let hasChanged = false;
  let shownX = scrollX.get();
  let [clock, steppedAt] = [0, 0];
  /** The last horizontal movement, also of a view that follows playback. */
  let shiftedAt = Number.NEGATIVE_INFINITY;
  let [zoomedAt, pannedAt, movedAt] = [Number.NEGATIVE_INFINITY, Number.NEGATIVE_INFINITY, Number.NEGATIVE_INFINITY];

  function place(layer: LaneLayer, laid: Laid | null) {
    if (!laid) return;
    const left = -renderWindowOffsetPx({
      renderWindowStartBeat: 0,
      scrollX: scrollX.get(),
      pixelsPerBeat: scale.pixelsPerBeat,
      devicePixelRatio,
    });
    const stretch = scale.pixelsPerBeat / laid.layout.pixelsPerBeat;
    const before = places.get(layer);
    places.set(layer, { left, stretch });
    if (before?.left !== left) slideTo(layer.element, "left", left);
    if (stretch !== (before?.stretch ?? 1)) stretchTo(layer.element, "across", stretch);
  }

  /** The visible part of the song, with `more` view widths added on either side. */
  function view(more: number): RenderWindow {
    const startBeat = Math.max(0, scrollX.get() - more * scale.displayedBeats);
    return { startBeat, lengthBeats: scrollX.get() + (1 + more) * scale.displayedBeats - startBeat };
  }

  /** Whether a layer keeps its zoom and is only scaled. The ruler is rendered anew sooner, since that is cheap. */
  function keepsScale(layer: LaneLayer, laid: Laid): boolean {
    const stretch = scale.pixelsPerBeat / laid.layout.pixelsPerBeat;
    if (stretch === 1) return true;
    const isWithinReach = stretch < MOST_STRETCH && stretch > 1 / MOST_STRETCH;
    return isZooming() && isWithinReach && (layer.settle !== undefined || covers(laid.layout, view(0)));
  }

  const isZooming = () => clock - zoomedAt <= PAUSE_MS;
  const isResting = () => clock - movedAt > PAUSE_MS;
  /** The spare room on either side, in view widths. A vertical scroll needs none. */
  const spare = () => (isResting() || clock - pannedAt <= PAUSE_MS ? LEAST_SPARE : 0);

  function isDue(layer: LaneLayer, laid: Laid | null): boolean {
    // Lanes out of view wait until the view rests.
    if (!layer.isInView(SOON_IN_VIEW) && (!isResting() || clock - shiftedAt <= PAUSE_MS)) return false;
    if (!laid || !keepsScale(layer, laid)) return true;
    return !covers(laid.layout, view(spare())) || (!isZooming() && !covers(laid.layout.detailed, laid.layout));
  }

  const windowFor = (index: number): RenderWindow =>
    spare() > 0 ? laneWindow(scrollX.get(), scale.displayedBeats, index) : view(0);

  function layoutFor(layer: LaneLayer, laid: Laid | null): LaneLayout {
    const window = windowFor(layer.index);
    if (!laid || !keepsScale(layer, laid)) {
      const { pixelsPerBeat, displayedBeats } = scale;
      return { ...window, pixelsPerBeat, pageBeats: PAGE * displayedBeats, detailed: window };
    }
    const isKept = layer.settle && !isZooming() && covers(laid.layout.detailed, laid.layout);
    const next = isKept ? withKept(window, laid.layout) : window;
    return { ...laid.layout, ...next, detailed: isZooming() ? laid.layout.detailed : next };
  }

  function lay(layer: LaneLayer, laid: Laid | null) {
    if (!layers.has(layer)) return;
    const next = { layout: layoutFor(layer, laid), settled: laid && keepsScale(layer, laid) ? laid.settled : null };
    layers.delete(layer);
    layers.set(layer, next);
    layer.lay(next.layout);
    place(layer, next);
  }

  const isSettled = (layer: LaneLayer, { settled }: Laid): boolean =>
    !layer.settle || (settled !== null && covers(settled, view(0)));

  function settle(layer: LaneLayer, laid: Laid) {
    const settled = laneWindow(scrollX.get(), scale.displayedBeats, layer.index);
    layers.set(layer, { ...laid, settled });
    layer.settle?.(settled);
  }

  function cover(isCovered: boolean) {
    if (glass.current && glass.current.hidden === isCovered) glass.current.hidden = !isCovered;
  }

  function layOutDue() {
    const begin = performance.now();
    clock += Math.min(LONGEST_FRAME_MS, begin - steppedAt);
    steppedAt = begin;
    hasChanged = false;
    const isMoving = !isResting();
    cover(isMoving);
    const due = [...layers].filter((entry) => isDue(...entry));
    const uncovered = due.filter(([, laid]) => !laid || !covers(laid.layout, view(0)));
    const holes = uncovered.filter(([layer]) => layer.isInView(0));
    // Painting a lane takes the browser about as long as laying it out. While the view moves, it is one
    // lane a frame, or all lanes with a gap in view ("holes").
    const next = [...holes, ...uncovered, ...due].slice(0, isMoving ? Math.max(1, holes.length) : undefined);
    for (const [layer, laid] of new Map(next)) {
      lay(layer, laid);
      if (performance.now() - begin >= FRAME_BUDGET) return;
    }
    if (isMoving) return;
    for (const [layer, laid] of layers) {
      if (!laid || isSettled(layer, laid) || !layer.isInView(SOON_IN_VIEW)) continue;
      settle(layer, laid);
      if (performance.now() - begin >= FRAME_BUDGET) return;
    }
    // A press ends the wait for the view to rest, but not that for the end of a zoom: until then lanes are only scaled.
    if (!hasChanged && !isZooming() && ![...layers].some((entry) => isDue(...entry))) stop();
  }

  function stop() {
    stopStep?.();
    stopStep = null;
  }

  function update() {
    const next = readScale();
    if (scale.pixelsPerBeat > 0 && next.pixelsPerBeat !== scale.pixelsPerBeat) {
      zoomedAt = clock;
      pannedAt = zoomedAt;
      movedAt = zoomedAt;
    }
    scale = next;
    // In a window too narrow for lanes, nothing can be laid out.
    if (!(scale.pixelsPerBeat > 0)) return stop();
    for (const entry of layers) place(...entry);
    layOutSoon();
  }

  function layOutSoon() {
    hasChanged = true;
    stopStep ??= startFrameStep(layOutDue);
  }

  return {
    refresh: update,
    add(layer) {
      layers.set(layer, null);
      update();
      return () => void layers.delete(layer);
    },
    forNextTrack: (layout, index) => ({ ...layout, ...windowFor(index), detailed: windowFor(index) }),
    reuse(layer, layout) {
      if (!layout || !layers.has(layer)) return;
      layers.set(layer, { layout, settled: null });
      if (scale.pixelsPerBeat > 0) layOutSoon();
    },
    settleNow() {
      if (!(scale.pixelsPerBeat > 0)) return false;
      let isAnyLate = glass.current?.hidden === false;
      movedAt = Number.NEGATIVE_INFINITY;
      cover(false);
      for (const layer of [...layers.keys()].filter((each) => each.isInView(SOON_IN_VIEW))) {
        const before = layers.get(layer) ?? null;
        if (!before || !covers(before.layout, view(0))) lay(layer, before);
        const laid = layers.get(layer);
        if (!laid || isSettled(layer, laid)) continue;
        settle(layer, laid);
        isAnyLate = true;
      }
      return isAnyLate;
    },
    connect() {
      const unsubscribes = [
        scrollX.subscribe(() => {
          shiftedAt = clock;
          const distance = Math.abs(scrollX.get() - shownX);
          shownX = scrollX.get();
          if (distance > CREEP * scale.displayedBeats) {
            pannedAt = clock;
            movedAt = pannedAt;
          }
          update();
        }),
        scrollY.subscribe(() => {
          movedAt = clock;
          if (scale.pixelsPerBeat > 0) layOutSoon();
        }),
      ];
      return () => {
        for (const unsubscribe of unsubscribes) unsubscribe();
        stop();
      };
    },
  };
}

const covers = (laid: RenderWindow, view: RenderWindow): boolean =>
  laid.startBeat <= view.startBeat + TOLERANCE &&
  laid.startBeat + laid.lengthBeats >= view.startBeat + view.lengthBeats - TOLERANCE;

/** Rounding errors below this many beats are ignored. */
const TOLERANCE = 1e-6;

/** The golden ratio: with an irrational step, the page turns of any number of lanes are spread evenly. */
const SPREAD = (Math.sqrt(5) - 1) / 2;
/** A page's length in view widths. A lane holds three pages: the view, and at least a sixth of one on either side. */
const PAGE = 2 / 3;
const LEAST_SPARE = 1 / 6;

/**
 * The part of the song that a lane renders at this scroll position: three pages. The pages of each lane begin at other
 * beats, so that a scroll never has to lay out all lanes in the same frame.
 */
export function laneWindow(scrollX: number, displayedBeats: number, index: number): RenderWindow {
  const page = PAGE * displayedBeats;
  const shift = laneShift(page, index);
  const { startBeat, lengthBeats } = computeRenderWindow(scrollX + displayedBeats / 2 - shift, page);
  const start = startBeat === 0 ? 0 : startBeat + shift;
  return { startBeat: start, lengthBeats: startBeat + lengthBeats + shift - start };
}

/** The most pages that a lane keeps on either side of its window. */
const KEPT = 6;

/** The window, extended by rendered pages next to it: scrolling back then needs no new layout. */
function withKept(window: RenderWindow, { startBeat, lengthBeats, pageBeats }: LaneLayout): RenderWindow {
  const [end, laidEnd] = [window.startBeat + window.lengthBeats, startBeat + lengthBeats];
  if (startBeat > end || laidEnd < window.startBeat) return window;
  const pagesOf = (beats: number) => Math.min(KEPT, Math.max(0, Math.ceil(beats / pageBeats - TOLERANCE)));
  const from = Math.max(0, window.startBeat - pagesOf(window.startBeat - startBeat) * pageBeats);
  return { startBeat: from, lengthBeats: end + pagesOf(laidEnd - end) * pageBeats - from };
}

/** The number of the page, among those of this lane, on which the beat lies. */
export const lanePage = (beat: number, pageBeats: number, index: number): number =>
  Math.floor((beat - laneShift(pageBeats, index)) / pageBeats);

/** How far this lane's pages are shifted against the song's beginning, in beats. */
const laneShift = (pageBeats: number, index: number): number => pageBeats * (1 / (2 * PAGE) - ((index * SPREAD) % 1));
