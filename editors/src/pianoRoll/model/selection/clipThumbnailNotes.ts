/*
 * Works out which notes a clip's thumbnail draws, also while a take is being recorded into it. The
 * clip's script gives the written notes; in the clip being recorded into, those that start in a
 * replaced span are dropped and the take's notes are added. Spans and take notes arrive in
 * timeline beats and are converted first, because the written notes are in the clip's own beats.
 */
import { type MeterOrUnits, resolveMeter } from "@corvane/midi-shared";
import {
  type BeatSpan,
  getClipProjectedNotes,
  midiClipWindow,
  type NoteValues,
  type ProjectedNote,
  timelineToClipBeat,
  visibleClipNotes,
} from "@corvane/page/project/read";
import { clipLoopWindowBeats, dropNotesStartingIn } from "@corvane/playback/plans";
import type { ClipRecord } from "@corvane/project-ops";

export type ThumbnailNote = NoteValues & Pick<ProjectedNote, "id">;

interface ClipThumbnailOptions {
  readonly meterOrUnits?: MeterOrUnits;
  /** Of the running take, on the timeline. */
  readonly recordingPreviewNotes?: readonly ThumbnailNote[];
  readonly recordingPreviewClipId?: string | null;
  /** What the take has replaced, on the timeline. */
  readonly replaced?: readonly BeatSpan[];
}

/**
 * A script of nothing but whitespace counts as none; a clip with both an asset and a script is
 * treated as notes.
 */
export const isAudioContentClip = ({ asset, ravoscript }: Pick<ClipRecord, "asset" | "ravoscript">): boolean =>
  Boolean(asset) && !ravoscript.trim();

/** What a clip shows of its notes, in its own beats, with those that are being recorded into it. */
export function clipThumbnailNotes(
  clip: ClipRecord,
  { meterOrUnits, recordingPreviewNotes = [], recordingPreviewClipId, replaced = [] }: ClipThumbnailOptions = {},
): readonly ThumbnailNote[] {
  const written = getClipProjectedNotes(clip.id, clip.ravoscript, resolveMeter(meterOrUnits).timeSignature);
  if (isAudioContentClip(clip) || recordingPreviewClipId !== clip.id) return written;
  const window = midiClipWindow(clip);
  // Dropped before the take's notes are added: these start in the replaced spans too and would go
  // with the old ones.
  const kept = withoutReplacedNotes(written, replaced, clip);
  if (recordingPreviewNotes.length === 0) return kept;
  return [...kept, ...visibleClipNotes(window, timelineNotesToClipContent(recordingPreviewNotes, clip)).notes];
}

/** Of a clip, or of a track: then the notes are on the timeline. */
export function withoutReplacedNotes<Note extends NoteValues>(
  notes: readonly Note[],
  replaced: readonly BeatSpan[],
  clip: Pick<ClipRecord, "startBeat" | "lengthBeats" | "contentOffsetBeats"> | null,
): readonly Note[] {
  return replaced.reduce((left, span) => {
    // A span for which the clip has no window becomes the empty one from 0 to 0. Without a clip,
    // the notes and spans are both on the timeline and need no conversion.
    const { startBeats, endBeats } = clip
      ? (clipLoopWindowBeats(clip, span.startBeats, span.endBeats) ?? NOTHING)
      : span;
    return dropNotesStartingIn(left, startBeats, endBeats);
  }, notes);
}

const NOTHING: BeatSpan = { startBeats: 0, endBeats: 0 };

export function timelineNotesToClipContent<Note extends NoteValues>(
  notes: readonly Note[],
  clip: Pick<ClipRecord, "startBeat" | "lengthBeats" | "contentOffsetBeats">,
): readonly Note[] {
  const window = midiClipWindow(clip);
  // Only the start moves; the duration and other fields, such as an id, are copied as they are.
  return notes.map((note) => ({ ...note, startBeats: timelineToClipBeat(window, note.startBeats) }));
}
