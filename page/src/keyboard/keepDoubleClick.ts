/** As most systems count a double click. The page hears of one only after its second press. */
const DOUBLE_CLICK_MS = 500;
const DOUBLE_CLICK_PX = 5;

/**
 * What a single click is enough for, also when it closes what it lies in. Clips are drawn anew while one works on them, and a
 * double click opens them.
 */
const PRESSED = "button:not([data-editor-keys], [data-handle]), a, [role=option], [role=treeitem], .modal-backdrop";

interface Press {
  readonly event: PointerEvent;
  readonly pressed: Element | null;
  readonly time: number;
}

/**
 * Many double-click everything. When the first click has closed a menu, deleted a row or answered a question, the second
 * one isn't meant for what has come in its place.
 */
export function keepDoubleClick(signal: AbortSignal): void {
  let first: Press | null = null;
  window.addEventListener(
    "pointerdown",
    (event) => {
      const next = { event, pressed: (event.target as Element).closest(PRESSED), time: event.timeStamp };
      const isMisled = first !== null && isSecondHalf(first, next) && hasGone(first);
      first = isMisled ? null : next;
      if (isMisled) swallowPress(event);
    },
    { capture: true, signal },
  );
}

const isSecondHalf = (first: Press, next: Press): boolean =>
  next.event.button === first.event.button &&
  next.time - first.time <= DOUBLE_CLICK_MS &&
  Math.hypot(next.event.clientX - first.event.clientX, next.event.clientY - first.event.clientY) <= DOUBLE_CLICK_PX;

/** What only lies under something now hasn't: a clip that was chosen gets handles. */
const hasGone = ({ event: { clientX, clientY }, pressed }: Press): boolean =>
  pressed !== null && !document.elementsFromPoint(clientX, clientY).includes(pressed);

function swallowPress(press: PointerEvent): void {
  const swallow = (event: Event) => {
    event.stopImmediatePropagation();
    event.preventDefault();
  };
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  window.addEventListener("pointerdown", () => listening.abort(), options);
  for (const type of ["click", "dblclick"] as const) {
    // Enter and Space click a button, too: they press nothing, and none is counted.
    window.addEventListener(type, (event) => event.detail > 0 && swallow(event), options);
  }
  swallow(press);
}
