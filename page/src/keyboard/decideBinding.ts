import type { AppCommand, CommandSource } from "@corvane/agent";
import { hasOwnHistory, isAllTakenBack, isEditableTarget, selectedPageText } from "./focusedElement.ts";
import { escapeHandlers, type KeyboardScope, keyboardCommandContext, keyboardRouterState } from "./routerState.ts";

interface CommandCall {
  readonly source: CommandSource;
  readonly target: EventTarget | null;
  readonly scope: KeyboardScope | null;
  /** The key is held, and reports itself again. */
  readonly isRepeat: boolean;
}

/**
 * Whether a command may run now. "native" leaves the editing to the browser, since it is a text that is edited; "held" says
 * that the key does nothing: the command has run when it went down, or the text has nothing left to take back.
 */
export function decideBinding(command: AppCommand, call: CommandCall): "reject" | "native" | "held" | "run" {
  if (command.flag && !keyboardCommandContext.current()?.isFlagEnabled(command.flag)) return "reject";
  if (shouldUseNativeEdit(command, call)) {
    if (command.native !== "undo" || !isAllTakenBack(keyboardRouterState.lastEditable)) return "native";
    // A click in the menu isn't meant for the text any more, but may be shut off as any other.
    if (call.source === "key") return "held";
  }
  if (call.isRepeat && command.repeat === false && isAdmitted(command, call)) return "held";
  return isAdmitted(command, call) && command.enabled?.() !== false ? "run" : "reject";
}

function shouldUseNativeEdit({ native }: AppCommand, { source, target }: CommandCall): boolean {
  if (!native) return false;
  if (isMeantForField(native, target)) return true;
  if (["cut", "copy", "paste"].includes(native) && selectedPageText()) return true;
  // A click on the menu takes the focus away from the text that it is meant for.
  return source !== "key" && isMeantForField(native, keyboardRouterState.lastEditable);
}

const isMeantForField = (native: AppCommand["native"], target: EventTarget | null): boolean =>
  native === "undo" || native === "redo" ? hasOwnHistory(target) : isEditableTarget(target);

function isAdmitted(command: AppCommand, { source, target, scope }: CommandCall): boolean {
  if (!scope) return source !== "key" && command.signedOut === "allowed";
  if (source === "ui") return true;
  if (command.scope !== "app" && isModalOpen()) return false;
  if (source === "menu") return true;
  if (isInPopup(target) && (command.preempt || command.scope !== "app")) return false;
  if (command.scope !== "app" && !scope[command.scope]) return false;
  return command.typing === "allowed" || !isMeantForField(command.native, target) || isFreeOnSlider(command, target);
}

/** Nothing is typed in a slider: the song is started, and another editor shown, from there as from a track's fader. */
const isFreeOnSlider = ({ preempt, scope }: AppCommand, target: EventTarget | null): boolean =>
  target instanceof Element && target.matches("[type=range]") && (preempt === true || scope === "editors");

/** Keys pressed in an open menu are meant for it, and not for what lies below. A list that is a part of the page covers nothing. */
const isInPopup = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest("[role=menu], .popup[role=listbox]") !== null;

export const isModalOpen = () => escapeHandlers.entries().some(({ value }) => value.modal);
