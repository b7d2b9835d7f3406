import { PLAYBACK_PLAN_MIN_DURATION_BEATS, type PlaybackEventLane, sanitizePlanId } from "@corvane/agent";
import { assignPlaybackKeys, type KeyedNote, midiClipWindow, performedClipNotes } from "@corvane/page/project/read";
import type { PlaybackNote } from "../../host/transport/playbackControls.ts";
import { writtenNotesOfClip } from "../notes/collectNotesByTrack.ts";
import { clipLoopWindowBeats, dropNotesStartingIn, type LoopReplaceMute } from "../notes/loopReplace.ts";
import type { PlaybackClipRecord } from "../playbackProjectSnapshot.ts";
import { rememberPerOwner } from "../rememberPerOwner.ts";

export type PlanNote = KeyedNote<PlaybackNote>;

/** What one clip plays, before it is known how it sounds. */
export interface LaneNotes extends Omit<PlaybackEventLane, "events"> {
  readonly clip?: PlaybackClipRecord;
  /** In the beats of the clip's content. */
  readonly notes: readonly PlanNote[];
}

/**
 * The notes of all clips of a track, together since two clips may play the same note. Clips without notes have no lane.
 */
export const clipLaneNotes = rememberPerOwner(
  (clips: readonly PlaybackClipRecord[], timeSignature: string): readonly LaneNotes[] => {
    const sources = clips.map((clip) => ({
      id: clip.clipId,
      window: midiClipWindow(clip),
      notes: writtenNotesOfClip(clip, timeSignature),
    }));
    const keyed = assignPlaybackKeys<PlaybackNote>(sources);
    return clips.flatMap((clip, index) => {
      const { window } = sources[index]!;
      const { notes } = performedClipNotes(window, keyed[index]!);
      if (notes.length === 0) return [];
      return {
        clip,
        clipId: sanitizePlanId(clip.clipId, "clip"),
        contentOffsetBeats: window.contentOffsetBeats,
        startBeat: window.startBeat,
        lengthBeats: Math.max(PLAYBACK_PLAN_MIN_DURATION_BEATS, window.lengthBeats),
        notes,
      };
    });
  },
);

const SHORTEST_FLAT_LANE_BEATS = 4;

/** Without the notes that a take over the loop is replacing. */
export const withoutReplacedNotes = (
  lanes: readonly LaneNotes[],
  { loopStart, loopEnd }: LoopReplaceMute,
): readonly LaneNotes[] =>
  lanes
    .map((lane) => {
      const replaced = lane.clip && clipLoopWindowBeats(lane.clip, loopStart, loopEnd);
      return replaced
        ? { ...lane, notes: dropNotesStartingIn(lane.notes, replaced.startBeats, replaced.endBeats) }
        : lane;
    })
    .filter(({ notes }) => notes.length > 0);

/** Notes that belong to no clip: they lie on the timeline itself. */
export const flatLaneNotes = rememberPerOwner(
  (notes: readonly PlaybackNote[], trackId: string): readonly LaneNotes[] => {
    if (notes.length === 0) return [];
    const id = `flat-${trackId}`;
    const end = notes.reduce(
      (latest, { startBeats, durationBeats }) => Math.max(latest, startBeats + durationBeats),
      0,
    );
    const lengthBeats = Math.max(SHORTEST_FLAT_LANE_BEATS, end);
    const window = midiClipWindow({ startBeat: 0, lengthBeats, contentOffsetBeats: 0 });
    const [keyed] = assignPlaybackKeys([{ id, window, notes }]);
    return [{ clipId: sanitizePlanId(id, "flat"), contentOffsetBeats: 0, startBeat: 0, lengthBeats, notes: keyed! }];
  },
);

export const noteEventId = ({ playbackKey, playbackOrdinal }: PlanNote): string => `${playbackKey}_o${playbackOrdinal}`;

/** How long the note sounds at least, in the engine's eyes. */
export const eventDurationBeats = ({ durationBeats }: PlanNote): number =>
  Math.max(PLAYBACK_PLAN_MIN_DURATION_BEATS, durationBeats);
