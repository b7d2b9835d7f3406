/*
 * Describes the tool through which an agent asks the user to import, record or export media.
 * Nothing here carries out a request: the entry pairs an imported input schema with a long text
 * for the model, and marks the call as user-mediated and as writing the project. The text is an
 * array of paragraphs joined with line breaks, in which the inputs by action form a nested list
 * joined in the same way. Other tools are named through TOOL, so the text follows that table when
 * a name in it changes.
 */
import { requestMediaActionInputSchema } from "../media/mediaActionInput.ts";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * The inputs by action are written out by hand, so a change to requestMediaActionInputSchema has
 * to be repeated there. Much of the rest is about order, because the call stays pending on a card:
 * readiness is inspected before an export, and an unmute that belongs to the export waits for its
 * result. The limit of 10 minutes can be worked out in beats: at 120 quarter notes a minute it is
 * 1200 beats, or 300 bars of 4/4. In the advice on loops, a loop of 8 beats puts the pass before
 * the last one 8 beats earlier in the sound.
 */
export const requestMediaActionTool = defineTool({
  name: "request_media_action",
  order: 160,
  strategy: "user-mediated",
  writes: "project",
  card: { kind: "custom", label: "Media request", progress: "Requesting media", layout: "singleton" },
  inputSchema: requestMediaActionInputSchema,
  description: [
    "Ask the user to import, record or export media. This creates a card in the chat and stays pending until the user finishes or cancels, so don't expect an immediate result. Other calls in your answer don't wait for it: unmute what an export is to leave out only after its result.",
    [
      "Inputs by action:",
      "- import_audio: trackName, startBeat (optional), clipName (optional)",
      "- record_midi: trackName, clipName (optional), newClipName (optional), startBeat (optional), quantize (optional), quantization (optional)",
      "- record_audio: trackName, startBeat (optional), clipName (optional)",
      "- export_midi, export_mix, export_stems, export_project_bundle: only the action",
    ].join("\n"),
    `import_audio and record_audio need the name of an audio track. Check the track's trackKind first; when the project has no audio track, create one with ${TOOL.edit_tracks}.`,
    `record_midi targets MIDI tracks: clipName appends to an existing clip and newClipName creates one. Never pass both. Without startBeat, the notes begin where the clip does, among those that are there: for something that is to follow them, name the beat in the song where they end. quantize moves only the notes that were played nearly on the grid, whose beats quantization names: to tighten all of a take, quantize it with ${TOOL.transform_midi}.`,
    `record_midi and record_audio take down what is played by itself: the song stays silent, and the take isn't in time with it. Their new clips replace nothing: without room at startBeat, they go behind what is there. Where another try is to replace the last one, delete that only once the new one is there, and then move the new one to its place. For a take to the song, arm the track with ${TOOL.edit_tracks} (recordArmed), put the playhead where the take is to begin, and tell the user to press Record. Such a MIDI take joins the notes that are there, and both sound. So do all passes of a loop, but only after the take; where the user has set Loop record to Replace, the last pass takes the place of all notes in the loop, also of earlier takes. For a beat that is built up part by part, Loop record has to be on Merge: let them end the take and press R again for each part; for several tries at one part, switch the loop off, and let them take back a bad try with Ctrl+Z before the next. Such a sound take replaces what its track had there. Over a loop, its clip plays the last pass: those before lie in its sound, each a loop's length earlier, where audio_slip finds them. Where a part is to be played or sung anew, first duplicate the track and mute the copy, which keeps the old one; on a MIDI track, also delete the old notes where the new ones go.`,
    `Call ${TOOL.inspect_export_readiness} before any export action.`,
    "Never pass paths, UUIDs or export options; the export format that the user saved in the export settings applies. You neither open the file picker nor hear the audio.",
    "An export holds the whole song: say so when only a part is wanted. On the card, the user can have a mix or stems as WAV, FLAC or MP3. MIDI becomes a file for each track. A mix or stem lasts 10 minutes at most: say so before you write a longer song for a file.",
    "A mix or stem lasts until its last sound has died away, mostly a few seconds longer than the song. For a file of an exact length, end the last clip there, let all sound die away before it, and take the master to -70 at its end with a lane: what is measured as silence can still make the file longer. durationSeconds in the result says how long each file is. A file that rings on doesn't loop without a seam: say so when a loop is wanted.",
    'Clips on muted tracks count for the length, too: name those that go further than what is heard, and ask before you shorten or delete them. All stems get the length of the longest. Where each track is to be a file no longer than its own sound, as for the signals of a game, tell the user to choose "Bounce track…" in each track\'s menu.',
    "Every file begins where the song does, with silence until its first sound, also a bounced track. For one that begins at once, such as a single cue from the middle, duplicate its track, delete the other clips of the copy, and move what is wanted to beat 0, with its automation. The copy is heard in the song until the user has bounced it, and muted it would be a silent file: say so, and offer to delete it then.",
    "When a file in the result reports clippedSamples above 0 in its levels, name that file and offer to lower the gain and export again.",
  ].join("\n"),
});
