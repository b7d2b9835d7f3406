import { type ArrangementCursor, selectionStore } from "@corvane/page/appState";
import { useLatest } from "@corvane/page/ui";
import { useCallback, useLayoutEffect, useRef } from "react";
import type { TrackRow } from "../layout/trackRows.ts";
import type { ArrangementScrollX } from "./useArrangementScrollX.ts";
import type { ArrangementScrollY } from "./useArrangementScrollY.ts";

interface RevealView {
  readonly projectId: string;
  readonly rows: readonly TrackRow[];
  /** In pixels. */
  readonly bodyHeight: number;
  readonly scrollX: ArrangementScrollX;
  readonly scrollY: Pick<ArrangementScrollY, "scrollY" | "scrollTo">;
}

/** Brings a place into view, by as little as it takes. A track that somebody has just made comes into view by itself. */
export function useRevealPlace(view: RevealView): (place: ArrangementCursor) => void {
  const latest = useLatest(view);
  const revealTrack = useCallback(
    (trackId: string) => {
      const { rows, bodyHeight, scrollY } = latest.current;
      const row = rows.find((each) => each.trackId === trackId);
      if (!row) return;
      const top = scrollY.scrollY.get();
      const wanted = Math.min(row.top, Math.max(top, row.bottom - bodyHeight));
      if (wanted !== top) scrollY.scrollTo(wanted);
    },
    [latest],
  );

  const { projectId, rows } = view;
  const selectedId = selectionStore.use.trackId();
  const known = useRef({ projectId: "", trackIds: new Set<string>() });
  useLayoutEffect(() => {
    const trackIds = rows.map(({ trackId }) => trackId);
    // A project's own tracks may come after it.
    const isOpening = known.current.projectId !== projectId || known.current.trackIds.size === 0;
    if (isOpening) known.current = { projectId, trackIds: new Set(trackIds) };
    if (!trackIds.includes(selectedId) || known.current.trackIds.has(selectedId)) return;
    // Tracks that others make stay new until somebody selects them.
    known.current.trackIds.add(selectedId);
    // Where that leads, all rows are drawn anew: in a frame of their own, or the window stands still for both.
    requestAnimationFrame(() => setTimeout(() => revealTrack(selectedId)));
  }, [projectId, rows, selectedId, revealTrack]);

  return useCallback(
    ({ trackId, beat }) => {
      revealTrack(trackId);
      const { scrollX } = latest.current;
      const [start, shown] = [scrollX.arrangementScrollX.get(), scrollX.readDisplayedBeats()];
      if (beat < start || beat >= start + shown) scrollX.handleArrangementHorizontalScrollChange(beat - shown / 4);
    },
    [latest, revealTrack],
  );
}
