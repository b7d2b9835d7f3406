import { normalizeVelocityLaneHeight } from "@corvane/api-contracts";
import { type GesturePoint, useGesture } from "@corvane/page/ui";
import { type PointerEventHandler, type RefObject, useState } from "react";

interface VelocityLaneHeight {
  /** As it is drawn; 0 while it is hidden. */
  readonly height: number;
  readonly isResizing: boolean;
  /** For the lane's upper edge. */
  readonly onPointerDown: PointerEventHandler;
}

/** The lane follows the pointer, and its height is stored once, at the end. */
export function useVelocityLaneHeight(
  container: RefObject<HTMLElement | null>,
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
    height: preview ?? stored,
    isResizing: preview !== null,
    onPointerDown(event) {
      event.stopPropagation();
      begin(event);
    },
  };
}
