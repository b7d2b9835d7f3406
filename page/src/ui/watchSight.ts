/** In pixels. */
const REACH = 160;

interface Watch {
  readonly elements: Set<Element>;
  /** At the next frame. */
  look(): void;
  stop(): void;
}

const watches = new WeakMap<Element, Watch>();

/**
 * Marks the element with `data-out-of-sight` while it is scrolled far out of the other's view: what moves there with the
 * sound needn't be drawn.
 */
export function watchSight(element: Element, scrolled: Element): () => void {
  let watch = watches.get(scrolled);
  if (!watch) {
    watch = startWatch(scrolled, element.parentElement!);
    watches.set(scrolled, watch);
  }
  const { elements, look, stop } = watch;
  elements.add(element);
  look();
  return () => {
    elements.delete(element);
    if (elements.size > 0) return;
    stop();
    watches.delete(scrolled);
  };
}

/** The browser's own observer would look for all elements in every frame, whether anything was scrolled or not. */
function startWatch(scrolled: Element, content: Element): Watch {
  const elements = new Set<Element>();
  let request = 0;
  const look = () => {
    request ||= requestAnimationFrame(() => {
      request = 0;
      markSeen(elements, scrolled.getBoundingClientRect());
    });
  };
  const [sizes, order] = [new ResizeObserver(look), new MutationObserver(look)];
  for (const each of [scrolled, content]) sizes.observe(each);
  order.observe(content, { childList: true });
  scrolled.addEventListener("scroll", look, { passive: true });
  return {
    elements,
    look,
    stop() {
      cancelAnimationFrame(request);
      sizes.disconnect();
      order.disconnect();
      scrolled.removeEventListener("scroll", look);
    },
  };
}

function markSeen(elements: ReadonlySet<Element>, view: DOMRect) {
  // All are measured before any changes, or the browser would lay out the page for each.
  const places = [...elements].map((element) => ({ element, rect: element.getBoundingClientRect() }));
  for (const { element, rect } of places) {
    const isNear =
      rect.right > view.left - REACH &&
      rect.left < view.right + REACH &&
      rect.bottom > view.top - REACH &&
      rect.top < view.bottom + REACH;
    if (isNear === element.hasAttribute("data-out-of-sight")) element.toggleAttribute("data-out-of-sight", !isNear);
  }
}

/** Of an element that is watched. */
export const isOutOfSight = (element: Element | null): boolean => element?.hasAttribute("data-out-of-sight") ?? false;
