import { type KeyHandler, registerKeyHandler } from "@corvane/page/keyboard";
import { useEffect, useLayoutEffect, useRef } from "react";

interface NoteInputKeyHandler extends KeyHandler {
  readonly enabled: boolean;
}

/** Takes keys before they are shortcuts, as long as nobody newer does. */
export function useNoteInputKeyHandler({ enabled, ...handler }: NoteInputKeyHandler): void {
  const latest = useRef<KeyHandler>(handler);
  useLayoutEffect(() => {
    latest.current = handler;
  });
  useEffect(() => (enabled ? registerKeyHandler(latest) : undefined), [enabled]);
}
