import { useEffect, useRef, useState } from "react";

/** How long a submenu waits for the pointer to come back. */
const CLOSE_DELAY_MS = 120;

export interface OpenSubmenu {
  /** By the id of the item that it belongs to. */
  readonly open: { readonly id: string; readonly takesFocus: boolean } | null;
  readonly show: (id: string, options?: { readonly takesFocus: boolean }) => void;
  readonly hide: () => void;
  /** Unless the pointer comes back, or another is open by then. */
  readonly hideSoon: (id: string) => void;
}

/** Of all submenus, one at most is open. */
export function useOpenSubmenu(): OpenSubmenu {
  const [open, setOpen] = useState<OpenSubmenu["open"]>(null);
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(closing.current), []);
  return {
    open,
    show(id, { takesFocus } = { takesFocus: false }) {
      clearTimeout(closing.current);
      setOpen((before) => (before?.id === id && !takesFocus ? before : { id, takesFocus }));
    },
    hide: () => setOpen(null),
    hideSoon(id) {
      clearTimeout(closing.current);
      closing.current = setTimeout(() => setOpen((now) => (now?.id === id ? null : now)), CLOSE_DELAY_MS);
    },
  };
}
