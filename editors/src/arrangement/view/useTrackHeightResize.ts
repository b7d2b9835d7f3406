/*
 * Turns a press on a row's edge into a height drag for one or more tracks. The press goes to
 * runGesture, whose moves work out one height for all the tracks; show puts it into state once a
 * frame as a preview. When the gesture ends, the height goes to the layout store and the preview
 * is cleared.
 */
import { resolveGestureTrackIds } from "@corvane/page/project/read";
import { DRAG_DISTANCE_PX, runGesture, useLatest } from "@corvane/page/ui";
import { type PointerEvent, type RefObject, useCallback, useEffect, useRef, useState } from "react";
import { arrangementLayoutStore } from "../layout/arrangementLayoutSlice.ts";
import { resizedTrackHeight } from "../layout/trackRows.ts";

export interface TrackHeightResize {
  readonly trackIds: readonly string[];
  readonly height: number;
}

/** Rows are resized together when they are selected together. The root outlives a row that is scrolled away. */
export function useTrackHeightResize(
  projectId: string,
  verticalZoom: number,
  rootRef: RefObject<HTMLElement | null>,
): {
  readonly trackHeightResizeState: TrackHeightResize | null;
  readonly handleTrackHeightResizeStart: (trackId: string, event: PointerEvent) => void;
} {
  const [state, setState] = useState<TrackHeightResize | null>(null);
  const latestZoom = useLatest(verticalZoom);
  const cancel = useRef<() => void>(undefined);
  // The ref is read at unmount, not at mount, so the gesture begun last is the one that is
  // cancelled.
  useEffect(() => () => cancel.current?.(), []);

  const begin = useCallback(
    (trackId: string, event: PointerEvent) => {
      event.stopPropagation();
      event.preventDefault();
      const root = rootRef.current;
      // The event has been stopped by now, so even a press that is turned down here doesn't reach
      // the handlers above.
      if (!projectId || !root || event.button !== 0 || !event.isPrimary) return;
      const layout = arrangementLayoutStore.getState();
      cancel.current = runGesture(root, event.nativeEvent, (press) => {
        /** None until the pointer moves: a click on the edge selects what lies below it. */
        let trackIds: readonly string[] | null = null;
        const startHeight = layout.getArrangementTrackRowHeight(projectId, trackId);
        let height = startHeight;
        let frame = 0;
        const show = () => {
          frame = 0;
          if (trackIds) setState({ trackIds, height });
        };
        const finish = () => {
          cancelAnimationFrame(frame);
          if (!trackIds) return;
          // Writes the height of the last move, even if its frame never ran. A cancelled gesture
          // keeps its height too.
          layout.setArrangementTrackRowHeights(projectId, Object.fromEntries(trackIds.map((id) => [id, height])));
          setState(null);
        };
        return {
          move({ clientX, clientY }) {
            // The distance counts only until the drag has begun: after that, the pointer can come
            // back to where it started.
            if (!trackIds && Math.hypot(clientX - press.clientX, clientY - press.clientY) < DRAG_DISTANCE_PX) return;
            trackIds ??= resolveGestureTrackIds(trackId);
            // Counted from the height at the press, not from the last move, so nothing adds up
            // between moves.
            height = resizedTrackHeight(startHeight, clientY - press.clientY, latestZoom.current);
            frame ||= requestAnimationFrame(show);
          },
          end: finish,
          cancel: finish,
        };
      });
    },
    [projectId, rootRef, latestZoom],
  );
  return { trackHeightResizeState: state, handleTrackHeightResizeStart: begin };
}
