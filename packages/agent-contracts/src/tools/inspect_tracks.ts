/*
 * Reads the project's tracks for an agent, as a whole or narrowed by track ids and a stretch of
 * beats. The schema checks the input and evens out an empty id list, and the tool entry explains
 * the filters and the mixer values to the model.
 */
import { z } from "zod";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * An empty trackIds is taken out, so { trackIds: [], startBeat: 0 } becomes { startBeat: 0 } and
 * can't be read as a filter that matches nothing. overwrite keeps the type of the object schema,
 * which transform would not.
 */
export const inspectTracksInputSchema = z
  .strictObject({
    trackIds: z.array(z.string()).optional(),
    startBeat: z.number().min(0).optional(),
    endBeat: z.number().min(0).optional(),
  })
  // A model that wants every track may say so with an empty list.
  .overwrite(({ trackIds, ...input }) => (trackIds?.length ? { ...input, trackIds } : input));

export const inspectTracksTool = defineTool({
  name: "inspect_tracks",
  order: 10,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect tracks", progress: "Inspecting tracks" },
  inputSchema: inspectTracksInputSchema,
  description: [
    "Read the tracks in their order: identity, mixer, record and monitor state, and digests of each track's clips, device, effects and automation. trackIds filters the list, and then names the clips of these tracks. startBeat and endBeat, counted from the start of the song, name the clips that lie between them, and leave out tracks without any. Each clip comes with its version.",
    `Call this for lane layout, trackKind, display names, and the fresh trackId values that ${TOOL.edit_device}, ${TOOL.edit_effect_chain} and ${TOOL.edit_automation} require.`,
    `mixer.volume is a fader position from 0 to 1 with unity gain (0 dB) at 0.85; mixer.volumeDb is the same position in dB, rounded to 0.1, where null means minus infinity. Set levels with the volumeDb of ${TOOL.edit_tracks}.`,
  ].join("\n"),
});
