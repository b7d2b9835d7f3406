import { isGoingByTab } from "@corvane/page/keyboard";
import type { FocusEvent, MouseEvent } from "react";

/**
 * For the box around a message: who presses something in there writes on, whatever was pressed. The letters would be
 * shortcuts otherwise. An open menu keeps its keys, and so does what was reached with Tab.
 */
export const keysToMessage = {
  tabIndex: -1,
  onFocus(event: FocusEvent<HTMLElement>) {
    if (!event.target.closest(`[role=menu], ${OPEN_BUTTON}`)) writeOn(event);
  },
  onClick(event: MouseEvent<HTMLElement>) {
    // The click closes what it has opened.
    if ((event.target as Element).closest(OPEN_BUTTON)) writeOn(event);
  },
};

const OPEN_BUTTON = "[aria-expanded=true]";

function writeOn({ currentTarget, target }: FocusEvent<HTMLElement> | MouseEvent<HTMLElement>): void {
  if (!currentTarget.contains(target as Element) || isGoingByTab()) return;
  // What is pressed has to stay below the pointer, or it hears of no click: many files push the text out of view.
  currentTarget.querySelector("textarea")?.focus({ preventScroll: true });
}
