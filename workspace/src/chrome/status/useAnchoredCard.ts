import { isLeftByTab, useDismissOnOutsidePress } from "@corvane/page/ui";
import { useEffect, useRef, useState } from "react";

/** The card of a chip that stands in the same container, in front of the card. */
export function useAnchoredCard() {
  const [isOpen, setOpen] = useState(false);
  const container = useRef<HTMLDivElement>(null);
  useDismissOnOutsidePress(isOpen, () => setOpen(false), [container]);
  useEffect(() => {
    const place = container.current;
    if (!isOpen || !place) return undefined;
    const closeWhenLeft = (event: KeyboardEvent) => {
      if (!isLeftByTab(place, event)) return;
      // From the chip, the browser takes the focus on.
      place.querySelector("button")?.focus();
      setOpen(false);
    };
    place.addEventListener("keydown", closeWhenLeft);
    return () => place.removeEventListener("keydown", closeWhenLeft);
  }, [isOpen]);
  return { isOpen, toggle: () => setOpen(!isOpen), container };
}
