import { sessionStore } from "@corvane/page/session";
import { createEventChannel } from "@corvane/page/store";
import { type ArrangementViewport, arrangementLayoutStore } from "../layout/arrangementLayoutSlice.ts";
import { arrangementStore } from "../layout/arrangementSlice.ts";

const SCROLL_SAVE_DELAY_MS = 300;

/** Stores a scroll position with the project that was scrolled, which may no longer be the open one. */
export function saveScroll(projectId: string, position: Partial<ArrangementViewport>): void {
  if (projectId === sessionStore.getState().projectId) arrangementStore.getState().setArrangementViewport(position);
  else arrangementLayoutStore.getState().setArrangementLayoutView(projectId, position);
}

const wanted = createEventChannel<number>("arrangementScroll");
/** The view goes there at once, whatever it was about to save of an earlier scroll. */
export const onArrangementScrollWanted = wanted.on;

/** For who scrolls the arrangement from elsewhere, to a beat. */
export function scrollArrangementTo(beat: number): void {
  wanted.emit(beat);
  arrangementStore.getState().setArrangementViewport({ arrangementScrollX: beat });
}

/** Runs a function later. Returns how to cancel that. */
type Delay = (run: () => void) => () => void;

const afterScrolling: Delay = (run) => {
  const timer = setTimeout(run, SCROLL_SAVE_DELAY_MS);
  return () => clearTimeout(timer);
};

export const inNextFrame: Delay = (run) => {
  const request = requestAnimationFrame(run);
  return () => cancelAnimationFrame(request);
};

/** Saves once the scrolling has stopped, or after another delay. */
export interface ScrollSaver {
  schedule(position: number): void;
  isPending(): boolean;
  /** Saves what is waiting, at once. */
  flush(): void;
  drop(): void;
}

export function createScrollSaver(save: (position: number) => void, delay = afterScrolling): ScrollSaver {
  let waiting: { readonly position: number; readonly callOff: () => void } | null = null;
  const drop = () => {
    waiting?.callOff();
    waiting = null;
  };
  const flush = () => {
    const position = waiting?.position;
    drop();
    if (position !== undefined) save(position);
  };
  return {
    schedule(position) {
      drop();
      waiting = { position, callOff: delay(flush) };
    },
    isPending: () => waiting !== null,
    flush,
    drop,
  };
}
