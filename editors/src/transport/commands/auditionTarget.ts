/*
 * Turns an audition command into a span of the song with the notes of each track in it, or into an
 * error that says why it can't be heard. resolveAudition first finds the clip or range, then
 * weighs notes against recordings: notes alone pass, both together pass with a warning, recordings
 * alone are refused, and an empty part passes with a warning. findSilence is a check of its own,
 * on the mute and fader of the tracks whose notes it is given.
 */
import type { AppView } from "@corvane/page/appState";
import {
  clipSourceNotes,
  listProjectClips,
  MIN_PERFORMED_NOTE_BEATS,
  midiClipWindow,
  performedClipNotes,
  selectNotesByTrack,
  toTimelineNotes,
} from "@corvane/page/project/read";
import type { NotesByTrack } from "@corvane/playback/host";
import { isFiniteNumber } from "@corvane/sound-catalog";
import { isFaderDown } from "../../automation/targets/findLanes.ts";
import { clampBeatPosition } from "./clampBeatPosition.ts";
import type { AuditionCommand, AuditionTarget, TransportError, TransportWarning } from "./transportCommand.ts";

/** A part of the song, heard by itself, but in its place: that is where its automation lies. */
export interface Audition {
  readonly target: AuditionTarget;
  readonly notesByTrack: NotesByTrack;
  readonly warnings: readonly TransportWarning[];
}

type HeardAlone = Omit<Audition, "warnings">;

const NOTHING_THERE: TransportWarning = {
  code: "NOTHING_THERE",
  message: "Nothing is heard: there are no notes in this part.",
};

/** What is listened to by itself is silent on muted tracks, as in the song. The solo of another track doesn't silence it. */
export function findSilence({ entities }: AppView, notesByTrack: NotesByTrack): TransportError | null {
  const played = Object.keys(notesByTrack).map((id) => entities.tracks.get(id));
  // An id without a track counts as heard, so it never leads to a refusal.
  const isHeard = (track: (typeof played)[number]) =>
    !track?.muted && !(track && isFaderDown(track, entities.automationLanes.values()));
  // No tracks at all is not silence in this sense: a part without notes gets its warning from
  // resolveAudition.
  if (played.length === 0 || played.some(isHeard)) return null;
  return played.some((track) => track?.muted)
    ? invalid("Nothing would be heard: the track is muted. Unmute it first.")
    : invalid("Nothing would be heard: the track's fader is all the way down. Raise it first.");
}

/** Recordings are heard only with the song. */
export function resolveAudition(view: AppView, command: AuditionCommand): Audition | TransportError {
  const audition = findAudition(view, command);
  if ("code" in audition) return audition;
  // A clip's audition lists its track even when there are no notes, so the lists have to be looked
  // into, not just the keys.
  const hasNotes = Object.values(audition.notesByTrack).some(({ length }) => length > 0);
  if (!hasRecordings(view, audition.target)) return { ...audition, warnings: hasNotes ? [] : [NOTHING_THERE] };
  const remedy = `Play the song from beat ${audition.target.startBeats} to hear it.`;
  if (!hasNotes) return invalid(`There is only recorded sound, which can't be auditioned. ${remedy}`);
  const message = `The recorded sound of this part isn't heard in an audition. ${remedy}`;
  return { ...audition, warnings: [{ code: "RECORDINGS_LEFT_OUT", message }] };
}

/**
 * Without a trackId, all tracks count. Clips that only touch the part don't: one from 4 to 8 is
 * not in a part from 8 to 12.
 */
const hasRecordings = (view: AppView, { trackId, startBeats, endBeats }: AuditionTarget): boolean =>
  listProjectClips(view).some(
    (clip) =>
      clip.asset &&
      (!trackId || clip.trackId === trackId) &&
      clip.startBeat < endBeats &&
      clip.startBeat + clip.lengthBeats > startBeats,
  );

/**
 * A clipId wins over a range when both are given. An empty range, such as 2 to 2, is refused.
 */
function findAudition(view: AppView, command: AuditionCommand): HeardAlone | TransportError {
  const { clipId, startBeats, endBeats, trackId } = command;
  if (clipId) return auditionOfClip(view, clipId);
  if (isFiniteNumber(startBeats) && isFiniteNumber(endBeats) && endBeats > startBeats) {
    return auditionOfRange(view, startBeats, endBeats, trackId);
  }
  return invalid("Audition requires a stable clipId or an explicit startBeats/endBeats range.");
}

function auditionOfClip(view: AppView, clipId: string): HeardAlone | TransportError {
  const clip = view.entities.clips.get(clipId);
  if (!clip?.trackId) return invalid(`Clip ${clipId} was not found in the active project.`);
  const { trackId, startBeat: startBeats } = clip;
  const lengthBeats = Math.max(MIN_PERFORMED_NOTE_BEATS, clip.lengthBeats);
  const notes = toTimelineNotes(performedClipNotes(midiClipWindow(clip), clipSourceNotes(view, clipId)));
  return {
    target: { kind: "clip", clipId, trackId, startBeats, endBeats: startBeats + lengthBeats },
    notesByTrack: { [trackId]: notes },
  };
}

function auditionOfRange(view: AppView, from: number, to: number, trackId: string | undefined): HeardAlone {
  const startBeats = clampBeatPosition(from);
  // Measured from the clamped start: a range from -3 to -1 begins at 0 and ends at
  // MIN_PERFORMED_NOTE_BEATS.
  const endBeats = Math.max(startBeats + MIN_PERFORMED_NOTE_BEATS, to);
  const lengthBeats = endBeats - startBeats;
  const window = midiClipWindow({ startBeat: startBeats, lengthBeats, contentOffsetBeats: startBeats });
  const tracks = Object.entries(selectNotesByTrack(view))
    .filter(([id]) => !trackId || id === trackId)
    .map(([id, notes]) => [id, toTimelineNotes(performedClipNotes(window, notes))] as const);
  // Tracks without notes in the range are dropped, so that findSilence judges only those that have
  // something to play.
  return {
    target: { kind: "range", ...(trackId && { trackId }), startBeats, endBeats },
    notesByTrack: Object.fromEntries(tracks.filter(([, notes]) => notes.length > 0)),
  };
}

const invalid = (message: string): TransportError => ({ code: "AUDITION_TARGET_INVALID", message });
