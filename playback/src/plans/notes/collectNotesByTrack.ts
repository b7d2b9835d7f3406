import {
  getClipProjectedNotes,
  midiClipWindow,
  type ProjectedNote,
  performedClipNotes,
  toTimelineNotes,
} from "@corvane/page/project/read";
import type { NotesByTrack } from "../../host/transport/playbackControls.ts";
import {
  isPlaybackProjectSnapshot,
  type PlaybackClipRecord,
  type PlaybackProjectSnapshot,
} from "../playbackProjectSnapshot.ts";
import { buildPlaybackProjectSnapshot, type PlaybackProjectState } from "../project/buildPlaybackProjectSnapshot.ts";
import { rememberPerOwner } from "../rememberPerOwner.ts";
import { dropNotesStartingIn, type LoopReplaceMute } from "./loopReplace.ts";

type Notes = readonly ProjectedNote[];

/** What each track plays, in beats from the project's start. The fallback holds the notes of tracks without clips. */
export function collectNotesByTrack(
  input: PlaybackProjectState | PlaybackProjectSnapshot,
  fallback: NotesByTrack = {},
  mute: LoopReplaceMute | null = null,
): NotesByTrack {
  const { trackIds, clipsByTrack, timeSignature } = isPlaybackProjectSnapshot(input)
    ? input
    : buildPlaybackProjectSnapshot(input);
  const entries = Array.from(new Set([...trackIds, ...Object.keys(fallback)]), (trackId) => {
    const clips = clipsByTrack[trackId];
    const own = clips ? notesOfClips(clips, timeSignature) : [];
    const notes = own.length > 0 ? own : (fallback[trackId] ?? []);
    const isMuted = mute?.trackId === trackId;
    return [trackId, isMuted ? dropNotesStartingIn(notes, mute.loopStart, mute.loopEnd) : notes] as const;
  });
  return Object.fromEntries(entries.filter(([, notes]) => notes.length > 0));
}

/** Reads them ahead, with a turn for the page between two tracks: a change of meter writes all notes of a song anew. */
export async function readNotesAhead(project: PlaybackProjectSnapshot, pause: () => Promise<void>): Promise<void> {
  for (const trackId of project.trackIds) {
    notesOfClips(project.clipsByTrack[trackId] ?? [], project.timeSignature);
    await pause();
  }
}

const notesOfClips = rememberPerOwner(
  (clips: readonly PlaybackClipRecord[], timeSignature: string): Notes =>
    clips.flatMap((clip) => notesOfClip(clip, timeSignature)),
);

const notesOfClip = rememberPerOwner(
  (clip: PlaybackClipRecord, timeSignature: string): Notes =>
    toTimelineNotes(performedClipNotes(midiClipWindow(clip), writtenNotesOfClip(clip, timeSignature))),
);

/** All notes of the clip, also those that it hides. */
export const writtenNotesOfClip = rememberPerOwner(
  (clip: PlaybackClipRecord, timeSignature: string): Notes =>
    getClipProjectedNotes(clip.clipId, clip.ravoscript, timeSignature),
);
