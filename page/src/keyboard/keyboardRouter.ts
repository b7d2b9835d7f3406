import type { AppCommand, CommandSurface } from "@corvane/agent";
import { decideBinding, isModalOpen } from "./decideBinding.ts";
import {
  isEditableTarget,
  isForFocusedControl,
  isPressedBesideViews,
  leavesMovingKey,
  trackFocusSource,
} from "./focusedElement.ts";
import { trackHeldKey } from "./heldKey.ts";
import { trackHeldPointer } from "./heldPointer.ts";
import { keepDoubleClick } from "./keepDoubleClick.ts";
import { isKeyHeld, keepFocus } from "./keepFocus.ts";
import { type KeyChord, parseKeyChord } from "./keyChord.ts";
import { matchesKeyChord } from "./matchKeyChord.ts";
import { goOnFromPressedBeside, refuseBesideClips, trackPressedBeside } from "./pressedBeside.ts";
import {
  escapeHandlers,
  type FocusSurfaceOverrides,
  type KeyboardCommandContext,
  type KeyboardScope,
  type KeyHandler,
  keyboardCommandContext,
  keyboardRouterState,
  keyHandlers,
  type Latest,
  observedKeys,
} from "./routerState.ts";
import { findOverride, runCommandBinding } from "./runCommand.ts";
import { isTypedAhead } from "./typedAhead.ts";
import { isForTypedNumber } from "./typedNumber.ts";

// Each of these answers how to take back what it was given.

export const bindKeyboardCommandContext = installing((context: KeyboardCommandContext) =>
  keyboardCommandContext.bind(context),
);

/** Escape goes to the newest handler only. While a modal one is there, only the whole application's shortcuts work. */
export const pushEscapeHandler = installing((onEscape: () => void, { modal = false }: { modal?: boolean } = {}) =>
  escapeHandlers.push({ onEscape, modal }),
);

/** Keys without Command, Control or Alt go to the newest handler before they are shortcuts. */
export const registerKeyHandler = installing((handler: Latest<KeyHandler>) => keyHandlers.add(handler));

export const registerFocusSurface = installing((surface: CommandSurface, overrides: Latest<FocusSurfaceOverrides>) =>
  keyboardRouterState.focusSurfaces[surface].add(overrides),
);

/** Hears every key that goes down, before anybody else and also in text fields. */
export const onKeyObserved = installing((listener: (event: KeyboardEvent) => void) => observedKeys.on(listener));

function installing<Args extends unknown[]>(register: (...args: Args) => () => void) {
  return (...args: Args): (() => void) => {
    installKeyboardRouter();
    return register(...args);
  };
}

/** Listens to the window's keys, once for the life of the page. */
export function installKeyboardRouter(): void {
  if (keyboardRouterState.uninstall) return;
  const listening = new AbortController();
  keyboardRouterState.uninstall = () => {
    listening.abort();
    keyboardRouterState.uninstall = null;
  };
  const { signal } = listening;
  trackFocusSource(signal);
  window.addEventListener("keydown", handleKeyDownCapture, { capture: true, signal });
  window.addEventListener("keydown", handleKeyDown, { signal });
  window.addEventListener("keyup", handleKeyUp, { signal });
  window.addEventListener("blur", releaseAllHeldKeys, { signal });
  document.addEventListener("visibilitychange", () => document.hidden && releaseAllHeldKeys(), { signal });
  window.addEventListener("focusin", ({ target }) => rememberEditable(target), { signal });
  keepDoubleClick(signal);
  keepFocus(signal);
  trackHeldKey(signal);
  trackHeldPointer(signal);
  trackPressedBeside(signal);
}

function handleKeyDownCapture(event: KeyboardEvent) {
  observedKeys.emit(event);
  // While a word is put together, Enter takes it over and Escape takes it back: they mean no field, menu or shortcut.
  if (isComposing(event)) event.stopPropagation();
  else routeKeyEvent(event, { isPreempting: true });
}

function handleKeyDown(event: KeyboardEvent) {
  if (event.defaultPrevented || hasClosedTarget(event)) return;
  const newest = event.key === "Escape" && escapeHandlers.entries().at(-1);
  if (newest) {
    event.preventDefault();
    newest.value.onEscape();
  } else if (isForTypedNumber(event)) {
    event.preventDefault();
  } else if (isForKeyHandlers(event) && keyHandlers.snapshot().at(-1)?.current.onKeyDown(event)) {
    event.preventDefault();
  } else {
    routeKeyEvent(event, { isPreempting: false });
  }
}

/**
 * With nothing to select, the browser would mark the whole page's texts. With nothing to take back, it would go into the
 * field that was edited last, also behind a dialog, and write there what was in it before.
 */
const WITHOUT_FIELD: readonly string[] = ["selectAll", "undo", "redo"] satisfies readonly AppCommand["native"][];

const isForKeyHandlers = ({ metaKey, ctrlKey, altKey, target }: KeyboardEvent) =>
  !metaKey && !ctrlKey && !altKey && !isModalOpen() && !isEditableTarget(target);

function handleKeyUp(event: KeyboardEvent) {
  // A newer one may have come while the key was held.
  for (const { current } of keyHandlers.snapshot()) current.onKeyUp?.(event);
  release(event.code);
}

export function releaseAllHeldKeys(): void {
  for (const code of [...keyboardRouterState.pendingReleases.keys()]) release(code);
  for (const { current } of keyHandlers.snapshot()) current.onReleaseAll?.();
}

function release(code: string) {
  const { pendingReleases } = keyboardRouterState;
  const action = pendingReleases.get(code);
  pendingReleases.delete(code);
  action?.();
}

function rememberEditable(target: EventTarget | null) {
  keyboardRouterState.lastEditable = isEditableTarget(target) ? target : null;
}

/** Runs the first command of this key that wants to. Preempting ones come before the page's own controls. */
function routeKeyEvent(event: KeyboardEvent, { isPreempting }: { isPreempting: boolean }) {
  const bound = keyboardCommandContext.current();
  if (!bound || isTypedAhead(event) || isForFocusedControl(event, isModalOpen())) return;
  if (isKeyHeld(event)) {
    // Nobody has chosen the control that the focus was handed back to.
    if (!isPreempting) event.preventDefault();
    return;
  }
  const scope = bound.readScope();
  const call = { source: "key", target: event.target, scope, isRepeat: event.repeat } as const;
  const candidates = findCandidates(event, bound, scope, isPreempting);
  for (const command of candidates) {
    const decision = decideBinding(command, call);
    if (decision === "native") return;
    if (decision === "reject") continue;
    if (decision === "held") {
      // The browser would scroll, or press the button that was clicked last once the key is let go.
      event.preventDefault();
      if (isPreempting) event.stopPropagation();
      return;
    }
    if (refuseBesideClips(command.id, event.target, bound.context.notify)) return;
    // What the same key has begun before would otherwise never end.
    release(event.code);
    const outcome = runCommandBinding(command, bound, "key", scope, event.repeat);
    if (outcome === "pass") continue;
    goOnFromPressedBeside(command.id);
    event.preventDefault();
    if (isPreempting) event.stopPropagation();
    if (typeof outcome === "function") keyboardRouterState.pendingReleases.set(event.code, outcome);
    return;
  }
  if (candidates.some(({ native }) => native && WITHOUT_FIELD.includes(native))) event.preventDefault();
  if (isPreempting && leavesMovingKey(event)) {
    event.stopPropagation();
    scrollEditor(event, scope);
  } else if (event.key in SCROLLS && !isPreempting && !isModalOpen() && isPressedBesideViews(event)) {
    scrollEditor(event, scope);
  }
}

/** In heights of what is seen. */
const SCROLLS: Readonly<Record<string, number>> = { PageUp: -0.9, PageDown: 0.9, Home: -1e6, End: 1e6 };

/**
 * The browser scrolls only what has the focus, and to give that to the song would choose something there. Settings that cover
 * it are scrolled instead.
 */
function scrollEditor(event: KeyboardEvent, scope: KeyboardScope | null) {
  const heights = SCROLLS[event.key];
  if (!heights) return;
  const view = document.querySelector("[data-page-keys]:not([inert] *)");
  const surfaces = scope?.editors ? keyboardRouterState.focusSurfaces[scope.focusTarget].snapshot() : [];
  const scroll = surfaces.at(-1)?.current.scroll;
  if (!scroll && !view) return;
  event.preventDefault();
  if (scroll) scroll(event.key);
  else view?.scrollBy({ top: heights * view.clientHeight });
}

function findCandidates(
  event: KeyboardEvent,
  { bindings }: KeyboardCommandContext,
  scope: KeyboardScope | null,
  isPreempting: boolean,
): AppCommand[] {
  const isLeft = leavesMovingKey(event);
  const priority = (command: AppCommand) =>
    findOverride(command, scope) ? SURFACE_OVERRIDE_PRIORITY : COMMAND_SCOPE_PRIORITY[command.scope];
  return Object.values(bindings)
    .filter(({ preempt = false }) => (preempt || isLeft) === isPreempting)
    .filter((command) => chordsOf(command).some((chord) => matchesKeyChord(event, chord, keyboardRouterState.platform)))
    .sort((one, other) => priority(other) - priority(one));
}

/** Where the same key means several things, the narrower one is meant. */
const COMMAND_SCOPE_PRIORITY = { app: 0, workspace: 1, editors: 2 } as const;
const SURFACE_OVERRIDE_PRIORITY = 3;

const parsedChords = new WeakMap<AppCommand, readonly KeyChord[]>();

function chordsOf(command: AppCommand): readonly KeyChord[] {
  const chords = parsedChords.get(command) ?? command.keys.flatMap((text) => parseKeyChord(text) ?? []);
  parsedChords.set(command, chords);
  return chords;
}

/** The search that Escape has closed, and that isn't there any more, was what the key was meant for. */
const hasClosedTarget = ({ target }: KeyboardEvent) => target instanceof Element && !target.isConnected;

/** The keys belong to the character that an input method is putting together. */
const isComposing = (event: KeyboardEvent) => event.isComposing || event.keyCode === 229;
