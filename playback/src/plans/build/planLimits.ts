/*
 * Holds a song against the plan's numeric limits and words each failure for its writer, with the
 * size found and the size allowed. assertNotesFitTrack throws the text that tooManyNotes returns,
 * while tooManyTracks compares nothing and leaves both the decision and the throw to its caller.
 * assertSongCanBePlayed takes finished tracks and lanes and stops at the first limit that is
 * passed, so a song that breaks several reports one at a time. A size equal to its limit still
 * passes.
 */
import {
  PLAYBACK_PLAN_MAX_AUTOMATION_LANES,
  PLAYBACK_PLAN_MAX_AUTOMATION_POINTS_PER_LANE,
  PLAYBACK_PLAN_MAX_CLIPS_PER_TRACK,
  PLAYBACK_PLAN_MAX_TOTAL_EVENTS,
  PLAYBACK_PLAN_MAX_VOICE_GROUPS_PER_TRACK,
  type PlaybackAutomationLane,
  type PlaybackPlanTrack,
} from "@corvane/agent";
import type { PlaybackTrackRecord } from "../playbackProjectSnapshot.ts";

/** A song is larger than what can be played. Its message is for the one who wrote the song. */
export class SongTooLargeError extends Error {
  override readonly name = "SongTooLargeError";
}

type TracksById = Readonly<Record<string, Pick<PlaybackTrackRecord, "name"> | undefined>>;

const MOST_NOTES = PLAYBACK_PLAN_MAX_VOICE_GROUPS_PER_TRACK;

export function assertNotesFitTrack(trackName: string, noteCount: number): void {
  const problem = tooManyNotes(trackName, noteCount);
  if (problem) throw new SongTooLargeError(problem);
}

/** Why a track with so many notes can't be played, and with it the whole song. */
export const tooManyNotes = (trackName: string, noteCount: number): string | undefined =>
  noteCount > MOST_NOTES
    ? `“${trackName}” has ${count(noteCount)} notes, and one track can play ${count(MOST_NOTES)}. ` +
      "Move some of its clips to another track. A long one can be split first."
    : undefined;

export const tooManyTracks = (trackCount: number, playedCount: number): SongTooLargeError =>
  new SongTooLargeError(
    `This song has ${count(trackCount)} tracks, and ${count(playedCount)} can be played. ` +
      "Delete some that you don't need, or move a part of the song to another project.",
  );

export function assertSongCanBePlayed(
  tracks: readonly PlaybackPlanTrack[],
  automationLanes: readonly PlaybackAutomationLane[],
  tracksById: TracksById,
): void {
  // A lane with a null track id belongs to the master. A track without a record is named by its
  // id, so that the message still points somewhere.
  const nameOf = (trackId: string | null) => (trackId ? `“${tracksById[trackId]?.name ?? trackId}”` : "The master");
  for (const { trackId, eventLanes } of tracks) {
    if (eventLanes.length <= PLAYBACK_PLAN_MAX_CLIPS_PER_TRACK) continue;
    throw new SongTooLargeError(
      `${nameOf(trackId)} has ${count(eventLanes.length)} clips, and one track can play ` +
        `${count(PLAYBACK_PLAN_MAX_CLIPS_PER_TRACK)}. Move some of them to another track.`,
    );
  }
  // Events are counted here, not notes: a sampler note with three attack layers and one release
  // layer counts as four. A track can therefore be within its limit of notes and still take the
  // song over this one.
  const sizes = tracks.map(({ trackId, eventLanes }) => ({ trackId, size: countEvents(eventLanes) }));
  const total = sizes.reduce((sum, { size }) => sum + size, 0);
  if (total > PLAYBACK_PLAN_MAX_TOTAL_EVENTS) {
    // Without a starting value, reduce would throw on an empty list, but a total above the limit
    // needs at least one track. On a tie the earlier track is named.
    const { trackId, size } = sizes.reduce((most, each) => (each.size > most.size ? each : most));
    throw new SongTooLargeError(
      `This song has ${count(total)} notes and regions, counting each sample of a note, and ` +
        `${count(PLAYBACK_PLAN_MAX_TOTAL_EVENTS)} can be played. Most are on ${nameOf(trackId)}: ${count(size)}. ` +
        "Remove some notes, or move a part of the song to another project.",
    );
  }
  for (const { trackId, points } of automationLanes) {
    if (points.length <= PLAYBACK_PLAN_MAX_AUTOMATION_POINTS_PER_LANE) continue;
    throw new SongTooLargeError(
      `${nameOf(trackId)} has an automation lane with ${count(points.length)} points, and one lane can play ` +
        `${count(PLAYBACK_PLAN_MAX_AUTOMATION_POINTS_PER_LANE)}.`,
    );
  }
  if (automationLanes.length > PLAYBACK_PLAN_MAX_AUTOMATION_LANES) {
    throw new SongTooLargeError(
      `This song has ${count(automationLanes.length)} automation lanes, and ` +
        `${count(PLAYBACK_PLAN_MAX_AUTOMATION_LANES)} can be played.`,
    );
  }
}

/**
 * shedReleaseEvents measures with this too, so both have to go on counting alike for its budget to
 * match the check above.
 */
export const countEvents = (lanes: PlaybackPlanTrack["eventLanes"]): number =>
  lanes.reduce((sum, { events }) => sum + events.length, 0);

const count = (value: number): string => value.toLocaleString("en-US");
