import { centerCursorOnControl, type Gesture, type GesturePoint, useGesture, useLatest } from "@corvane/page/ui";
import { type KeyboardEvent, type PointerEvent, useRef, useState } from "react";
import { FOLLOWS_LANE } from "../../automation/index.ts";

export interface FaderDragHandlers {
  readonly onChange: (value: number) => void;
  readonly onDragStart?: (value: number) => void;
  readonly onDragEnd?: (value: number) => void;
  /** Without it, a drag that is taken back ends where it began. */
  readonly onDragCancel?: () => void;
}

interface FaderDrag extends FaderDragHandlers {
  readonly axis: "vertical" | "horizontal";
  readonly value: number;
  readonly min: number;
  readonly max: number;
  /** While it follows its lane. */
  readonly disabled?: boolean;
  /** How far the pointer travels for the whole range, and how far with Shift held. */
  readonly dragPixelsPerRange?: number;
  readonly fineDragPixelsPerRange?: number;
}

const KEY_STEP = 1 / 40;
const FINE_KEY_STEP = 1 / 200;

/** All four, however the fader lies: what it left over would choose a clip elsewhere and take the focus there. */
const KEYS: Readonly<Record<string, number>> = { ArrowUp: 1, ArrowRight: 1, ArrowDown: -1, ArrowLeft: -1 };

/** Lets an element be dragged along its range. The value follows the pointer's way, not its place. */
export function useFaderDrag(drag: FaderDrag) {
  const latest = useLatest(drag);
  const element = useRef<HTMLDivElement>(null);
  const [isDragging, setDragging] = useState(false);

  function clamp(value: number) {
    const { min, max } = latest.current;
    return Math.min(max, Math.max(min, value));
  }
  function begin(press: GesturePoint): Gesture {
    const startValue = clamp(latest.current.value);
    function valueAt(point: GesturePoint) {
      const { axis, min, max, dragPixelsPerRange = 420, fineDragPixelsPerRange = 1260 } = latest.current;
      const way = axis === "vertical" ? press.clientY - point.clientY : point.clientX - press.clientX;
      const travel = point.shiftKey ? fineDragPixelsPerRange : dragPixelsPerRange;
      return clamp(startValue + (way / travel) * (max - min));
    }
    setDragging(true);
    latest.current.onDragStart?.(startValue);
    return {
      move: (point) => latest.current.onChange(valueAt(point)),
      end(point) {
        const value = valueAt(point);
        // The page stands still for it: after the change, it would be laid out anew first, and the answer would wait.
        try {
          centerCursorOnControl(element.current, point);
        } finally {
          setDragging(false);
          latest.current.onChange(value);
          latest.current.onDragEnd?.(value);
        }
      },
      cancel() {
        setDragging(false);
        const { onDragCancel, onDragEnd } = latest.current;
        if (onDragCancel) onDragCancel();
        else onDragEnd?.(startValue);
      },
    };
  }
  const beginDrag = useGesture((press) => (drag.disabled || press.button !== 0 ? undefined : begin(press)));

  return {
    dragProps: {
      ref: element,
      "data-fader-drag": isDragging || undefined,
      "data-no-drag": "",
      "aria-disabled": drag.disabled || undefined,
      title: drag.disabled ? FOLLOWS_LANE : undefined,
      onPointerDown(event: PointerEvent) {
        event.stopPropagation();
        beginDrag(event);
      },
      onKeyDown(event: KeyboardEvent) {
        const { value, min, max, onChange } = latest.current;
        const direction = KEYS[event.key];
        if (direction === undefined) return;
        event.preventDefault();
        event.stopPropagation();
        if (drag.disabled) return;
        onChange(clamp(clamp(value) + direction * (event.shiftKey ? FINE_KEY_STEP : KEY_STEP) * (max - min)));
      },
    },
  };
}
