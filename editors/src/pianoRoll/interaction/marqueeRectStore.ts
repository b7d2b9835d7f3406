/*
 * Holds one marquee rectangle and tells its listeners when it changes. Rectangles are compared by
 * their numbers, so a new object with the same ones neither replaces the old one nor calls a
 * listener.
 */
import type { Rectangle } from "../model/gestures/rollView.ts";

type MarqueeRect = Rectangle | null;

/** Outside the views' state, so that a marquee which grows redraws only who draws it. For `useSyncExternalStore`. */
export interface MarqueeRectStore {
  get(): MarqueeRect;
  set(next: MarqueeRect): void;
  subscribe(listener: () => void): () => void;
}

export function createMarqueeRectStore(): MarqueeRectStore {
  let rect: MarqueeRect = null;
  const listeners = new Set<() => void>();
  return {
    get: () => rect,
    set(next) {
      if (isSameRect(rect, next)) return;
      rect = next;
      for (const listener of listeners) listener();
    },
    subscribe(listener) {
      listeners.add(listener);
      // A set holds a listener once, even if it subscribed twice: the first removal ends both.
      return () => listeners.delete(listener);
    },
  };
}

const isSameRect = (one: MarqueeRect, other: MarqueeRect): boolean =>
  one === other ||
  (one !== null &&
    other !== null &&
    one.x === other.x &&
    one.y === other.y &&
    one.width === other.width &&
    one.height === other.height);
