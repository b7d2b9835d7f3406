// The lanes' content lies on layers. A scroll moves them and a zoom stretches them, which costs the same for ten clips
// and for thousands. What comes into view is laid out lane after lane, for as long as a frame has time for it.

import { slideTo, startFrameStep, stretchTo } from "@corvane/page/ui";
import { computeRenderWindow, type RenderWindow, renderWindowOffsetPx } from "../layout/renderWindow.ts";
import type { ScrollValueStore } from "../layout/scrollValueStore.ts";

/** What a lane is laid out for. */
export interface LaneLayout extends RenderWindow {
  readonly pixelsPerBeat: number;
  /** What is drawn in one piece. */
  readonly pageBeats: number;
  /** Clips that come into view while somebody zooms are only boxes until that is over. */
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
  /** Lanes with other numbers are due at other times. */
  readonly index: number;
  /** Or within so many pixels of it. */
  isInView(reach: number): boolean;
  /** Renders at once. */
  lay(layout: LaneLayout): void;
  /** The view rests: what only a hand needs is rendered, too, for these beats. */
  settle?(window: RenderWindow): void;
}

export interface LaneLayers {
  /** Something else has changed than the scroll: the scale, or which lanes are in view. */
  refresh(): void;
  /** Answers the operation that takes the layer away. */
  add(layer: LaneLayer): () => void;
  /** For another track in the lane with this number: no more than what is needed now. */
  forNextTrack(layout: LaneLayout, index: number): LaneLayout;
  /** The lane has rendered such a track, whose clips nobody can touch yet. */
  reuse(layer: LaneLayer, layout: LaneLayout | null): void;
  /** Doesn't wait for the view to rest. Answers whether anything could not be touched yet. */
  settleNow(): boolean;
  /** Follows the scroll until the answered operation is called. */
  connect(): () => void;
}

interface Laid {
  readonly layout: LaneLayout;
  /** Where it can be touched. */
  readonly settled: RenderWindow | null;
}

/** In pixels: lanes this near are laid out before they are scrolled into view. */
const SOON_IN_VIEW = 160;
/** In milliseconds: the rest of a frame is for the browser. */
const FRAME_BUDGET = 2;
/** While somebody zooms, clips are only stretched or squeezed, up to this factor. */
const MOST_STRETCH = 8;
/** After this long without a movement, it is over. */
const PAUSE_MS = 100;
/** A longer one counts as much as this: that the page is busy is no pause. */
const LONGEST_FRAME_MS = 20;
/** In views, from one frame to the next: playback moves the view for minutes, and so slowly that it may count as rest. */
const CREEP = 1 / 50;

export function createLaneLayers(
  scrollX: ScrollValueStore,
  scrollY: ScrollValueStore,
  /** Lies over the lanes while they move: to look what is below the pointer would take a millisecond of each frame. */
  glass: { readonly current: HTMLElement | null },
  readScale: () => LaneScale,
): LaneLayers {
  let scale: LaneScale = { pixelsPerBeat: 0, displayedBeats: 0 };
  /** Those that have waited longest come first. */
  const layers = new Map<LaneLayer, Laid | null>();
  /** While only the tracks are scrolled, no layer moves any more once it has been placed. */
  const places = new WeakMap<LaneLayer, { readonly left: number; readonly stretch: number }>();
  let stopStep: (() => void) | null = null;
  /** Since the last step began: to render a lane may bring others, or another scale. */
  let hasChanged = false;
  let shownX = scrollX.get();
  let [clock, steppedAt] = [0, 0];
  /** Playback shifts the view, too. */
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

  /** What is in view, and so many views more at either side. */
  function view(more: number): RenderWindow {
    const startBeat = Math.max(0, scrollX.get() - more * scale.displayedBeats);
    return { startBeat, lengthBeats: scrollX.get() + (1 + more) * scale.displayedBeats - startBeat };
  }

  /** Clips that are stretched get company in the same scale. The ruler's numbers and lines are quickly made anew. */
  function keepsScale(layer: LaneLayer, laid: Laid): boolean {
    const stretch = scale.pixelsPerBeat / laid.layout.pixelsPerBeat;
    if (stretch === 1) return true;
    const isWithinReach = stretch < MOST_STRETCH && stretch > 1 / MOST_STRETCH;
    return isZooming() && isWithinReach && (layer.settle !== undefined || covers(laid.layout, view(0)));
  }

  const isZooming = () => clock - zoomedAt <= PAUSE_MS;
  const isResting = () => clock - movedAt > PAUSE_MS;
  /** In views. While only the tracks are scrolled, a lane needs no more than what it shows. */
  const spare = () => (isResting() || clock - pannedAt <= PAUSE_MS ? LEAST_SPARE : 0);

  function isDue(layer: LaneLayer, laid: Laid | null): boolean {
    // What nobody sees can wait until the view stands still.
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
    // To paint a lane takes the browser about as long as to lay it out: while the view moves and there are no holes in
    // it, one lane has to do.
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
    if (!hasChanged && ![...layers].some((entry) => isDue(...entry))) stop();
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

/** In beats. */
const TOLERANCE = 1e-6;

/** An irrational step spreads any number of lanes evenly. */
const SPREAD = (Math.sqrt(5) - 1) / 2;
/** In views. Three of them are laid out at a time, which leaves a sixth of a view at either side to go on. */
const PAGE = 2 / 3;
const LEAST_SPARE = 1 / 6;

/**
 * What a lane is laid out for at this scroll. Each lane turns its page elsewhere, so that a scroll never has to lay out
 * all of them at once.
 */
export function laneWindow(scrollX: number, displayedBeats: number, index: number): RenderWindow {
  const page = PAGE * displayedBeats;
  const shift = laneShift(page, index);
  const { startBeat, lengthBeats } = computeRenderWindow(scrollX + displayedBeats / 2 - shift, page);
  const start = startBeat === 0 ? 0 : startBeat + shift;
  return { startBeat: start, lengthBeats: startBeat + lengthBeats + shift - start };
}

/** In pages, to either side. */
const KEPT = 6;

/** What has been laid out stays for a while: who scrolls there and back has it laid out once. */
function withKept(window: RenderWindow, { startBeat, lengthBeats, pageBeats }: LaneLayout): RenderWindow {
  const [end, laidEnd] = [window.startBeat + window.lengthBeats, startBeat + lengthBeats];
  if (startBeat > end || laidEnd < window.startBeat) return window;
  const pagesOf = (beats: number) => Math.min(KEPT, Math.max(0, Math.ceil(beats / pageBeats - TOLERANCE)));
  const from = Math.max(0, window.startBeat - pagesOf(window.startBeat - startBeat) * pageBeats);
  return { startBeat: from, lengthBeats: end + pagesOf(laidEnd - end) * pageBeats - from };
}

/** The lane's page that has this beat. */
export const lanePage = (beat: number, pageBeats: number, index: number): number =>
  Math.floor((beat - laneShift(pageBeats, index)) / pageBeats);

/** From a lane's first page to the song's beginning. */
const laneShift = (pageBeats: number, index: number): number => pageBeats * (1 / (2 * PAGE) - ((index * SPREAD) % 1));
