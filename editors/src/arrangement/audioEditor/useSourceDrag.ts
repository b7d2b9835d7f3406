import {
  type AudioTrimMode,
  setAudioSourceStartOps,
  slipAudioSourceOps,
  trimAudioClipOps,
} from "@corvane/page/project/edit";
import { DRAG_DISTANCE_PX, runGesture } from "@corvane/page/ui";
import {
  AUDIO_CLIP_TIME_EPSILON_SECONDS,
  type ClipRecord,
  type ProjectTempo,
  sourceWindowEnd,
  valuesEqual,
} from "@corvane/project-ops";
import { type PointerEvent, type RefObject, useEffect, useRef, useState } from "react";
import { type AudioClipPreview, buildAudioClipEditPreview, unlessAtLimit } from "../clips/audioClipEdit.ts";
import type { AudioEditMode } from "./AudioClipEditorHeader.tsx";
import { pixelsToSeconds } from "./clipView.ts";
import type { RunAudioClipEdit } from "./useAudioClipEdits.ts";
import type { SourceView } from "./useSourceView.ts";

export type SourceDragMode = AudioTrimMode | "slip";

export interface SourceDrag {
  readonly mode: SourceDragMode;
  /** The clip as it would be now. */
  readonly preview: AudioClipPreview;
  /** At an end of the file there is no further. */
  readonly hint: string | null;
}

interface SourceDragContext {
  readonly clip: ClipRecord;
  readonly tempo: ProjectTempo;
  readonly editMode: AudioEditMode;
  readonly source: SourceView;
  readonly viewport: RefObject<HTMLElement | null>;
  readonly runEdit: RunAudioClipEdit;
}

/** Dragging a handle of the source window. */
export function useSourceDrag(context: SourceDragContext) {
  const { clip, tempo, editMode, source, viewport, runEdit } = context;
  const [drag, setDrag] = useState<SourceDrag | null>(null);
  const cancel = useRef<() => void>(undefined);
  // The handles of the other mode are others.
  useEffect(() => () => cancel.current?.(), [editMode]);

  function begin(mode: SourceDragMode, event: PointerEvent<HTMLElement>) {
    const container = viewport.current;
    if (!container || !clip.audioState || event.button !== 0 || !event.isPrimary) return;
    event.stopPropagation();
    event.preventDefault();
    event.currentTarget.focus({ preventScroll: true });
    const { startBeat, lengthBeats, audioState } = clip;
    const original: AudioClipPreview = { startBeat, lengthBeats, audioState };
    const { view, visible, width } = source;
    const { left } = container.getBoundingClientRect();
    const startX = event.clientX;

    function previewAt(clientX: number): AudioClipPreview {
      const slipped = ((clientX - startX) * visible) / Math.max(1, width);
      const operations =
        mode === "slip"
          ? slipAudioSourceOps(clip, slipped, tempo)
          : trimAudioClipOps(clip, mode, pixelsToSeconds(clientX - left, view.viewStart, visible, width), tempo);
      return buildAudioClipEditPreview(clip, unlessAtLimit(clip, operations));
    }
    let preview = original;
    cancel.current?.();
    cancel.current = runGesture(container, event.nativeEvent, () => ({
      move({ clientX }) {
        // The edge goes to the pointer, which may be beside it: a trembling click would cut the sound.
        if (preview === original && Math.abs(clientX - startX) < DRAG_DISTANCE_PX) return;
        // Without the pointer having moved there is nothing to change, although a trim would take away the crossfade.
        preview = clientX === startX ? original : previewAt(clientX);
        setDrag({ mode, preview, hint: edgeHint(mode, preview, view.assetSeconds) });
      },
      end() {
        setDrag(null);
        if (!valuesEqual(preview, original)) commit(mode, preview);
      },
      cancel: () => setDrag(null),
    }));
    setDrag({ mode, preview, hint: null });
  }

  function commit(mode: SourceDragMode, { audioState }: AudioClipPreview) {
    const start = audioState.sourceStartSeconds;
    runEdit(
      clip.id,
      (current) =>
        mode === "slip"
          ? setAudioSourceStartOps(current, start, tempo)
          : trimAudioClipOps(current, mode, mode === "trim-left" ? start : sourceWindowEnd(audioState), tempo),
      "Failed to edit audio source",
    );
  }

  return { drag, begin };
}

/** An edge that isn't dragged may lie at the file's end all the time. */
function edgeHint(mode: SourceDragMode, { audioState }: AudioClipPreview, assetSeconds: number): string | null {
  const isAtStart = audioState.sourceStartSeconds <= AUDIO_CLIP_TIME_EPSILON_SECONDS;
  if (mode !== "trim-right" && isAtStart) return "Start of source";
  const isAtEnd = sourceWindowEnd(audioState) >= assetSeconds - AUDIO_CLIP_TIME_EPSILON_SECONDS;
  return mode !== "trim-left" && isAtEnd ? "End of source" : null;
}
