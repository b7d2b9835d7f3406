/*
 * Declares the read-only tool that returns one clip, found by the names of its track and itself.
 * Edits depend on its result: it supplies the baseSnapshot or expectedVersion that they have to
 * send back, and each edit of the clip makes these out of date.
 */
import { z } from "zod";
import { barsSchema } from "../attachments/requests.ts";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * The pattern asks for one character that isn't white space, so a name of blanks passes min(1) and
 * still fails. Being strict, the object also refuses keys such as clipId, as the description says.
 */
export const inspectClipInputSchema = z.strictObject({
  trackName: z.string().min(1).regex(/\S/, "trackName is required"),
  clipName: z.string().min(1).regex(/\S/, "clipName is required"),
  includeRavoscript: z.boolean().optional(),
  bars: barsSchema.optional(),
});

/**
 * bars counts in the clip's own text and not in the song. For a trimmed or split clip the two can
 * differ, and heardBars links them.
 */
export const inspectClipTool = defineTool({
  name: "inspect_clip",
  order: 20,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect clip", progress: "Inspecting clip" },
  inputSchema: inspectClipInputSchema,
  description: [
    "Read one clip, named by trackName and clipName; clip ids and track ids are not accepted.",
    "For a MIDI clip, includeRavoscript adds its committed RavoScript and an opaque baseSnapshot. A clip that was split or trimmed keeps its whole text, and plays a part of it. heardBars says which bars of the text are heard, and where in the song; without it the two count alike. The text counts in timeSignature: count anew what you have read under another one before you write it back.",
    "bars {start, end} picks bars of the text, counted as it counts them: one bar is enough to get a baseSnapshot. A note that was played just before a bar, such as @8:4.98, is shown with the bar that it opens, and heldNotes has those from earlier bars that still sound in the first. A long text comes in pieces; shownBars then says which bars these are, and which is the last.",
    "For an audio clip the result has the asset's metadata and the source-time fields sourceStartSeconds, sourceDurationSeconds, gain, reverse, fades and nextClipName.",
    `Call this immediately before ${TOOL.edit_ravoscript}, ${TOOL.transform_midi} or an audio operation of ${TOOL.edit_arrangement}, and copy the baseSnapshot or expectedVersion that it returned exactly. Every edit of the clip, also a move or a resize of yours, makes them out of date: inspect it again after that.`,
  ].join("\n"),
});
