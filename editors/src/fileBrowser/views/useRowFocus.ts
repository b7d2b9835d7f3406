import { type RefObject, useLayoutEffect } from "react";

/** The one row that can be reached with Tab. */
export const currentRowElement = (list: HTMLElement | null): HTMLElement | null =>
  list?.querySelector<HTMLElement>("[role=treeitem][tabindex='0'], [role=option][tabindex='0']") ?? null;

export const isFocusFree = (): boolean => !document.activeElement || document.activeElement === document.body;

/** While the keyboard is in the list, the focus goes along with the row that has it in the state. */
export function useRowFocus(list: RefObject<HTMLElement | null>, focusedKey: string | null): void {
  // The element is found by what the key has changed.
  useLayoutEffect(() => {
    const current = currentRowElement(list.current);
    const { activeElement } = document;
    if (!current || current === activeElement || !list.current?.contains(activeElement)) return;
    current.focus({ preventScroll: true });
    current.firstElementChild?.scrollIntoView({ block: "nearest" });
  }, [list, focusedKey]);
}
