import { type MeterOrUnits, resolveMeter } from "@corvane/midi-shared";
import {
  getClipProjectedNotes,
  midiClipWindow,
  type NoteValues,
  type ProjectedNote,
  timelineToClipBeat,
  visibleClipNotes,
} from "@corvane/page/project/read";
import { clipLoopWindowBeats, trimNotesToReplaceWindow } from "@corvane/playback/plans";
import type { ClipRecord } from "@corvane/project-ops";

export type ThumbnailNote = NoteValues & Pick<ProjectedNote, "id">;

export interface ClipThumbnailOptions {
  readonly meterOrUnits?: MeterOrUnits;
  /** Of the running take, on the timeline. */
  readonly recordingPreviewNotes?: readonly ThumbnailNote[];
  readonly recordingPreviewClipId?: string | null;
  /** The take replaces the loop, and has come this far. */
  readonly replace?: {
    readonly loopStart: number;
    readonly loopEnd: number;
    readonly replacedThroughBeats: number;
  } | null;
}

export const isAudioContentClip = ({ asset, ravoscript }: Pick<ClipRecord, "asset" | "ravoscript">): boolean =>
  Boolean(asset) && !ravoscript.trim();

/** What a clip shows of its notes, in its own beats, with those that are being recorded into it. */
export function clipThumbnailNotes(
  clip: ClipRecord,
  { meterOrUnits, recordingPreviewNotes = [], recordingPreviewClipId, replace }: ClipThumbnailOptions = {},
): readonly ThumbnailNote[] {
  const written = getClipProjectedNotes(clip.id, clip.ravoscript, resolveMeter(meterOrUnits).timeSignature);
  if (isAudioContentClip(clip) || recordingPreviewClipId !== clip.id) return written;
  const window = midiClipWindow(clip);
  const loop = replace && clipLoopWindowBeats(clip, replace.loopStart, replace.loopEnd);
  const kept = loop
    ? trimNotesToReplaceWindow(written, loop, timelineToClipBeat(window, replace.replacedThroughBeats))
    : written;
  if (recordingPreviewNotes.length === 0) return kept;
  return [...kept, ...visibleClipNotes(window, timelineNotesToClipContent(recordingPreviewNotes, clip)).notes];
}

export function timelineNotesToClipContent<Note extends NoteValues>(
  notes: readonly Note[],
  clip: Pick<ClipRecord, "startBeat" | "lengthBeats" | "contentOffsetBeats">,
): readonly Note[] {
  const window = midiClipWindow(clip);
  return notes.map((note) => ({ ...note, startBeats: timelineToClipBeat(window, note.startBeats) }));
}
