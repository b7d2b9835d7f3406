import { useDismissOnOutsidePress, useReturnFocus } from "@corvane/page/ui";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { type CardPlace, placeFloatingCard } from "../status/placeFloatingCard.ts";

export const SYNC_CHIP_TEST_ID = "studio-sync-status";

const FOCUSABLE = "button:enabled, a[href], [tabindex]:not([tabindex='-1'])";

/** To the chip that is on the screen by then, unless somebody else has taken the focus. */
export function focusSyncChip(): void {
  requestAnimationFrame(() => {
    const { activeElement, body } = document;
    if (activeElement && activeElement !== body) return;
    document.querySelector<HTMLElement>(`[data-testid="${SYNC_CHIP_TEST_ID}"]`)?.focus();
  });
}

/** The chip's card floats over the page and follows the chip. */
export function useSyncCard(side: "below" | "above") {
  const chip = useRef<HTMLButtonElement>(null);
  const card = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  const [place, setPlace] = useState<CardPlace>({ left: 0, top: 0 });
  const close = () => setOpen(false);
  useReturnFocus(isOpen, card);
  useDismissOnOutsidePress(isOpen, close, [chip, card]);

  useLayoutEffect(() => {
    if (!isOpen) return undefined;
    const follow = () => {
      if (!chip.current || !card.current) return;
      const { offsetWidth: width, offsetHeight: height } = card.current;
      setPlace(
        placeFloatingCard({
          chip: chip.current.getBoundingClientRect(),
          card: { width, height },
          window: { width: window.innerWidth, height: window.innerHeight },
          side,
        }),
      );
    };
    follow();
    const size = new ResizeObserver(follow);
    if (card.current) size.observe(card.current);
    window.addEventListener("resize", follow);
    window.addEventListener("scroll", follow, { capture: true });
    return () => {
      size.disconnect();
      window.removeEventListener("resize", follow);
      window.removeEventListener("scroll", follow, { capture: true });
    };
  }, [isOpen, side]);

  useEffect(() => {
    if (!isOpen) return undefined;
    (card.current?.querySelector<HTMLElement>(FOCUSABLE) ?? card.current)?.focus({ preventScroll: true });
    // Also when the chip itself goes, because the panels were changed: then the other chip gets it.
    return focusSyncChip;
  }, [isOpen]);

  return { chip, card, isOpen, place, close, toggle: () => (isOpen ? close() : setOpen(true)) };
}
