import { batchAppViewUpdates, getAppView, selectionStore } from "@corvane/page/appState";
import { DOUBLE_CLICK_REACH_PX, isPointerHeld } from "@corvane/page/keyboard";
import { applyClipUpdate, placeCursorAt, trimAudioClipByDuration } from "@corvane/page/project/edit";
import { selectTrack } from "@corvane/page/project/read";
import { type BeginGesture, type GesturePoint, runGesture } from "@corvane/page/ui";
import { type ClipRecord, type ProjectTempo, valuesEqual } from "@corvane/project-ops";
import { type KeyboardEvent, type PointerEvent, type RefObject, useEffect, useMemo, useRef } from "react";
import { holdViewDuring } from "../../../timeline/scroll/followingView.ts";
import { useWarning } from "../../useWarning.ts";
import { type AudioClipEdit, AudioClipEditQueue } from "../AudioClipEditQueue.ts";
import { unlessAtLimit } from "../audioClipEdit.ts";
import { clipsPickedWith, leaveClipGroupFor } from "../clipGroup.ts";
import { computeClipDragPreview, laneBeatAtClientX } from "./clipDrag.ts";
import type { ClipDragMode, ClipDragPreview, ClipDragRecord, ClipDragState, ClipPlacement } from "./clipDragState.ts";
import { commitClipDrag } from "./commitClipDrag.ts";

/** How far the pointer goes before a press on a clip changes the clip. */
export const CLIP_DRAG_THRESHOLD_PX = 4;
const DOUBLE_CLICK_MS = 400;
/** An edge is pulled sideways: a hand that strays less than half a row means no other track, whose clips it would cut. */
const EDGE_STRAY_PX = 32;

interface ClipDragHost {
  /** Stays while lanes come and go under a drag. */
  readonly lanesViewportRef: RefObject<HTMLElement | null>;
  /** In beats. */
  readonly scrollXRef: { readonly current: number };
  /** Tells when the lanes have moved, in either direction. */
  readonly subscribeToScroll: (listener: () => void) => () => void;
  /** 0 until the lanes have been measured. */
  readonly pixelsPerBeat: number;
  readonly tempo: ProjectTempo;
  /** Never gives a beat before 0. */
  readonly snapBeat: (beat: number) => number;
  /** The pointer keeps to larger steps than the grid's. */
  readonly isFarOut: boolean;
  readonly resolveTrackIdFromClientY: (clientY: number) => string | null;
  /** As they are shown, from top to bottom. */
  readonly orderedTrackIds: readonly string[];
}

export interface ClipDragController {
  readonly beginClipResize: (
    clip: ClipRecord,
    mode: Exclude<ClipDragMode, "move">,
    event: PointerEvent<HTMLElement>,
  ) => void;
  readonly beginClipMove: (clip: ClipRecord, event: PointerEvent<HTMLElement>) => void;
  readonly handleAudioTrimKeyDown: (clip: ClipRecord, edge: "start" | "end", event: KeyboardEvent<HTMLElement>) => void;
  /** Ends when the edit is stored or refused; the user has been told then. */
  readonly commitAudioEdit: (clipId: string, edit: AudioClipEdit) => Promise<void>;
}

/** The four operations keep their identity, so that clips don't render again when the arrangement is scrolled. */
export function useClipDragController(drag: ClipDragState, host: ClipDragHost): ClipDragController {
  const latestHost = useRef(host);
  useEffect(() => {
    latestHost.current = host;
  });
  const warn = useWarning();
  const cancelGesture = useRef<() => void>(undefined);
  useEffect(() => () => cancelGesture.current?.(), []);

  return useMemo(() => {
    const queue = new AudioClipEditQueue({
      readClips: () => getAppView().entities.clips,
      updateClip: applyClipUpdate,
    });

    let lastPress: PointerEvent<HTMLElement> | null = null;

    function begin(clip: ClipRecord, mode: ClipDragMode, event: PointerEvent<HTMLElement>) {
      const { lanesViewportRef, pixelsPerBeat } = latestHost.current;
      const lanes = lanesViewportRef.current;
      event.stopPropagation();
      if (!lanes || !(pixelsPerBeat > 0) || !event.isPrimary) return;
      cancelGesture.current?.();
      const press = event.nativeEvent;
      // A double click opens the clip, also when the hand slips a little.
      const isSecond =
        lastPress !== null &&
        event.timeStamp - lastPress.timeStamp < DOUBLE_CLICK_MS &&
        travelBetween(lastPress, event) < DOUBLE_CLICK_REACH_PX;
      lastPress = event;
      const threshold = mode === "move" && isSecond ? DOUBLE_CLICK_REACH_PX : CLIP_DRAG_THRESHOLD_PX;
      const beginDrag: BeginGesture = ({ button }) =>
        button === 0 ? holdViewDuring(clipGesture(clip, mode, press, threshold)) : undefined;
      cancelGesture.current = runGesture(lanes, press, beginDrag, threshold);
    }

    function clipGesture(clip: ClipRecord, mode: ClipDragMode, press: GesturePoint, threshold: number) {
      const clips = mode === "move" ? clipsPickedWith(clip) : [clip];
      const record: ClipDragRecord = { mode, clips, offsetBeats: beatAt(press) - clip.startBeat };
      const { projectId } = getAppView();
      const start = () => {
        const [held, ...others] = clips.map((each) => ({ clip: each, placement: placementOf(each) }));
        drag.set({ dragState: record, dragPreview: [held!, ...others] });
      };
      let isPulled = false;
      let lastPoint = press;
      // A wheel may take the lanes away from under a hand that stays where it is.
      const stopFollowing = latestHost.current.subscribeToScroll(() => gesture.move(lastPoint));
      const gesture = {
        move(point: GesturePoint) {
          lastPoint = point;
          if (!isPulled) {
            // An edge goes to the pointer, which may be a beat beside it: a trembling click would cut the clip.
            if (travelBetween(press, point) < threshold) return;
            isPulled = true;
            start();
          }
          // A command may have cancelled the drag while the button is still down.
          const running = drag.get();
          if (running?.dragState !== record) return;
          const isStraying = mode !== "move" && Math.abs(point.clientY - press.clientY) < EDGE_STRAY_PX;
          const dragPreview = previewAt(record, point, isStraying);
          if (valuesEqual(dragPreview[0].placement, running.dragPreview[0].placement)) return;
          drag.set({ dragState: record, dragPreview });
        },
        end() {
          stopFollowing();
          const running = drag.get();
          if (running?.dragState !== record) return;
          if (getAppView().projectId === projectId) finish(running.dragPreview, record);
          else drag.cancelClipDrag();
        },
        cancel() {
          stopFollowing();
          if (drag.get()?.dragState === record) drag.cancelClipDrag();
        },
      };
      return gesture;
    }

    function beatAt({ clientX }: GesturePoint): number {
      const { lanesViewportRef, scrollXRef, pixelsPerBeat } = latestHost.current;
      const left = lanesViewportRef.current?.getBoundingClientRect().left ?? 0;
      return laneBeatAtClientX(clientX, left, scrollXRef.current, pixelsPerBeat);
    }

    function previewAt(record: ClipDragRecord, point: GesturePoint, staysOnTrack: boolean) {
      const { tempo, snapBeat, isFarOut, resolveTrackIdFromClientY, orderedTrackIds } = latestHost.current;
      const ownTrackId = record.clips[0]!.trackId;
      const { tracks, clips } = getAppView().entities;
      return computeClipDragPreview(record, {
        pointerBeat: beatAt(point),
        trackId: staysOnTrack ? ownTrackId : (resolveTrackIdFromClientY(point.clientY) ?? ownTrackId),
        tempo,
        snapBeat,
        isFarOut,
        orderedTrackIds,
        tracks,
        clips,
      });
    }

    function finish(preview: ClipDragPreview, record: ClipDragRecord) {
      const [{ clip, placement }] = preview;
      const fail = (error: unknown) => warn(error, "Failed to move clip");
      drag.cancelClipDrag();
      leaveClipGroupFor(clip.id);
      batchAppViewUpdates(() => {
        try {
          // First, so that the clip lies on its new track when that is selected.
          commitClipDrag(record, preview, { tempo: latestHost.current.tempo, queue }).catch(fail);
        } catch (error) {
          fail(error);
          return;
        }
        // A trimmed sound may still wait for the edit before.
        selectTrack(getAppView().entities.clips.get(clip.id)?.trackId ?? placement.trackId);
        selectionStore.getState().switchClip(clip.id);
        placeCursorAt({ ...placement, id: clip.id });
      });
    }

    return {
      beginClipResize: begin,
      beginClipMove: (clip, event) => begin(clip, "move", event),
      handleAudioTrimKeyDown(clip, edge, event) {
        // While the edge is dragged, the keys are the drag's: Escape takes it back.
        if (!clip.audioState || isPointerHeld()) return;
        if (event.key === "Escape") {
          // Otherwise the key would close the clip, too.
          event.preventDefault();
          event.currentTarget.blur();
        }
        const deltaSeconds = trimKeyDelta(event.key, event.shiftKey, edge);
        if (deltaSeconds === null) return;
        event.preventDefault();
        event.stopPropagation();
        const { tempo } = latestHost.current;
        queue
          .enqueue(
            clip.id,
            (current) => unlessAtLimit(current, trimAudioClipByDuration(current, edge, deltaSeconds, tempo)),
            { overwrite: true },
          )
          .catch((error) => warn(error, "Failed to trim audio clip"));
      },
      commitAudioEdit: (clipId, edit) =>
        queue.enqueue(clipId, edit).catch((error) => warn(error, "Failed to edit audio fade")),
    };
  }, [drag, warn]);
}

type ClientPoint = Pick<GesturePoint, "clientX" | "clientY">;

const travelBetween = (from: ClientPoint, to: ClientPoint): number =>
  Math.hypot(to.clientX - from.clientX, to.clientY - from.clientY);

const placementOf = (clip: ClipRecord): ClipPlacement => {
  const { trackId, startBeat, lengthBeats, contentOffsetBeats, audioState } = clip;
  return { trackId, startBeat, lengthBeats, contentOffsetBeats, audioState };
};

const DIRECTIONS: Readonly<Record<string, number>> = { ArrowRight: 1, ArrowUp: 1, ArrowLeft: -1, ArrowDown: -1 };

/** What a key adds to the source that is heard, so that the edge goes where the arrow points. */
export function trimKeyDelta(key: string, isShiftHeld: boolean, edge: "start" | "end"): number | null {
  const direction = DIRECTIONS[key];
  if (direction === undefined) return null;
  return direction * (isShiftHeld ? 0.1 : 0.01) * (edge === "start" ? -1 : 1);
}
