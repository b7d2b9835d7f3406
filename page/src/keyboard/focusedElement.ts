const EDITABLE = "[contenteditable=''], [contenteditable='true'], input, textarea, select";

/** Whether keys pressed there are meant as text or for a form's field. */
export function isEditableTarget(target: unknown): target is Element {
  if (!(target instanceof Element) || !target.isConnected) return false;
  return (target as HTMLElement).isContentEditable || target.closest(EDITABLE) !== null;
}

/** What is selected of the page's texts. The browser also tells what is selected in a field that has been left. */
export function selectedPageText(): string {
  const selection = getSelection();
  return selection && !selection.isCollapsed ? selection.toString() : "";
}

const ROLES = ["button", "link", "tab", "switch", "checkbox", "radio", "option", "treeitem"];
const PRESSABLE = `button, a[href], summary, [role^=menuitem], ${ROLES.map((role) => `[role=${role}]`).join(", ")}`;
/** Space plays from there, but Enter ends what was set, and makes no clip. */
const ADJUSTABLE = "[role=slider], [role=spinbutton]";

let focused: Element | null = null;
/** By keyboard, or by `focusOnPurpose`. */
let isFocusMeant = false;

/** For a control that the user is to press next, such as a question's first answer: Enter and Space go to it. */
export function focusOnPurpose(control: HTMLElement): void {
  control.focus({ focusVisible: true });
  if (focused === control) isFocusMeant = true;
}

/**
 * Whether Enter and Space belong to the control that has the focus. After a click they stay the studio's, since the
 * clicked button keeps the focus without anybody meaning it; a dialog always gives the focus on purpose. With Shift,
 * Space plays from everywhere.
 */
export function isPressOfFocusedControl(event: KeyboardEvent, isInDialog: boolean): boolean {
  const { key, shiftKey, ctrlKey, altKey, metaKey, target } = event;
  if ((key !== "Enter" && key !== " ") || shiftKey || ctrlKey || altKey || metaKey) return false;
  if (!(isFocusMeant || isInDialog) || target !== focused) return false;
  return focused!.matches(PRESSABLE) || (key === "Enter" && focused!.matches(ADJUSTABLE));
}

/** Follows how the focus got where it is. */
export function trackFocusSource(signal: AbortSignal): void {
  const options = { capture: true, signal };
  window.addEventListener(
    "focusin",
    ({ target }) => {
      // The window coming back focuses the same element again.
      if (target === focused) return;
      focused = target as Element;
      isFocusMeant = document.documentElement.dataset.focusSource === "keyboard";
    },
    options,
  );
  window.addEventListener(
    "focusout",
    ({ target }) => {
      if (document.activeElement !== target) focused = null;
    },
    options,
  );
  window.addEventListener(
    "pointerdown",
    () => {
      isFocusMeant = false;
    },
    options,
  );
}
