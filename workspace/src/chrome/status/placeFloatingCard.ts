export interface CardPlace {
  readonly left: number;
  readonly top: number;
}

interface Size {
  readonly width: number;
  readonly height: number;
}

const GAP_PX = 8;
const MARGIN_PX = 8;

/** Beside the chip on the wanted side, on the other one where the window ends, and always inside the window. */
export function placeFloatingCard({
  chip,
  card,
  window,
  side,
}: {
  readonly chip: Pick<DOMRect, "left" | "top" | "bottom">;
  readonly card: Size;
  readonly window: Size;
  readonly side: "below" | "above";
}): CardPlace {
  const below = chip.bottom + GAP_PX;
  const above = chip.top - GAP_PX - card.height;
  const lastTop = window.height - card.height - MARGIN_PX;
  const isBelow = side === "below" ? below <= lastTop : above < MARGIN_PX;
  return {
    left: clamp(chip.left, window.width - card.width - MARGIN_PX),
    top: clamp(isBelow ? below : above, lastTop),
  };
}

const clamp = (start: number, last: number) => Math.max(MARGIN_PX, Math.min(start, last));
