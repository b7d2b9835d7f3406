import { useLayoutEffect, useRef } from "react";
import { createStore, useStore } from "zustand";

/** Whether the user holds something in a view with the mouse. */
export const heldViewStore = createStore(() => ({ isHeld: false }));

/** The value as it was shown when the user took hold of something, until they let go. */
export function useStillWhileHeld<T>(value: T): T {
  const shown = useRef(value);
  const still = useStore(heldViewStore, ({ isHeld }) => (isHeld ? shown.current : value));
  useLayoutEffect(() => {
    shown.current = still;
  });
  return still;
}
