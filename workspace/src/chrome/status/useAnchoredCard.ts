import { useDismissOnOutsidePress } from "@corvane/page/ui";
import { useEffect, useRef, useState } from "react";

/** The card of a chip that stands in the same container. */
export function useAnchoredCard() {
  const [isOpen, setOpen] = useState(false);
  const container = useRef<HTMLDivElement>(null);
  useDismissOnOutsidePress(isOpen, () => setOpen(false), [container]);
  useEffect(() => {
    if (!isOpen) return undefined;
    const closeWhenLeft = ({ target }: FocusEvent) => {
      if (!container.current?.contains(target as Element)) setOpen(false);
    };
    window.addEventListener("focusin", closeWhenLeft);
    return () => window.removeEventListener("focusin", closeWhenLeft);
  }, [isOpen]);
  return { isOpen, toggle: () => setOpen(!isOpen), container };
}
