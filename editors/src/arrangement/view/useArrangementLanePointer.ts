import { selectionStore } from "@corvane/page/appState";
import { useLatest } from "@corvane/page/ui";
import { type RefObject, useMemo } from "react";
import { type LocateDropPoint, snapBeatToGrid } from "../../media/index.ts";
import type { BeatAtPointer } from "../clips/ArrangementClip.tsx";
import { CLIP_TITLE_HEIGHT } from "../clips/ClipBody.tsx";
import { canSplitClipAt } from "../clips/clipNeighbours.ts";
import { laneBeatAtClientX } from "../clips/drag/clipDrag.ts";
import { createEmptyClip } from "../commands/createEmptyClip.ts";
import { locateArrangementDropPoint } from "../layout/locateDropPoint.ts";
import type { ScrollValueStore } from "../layout/scrollValueStore.ts";
import { findRowIndexAt, type TrackRow } from "../layout/trackRows.ts";
import { useWarning } from "../useWarning.ts";

/** Of a row at the view's edge, so that a clip can be seen there. */
const MIN_SEEN_PX = CLIP_TITLE_HEIGHT;

interface LanePointerView {
  readonly bodyRef: RefObject<HTMLElement | null>;
  readonly lanesViewportRef: RefObject<HTMLElement | null>;
  readonly scrollX: ScrollValueStore;
  readonly pixelsPerBeat: number;
  /** What the pointer keeps to. */
  readonly snapBeats: number;
  /** The distance of the lines that can be seen. */
  readonly gridBeats: number;
  readonly rows: readonly TrackRow[];
}

interface ArrangementLanePointer {
  readonly snapBeat: (beat: number) => number;
  readonly getArrangementBeatFromClientX: BeatAtPointer;
  readonly resolveTrackIdFromClientY: (clientY: number) => string;
  readonly locateDropPoint: LocateDropPoint;
  readonly handleLaneDoubleClick: (trackId: string, clientX: number) => void;
  readonly handleArrangementLanePointer: (trackId: string, clientX: number) => void;
}

/** What the pointer means in the lanes. The operations stay the same, so that no clip renders for them. */
export function useArrangementLanePointer(view: LanePointerView): ArrangementLanePointer {
  const latest = useLatest(view);
  const warn = useWarning();
  return useMemo(() => {
    const snapBeat = (beat: number) => snapBeatToGrid(beat, latest.current.snapBeats);

    function getArrangementBeatFromClientX(...[clientX, clip]: Parameters<BeatAtPointer>): number | null {
      const { lanesViewportRef, pixelsPerBeat, scrollX } = latest.current;
      const lanes = lanesViewportRef.current;
      if (!lanes || !(pixelsPerBeat > 0)) return null;
      const pointed = laneBeatAtClientX(clientX, lanes.getBoundingClientRect().left, scrollX.get(), pixelsPerBeat);
      const beat = snapBeat(pointed);
      return clip && !canSplitClipAt(clip, beat) ? Math.round(pointed) : beat;
    }

    function setCursor(trackId: string, clientX: number): number | null {
      const beat = getArrangementBeatFromClientX(clientX);
      if (beat !== null) selectionStore.getState().setArrangementCursor({ trackId, beat });
      return beat;
    }

    return {
      snapBeat,
      getArrangementBeatFromClientX,
      resolveTrackIdFromClientY(clientY) {
        const { bodyRef, rows } = latest.current;
        const body = bodyRef.current;
        const focused = selectionStore.getState().trackId;
        if (!body) return focused || (rows[0]?.trackId ?? "");
        const { top, bottom } = body.getBoundingClientRect();
        // What is dropped beyond the view would go to a track that nobody sees, and cut the clips there.
        const seenY = clientY < bottom ? Math.max(top, clientY) : bottom - MIN_SEEN_PX;
        const y = seenY - top + body.scrollTop;
        return rows[findRowIndexAt(rows, y)]?.trackId ?? focused;
      },
      locateDropPoint(clientX, clientY) {
        const { bodyRef, lanesViewportRef, scrollX, pixelsPerBeat, gridBeats, rows } = latest.current;
        const [body, lanes] = [bodyRef.current, lanesViewportRef.current];
        if (!body || !lanes || !(pixelsPerBeat > 0)) return null;
        return locateArrangementDropPoint({
          clientX,
          clientY,
          lanesLeft: lanes.getBoundingClientRect().left,
          bodyTop: body.getBoundingClientRect().top,
          bodyScrollTop: body.scrollTop,
          scrollX: scrollX.get(),
          pixelsPerBeat,
          // The piano roll's grid can't be seen here: a file would begin beside the line that it was dropped on.
          quantization: gridBeats,
          rows,
        });
      },
      handleArrangementLanePointer: setCursor,
      handleLaneDoubleClick(trackId, clientX) {
        const beat = setCursor(trackId, clientX);
        if (beat === null) return;
        createEmptyClip(trackId, beat).catch((error) => warn(error, "Failed to create clip"));
      },
    };
  }, [latest, warn]);
}
