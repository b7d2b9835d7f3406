// The lanes' content lies on layers. A scroll moves them and a zoom stretches them, which costs the same for ten clips
// and for thousands. Lanes are then laid out anew one after the other, for as long as a frame has time for it.

import { startFrameStep } from "@corvane/page/ui";
import { computeRenderWindow, type RenderWindow, renderWindowOffsetPx } from "../layout/renderWindow.ts";
import type { ScrollValueStore } from "../layout/scrollValueStore.ts";

/** What a lane is laid out for. */
export interface LaneLayout extends RenderWindow {
  readonly pixelsPerBeat: number;
}

export interface LaneScale {
  /** 0 until the lanes have been measured. */
  readonly pixelsPerBeat: number;
  readonly displayedBeats: number;
}

export interface LaneLayer {
  /** Its left edge is beat 0. */
  readonly element: HTMLElement;
  /** Lanes with other numbers are due at other times. */
  readonly index: number;
  /** Or soon will be: what isn't is laid out later. */
  isInView(): boolean;
  /** Renders at once. */
  lay(layout: LaneLayout): void;
}

export interface LaneLayers {
  setScale(scale: LaneScale): void;
  /** Answers the operation that takes the layer away. */
  add(layer: LaneLayer): () => void;
  /** Follows the scroll until the answered operation is called. */
  connect(): () => void;
}

/** In milliseconds: the rest of a frame is for the browser. */
const FRAME_BUDGET = 3;
/** While somebody zooms, content is only stretched, up to this factor. */
const MOST_STRETCH = 4;
/** After this long without a movement, it is over. */
const PAUSE_MS = 100;

export function createLaneLayers(scrollX: ScrollValueStore, scrollY: ScrollValueStore): LaneLayers {
  let scale: LaneScale = { pixelsPerBeat: 0, displayedBeats: 0 };
  /** Those that have waited longest come first. */
  const layouts = new Map<LaneLayer, LaneLayout | null>();
  let stopStep: (() => void) | null = null;
  let zoomedAt = Number.NEGATIVE_INFINITY;
  let movedAt = Number.NEGATIVE_INFINITY;

  function place(layer: LaneLayer, laid: LaneLayout | null) {
    if (!laid) return;
    const offset = renderWindowOffsetPx({
      renderWindowStartBeat: 0,
      scrollX: scrollX.get(),
      pixelsPerBeat: scale.pixelsPerBeat,
      devicePixelRatio,
    });
    const stretch = scale.pixelsPerBeat / laid.pixelsPerBeat;
    layer.element.style.transform = `translateX(${offset}px)${stretch === 1 ? "" : ` scaleX(${stretch})`}`;
  }

  const isStretched = (laid: LaneLayout | null) => laid !== null && laid.pixelsPerBeat !== scale.pixelsPerBeat;

  /** Whether it has content wherever the view is. */
  function isCovered(laid: LaneLayout | null): boolean {
    const start = scrollX.get();
    return (
      laid !== null && laid.startBeat <= start && laid.startBeat + laid.lengthBeats >= start + scale.displayedBeats
    );
  }

  /** Whether it is laid out for another place or scale than the view's. */
  function isBehind(layer: LaneLayer, laid: LaneLayout | null): boolean {
    if (!laid) return layer.isInView();
    if (isStretched(laid)) return true;
    const next = laneWindow(scrollX.get(), scale.displayedBeats, layer.index);
    return next.startBeat !== laid.startBeat || next.lengthBeats !== laid.lengthBeats;
  }

  function isDue(layer: LaneLayer, laid: LaneLayout | null, now: number): boolean {
    if (!isBehind(layer, laid)) return false;
    // What nobody sees can wait.
    if (!layer.isInView()) return now - movedAt > PAUSE_MS;
    if (!laid || !isStretched(laid) || !isCovered(laid)) return true;
    return now - zoomedAt > PAUSE_MS || scale.pixelsPerBeat / laid.pixelsPerBeat > MOST_STRETCH;
  }

  function layOutDue() {
    const begin = performance.now();
    const isMoving = begin - movedAt <= PAUSE_MS;
    const due = [...layouts].filter((entry) => isDue(...entry, begin));
    const uncovered = due.filter(([, laid]) => !isCovered(laid));
    // To paint a lane takes the browser about as long as to lay it out: while the view moves and there are no holes in
    // it, one lane has to do.
    const next = uncovered.length > 0 ? uncovered : due.slice(0, isMoving ? 1 : undefined);
    for (const [layer] of next) {
      const layout = {
        ...laneWindow(scrollX.get(), scale.displayedBeats, layer.index),
        pixelsPerBeat: scale.pixelsPerBeat,
      };
      layouts.delete(layer);
      layouts.set(layer, layout);
      layer.lay(layout);
      place(layer, layout);
      if (performance.now() - begin >= FRAME_BUDGET) return;
    }
    if ([...layouts].some((entry) => isBehind(...entry))) return;
    stopStep?.();
    stopStep = null;
  }

  function update() {
    if (!(scale.pixelsPerBeat > 0)) return;
    let isAnyBehind = false;
    for (const [layer, laid] of layouts) {
      place(layer, laid);
      isAnyBehind ||= isBehind(layer, laid);
    }
    if (isAnyBehind) stopStep ??= startFrameStep(layOutDue);
  }

  function follow() {
    movedAt = performance.now();
    update();
  }

  return {
    setScale(next) {
      if (scale.pixelsPerBeat > 0 && next.pixelsPerBeat !== scale.pixelsPerBeat) {
        zoomedAt = performance.now();
        movedAt = zoomedAt;
      }
      scale = next;
      update();
    },
    add(layer) {
      layouts.set(layer, null);
      update();
      return () => void layouts.delete(layer);
    },
    connect() {
      const unsubscribes = [scrollX, scrollY].map(({ subscribe }) => subscribe(follow));
      return () => {
        for (const unsubscribe of unsubscribes) unsubscribe();
        stopStep?.();
        stopStep = null;
      };
    },
  };
}

/** An irrational step spreads any number of lanes evenly. */
const SPREAD = (Math.sqrt(5) - 1) / 2;
/** In views. Three of them are laid out at a time, which leaves a sixth of a view at either side to go on. */
const PAGE = 2 / 3;

/**
 * What a lane is laid out for at this scroll. Each lane turns its page elsewhere, so that a scroll never has to lay out
 * all of them at once.
 */
export function laneWindow(scrollX: number, displayedBeats: number, index: number): RenderWindow {
  const page = PAGE * displayedBeats;
  const turn = ((index * SPREAD) % 1) * page;
  const shift = displayedBeats / 2 - turn;
  const { startBeat, lengthBeats } = computeRenderWindow(scrollX + turn, page);
  const start = startBeat === 0 ? 0 : startBeat + shift;
  return { startBeat: start, lengthBeats: startBeat + lengthBeats + shift - start };
}
