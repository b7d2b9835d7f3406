const EDITABLE = "[contenteditable=''], [contenteditable='true'], input, textarea, select";

/** Whether keys pressed there are meant as text or for a form's field. */
export function isEditableTarget(target: unknown): target is Element {
  if (!(target instanceof Element) || !target.isConnected) return false;
  return (target as HTMLElement).isContentEditable || target.closest(EDITABLE) !== null;
}

const WITHOUT_TEXT = "select, [type=range], [type=checkbox], [type=radio]";
const NUMBER = "[type=number], [inputmode=numeric], [inputmode=decimal]";

/** Since it has the focus. */
let typedIn: EventTarget | null = null;
/** What a field's text was before the user wrote there, and how long it was after each change that still holds. */
interface Writing {
  readonly first: string;
  readonly lengths: readonly number[];
  readonly last: string;
}
/** Stands for the first text's length: another text may be just as long. */
const AS_AT_FIRST = -1;
/** Of the fields in which the user has written. */
const written = new WeakMap<EventTarget, Writing>();
/** Those whose text the user has deleted. */
const cleared = new WeakSet<EventTarget>();

/**
 * A list or a slider takes keys as a field does, but the browser has nothing to take back in it. Nor has it in a number that
 * was only reached: who has typed one and gone on with Tab takes that back from the next. A field that is empty without the
 * user's doing, such as that of a message that was sent, has nothing either, nor has a name in which nothing was typed yet.
 */
export const hasOwnHistory = (target: unknown): boolean =>
  isEditableTarget(target) &&
  !target.matches(WITHOUT_TEXT) &&
  (target === typedIn || (written.has(target) && !isAllTakenBack(target) && !target.matches(NUMBER))) &&
  (!isEmptyField(target) || cleared.has(target));

const isEmptyField = (target: EventTarget): boolean => "value" in target && target.value === "";

/** Whether the user has taken back all that he had written there. The browser would go on in the field that he wrote in before. */
export const isAllTakenBack = (target: EventTarget | null): boolean =>
  target !== null && written.get(target)?.lengths.length === 1;

const textOf = (target: EventTarget): string => ("value" in target ? String(target.value) : "");

/** The browser takes back several changes at once, such as a word. Which ones is seen from what is left. */
function noteChange(target: EventTarget, inputType: string): void {
  const text = textOf(target);
  const known = written.get(target);
  // It may have changed by itself since, as an open number does when the song's is undone.
  const { first, lengths } = known?.last === textBefore ? known : { first: textBefore, lengths: [AS_AT_FIRST] };
  const length = text === first ? AS_AT_FIRST : text.length;
  const kept = inputType === "historyUndo" ? lengths.slice(0, -1).lastIndexOf(length) + 1 : 0;
  written.set(target, { first, lengths: kept > 0 ? lengths.slice(0, kept) : [...lengths, length], last: text });
  textBefore = text;
}

/** What is selected of the page's texts. The browser also tells what is selected in a field that has been left. */
export function selectedPageText(): string {
  const selection = getSelection();
  return selection && !selection.isCollapsed ? selection.toString() : "";
}

const ROLES = ["button", "link", "tab", "switch", "checkbox", "radio", "option", "treeitem"];
const PRESSABLE = `button, a[href], summary, [role^=menuitem], ${ROLES.map((role) => `[role=${role}]`).join(", ")}`;
const GREYED = "[aria-disabled=true]:not([aria-busy=true])";
/** Where the focus means an editor's content, and no control. */
export const EDITOR = "[data-editor-keys]";

/** On what has the focus from a click alone. The browser draws a ring there with the next key, which is for the studio. */
const CLICKED = "data-clicked";

/** Whether a ring is drawn there. The browser alone also says so of what was clicked, from the next key on. */
export const hasFocusRing = (element: Element | null): boolean =>
  element?.matches(`:focus-visible:not([${CLICKED}])`) === true;

/** Whether it may have the focus without getting any keys. */
export const isWithoutKeys = (element: Element): boolean => element.hasAttribute(CLICKED);

let focused: Element | null = null;
/** What the next change finds in the field. */
let textBefore = "";
/** By keyboard, or by `focusOnPurpose`. */
let isFocusMeant = false;
/** With a pointer, since the last Tab. What that has opened gives the focus back to it, whatever keys moved in there. */
let pressed: Element | null = null;

const FOCUS_KEYS = ["Tab", "ArrowUp", "ArrowDown", "ArrowLeft", "ArrowRight", "Home", "End"];

/** Whether keys have moved the focus since the last press of a pointer. Sheets read it from the page's root. */
export const isFocusMovedByKeys = (): boolean => document.documentElement.dataset.focusSource === "keyboard";

function markFocusSource(source: "pointer" | "keyboard") {
  document.documentElement.dataset.focusSource = source;
}

/** Whether the user goes from control to control with Tab. Who has clicked since may use keys too, for what was clicked. */
export const isGoingByTab = (): boolean => pressed === null;

/**
 * Whether a press or a focus in an editor gives it the keys. Who opens a menu above it, scrolls or sets where playback starts
 * has chosen nothing, and the keys go on to mean what they meant before. What is done in such a menu arrives here, too.
 */
export function takesKeys({ currentTarget, target }: Pick<Event, "currentTarget" | "target">): boolean {
  const element = target as Element;
  if (!(currentTarget as Element).contains(element)) return false;
  return isGoingByTab() || !element.closest("[data-tools]");
}

const MOVING_KEYS = ["ArrowUp", "ArrowDown", "ArrowLeft", "ArrowRight", "PageUp", "PageDown", "Home", "End"];

/**
 * What was pressed among the tools gets no keys either that move or scroll something: those go to what is chosen. Some of them
 * let a press choose something of their own, such as a drum's pad, and these keys go on from there. A handle that was pulled
 * chooses what it is a part of, and would go on changing that unseen.
 */
export const leavesMovingKey = ({ key, target }: KeyboardEvent): boolean =>
  MOVING_KEYS.includes(key) && leavesMovingKeys(target) && !isEditableTarget(target);

const leavesMovingKeys = (target: unknown): boolean =>
  target instanceof Element &&
  !isGoingByTab() &&
  target.closest("[data-tools], [data-handle], [data-own-arrows]")?.matches("[data-own-arrows]") === false;

/**
 * Whether the last press was on something that lies in no view that the browser scrolls, such as the window's bar or the
 * notes: it has nothing there that a key could scroll. Who goes by Tab has the keys in an editor only.
 */
export function isPressedBesideViews({ target }: KeyboardEvent): boolean {
  if (isEditableTarget(target) || (isGoingByTab() && !(target as Element).matches(EDITOR))) return false;
  let element = target === document.body ? pressed : (target as Element);
  while (element && !isScrollingView(element)) element = element.parentElement;
  return element === null;
}

const isScrollingView = (element: Element): boolean =>
  element.scrollHeight > element.clientHeight && /auto|scroll/.test(getComputedStyle(element).overflowY);

/** For a control that the user is to press next, such as a question's first answer: Enter and Space go to it. */
export function focusOnPurpose(control: HTMLElement): void {
  control.focus({ focusVisible: true });
  if (focused === control) isFocusMeant = true;
}

/** From now on the keys are the editor's, as after a click: a command has just given them to it. */
export function giveKeysToEditor(): void {
  isFocusMeant = false;
  // A ring would say that Enter presses this.
  if (focused?.matches(PRESSABLE)) focused.setAttribute(CLICKED, "");
}

/**
 * Whether a key belongs to the control that has the focus, also where that has no use for it: who went to a button with
 * Tab moves or deletes no notes from there. After a click the keys stay the studio's, since the clicked button keeps the
 * focus without anybody meaning it; a dialog always gives the focus on purpose. Space plays from where it presses
 * nothing, and with Shift from everywhere.
 */
export function isForFocusedControl(event: KeyboardEvent, isInDialog: boolean): boolean {
  const { key, shiftKey, ctrlKey, altKey, metaKey, target } = event;
  if (!(isFocusMeant || isInDialog) || target !== focused) return false;
  const isInEditor = focused!.matches(EDITOR);
  if (key.startsWith("Arrow")) return !isInEditor;
  if (shiftKey || ctrlKey || altKey || metaKey) return false;
  // A button that has done all that it can keeps the focus, greyed out: Space presses nothing there.
  if (key === " " && !isInDialog && focused!.matches(GREYED)) return false;
  if ((key === "Enter" || key === " ") && focused!.matches(PRESSABLE)) return true;
  return ["Enter", "Delete", "Backspace"].includes(key) && !isInEditor;
}

/** Follows how the focus got where it is. */
export function trackFocusSource(signal: AbortSignal): void {
  const options = { capture: true, signal };
  markFocusSource("pointer");
  window.addEventListener(
    "focusin",
    ({ target }) => {
      // The window coming back focuses the same element again.
      if (target === focused) return;
      focused = target as Element;
      typedIn = null;
      textBefore = textOf(focused);
      const hasRing = focused.matches(":focus-visible");
      // A dialog gives it back without a ring to what was clicked, also when Tab was used in it.
      if (!hasRing) pressed ??= focused;
      const isForStudio = focused.matches(`${PRESSABLE}, ${EDITOR}`) || leavesMovingKeys(focused);
      focused.toggleAttribute(CLICKED, !hasRing && isForStudio);
      isFocusMeant = hasRing && isFocusMovedByKeys() && !focused.contains(pressed);
    },
    options,
  );
  window.addEventListener(
    "keydown",
    ({ key }) => {
      if (key === "Tab") pressed = null;
      if (FOCUS_KEYS.includes(key)) markFocusSource("keyboard");
    },
    options,
  );
  window.addEventListener(
    "beforeinput",
    ({ target }) => {
      textBefore = textOf(target!);
    },
    options,
  );
  window.addEventListener(
    "input",
    (event) => {
      const { target, inputType } = event as InputEvent;
      typedIn = target;
      noteChange(target!, inputType);
      if (isEmptyField(target!)) cleared.add(target!);
      else cleared.delete(target!);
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
    ({ target }) => {
      isFocusMeant = false;
      pressed = target as Element;
      markFocusSource("pointer");
    },
    options,
  );
}
