// The browser shows a tooltip of its own for every `title`. While ours is there, the title is kept elsewhere.
const HELD = "data-ravo-hover-tooltip";
const HELD_NAME = "data-ravo-hover-tooltip-aria";
export const TOOLTIP_ROOT = "data-ravo-hover-tooltip-root";

/** Takes an element's title away and answers its tooltip text, which may be blank. */
export function takeTitle(element: Element): string {
  const title = element.getAttribute("title");
  if (!title?.trim()) return element.getAttribute(HELD)?.trim() ? element.getAttribute(HELD)! : "";
  element.setAttribute(HELD, title);
  element.removeAttribute("title");
  // For assistive technology the title was also the name, unless the element says its name itself.
  const isNamed =
    element.hasAttribute("aria-label") || element.hasAttribute("aria-labelledby") || element.textContent.trim() !== "";
  if (!isNamed || element.hasAttribute(HELD_NAME)) {
    element.setAttribute("aria-label", title);
    element.setAttribute(HELD_NAME, "1");
  }
  return title;
}

export function giveTitleBack(element: Element): void {
  const held = element.getAttribute(HELD);
  if (held === null) return;
  // The view may have drawn a newer title or name by now.
  if (!element.getAttribute("title")) element.setAttribute("title", held);
  element.removeAttribute(HELD);
  if (element.hasAttribute(HELD_NAME) && element.getAttribute("aria-label") === held) {
    element.removeAttribute("aria-label");
  }
  element.removeAttribute(HELD_NAME);
}

/** The nearest element with a title; none when that title is blank, and none within a tooltip. */
export function findTitledElement(target: EventTarget | null): Element | null {
  if (!(target instanceof Element) || target.closest(`[${TOOLTIP_ROOT}]`)) return null;
  const element = target.closest(`[title], [${HELD}]`);
  return element?.getAttribute("title")?.trim() || element?.getAttribute(HELD)?.trim() ? element : null;
}
