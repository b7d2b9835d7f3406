// Enter makes a clip and Backspace takes one away, wherever the focus is. Where a name was typed, a panel folded or a
// row deleted a moment ago, nobody means that. A moment later, both keys are for what is chosen again. Delete is no key to
// correct a name with, and always is.

import { EDITOR, isEditableTarget, isGoingByTab, isWithoutKeys } from "./focusedElement.ts";

interface FocusPlace {
  readonly element: HTMLElement;
  /** Itself and all around it, from the outermost on, each with its place in its parent. */
  readonly path: readonly { readonly each: Element; readonly parent: Element; readonly index: number }[];
}

/** What the focus has left, unless somebody pressed elsewhere. */
interface LeftFocus {
  readonly element: Element;
  readonly wasTyping: boolean;
  /** The last key wrote something there. */
  readonly wasInWord: boolean;
  /** A list or a slider that the pointer has used: nothing was typed there, and all keys mean what they meant before. */
  readonly wasPointedAt: boolean;
  readonly wasInDialog: boolean;
  readonly wasInOwn: boolean;
  readonly wasWithoutKeys: boolean;
}

const MOST_PLACES = 12;
const DIALOG = "[aria-modal=true]";
/** What comes and goes has no neighbours that anybody would mean. */
const POPUP = `${DIALOG}, .popup, [role=menu], [role=listbox]`;
/** A question that has come up meanwhile is answered only by who goes there. */
const FOCUSABLE = "button:not([data-answer]), a[href], [tabindex]:not([tabindex='-1'])";
/** Who has it looks after its focus by itself while its controls are there, and there Delete means what is selected. */
const OWN_FOCUS = "[data-own-focus]";
/** What was chosen in there and has gone leaves the keys to it: Enter makes the next one in its place. */
const OWN_EDITOR = `${OWN_FOCUS}${EDITOR}`;

const HOLD_MS = 1500;

/** "all" while somebody types on in a field that is gone. */
let heldKeys: readonly string[] | "all" = [];
let heldSince = 0;
/** Where the focus has been, the newest last. */
const places: FocusPlace[] = [];

/** Whether a key must not become a command, since the focus has just been handed back. */
export const isKeyHeld = ({ key, ctrlKey, altKey, metaKey, repeat }: KeyboardEvent): boolean =>
  !ctrlKey &&
  !altKey &&
  !metaKey &&
  (heldKeys === "all" || heldKeys.includes(key)) &&
  (repeat || performance.now() - heldSince < HOLD_MS);

function holdKeys(keys: typeof heldKeys): void {
  heldKeys = keys;
  heldSince = performance.now();
}

/** Hands a focus that was lost back to where it came from, or to the neighbour of what is gone. */
export function keepFocus(signal: AbortSignal): void {
  places.length = 0;
  let isPointerDown = false;
  let isTyping = false;
  let isInWord = false;
  let isLeavingChoice = false;
  let left: LeftFocus | null = null;

  function look() {
    if (!left || !document.hasFocus()) return;
    const { element, wasTyping, wasInWord, wasPointedAt, wasInDialog, wasInOwn, wasWithoutKeys } = left;
    left = null;
    if (wasInOwn && isUsable(element as HTMLElement)) return;
    const isLost = document.activeElement === null || document.activeElement === document.body;
    const near = wasInOwn ? placesAround(places, element) : places;
    const same = wasInOwn && !wasTyping && isGoingByTab() ? findSame(places, element) : null;
    const before = wasInOwn ? findBefore(goneWith(places, element)) : null;
    const place = isLost && (same ?? findPlace(near, element, wasTyping) ?? before);
    // Without a ring, the keys stay the studio's. Who has left a field that is still there is done with it, and means nothing
    // by where the focus goes.
    const isMeant = isGoingByTab() && !wasWithoutKeys && !wasInWord && !(wasTyping && element.isConnected);
    if (place) {
      place.focus({ preventScroll: true, focusVisible: isMeant });
      if (wasTyping && !wasPointedAt) goBackOnceUsable(element as HTMLElement, place);
    }
    // The view that has come there means all keys.
    else if (wasInOwn) return;
    const { activeElement } = document;
    if (!isLost && (!wasInDialog || activeElement?.closest(DIALOG))) return;
    const isSelection = activeElement?.closest(OWN_FOCUS) != null;
    if (element.closest("[role^=menu]") && activeElement?.matches(OWN_EDITOR)) return;
    if (wasPointedAt || isEditableTarget(activeElement)) return;
    // Others have deleted the track, for example, whose name is being typed: the rest of it is no command.
    if (wasInWord && !element.isConnected) holdKeys("all");
    else holdKeys(isSelection && !wasTyping ? ["Enter"] : ["Enter", "Backspace"]);
  }
  const listen = <Type extends keyof WindowEventMap>(type: Type, listener: (event: WindowEventMap[Type]) => void) =>
    window.addEventListener(type, listener, { capture: true, signal });

  listen("focusin", ({ target }) => {
    heldKeys = [];
    if (!(target instanceof HTMLElement)) return;
    const before = places.findIndex(({ element }) => element === target);
    if (before >= 0) places.splice(before, 1);
    places.push(placeOf(target));
    if (places.length > MOST_PLACES) places.shift();
  });
  listen("focusout", ({ target }) => {
    if (isPointerDown || !(target instanceof Element)) return;
    const wasInOwn = target.closest(OWN_FOCUS) !== null;
    // A clip that is deleted leaves the keys to its editor, also when its edge was pulled last: Enter makes the next one
    // in its place.
    if (wasInOwn && (isGoingByTab() ? target.matches(EDITOR) : target.closest(EDITOR))) return;
    left = {
      element: target,
      wasTyping: isEditableTarget(target),
      wasInWord: isEditableTarget(target) && isInWord,
      wasPointedAt: isLeavingChoice,
      wasInDialog: target.closest(DIALOG) !== null,
      wasInOwn,
      wasWithoutKeys: isWithoutKeys(target),
    };
    // Enter may be pressed twice before the next frame comes.
    if (left.wasTyping && !left.wasPointedAt) holdKeys(["Enter", "Backspace"]);
    // Whoever closes something may hand the focus back by itself, in the next frame at the latest.
    requestAnimationFrame(() => setTimeout(look));
  });
  listen("pointerdown", () => {
    isPointerDown = true;
    isTyping = false;
    isInWord = false;
    left = null;
    heldKeys = [];
  });
  // Who has chosen with the pointer is done with the list, the slider or the view's button. It would keep all keys: an
  // arrow would choose the next value, Space would open the list instead of playing, and Undo would do nothing. Who has
  // typed in a popup may go on there with Tab.
  const leaveChoice = ({ target }: Event) => {
    // The press may have been on the icon of a button.
    const choice = target instanceof Element ? target.closest<HTMLElement>(CHOICE) : null;
    if (!choice || isGoingByTab() || choice.closest(isTyping ? POPUP : DIALOG)) return;
    isLeavingChoice = true;
    choice.blur();
    isLeavingChoice = false;
  };
  window.addEventListener("change", leaveChoice, { signal });
  // A slider that was pressed where it stands doesn't change. One that lies over an editor keeps its clicks to itself.
  listen("click", (event) => event.target instanceof HTMLInputElement && leaveChoice(event));
  window.addEventListener("click", (event) => isOpenList(event.target) || leaveChoice(event), { signal });
  // Escape closes a list without a change. The list has taken that key, and what comes here is its end.
  listen(
    "keyup",
    (event) => event.target instanceof HTMLSelectElement && !isOpenList(event.target) && leaveChoice(event),
  );
  for (const type of ["pointerup", "pointercancel"] as const) {
    listen(type, () => {
      isPointerDown = false;
    });
  }
  listen("keydown", (event) => {
    isTyping = true;
    if (["Shift", "Control", "Alt", "Meta"].includes(event.key)) return;
    // A field that the browser fills in gets one without a key.
    isInWord = event.key?.length === 1 && !event.ctrlKey && !event.metaKey;
    // Who goes on with other keys means the studio again.
    if (!isKeyHeld(event)) heldKeys = [];
    else if (heldKeys === "all") heldSince = performance.now();
  });
}

/** A field may be greyed out only while its value is taken over. Who is where the focus went meanwhile goes on in it. */
function goBackOnceUsable(field: HTMLElement, place: HTMLElement): void {
  if (!field.matches(":disabled")) return;
  const watching = new MutationObserver(() => {
    if (field.matches(":disabled")) return;
    watching.disconnect();
    if (document.activeElement === place) field.focus({ preventScroll: true, focusVisible: isGoingByTab() });
  });
  watching.observe(field, { attributeFilter: ["disabled"] });
}

/** For who leaves a part of the window with a key: Tab goes on from where the focus was before it came there. */
export function goBackFrom(part: HTMLElement): void {
  const outside = places.filter(({ path }) => !path.some(({ each }) => each === part));
  const place = findPlace(outside, part, true);
  if (place) place.focus({ preventScroll: true, focusVisible: isGoingByTab() });
  else if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}

/** For who has dropped something or begun a take: the keys don't go back to where the focus was before, not even later. */
export function forgetFocus(): void {
  places.length = 0;
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}

/** Beside an editor's notes and clips, the arrow keys are for those; elsewhere they go on from one button to the next. */
const CHOICE = `select, [type=range], ${OWN_FOCUS} [role=radio]`;

/** Browsers that can't tell hand the focus back after a change only. */
const isOpenList = (target: unknown): boolean =>
  target instanceof HTMLSelectElement && (!CSS.supports("selector(:open)") || target.matches(":open"));

function placeOf(element: HTMLElement): FocusPlace {
  const path: FocusPlace["path"][number][] = [];
  for (let each: Element = element; each.parentElement && !element.closest(POPUP); each = each.parentElement) {
    const parent = each.parentElement;
    path.unshift({ each, parent, index: shownChildren(parent).indexOf(each) });
  }
  return { element, path };
}

/** The outermost of what has gone with it, or itself when it was only greyed out. */
function goneWith(places: readonly FocusPlace[], lost: Element): FocusPlace["path"][number] | undefined {
  const path = places.find(({ element }) => element === lost)?.path;
  return path?.find(({ each }) => !each.isConnected) ?? path?.at(-1);
}

/**
 * Another clip or track has an editor of its own, which takes the place of the one before: who has just copied something
 * there by keyboard goes on at the same control.
 */
function findSame(places: readonly FocusPlace[], lost: Element): HTMLElement | null {
  const gone = goneWith(places, lost);
  const alike = [...(gone?.parent.children ?? [])].filter((each) => each.classList[0] === gone?.each.classList[0]);
  // One of several has made way for nothing: the others were there before.
  if (alike.length !== 1) return null;
  return listFocusable(alike[0]!).find((each) => isUsable(each) && nameOf(each) === nameOf(lost)) ?? null;
}

const nameOf = ({ ariaLabel, textContent }: Element): string | null => ariaLabel ?? textContent;

/** Those that shared with the lost one what is still there. From a view that has gone, the keys go to the one in its place. */
function placesAround(places: readonly FocusPlace[], lost: Element): readonly FocusPlace[] {
  const gone = goneWith(places, lost);
  return places.filter(({ element, path }) => isUsable(element) && path.some(({ parent }) => parent === gone?.parent));
}

/** The last one that can have it. Who has left a field by key is done with typing. */
function findPlace(places: readonly FocusPlace[], lost: Element, wasTyping: boolean): HTMLElement | null {
  for (const { element, path } of places.toReversed()) {
    if (isUsable(element)) {
      if (element !== lost && !(wasTyping && isEditableTarget(element))) return element;
      continue;
    }
    const gone = path.find(({ each }) => !each.isConnected);
    const editor = gone?.parent.closest<HTMLElement>(OWN_EDITOR);
    if (editor && isUsable(editor)) return editor;
    const neighbour = gone && neighboursOf(gone, element).flatMap(listFocusable).find(isUsable);
    if (neighbour) return neighbour;
    // The places before may be anywhere.
    const before = findBefore(gone ?? path.at(-1));
    if (before) return before;
  }
  return null;
}

/** For who goes by Tab, the control in front of what has gone or is greyed out: the next Tab goes to what comes behind it. */
function findBefore(lost: FocusPlace["path"][number] | undefined): HTMLElement | null {
  if (!lost || !isGoingByTab()) return null;
  const { each, parent, index } = lost;
  const next = each.isConnected ? each : shownChildren(parent)[index];
  const isBefore = (control: HTMLElement) =>
    next ? precedes(control, next) : parent.contains(control) || precedes(control, parent);
  const own = parent.closest(OWN_FOCUS);
  // The next arrow key, which was meant for something else, would pull a slider, or a clip's edge.
  const controls = listFocusable(own ?? document.body).filter(
    (each) => each.tabIndex >= 0 && !each.matches("[role=slider], [role=separator], [data-handle]") && isUsable(each),
  );
  // Nothing is in front of the window's first control.
  return controls.findLast(isBefore) ?? (own ? parent.closest<HTMLElement>(OWN_EDITOR) : controls[0]) ?? null;
}

const precedes = (one: Element, other: Element): boolean =>
  (other.compareDocumentPosition(one) & Node.DOCUMENT_POSITION_PRECEDING) !== 0;

/** A field makes way for the name that was typed in it, a row for the next one, else the one before. */
function neighboursOf({ each, parent, index }: FocusPlace["path"][number], element: Element): readonly Element[] {
  const children = shownChildren(parent);
  // Of a long list only the rows in view are there, and others by now. The next one has taken the place of what is gone.
  const order = readingOrder(each);
  const before = order > 0 ? children.filter((child) => readingOrder(child) < order).length : index;
  // Others may have gone with it: an import that is undone takes many tracks along.
  const [next, previous] = [children[before], children[Math.min(before, children.length) - 1]];
  if (each === element) return next && element.matches("input") ? [next] : [];
  return [next, previous].filter((row) => row !== undefined && row.classList[0] === each.classList[0]);
}

/** In the order in which Tab goes through them. */
const shownChildren = (parent: Element): readonly Element[] =>
  [...parent.children].sort((one, other) => readingOrder(one) - readingOrder(other));

const readingOrder = (element: Element): number =>
  Number((element as HTMLElement).style.getPropertyValue("reading-order"));

const listFocusable = (element: Element): readonly HTMLElement[] => [
  ...(element.matches(FOCUSABLE) ? [element as HTMLElement] : []),
  ...element.querySelectorAll<HTMLElement>(FOCUSABLE),
];

const isUsable = (element: HTMLElement): boolean =>
  element.isConnected &&
  !element.matches(":disabled") &&
  !element.closest("[inert]") &&
  element.checkVisibility({ visibilityProperty: true });
