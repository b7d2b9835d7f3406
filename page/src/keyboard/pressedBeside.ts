import type { CommandContext, CommandId } from "@corvane/agent";
import { createEventChannel } from "../store/eventChannel.ts";
import { isGoingByTab } from "./focusedElement.ts";

/** On a device, for example: it may be what was to go, and no clip. The value tells the user so; an empty one lets a part be. */
const BESIDE = "data-beside-clips";
/** What is chosen in one of these was asked for where it was opened. */
const POPUP = ".popup, [role=menu], [role=listbox], [aria-modal=true]";
/** They take clips and notes, or make them. All others go on with what is chosen in the song. */
const REFUSED: readonly CommandId[] = ["edit.delete", "edit.cut", "edit.insert"];
/** Whoever has clicked on an effect or a file means that one, and a copy of the chosen clip would take another one's place. */
const COPYING: readonly CommandId[] = ["edit.copy", "edit.duplicate"];
/** Who has turned a knob or a fader goes on with the song: a value isn't copied. */
const VALUE = "[role=slider]";
/** Behind a panel, nobody sees that a copy takes the next clip's place. */
const REFUSED_IN_POPUP: readonly CommandId[] = [...REFUSED, "edit.duplicate", "edit.paste"];
/** Who turns a knob listens to the song meanwhile, and may turn it back so. Any other command leads on from there. */
const STAYING: readonly CommandId[] = ["transport.play-stop", "edit.undo", "edit.redo"];

/** Of what was pressed last. */
let pressedMessage: string | null = null;
let isValuePressed = false;
/** What floats over the song, like the export's choices, has nothing to delete, but isn't the clip behind it either. */
let pressedPopup: Element | null = null;

/** Tells of a copy that wasn't made: a paste behind it isn't meant for what was copied before. */
export const refusedCopies = createEventChannel("refused copies");

/** Whether a key, or the window's menu, isn't meant for the song, since something beside its clips was pressed last. */
export function refuseBesideClips(
  id: CommandId,
  target: EventTarget | null,
  notify: CommandContext["notify"],
): boolean {
  if (![...REFUSED_IN_POPUP, ...COPYING].includes(id)) return false;
  const message = isGoingByTab() ? messageAt(target) : pressedMessage;
  const isOnValue = isGoingByTab() ? isValue(target) : isValuePressed;
  const isInPopup = (target as Element).closest(".popup") !== null || pressedPopup?.isConnected === true;
  const isRefusedBeside = message !== null && (REFUSED.includes(id) || (COPYING.includes(id) && !isOnValue));
  if (!isRefusedBeside && !(isInPopup && REFUSED_IN_POPUP.includes(id))) return false;
  if (id === "edit.copy" || id === "edit.cut") refusedCopies.emit();
  // Enter presses again what was pressed.
  if (message !== null && id !== "edit.insert") notify("warning", message);
  return true;
}

const isValue = (target: EventTarget | null): boolean => (target as Element).closest(VALUE) !== null;

const messageAt = (target: EventTarget | null): string | null =>
  (target as Element).closest(`[${BESIDE}]`)?.getAttribute(BESIDE) || null;

/** Who has made or imported a clip from there means that one. */
export function forgetPressedBeside(): void {
  pressedMessage = null;
  pressedPopup = null;
}

/** After a command that a key or the window's menu has run. */
export function goOnFromPressedBeside(id: CommandId): void {
  if (!STAYING.includes(id)) forgetPressedBeside();
}

export function trackPressedBeside(signal: AbortSignal): void {
  forgetPressedBeside();
  window.addEventListener(
    "pointerdown",
    ({ target }) => {
      pressedPopup = (target as Element).closest(".popup");
      if ((target as Element).closest(POPUP)) return;
      pressedMessage = messageAt(target);
      isValuePressed = isValue(target);
    },
    { capture: true, signal },
  );
}
