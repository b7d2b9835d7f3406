import { onKeyObserved } from "../../keyboard/index.ts";
import { findTitledElement, giveTitleBack, takeTitle } from "./heldTitle.ts";

const SHOW_DELAY_MS = 50;
/** For so long after a tooltip the next one comes without delay. */
const WARM_MS = 200;

export interface VisibleTooltip {
  readonly target: Element;
  readonly text: string;
  readonly box: DOMRect;
}

/**
 * Follows the pointer over the whole page and tells which tooltip is to be seen. While tooltips are switched off none
 * is, and the browser's own stay away too. Answers how to stop.
 */
export function trackHover(isEnabled: () => boolean, show: (tooltip: VisibleTooltip | null) => void): () => void {
  let visible: VisibleTooltip | null = null;
  let held: Element | null = null;
  let pending: Element | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let hiddenAt = -Infinity;
  const titleChanges = new MutationObserver(() => visible?.target.getAttribute("title")?.trim() && refresh(visible));

  function hold(element: Element): string {
    if (held && held !== element) giveTitleBack(held);
    held = element;
    return takeTitle(element);
  }
  function setVisible(tooltip: VisibleTooltip | null) {
    titleChanges.disconnect();
    if (tooltip) titleChanges.observe(tooltip.target, { attributeFilter: ["title"] });
    else if (visible) hiddenAt = performance.now();
    if (tooltip !== visible) show(tooltip);
    visible = tooltip;
  }
  function display(target: Element) {
    const text = hold(target);
    if (isReadInFull(target, text)) setVisible(null);
    else if (text && target.isConnected) setVisible({ target, text, box: target.getBoundingClientRect() });
    else hideAll();
  }
  function refresh({ target, text }: VisibleTooltip) {
    if (hold(target) !== text) display(target);
  }
  function schedule(target: Element) {
    pending = target;
    clearTimeout(timer);
    if (visible || performance.now() - hiddenAt < WARM_MS) display(target);
    else timer = setTimeout(() => display(target), SHOW_DELAY_MS);
  }
  function hideAll() {
    pending = null;
    clearTimeout(timer);
    setVisible(null);
    if (held) giveTitleBack(held);
    held = null;
  }

  function enter(target: Element) {
    if (!isEnabled()) {
      hold(target);
      setVisible(null);
    } else if (visible?.target === target) refresh(visible);
    else schedule(target);
  }
  function onPointerOver(event: PointerEvent) {
    const target = isHovering(event) && findTitledElement(event.target);
    if (target) enter(target);
    // What is taken out of the page isn't left by the pointer: this comes from what lay below.
    else if (pending?.isConnected === false) hideAll();
  }
  function onPointerOut(event: PointerEvent) {
    if (!isHovering(event)) return;
    const next = findTitledElement(event.relatedTarget);
    if (next) enter(next);
    else hideAll();
  }
  function onScroll(event: Event) {
    if (!pending?.isConnected || (event.target as Node).contains(pending)) hideAll();
  }

  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  document.addEventListener("pointerover", onPointerOver, options);
  document.addEventListener("pointerout", onPointerOut, options);
  document.addEventListener("pointerdown", hideAll, options);
  window.addEventListener("scroll", onScroll, options);
  window.addEventListener("resize", hideAll, options);
  const stopObservingKeys = onKeyObserved((event) => {
    if (event.key === "Escape") hideAll();
  });
  return () => {
    listening.abort();
    stopObservingKeys();
    hideAll();
  };
}

/** What stands there already needs no tooltip, which would only cover the next control. */
const isReadInFull = (target: Element, text: string): boolean =>
  // biome-ignore lint/performance/useDomNodeTextContent: a label that a narrow window hides isn't read.
  (target as Partial<HTMLElement>).innerText?.trim() === text &&
  [target, ...target.querySelectorAll("*")].every(({ scrollWidth, clientWidth }) => scrollWidth <= clientWidth);

const isHovering = ({ pointerType, buttons }: PointerEvent) => pointerType !== "touch" && buttons === 0;
