const REACH = "160px";

const observers = new WeakMap<Element, IntersectionObserver>();

/**
 * Marks the element with `data-out-of-sight` while it is scrolled far out of the other's view: what moves there with the
 * sound needn't be drawn.
 */
export function watchSight(element: Element, scrolled: Element): () => void {
  let observer = observers.get(scrolled);
  if (!observer) {
    observer = new IntersectionObserver(markSeen, { root: scrolled, rootMargin: REACH });
    observers.set(scrolled, observer);
  }
  observer.observe(element);
  return () => observer.unobserve(element);
}

function markSeen(entries: readonly IntersectionObserverEntry[]) {
  for (const { target, isIntersecting } of entries) target.toggleAttribute("data-out-of-sight", !isIntersecting);
}

/** Of an element that is watched. */
export const isOutOfSight = (element: Element | null): boolean => element?.hasAttribute("data-out-of-sight") ?? false;
