/*
 * Gives the width of the track headers and lets a drag change it. Each render derives the width
 * from the stored panel size and the root's width; a move writes a new size to the shell store,
 * which renders the hook again.
 */
import { shellStore } from "@corvane/page/appState";
import { RESIZE_SEPARATOR_SIZE, useGesture } from "@corvane/page/ui";
import { type PointerEvent, useState } from "react";

const [DEFAULT_WIDTH, MIN_WIDTH, MAX_WIDTH] = [248, 216, 520];
const SPACE_FOR_LANES = 128 + RESIZE_SEPARATOR_SIZE;
const SIZE_KEY = "workspaceTrackHeaderWidth";

interface TrackListWidth {
  readonly trackHeaderWidth: number;
  readonly isTrackListResizing: boolean;
  readonly beginTrackListResize: (event: PointerEvent) => void;
}

export function useTrackListWidth(rootWidth: number, isTracksPanelVisible: boolean): TrackListWidth {
  const stored = shellStore((state) => state.panelSizes[SIZE_KEY]);
  const [isResizing, setResizing] = useState(false);
  // The limits are applied on reading, so a narrow root doesn't overwrite the stored size, and it
  // counts again once there is room.
  const width = trackListWidth(stored, rootWidth);
  const beginTrackListResize = useGesture((press) => {
    if (!isTracksPanelVisible || press.button !== 0) return undefined;
    const finish = () => setResizing(false);
    setResizing(true);
    return {
      move: ({ clientX }) =>
        shellStore.getState().setPanelSize(SIZE_KEY, trackListWidth(width + clientX - press.clientX, rootWidth)),
      end: finish,
      cancel: finish,
    };
  });
  return { trackHeaderWidth: width, isTrackListResizing: isResizing, beginTrackListResize };
}

/** The lanes keep some room, but the headers stay usable. */
export function trackListWidth(wanted: number | undefined, rootWidth: number): number {
  // With a rootWidth of 0 the inner minimum is negative, so the largest is 216, and even the
  // default of 248 comes out as 216.
  const largest = Math.max(MIN_WIDTH, Math.min(MAX_WIDTH, rootWidth - SPACE_FOR_LANES));
  return Math.min(largest, Math.max(MIN_WIDTH, Number.isFinite(wanted) ? wanted! : DEFAULT_WIDTH));
}
