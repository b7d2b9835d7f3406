import { MIN_VELOCITY_LANE_HEIGHT, normalizeVelocityLaneHeight } from "@corvane/api-contracts";
import { type GesturePoint, useGesture } from "@corvane/page/ui";
import { type PointerEventHandler, type RefObject, useState } from "react";

interface VelocityLaneHeight {
  /** As it is drawn; 0 while it is hidden. */
  readonly height: number;
  readonly isResizing: boolean;
  /** For the lane's upper edge. */
  readonly onPointerDown: PointerEventHandler;
}

/** What the notes and the ruler above them keep, as long as the lane can give way. */
const ROOM_ABOVE_PX = 116;

/** The lane as it is drawn on a surface of this height: a low one would otherwise show no notes. */
export const fittingLaneHeight = (wanted: number, surfaceHeight: number): number =>
  Math.min(wanted, Math.max(MIN_VELOCITY_LANE_HEIGHT, surfaceHeight - ROOM_ABOVE_PX));

/** The lane follows the pointer, and its height is stored once, at the end. */
export function useVelocityLaneHeight(
  container: RefObject<HTMLElement | null>,
  surfaceHeight: number,
  stored: number,
  store: (height: number) => void,
): VelocityLaneHeight {
  const [preview, setPreview] = useState<number | null>(null);
  const begin = useGesture(({ button }) => {
    if (button !== 0) return undefined;
    let last: number | null = null;
    return {
      move({ clientY }: GesturePoint) {
        last = normalizeVelocityLaneHeight((container.current?.getBoundingClientRect().bottom ?? clientY) - clientY);
        setPreview(last);
      },
      end() {
        if (last !== null) store(last);
        setPreview(null);
      },
      cancel: () => setPreview(null),
    };
  });
  return {
    height: fittingLaneHeight(preview ?? stored, surfaceHeight),
    isResizing: preview !== null,
    onPointerDown(event) {
      event.stopPropagation();
      begin(event);
    },
  };
}
