/*
 * Declares the tool that creates, updates, reorders, duplicates and deletes tracks. The prompt
 * also sets the order of work with other tools: a new track has no clips, so a clip has to be
 * added before notes are written, and an audio track has to exist before media is imported or
 * recorded onto it.
 */
import {
  EDIT_TRACKS_VOLUME_DB_MAX,
  EDIT_TRACKS_VOLUME_DB_MIN,
  editTracksInputSchema,
} from "../structure/trackEdits.ts";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * Both volume limits come from the constants beside the schema. The plus sign before the upper one
 * is typed into the text, so that constant has to stay positive, while the lower one brings its
 * own sign. volume and volumeDb are two scales for one fader: 0.85 on the first is 0 dB on the
 * second.
 */
export const editTracksTool = defineTool({
  name: "edit_tracks",
  order: 120,
  strategy: "queued",
  writes: "project",
  card: { kind: "mutation", label: "Edit tracks", progress: "Editing tracks" },
  provider: { flattenOperationsItems: true },
  inputSchema: editTracksInputSchema,
  description: `Create, update, reorder, duplicate and delete tracks. Select a track by trackName. The person can't reorder them by hand: do it for them.
The result names the trackId of a new track. It has no clips: add a clip with ${TOOL.edit_arrangement} before you write notes.
Where a part of a track, such as the kick or a chorus, is to have a track of its own, duplicate the track: the copy keeps its instrument, level, pan and effects. Then delete from each what the other plays.
For an audio lane, create the track with trackKind "audio". This tool imports no files; an audio track must be created here before the media actions import_audio or record_audio.
Set the mix level with volumeDb, an absolute fader level from ${EDIT_TRACKS_VOLUME_DB_MIN} to +${EDIT_TRACKS_VOLUME_DB_MAX} dB, where ${EDIT_TRACKS_VOLUME_DB_MIN} means minus infinity. volume is a fader position from 0 to 1 on a curve where 0.85 is unity (0 dB) and the ends are ${EDIT_TRACKS_VOLUME_DB_MIN} dB and +${EDIT_TRACKS_VOLUME_DB_MAX} dB. volume and volumeDb exclude each other.
pan is a balance: all the way to one side, what a stereo recording has on the other side isn't heard. What effects on the send route add is still heard on both. Where a whole recording is to be on one side, such as a backing track beside a click, it takes a mono file of it: ask the person for that.
colorIndex: 0 grey, 1 red, 2 orange, 3 yellow, 4 turquoise, 5 blue, 6 purple, 7 green.`,
});
