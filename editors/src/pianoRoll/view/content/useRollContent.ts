import { barsToBeats } from "@corvane/midi-shared";
import { compositionStore, selectionStore } from "@corvane/page/appState";
import {
  type MidiClipWindow,
  midiClipWindow,
  trackProjectedNotes,
  useAppViewSelector,
  useClip,
} from "@corvane/page/project/read";
import { transportStore } from "@corvane/playback/host";
import { useMemo } from "react";
import { recordingStore } from "../../../recording/recordingSlice.ts";
import { clipTimelineLength } from "../../model/geometry/clipBeats.ts";
import type { Notes } from "../../model/gestures/rollView.ts";
import { timelineNotesToClipContent } from "../../model/selection/clipThumbnailNotes.ts";
import { useProjectionSnapshot } from "../../model/selection/currentNotes.ts";
import type { DrawnNote } from "../drawing/drawNotes.ts";
import { useNotesBesideTake } from "./useReplacedNotes.ts";

export interface RollContent {
  /** Empty when no track is selected. */
  readonly trackId: string;
  /** Whose notes are shown. Null while the whole track is. */
  readonly clipId: string | null;
  readonly clipWindow: MidiClipWindow | null;
  readonly hasActiveClip: boolean;
  /** All of the track's notes are shown, and none can be edited. */
  readonly isTrackView: boolean;
  /** What can be edited. */
  readonly projectedNotes: Notes;
  readonly notes: Notes;
  /** Of the running take. */
  readonly recordingNotes: readonly DrawnNote[];
  /** In beats: as far as can be scrolled. */
  readonly timelineLength: number;
}

const NO_NOTES: readonly DrawnNote[] = [];

/** What the piano roll shows, all of it in the beats of the clip, or of the timeline where no clip is shown. */
export function useRollContent(): RollContent {
  const trackId = selectionStore.use.trackId();
  const activeClip = useClip(selectionStore.use.activeClipId());
  const { pianoRollDisplayMode, compositionLength, timeSignature } = compositionStore.use.activeCompositionSettings();
  const isTrackView = activeClip !== undefined && pianoRollDisplayMode === "track";
  const clip = isTrackView ? undefined : activeClip;
  const clipWindow = useMemo(() => (clip ? { ...midiClipWindow(clip), id: clip.id } : null), [clip]);

  const { notes: projectedNotes } = useProjectionSnapshot();
  const trackNotes = useAppViewSelector((view) => (isTrackView ? trackProjectedNotes(view, trackId) : projectedNotes));
  const notes = useNotesBesideTake(trackNotes, { trackId, clip: clipWindow });

  const preview = recordingStore((state) =>
    state.recordingPreviewTrackId === trackId ? state.recordingPreviewNotes : NO_NOTES,
  );
  const recordingNotes = useMemo(() => (clip ? timelineNotesToClipContent(preview, clip) : preview), [preview, clip]);

  const loopEnd = transportStore.use.loopEnd();
  const notesEnd = useMemo(() => endOf(notes), [notes]);
  const timelineLength = clipWindow
    ? clipTimelineLength(clipWindow, notesEnd)
    : Math.max(barsToBeats(compositionLength, timeSignature), loopEnd, notesEnd);
  return {
    trackId,
    clipId: clip?.id ?? null,
    clipWindow,
    hasActiveClip: activeClip !== undefined,
    isTrackView,
    projectedNotes,
    notes,
    recordingNotes,
    timelineLength,
  };
}

const endOf = (notes: Notes): number =>
  notes.reduce((latest, { startBeats, durationBeats }) => {
    const end = startBeats + durationBeats;
    return Number.isFinite(end) ? Math.max(latest, end) : latest;
  }, 0);

/** Folding needs pitches to fold to. */
export const activeClipHasNotes = ({
  hasActiveClip,
  projectedNotes,
}: Pick<RollContent, "hasActiveClip" | "projectedNotes">): boolean => hasActiveClip && projectedNotes.length > 0;
