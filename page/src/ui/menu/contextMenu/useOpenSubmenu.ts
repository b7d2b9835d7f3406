import { useEffect, useRef, useState } from "react";

/** How long a submenu waits for the pointer to come back. */
const CLOSE_DELAY_MS = 120;

export interface OpenSubmenu {
  /** By the id of the item that it belongs to. */
  readonly open: { readonly id: string; readonly takesFocus: boolean } | null;
  /** Also for each move of the pointer over its row or the submenu itself. */
  readonly show: (id: string, options?: { readonly takesFocus: boolean }) => void;
  readonly hide: () => void;
}

/**
 * Of all submenus, one at most is open. Once the pointer was there, it closes when that moves elsewhere. The page moving
 * under a pointer that rests doesn't count: a menu may be built anew while it is open.
 */
export function useOpenSubmenu(): OpenSubmenu {
  const [open, setOpen] = useState<OpenSubmenu["open"]>(null);
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined);
  const isFollowing = useRef(false);
  const isOpen = open !== null;
  const stay = () => {
    clearTimeout(closing.current);
    closing.current = undefined;
  };
  useEffect(() => {
    if (!isOpen) return undefined;
    // Before the rows hear of it, which may say that it is still there.
    const onMove = () => {
      if (isFollowing.current) closing.current ??= setTimeout(() => setOpen(null), CLOSE_DELAY_MS);
    };
    window.addEventListener("pointermove", onMove, { capture: true });
    return () => {
      window.removeEventListener("pointermove", onMove, { capture: true });
      stay();
    };
  }, [isOpen]);
  const show: OpenSubmenu["show"] = (id, { takesFocus } = { takesFocus: false }) => {
    stay();
    isFollowing.current = !takesFocus;
    setOpen((before) => (before?.id === id && !takesFocus ? before : { id, takesFocus }));
  };
  return { open, show, hide: () => setOpen(null) };
}
