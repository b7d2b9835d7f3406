import { type RefObject, useLayoutEffect } from "react";

/** Only while React puts one field in the other's place. */
let isWriting = false;

/**
 * The field that begins a chat and the composer take each other's place, such as when a project has been read. Who writes in
 * one goes on in the other: their keys would mean nothing, or the studio.
 */
export function useWriteOn(area: RefObject<HTMLTextAreaElement | null>): void {
  useLayoutEffect(() => {
    const field = area.current;
    if (isWriting && field) {
      field.focus({ preventScroll: true });
      field.setSelectionRange(field.value.length, field.value.length);
    }
    return () => {
      isWriting = field !== null && document.activeElement === field;
      queueMicrotask(() => {
        isWriting = false;
      });
    };
  }, [area]);
}
