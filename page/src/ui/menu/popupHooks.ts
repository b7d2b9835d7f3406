import {
  type CSSProperties,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { hasFocusRing, isGoingByTab } from "../../keyboard/index.ts";
import { useEscapeKey } from "../modal/escape.ts";
import { placeInWindow } from "./contextMenu/placeInWindow.ts";
import {
  focusCheckedOrFirstMenuItem,
  focusOpenedMenu,
  handleMenuKeyNavigation,
  MENU_CONTAINER_SELECTOR,
} from "./menuItems.ts";
import { computeAnchoredPopupPosition } from "./popupPlacement.ts";

type ElementRef = RefObject<HTMLElement | null>;

interface MenuPanelKeyboardOptions {
  readonly isOpen: boolean;
  readonly panelRef: ElementRef;
  readonly triggerRef: ElementRef;
  readonly onClose: () => void;
}

/** The keys of a menu that a button opens. `onKeyDown` belongs on the panel. */
export function useMenuPanelKeyboard({ isOpen, panelRef, triggerRef, onClose }: MenuPanelKeyboardOptions) {
  useEffect(() => {
    if (isOpen) focusCheckedOrFirstMenuItem(panelRef.current);
  }, [isOpen, panelRef]);

  /** Also for after a choice. */
  function closeAndRestoreFocus() {
    onClose();
    triggerRef.current?.focus({ focusVisible: isGoingByTab() });
  }
  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    if (event.key !== "Escape") return void handleMenuKeyNavigation(event);
    // Otherwise what lies below the menu would close too.
    event.stopPropagation();
    closeAndRestoreFocus();
  }
  return { onKeyDown, closeAndRestoreFocus };
}

export interface AnchorPoint {
  readonly x: number;
  readonly y: number;
}

/** The style that places a popup at a point of the window, inside its edges. The popup gets the focus. */
export function useAnchoredMenuPosition(popupRef: ElementRef, anchor: AnchorPoint | null): CSSProperties {
  const [position, setPosition] = useState<{ left: number; top: number } | null>(null);
  const x = anchor?.x;
  const y = anchor?.y;
  useLayoutEffect(() => {
    const popup = popupRef.current;
    if (!popup || x === undefined || y === undefined) return setPosition(null);
    setPosition(placeInWindow(popup, { x, y }));
  }, [popupRef, x, y]);
  // What is invisible can't take the focus.
  useLayoutEffect(() => {
    if (position) focusOpenedMenu(popupRef.current);
  }, [popupRef, position]);

  if (!anchor) return { display: "none" };
  return position ?? { left: anchor.x, top: anchor.y, visibility: "hidden" };
}

/** Places a panel under its trigger, or above it near the window's end, and keeps it there while the page scrolls. */
export function usePopoverPosition(isOpen: boolean, minimumWidth: number) {
  const triggerRef = useRef<HTMLButtonElement>(null);
  const panelRef = useRef<HTMLDivElement>(null);
  const [position, setPosition] = useState({ top: 0, left: 0, width: minimumWidth });
  const [reposition] = useState(() => () => {
    const trigger = triggerRef.current?.getBoundingClientRect();
    const panel = panelRef.current;
    if (!trigger) return;
    const { top } = computeAnchoredPopupPosition({
      button: trigger,
      // All that is in it: where it was before, it may have had less room.
      popup: { width: 0, height: panel ? panel.scrollHeight + panel.offsetHeight - panel.clientHeight : 0 },
      viewport: { width: window.innerWidth, height: window.innerHeight },
    });
    setPosition({ top, left: trigger.left, width: Math.max(minimumWidth, trigger.width) });
  });
  useLayoutEffect(() => {
    if (!isOpen) return undefined;
    reposition();
    focusOpenedMenu(panelRef.current);
    window.addEventListener("scroll", reposition, { capture: true });
    window.addEventListener("resize", reposition);
    return () => {
      window.removeEventListener("scroll", reposition, { capture: true });
      window.removeEventListener("resize", reposition);
    };
  }, [isOpen, reposition]);
  return { triggerRef, panelRef, ...position, reposition };
}

/** Closes on Escape, on a press outside all the elements, and when Tab leaves them. */
export function useDismissOnOutsidePress(isOpen: boolean, onClose: () => void, elements: readonly ElementRef[]): void {
  useEscapeKey(onClose, { when: isOpen });
  const latest = useRef({ onClose, elements });
  useEffect(() => {
    latest.current = { onClose, elements };
  });
  useEffect(() => {
    if (!isOpen) return undefined;
    const onPress = (event: PointerEvent) => {
      const inside = latest.current.elements.flatMap(({ current }) => current ?? []);
      if (!isInsideAny(event.target as Element, inside)) latest.current.onClose();
    };
    // Closing hands the focus back to where it was, and from there the browser takes it on.
    const onTab = (event: globalThis.KeyboardEvent) => {
      const popup = (event.target as Element).closest(`${MENU_CONTAINER_SELECTOR}, .popup`);
      if (!popup || !latest.current.elements.some(({ current }) => current?.contains(popup))) return;
      if (isLeftByTab(popup, event)) latest.current.onClose();
    };
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    window.addEventListener("pointerdown", onPress, options);
    window.addEventListener("keydown", onTab, options);
    return () => listening.abort();
  }, [isOpen]);
}

/** A menu is one stop. What else lies above the page is at its end, with nothing behind it. */
export function isLeftByTab(
  popup: Element,
  { key, shiftKey, target }: Pick<globalThis.KeyboardEvent, "key" | "shiftKey" | "target">,
): boolean {
  if (key !== "Tab") return false;
  const stops = tabStopsOf(popup);
  // With nothing to press in it, it has the focus itself.
  const ends: readonly unknown[] = shiftKey ? [popup, stops[0]] : [stops.at(-1) ?? popup];
  return popup.matches(MENU_CONTAINER_SELECTOR) || ends.includes(target);
}

const TAB_STOP =
  ":is(a[href], button, input, select, summary, textarea, [tabindex]):not(:disabled, [tabindex='-1'], [aria-hidden='true'])";

export const tabStopsOf = (container: Element): readonly HTMLElement[] =>
  [...container.querySelectorAll<HTMLElement>(TAB_STOP)].filter((element) => element.checkVisibility());

/** A popup that was opened from inside lies elsewhere on the page, behind all the elements, and counts as inside too. */
function isInsideAny(target: Element, elements: readonly HTMLElement[]): boolean {
  if (elements.some((element) => element.contains(target))) return true;
  const popup = target.closest(".popup");
  return (
    popup !== null &&
    elements.every((element) => element.compareDocumentPosition(popup) & Node.DOCUMENT_POSITION_FOLLOWING)
  );
}

/**
 * While open, remembers who had the focus, and hands it back unless somebody else has it by then. The answered operation
 * does so before what a choice changes is rendered: in the middle of that, the browser would lay the page out for it.
 */
export function useReturnFocus(isOpen: boolean, panelRef: ElementRef): () => void {
  // Read while rendering: when the panel is there, something in it may have taken the focus already.
  const before = useRef<{ readonly element: Element | null; readonly hasRing: boolean } | null>(null);
  if (isOpen) {
    const { activeElement: element } = document;
    before.current ??= { element, hasRing: hasFocusRing(element) };
  }
  const [returnFocus] = useState(() => (panel: HTMLElement | null) => {
    const { activeElement } = document;
    const isFree = !activeElement || activeElement === document.body || panel?.contains(activeElement);
    const { element, hasRing = false } = before.current ?? {};
    // By itself, the browser would show a ring also to who came with the mouse, and whose keys mean the studio.
    if (isFree && element instanceof HTMLElement) element.focus({ preventScroll: true, focusVisible: hasRing });
  });
  useLayoutEffect(() => {
    if (!isOpen) return undefined;
    const panel = panelRef.current;
    return () => {
      returnFocus(panel);
      before.current = null;
    };
  }, [isOpen, panelRef, returnFocus]);
  return () => returnFocus(panelRef.current);
}
