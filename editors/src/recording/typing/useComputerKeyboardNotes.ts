import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { getLiveNoteSourceHub } from "./liveNoteSourceHub.ts";
import { createTypingKeyboard, type TypedNoteHandlers } from "./typingKeyboard.ts";
import { useNoteInputKeyHandler } from "./useNoteInputKeyHandler.ts";

interface ComputerKeyboardNotes extends TypedNoteHandlers {
  readonly enabled: boolean;
}

/** Lets the user play notes on the computer's keyboard, for the caller and for all who listen to the hub. */
export function useComputerKeyboardNotes(notes: ComputerKeyboardNotes): void {
  const { enabled } = notes;
  const latest = useRef<TypedNoteHandlers>(notes);
  useLayoutEffect(() => {
    latest.current = notes;
  });
  const [keyboard] = useState(() => createTypingKeyboard(getLiveNoteSourceHub(), latest));
  useEffect(() => (enabled ? keyboard.start() : undefined), [enabled, keyboard]);
  useNoteInputKeyHandler({ enabled, ...keyboard });
}
