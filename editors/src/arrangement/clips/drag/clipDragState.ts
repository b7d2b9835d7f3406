import type { ClipRecord } from "@corvane/project-ops";
import { useCallback, useMemo, useState, useSyncExternalStore } from "react";

export type ClipDragMode = "move" | "resize-start" | "resize-end";

export type ClipPlacement = Pick<
  ClipRecord,
  "trackId" | "startBeat" | "lengthBeats" | "contentOffsetBeats" | "audioState"
>;

/** What a drag began with. */
export interface ClipDragRecord {
  readonly mode: ClipDragMode;
  /** The clip under the pointer first, then those that move with it. */
  readonly clips: readonly ClipRecord[];
  /** From the clip's start to the pointer. */
  readonly offsetBeats: number;
}

export interface DraggedClip {
  /** The clip as it was when the drag began. */
  readonly clip: ClipRecord;
  readonly placement: ClipPlacement;
}

/** Where the dragged clips would be dropped, in the record's order. */
export type ClipDragPreview = readonly [DraggedClip, ...DraggedClip[]];

interface ClipDrag {
  readonly dragState: ClipDragRecord;
  readonly dragPreview: ClipDragPreview;
}

/**
 * Outside the views' state: a drag through an arrangement of thousands of clips redraws only the lanes that it touches.
 */
export interface ClipDragState {
  get(): ClipDrag | null;
  set(drag: ClipDrag): void;
  subscribe(listener: () => void): () => void;
  /** Answers whether a drag was running. */
  cancelClipDrag(): boolean;
}

function createClipDragState(): ClipDragState {
  let drag: ClipDrag | null = null;
  const listeners = new Set<() => void>();
  const change = (next: ClipDrag | null) => {
    drag = next;
    for (const listener of listeners) listener();
  };
  return {
    get: () => drag,
    set: change,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    cancelClipDrag() {
      if (!drag) return false;
      change(null);
      return true;
    },
  };
}

export const useClipDragState = (): ClipDragState => useState(createClipDragState)[0];

/** The track that the clip under the pointer is over; null while nothing is dragged. */
export const useClipDragTrackId = (drag: ClipDragState): string | null =>
  useSyncExternalStore(drag.subscribe, () => drag.get()?.dragPreview[0].placement.trackId ?? null);

export interface LaneClip {
  readonly clip: ClipRecord;
  readonly placement: ClipPlacement;
  readonly isDragged: boolean;
}

/** The clips to draw in a track's lane: its own, but for the dragged ones, which are where they would be dropped. */
export function useLaneClips(
  drag: ClipDragState,
  trackId: string,
  trackClips: readonly ClipRecord[],
): readonly LaneClip[] {
  const read = useCallback(() => {
    const preview = drag.get()?.dragPreview;
    const touchesLane = preview?.some(
      ({ clip, placement }) => clip.trackId === trackId || placement.trackId === trackId,
    );
    return touchesLane ? preview : undefined;
  }, [drag, trackId]);
  const preview = useSyncExternalStore(drag.subscribe, read);
  return useMemo(() => placeLaneClips(trackId, trackClips, preview), [trackId, trackClips, preview]);
}

function placeLaneClips(
  trackId: string,
  trackClips: readonly ClipRecord[],
  preview: readonly DraggedClip[] = [],
): LaneClip[] {
  const dragged = new Set(preview.map(({ clip }) => clip.id));
  return [
    ...trackClips
      .filter(({ id }) => !dragged.has(id))
      .map((clip): LaneClip => ({ clip, placement: clip, isDragged: false })),
    // Later elements are drawn on top.
    ...preview
      .filter(({ placement }) => placement.trackId === trackId)
      .map((each): LaneClip => ({ ...each, isDragged: true })),
  ];
}
