/*
 * Describes the tool that applies fixed transforms to the notes of one MIDI clip. It is queued and
 * writes the project, and it needs a baseSnapshot from an earlier inspect_clip, so a clip that has
 * changed since then makes the call fail.
 */
import { transformMidiInputSchema } from "../notes/midiTransforms.ts";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

export const transformMidiTool = defineTool({
  name: "transform_midi",
  order: 140,
  strategy: "queued",
  writes: "project",
  card: { kind: "mutation", label: "Transform MIDI", progress: "Transforming MIDI", summary: "musical" },
  provider: { flattenOperationsItems: true },
  inputSchema: transformMidiInputSchema,
  description: `Apply deterministic transforms to music that is already in one MIDI clip: transpose, quantize, humanize, duplicate_range, delete_range. When the change is better written as RavoScript, use ${TOOL.edit_ravoscript}.
trackName, clipName and the baseSnapshot from ${TOOL.inspect_clip} are required. A stale baseSnapshot makes the call fail.
All beats are quarter notes, also in 6/8, 9/8 and 12/8: a bar of 6/8 takes 3, its eighths are a grid of 0.5. Bar 1 of the clip's RavoScript begins at beat 0, wherever in the song the clip lies. changedBars in the result names the bars of the song that changed.
quantize's strength is 0 to 1; without it the notes snap fully to the grid. humanize changes each velocity by up to velocityAmount, counted from 0 to 127: 10 is a person's touch, 0.1 changes nothing.
The target is a beat range, { kind: "beat_range", startBeat, endBeat, expectedNoteCount }, or for transpose, quantize and humanize also the whole clip, { kind: "all" }. A missing target never means the whole clip. A range takes the notes that begin in it: for a full stop, shorten those that ring into it from before with edit_ravoscript, too. duplicate_range adds the copies to the notes that are there. Played notes often begin just before their bar: where one does, as @8:4.98 does before bar 9, let the range begin and end 0.1 beats earlier.
RavoScript content that the transforms cannot handle makes the call fail; it is never approximated.`,
});
