import { useLayoutEffect, useRef } from "react";
import { createStore, useStore } from "zustand";

/** Whether the user holds something in a view with the mouse. */
export const heldViewStore = createStore(() => ({ isHeld: false }));

/** The value as it was shown when the user took hold of something, until they let go or see another subject. */
export function useStillWhileHeld<T>(value: T, subject: string | null): T {
  const shown = useRef({ value, subject });
  const still = useStore(heldViewStore, ({ isHeld }) =>
    isHeld && shown.current.subject === subject ? shown.current.value : value,
  );
  useLayoutEffect(() => {
    shown.current = { value: still, subject };
  });
  return still;
}
