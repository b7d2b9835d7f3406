import { useDismissOnOutsidePress } from "@corvane/page/ui";
import { useRef, useState } from "react";

/** The card of a chip that stands in the same container. */
export function useAnchoredCard() {
  const [isOpen, setOpen] = useState(false);
  const container = useRef<HTMLDivElement>(null);
  useDismissOnOutsidePress(isOpen, () => setOpen(false), [container]);
  return { isOpen, toggle: () => setOpen(!isOpen), container };
}
