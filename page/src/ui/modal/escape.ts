import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { pushEscapeHandler } from "../../keyboard/index.ts";

interface EscapeKeyOptions {
  readonly when?: boolean;
  /** While it is there, the shortcuts of what lies below are off. */
  readonly modal?: boolean;
}

/** Lets Escape call the newest handler while `when` holds and nothing newer wants the key. */
export function useEscapeKey(handler: () => void, { when = true, modal = false }: EscapeKeyOptions = {}): void {
  const latest = useRef(handler);
  // Before it is drawn: whoever sees a dialog may press a key, which must not reach what lies below.
  useLayoutEffect(() => {
    latest.current = handler;
  });
  useLayoutEffect(() => (when ? pushEscapeHandler(() => latest.current(), { modal }) : undefined), [when, modal]);
}

/** For handlers that come and go with what the user does. Those that are left when the view goes away are removed and cleaned up. */
export function useEscapeHandlerScope() {
  const [scope] = useState(createEscapeHandlerScope);
  useEffect(() => scope.close, [scope]);
  return scope.register;
}

function createEscapeHandlerScope() {
  const registrations = new Map<() => void, (() => void) | undefined>();
  return {
    /** Answers how to remove it. */
    register(onEscape: () => void, cleanUp?: () => void): () => void {
      const removeHandler = pushEscapeHandler(onEscape);
      const remove = () => {
        removeHandler();
        registrations.delete(remove);
      };
      registrations.set(remove, cleanUp);
      return remove;
    },
    close() {
      for (const [remove, cleanUp] of [...registrations]) {
        remove();
        cleanUp?.();
      }
    },
  };
}
