import { type RefObject, use, useLayoutEffect, useRef } from "react";
import { useAppliedThemeId } from "../../timeline/colors/useThemeColors.ts";
import { MeterBoardContext } from "./MetersInLine.tsx";
import type { MeterBrush } from "./meterBoard.ts";

interface MeterPicture {
  /** Its colour, which is the element's. */
  readonly color: string;
  /** The track's. Another one may lie elsewhere. */
  readonly trackId: string | null;
  readonly paint: (brush: MeterBrush) => void;
}

/** Draws a meter where the element lies, now and whenever size or colours change. Answers how to draw it once more. */
export function useMeterPicture(
  element: RefObject<HTMLElement | null>,
  { color, trackId, paint }: MeterPicture,
): RefObject<() => void> {
  const draw = useRef(() => {});
  const board = use(MeterBoardContext);
  const themeId = useAppliedThemeId();
  useLayoutEffect(() => {
    if (!board) throw new Error("A meter has to stand in a line of meters.");
    const meter = board.add(element.current!, paint);
    draw.current = meter.draw;
    return meter.remove;
  }, [board, element, color, trackId, themeId, paint]);
  return draw;
}
