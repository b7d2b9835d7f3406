/*
 * Declares the tool that writes project metadata and lasting musical settings. Much of its prompt
 * is derived: the field names come from the shape of the updates schema, and the scales, time
 * signatures and volume limits from shared constants, so these parts stay in step with what they
 * describe. The explanation of each field is written by hand, and a new schema field is listed
 * without one until it is added here.
 */
import { SCALES, TIME_SIGNATURE_OPTIONS } from "../structure/musicalSettings.ts";
import {
  EDIT_PROJECT_MASTER_VOLUME_DB_MAX,
  EDIT_PROJECT_MASTER_VOLUME_DB_MIN,
  editProjectInputSchema,
  editProjectUpdatesObjectSchema,
} from "../structure/projectUpdates.ts";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * Needs at least two values: three give "a, b or c", but a single one would give " or a", as
 * nothing is left before the last.
 */
const oneOf = (values: readonly string[]): string => `${values.slice(0, -1).join(", ")} or ${values.at(-1)}`;

/**
 * Beats are quarter notes whatever the meter, which explains the two sums in the text: 80 dotted
 * quarters a minute are 80 × 1.5 = 120, and a bar of 7/8 is 7 ÷ 2 = 3.5 beats.
 */
export const editProjectTool = defineTool({
  name: "edit_project",
  order: 110,
  strategy: "queued",
  writes: "project",
  card: { kind: "mutation", label: "Edit project", progress: "Editing project" },
  inputSchema: editProjectInputSchema,
  description: `Write project metadata and persistent musical settings: ${Object.keys(editProjectUpdatesObjectSchema.shape).join(", ")}.
updates is a non-empty patch. Send only the fields that you mean to change; null clears a field that can be cleared (description, tags).
The description is the place for words that are to stay with the song, such as lyrics and reminders. A new one replaces the old one: read that first with ${TOOL.inspect_project}. The studio shows description and tags nowhere: tell the person to ask you for them.
tempo is a whole number of quarter notes a minute, also in 6/8, 9/8 and 12/8: 80 dotted quarters are 120. scale is ${oneOf(SCALES.map(({ name }) => name))}: take the nearest, as any notes can be written in each.
timeSignature is ${oneOf(TIME_SIGNATURE_OPTIONS)}. For another meter keep the one that is set, write the notes across its bars, and say so: a bar of 7/8 takes 3.5 beats.
Ephemeral transport state (playing, position, metronome) belongs to ${TOOL.set_transport}.
quantization is the grid in beats: 0.25 for sixteenths. 0.333333, for triplets of eighths, only you can set: notes drawn by hand then keep to it, though the piano roll calls the grid Off.
masterVolumeDb is an absolute level from ${EDIT_PROJECT_MASTER_VOLUME_DB_MIN} to ${EDIT_PROJECT_MASTER_VOLUME_DB_MAX}, not a change: read the current value with ${TOOL.inspect_project} first. ${EDIT_PROJECT_MASTER_VOLUME_DB_MIN} means silence (minus infinity), and lower values are refused.`,
});
