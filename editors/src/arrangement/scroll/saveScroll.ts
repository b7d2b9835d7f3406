import { sessionStore } from "@corvane/page/session";
import { type ArrangementViewport, arrangementLayoutStore } from "../layout/arrangementLayoutSlice.ts";
import { arrangementStore } from "../layout/arrangementSlice.ts";

export const SCROLL_SAVE_DELAY_MS = 300;

/** Keeps a position in the project that was scrolled. By now, another one may be open. */
export function saveScroll(projectId: string, position: Partial<ArrangementViewport>): void {
  if (projectId === sessionStore.getState().projectId) arrangementStore.getState().setArrangementViewport(position);
  else arrangementLayoutStore.getState().setArrangementLayoutView(projectId, position);
}

/** Saves once the scrolling has stopped. */
export interface ScrollSaver {
  schedule(position: number): void;
  isPending(): boolean;
  /** Saves what is waiting, at once. */
  flush(): void;
  drop(): void;
}

export function createScrollSaver(save: (position: number) => void): ScrollSaver {
  let waiting: { readonly position: number; readonly timer: ReturnType<typeof setTimeout> } | null = null;
  const drop = () => {
    clearTimeout(waiting?.timer);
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
      waiting = { position, timer: setTimeout(flush, SCROLL_SAVE_DELAY_MS) };
    },
    isPending: () => waiting !== null,
    flush,
    drop,
  };
}
