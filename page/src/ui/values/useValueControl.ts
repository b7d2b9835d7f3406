import { type KeyboardEvent, type PointerEvent, useRef, useState } from "react";
import { AWAITS_TYPING, isTypedAhead } from "../../keyboard/index.ts";
import { type Gesture, type GesturePoint, type GesturePress, useGesture } from "../gesture.ts";
import { centerCursorOnControl } from "./centerCursorOnControl.ts";
import { createFrameCoalescer } from "./frameCoalescer.ts";
import { useExactEntry } from "./useExactEntry.ts";
import { useLatest } from "./useLatest.ts";
import { createWheelSwipes } from "./wheelSwipe.ts";

/** Up to this distance a press is a click. */
export const DEAD_ZONE_PX = 3;

/** How far the pointer travels for the whole range. */
export const fullTravelPx = ({ shiftKey }: Pick<GesturePoint, "shiftKey">): number => (shiftKey ? 800 : 200);

/** How far a turn of the wheel moves a value, as a share of its range. */
export const wheelTravel = (event: WheelEvent): number => -verticalDelta(event) / (event.shiftKey ? 5000 : 1000);

/** A hand on a touchpad that moves on along the rack, over whatever lies there. */
const isSideways = ({ deltaX, deltaY, shiftKey }: WheelEvent): boolean =>
  !shiftKey && Math.abs(deltaX) > Math.abs(deltaY);

/** With Shift held, the browser reports the wheel as turned sideways. */
export const verticalDelta = ({ deltaX, deltaY, shiftKey }: WheelEvent): number =>
  deltaY === 0 && shiftKey ? deltaX : deltaY;

/** The value that a drag has reached at a point; nothing while the press may still be a click. */
export type FollowPointer = (point: GesturePoint) => number | undefined;

/** The number as assistive technology tells it. */
interface NumberReading {
  readonly role: "slider" | "spinbutton";
  readonly label: string;
  readonly min: number;
  readonly max: number;
  readonly now: number;
  readonly text: string;
}

interface ValueControl {
  readonly value: number;
  readonly reading: NumberReading;
  readonly isEnabled: boolean;
  readonly canType: boolean;
  readonly startDrag: (press: GesturePress) => FollowPointer;
  /** The value after a turn of the wheel or a key; nothing when it means no change. */
  readonly valueAfterWheel: (event: WheelEvent) => number | undefined;
  readonly valueAfterKey: (event: KeyboardEvent) => number | undefined;
  readonly onChange: (value: number) => void;
  readonly onDragStart?: (value: number) => void;
  readonly onDragEnd?: (value: number) => void;
  readonly onDragCancel?: (startValue: number) => void;
}

/**
 * What all numbers have in common that are dragged up and down, scrolled, stepped with keys and typed. Every change is
 * a drag to whoever listens, a short one being start, change and end; the last change always comes before the end.
 */
export function useValueControl(control: ValueControl) {
  const latest = useLatest(control);
  const element = useRef<HTMLDivElement>(null);
  const [isDragging, setDragging] = useState(false);
  const isPressed = useRef(false);
  const entry = useExactEntry(element);
  const isActive = control.isEnabled && !entry.isOpen;

  function edit(value: number) {
    // The wheel or a key beside a drag would end it: what follows couldn't be taken back, nor undone as one step. A press that
    // isn't one yet would go on from the value that it has found.
    if (isPressed.current) return;
    const { value: before, onDragStart, onChange, onDragEnd } = latest.current;
    onDragStart?.(before);
    onChange(value);
    onDragEnd?.(value);
  }

  function drag(press: GesturePress): Gesture {
    const before = latest.current.value;
    const valueAt = latest.current.startDrag(press);
    const changes = createFrameCoalescer((value: number) => latest.current.onChange(value));
    let hasStarted = false;
    isPressed.current = true;

    function follow(point: GesturePoint): number | undefined {
      const value = valueAt(point);
      if (value === undefined) return undefined;
      if (!hasStarted) {
        hasStarted = true;
        setDragging(true);
        latest.current.onDragStart?.(before);
      }
      changes.queue(value);
      return value;
    }
    return {
      move(point) {
        if (latest.current.isEnabled) follow(point);
      },
      end(point) {
        isPressed.current = false;
        const value = follow(point);
        changes.flush();
        if (value === undefined) return latest.current.canType ? entry.openAfterClick() : undefined;
        setDragging(false);
        latest.current.onDragEnd?.(value);
        centerCursorOnControl(element.current, point);
      },
      cancel() {
        isPressed.current = false;
        changes.cancel();
        if (!hasStarted) return;
        setDragging(false);
        latest.current.onDragCancel?.(before);
      },
    };
  }
  const onPointerDown = useGesture((press) => (isActive && press.button === 0 ? drag(press) : undefined));

  function onKeyDown(event: KeyboardEvent) {
    if (!isActive) return;
    // The whole page may await typing, which isn't meant for this value.
    if (element.current?.hasAttribute(AWAITS_TYPING) && isTypedAhead(event)) {
      event.stopPropagation();
      entry.open();
      return;
    }
    if (event.key === "Enter" && control.canType) {
      event.preventDefault();
      entry.open();
      return;
    }
    const value = control.valueAfterKey(event);
    if (value === undefined) return;
    event.preventDefault();
    edit(value);
  }

  // React's own wheel events can't keep the page from scrolling. Only the control under the pointer listens itself.
  const [swipe] = useState(createWheelSwipes);
  const wheel = useLatest((event: WheelEvent) => {
    if (!isActive || isSideways(event)) return;
    event.preventDefault();
    swipe(event.timeStamp, () => {
      const value = latest.current.valueAfterWheel(event);
      if (value !== undefined) edit(value);
    });
  });
  const [onWheel] = useState(() => (event: Event) => wheel.current(event as WheelEvent));
  const entered = useRef<PointerEvent>(undefined);

  return {
    isDragging,
    entry: { ...entry, isOpen: entry.isOpen && control.isEnabled },
    edit,
    elementProps: {
      ref: element,
      // A slider hides what lies inside, which would be the field to type in.
      ...(isActive || !control.isEnabled ? readingProps(control.reading) : { role: "group" }),
      "aria-label": control.reading.label,
      // Undo may disable what has the focus, and the browser would take that away.
      tabIndex: control.isEnabled ? 0 : -1,
      "aria-disabled": !control.isEnabled || undefined,
      onPointerDown,
      onPointerEnter(event: PointerEvent) {
        entered.current = event;
      },
      onPointerMove(event: PointerEvent) {
        if (!isByHand(event, entered.current)) return;
        event.currentTarget.addEventListener("wheel", onWheel, { passive: false });
      },
      onPointerLeave: ({ currentTarget }: PointerEvent) => currentTarget.removeEventListener("wheel", onWheel),
      onKeyDown,
    },
  };
}

/**
 * What the wheel scrolls under a resting hand is entered without a move, and the next turn is still meant for the scroll. A
 * hand that turns the wheel trembles.
 */
const isByHand = (move: PointerEvent, entered = move): boolean =>
  move.timeStamp === entered.timeStamp ||
  Math.hypot(move.clientX - entered.clientX, move.clientY - entered.clientY) > DEAD_ZONE_PX;

const readingProps = ({ role, min, max, now, text }: NumberReading) => ({
  role,
  "aria-valuemin": min,
  "aria-valuemax": max,
  "aria-valuenow": now,
  "aria-valuetext": text,
});
