import { type RefObject, useEffect, useRef } from "react";

/** How far outside the view a message is made ready, in pixels. */
const MARGIN = "1200px 0px";

const waiting = new WeakMap<Element, () => void>();
let observer: IntersectionObserver | undefined;

/** Calls once, when the element comes near to what is seen of the list. One observer looks after all of them. */
export function useNearView<Tag extends Element>(onNear: () => void): RefObject<Tag | null> {
  const element = useRef<Tag>(null);
  useEffect(() => {
    const { current } = element;
    if (!current) return;
    observer ??= new IntersectionObserver(tellNear, { rootMargin: MARGIN, scrollMargin: MARGIN });
    waiting.set(current, onNear);
    observer.observe(current);
    return () => observer?.unobserve(current);
  }, [onNear]);
  return element;
}

function tellNear(entries: readonly IntersectionObserverEntry[]): void {
  for (const { isIntersecting, target } of entries) if (isIntersecting) waiting.get(target)?.();
}
