/*
 * Connects the container's pointer events with gestures, clicks, the menu and the hover display.
 * One `Roll` is made for the life of the component; it reads the latest options and measures the
 * container at each call, so a gesture that outlives several renders still works with the current
 * scroll and size. A press may begin a gesture, which reports what to draw through `show`. While
 * that is something other than "none", moves leave the hover alone.
 */
import type { ProjectedNote } from "@corvane/page/project/read";
import { useGesture, useLatest } from "@corvane/page/ui";
import { type MouseEvent, type PointerEvent, type RefObject, useRef, useState } from "react";
import { holdViewDuring } from "../../timeline/scroll/followingView.ts";
import { pulledEdgeAtPosition, type ResizeHandle } from "../model/gestures/hitTesting.ts";
import { beginRollGesture, SECONDARY_BUTTON } from "./beginRollGesture.ts";
import { clickRoll, createNoteOnDoubleClick, openRollMenu } from "./clicks.ts";
import { NO_GESTURE, type PianoRollInteractionOptions, type Roll, type ShownGesture } from "./interactionOptions.ts";
import { createMarqueeRectStore, type MarqueeRectStore } from "./marqueeRectStore.ts";
import { isBesideKeys, visibleNoteAt } from "./rollAreas.ts";

/** What lies under the pointer while no gesture runs. */
export interface RollHover {
  readonly hoveredNote: ProjectedNote | null;
  readonly resizeHandle: ResizeHandle | null;
  /** The pointer is right of the keys. */
  readonly isHovering: boolean;
}

const NO_HOVER: RollHover = { hoveredNote: null, resizeHandle: null, isHovering: false };

interface PianoRollInteraction {
  readonly gesture: ShownGesture;
  readonly hover: RollHover;
  readonly marqueeRectStore: MarqueeRectStore;
  /** For the container. What lies in it and has presses of its own stops their `pointerdown`. */
  readonly handlers: {
    readonly onPointerDown: (event: PointerEvent) => void;
    readonly onPointerMove: (event: PointerEvent) => void;
    readonly onPointerLeave: () => void;
    readonly onClick: (event: MouseEvent) => void;
    readonly onDoubleClick: (event: MouseEvent) => void;
    readonly onContextMenu: (event: MouseEvent) => void;
  };
}

/** Turns what the pointer does in the piano roll into edits, and says what to draw until they are made. */
export function usePianoRollInteraction(options: PianoRollInteractionOptions): PianoRollInteraction {
  const latest = useLatest(options);
  const [gesture, setGesture] = useState<ShownGesture>(NO_GESTURE);
  const [hover, setHover] = useState(NO_HOVER);
  // `latest` is a ref, so this first `Roll` doesn't go stale and gestures can hold on to it.
  const [roll] = useState(() => createRoll(latest, setGesture));
  /** Some systems ask for the menu only when the button is released, wherever the pointer is by then. */
  const hasSecondaryGesture = useRef(false);
  const onPointerDown = useGesture((press) => {
    const begun = beginRollGesture(roll, press);
    // Set anew on each press, so a gesture of the primary button doesn't hold back a later menu.
    hasSecondaryGesture.current = begun !== undefined && press.button === SECONDARY_BUTTON;
    if (begun) setHover(NO_HOVER);
    // Without a gesture, `undefined` is passed on and there is no view to hold.
    return begun && holdViewDuring(begun);
  });
  return {
    gesture,
    hover,
    marqueeRectStore: roll.marquee,
    handlers: {
      onPointerDown,
      onPointerMove(event) {
        if (gesture.kind !== "none") return;
        const next = hoverAt(roll, event);
        // Returning the same object lets React skip the render, which matters as the pointer moves
        // many times within one note.
        setHover((current) => (isSameHover(current, next) ? current : next));
      },
      onPointerLeave: () => setHover(NO_HOVER),
      onClick: (event) => clickRoll(roll, event),
      onDoubleClick: (event) => createNoteOnDoubleClick(roll, event),
      onContextMenu(event) {
        // The browser's own menu stays away even when the secondary button has just ended a
        // gesture and no menu opens at all.
        event.preventDefault();
        if (!hasSecondaryGesture.current) openRollMenu(roll, event);
        // Used up by one request, so that a menu asked for without a press, as by the keyboard,
        // opens again.
        hasSecondaryGesture.current = false;
      },
    },
  };
}

function createRoll(latest: RefObject<PianoRollInteractionOptions>, show: Roll["show"]): Roll {
  // Before the container is mounted, an empty rectangle at 0, 0 stands in, so callers needn't
  // check for null.
  const bounds = () => latest.current.containerRef.current?.getBoundingClientRect() ?? new DOMRect();
  return {
    read: () => latest.current,
    view() {
      const { width, height } = bounds();
      const { displayedLength, scrollX, rowLayout, velocityLaneHeight } = latest.current;
      return { width, height, displayedLength, scrollX, rowLayout, velocityLaneHeight };
    },
    pointOf({ clientX, clientY }) {
      const { left, top } = bounds();
      // Measured from the container's corner, with the keys included: at a `left` of 100, a
      // `clientX` of 550 gives an x of 450.
      return { x: clientX - left, y: clientY - top };
    },
    show,
    marquee: createMarqueeRectStore(),
  };
}

function hoverAt(roll: Roll, event: PointerEvent): RollHover {
  const [view, point] = [roll.view(), roll.pointOf(event)];
  const { activeTool, notes } = roll.read();
  const hoveredNote = visibleNoteAt(point, notes, view) ?? null;
  return {
    hoveredNote,
    resizeHandle: hoveredNote && pulledEdgeAtPosition(point, hoveredNote, view, activeTool),
    isHovering: isBesideKeys(point),
  };
}

/**
 * Notes are compared by id, so one that was only projected again under its old id causes no
 * render.
 */
const isSameHover = (one: RollHover, other: RollHover): boolean =>
  one.hoveredNote?.id === other.hoveredNote?.id &&
  one.resizeHandle === other.resizeHandle &&
  one.isHovering === other.isHovering;
