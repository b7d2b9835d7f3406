/*
 * Declares the tool through which a model moves, copies, splits and deletes clips and makes
 * non-destructive changes to audio clips. The declaration pairs an input schema from the structure
 * folder with the prompt text that explains how to fill it. There is no edit logic here: the text
 * states rules that the schema and the code behind the queue have to honour, so a change to either
 * side has to be carried over to the other.
 */
import { editArrangementInputSchema } from "../structure/arrangementEdits.ts";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * The description is built once, when the module loads. Other tools are named through TOOL, so a
 * renamed entry there reaches the text, while the limits (64 operations, -60..+24 dB, -1 dBFS) are
 * typed in by hand and don't follow a changed constant. A crossfade brings back material from both
 * sides of the cut: one of 0.2 s plays 0.1 s from either side, which is why the text sends cut-out
 * coughs to fades.
 */
export const editArrangementTool = defineTool({
  name: "edit_arrangement",
  order: 100,
  strategy: "queued",
  writes: "project",
  card: { kind: "mutation", label: "Edit arrangement", progress: "Editing arrangement" },
  provider: { flattenOperationsItems: true },
  inputSchema: editArrangementInputSchema,
  description: `Lay out clips on tracks and make non-destructive audio edits. Select clips by trackName plus clipName.
Every operation on an existing clip needs its expectedVersion: the version that ${TOOL.inspect_clip} returned, or ${TOOL.inspect_tracks} for many clips at once. The operations form one atomic batch of at most 64.
startBeat and splitBeat count from the start of the song, at beat 0. A duplicate without startBeat lies behind its clip; on another track it begins together with it.
Automation belongs to the track: it stays in its place when clips are moved, copied or deleted. Where it is to go with them, change its points with ${TOOL.edit_automation}.
- create and resize are for MIDI clips only. create makes an empty MIDI clip; never create audio clip content.
- rename, duplicate, split and delete work on MIDI and audio clips and keep the clip's form. Splitting or duplicating an audio clip keeps its source-range meaning.
Audio operations work in source time and do not time-stretch; inspect the clip first.
- audio_trim_left and audio_trim_right both set the remaining audible duration. A left trim moves the clip's timeline start later; a right trim keeps it.
- audio_set_gain sets the clip gain; the result is clamped to -60..+24 dB.
- audio_set_fades needs at least one of fadeInSeconds and fadeOutSeconds; 0 removes that fade.
- audio_set_crossfade names the next clip on the same audio track by nextClipName. Never send a nextClipId. It also plays a little of what was cut off there, half its length from either side: where a cough or another noise was cut out, set fades instead.
- audio_peak_normalize sets the sample peak to -1 dBFS by analysis. It never claims to have listened and never normalises by ear.
The result holds bounded lists of names, the audio state, the revision and heardAudio: false; a peak normalisation may report analyzedAudio: true.`,
});
