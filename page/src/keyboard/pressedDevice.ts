import type { CommandId } from "@corvane/agent";
import { EDITOR, isGoingByTab } from "./focusedElement.ts";

/** Around instruments and effects. */
const DEVICES = "[data-tools=devices]";
/** What is chosen in one of these was asked for where it was opened. */
const POPUP = ".popup, [role=menu], [role=listbox], [aria-modal=true]";

const REMOVING: readonly CommandId[] = ["edit.delete", "edit.cut"];
const REFUSED: readonly CommandId[] = [...REMOVING, "edit.insert"];

let isPressed = false;

/**
 * Whether a key would take or make clips and notes for somebody who has just pressed something of a device: it may be that
 * effect, or its value, that was to go. All other keys go on with what is chosen in the song.
 */
export const isMeantForDevice = (id: CommandId, target: EventTarget | null): boolean =>
  REFUSED.includes(id) && (isGoingByTab() ? (target as Element).closest(DEVICES) !== null : isPressed);

/** Nothing for Enter: it presses again what was pressed. */
export const deviceMessage = (id: CommandId): string | null =>
  REMOVING.includes(id)
    ? "A device is chosen, and no clip or notes. Click those first. An effect is removed with the × beside its name."
    : null;

/** For who has gone on with the song by key. */
export function forgetPressedDevice(): void {
  isPressed = false;
}

export function trackPressedDevice(signal: AbortSignal): void {
  const options = { capture: true, signal };
  forgetPressedDevice();
  window.addEventListener(
    "pointerdown",
    ({ target }) => {
      const element = target as Element;
      if (!element.closest(POPUP)) isPressed = element.closest(DEVICES) !== null;
    },
    options,
  );
  // A command has shown the notes, or the clips, and led there.
  window.addEventListener(
    "focusin",
    ({ target }) => (target as Element).matches(EDITOR) && forgetPressedDevice(),
    options,
  );
}
