/*
 * Declares the tool that manages the user's own synth presets, which are kept apart from the
 * project.
 */
import { editUserPresetInputSchema } from "../presets/userPresetEdits.ts";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * writes is "library" and not "project", in line with the text: the project's undo doesn't bring
 * back an overwritten or deleted preset. Putting a saved sound on a track is a second step, with
 * the returned id passed to the assign operation of the device tool.
 */
export const editUserPresetTool = defineTool({
  name: "edit_user_preset",
  order: 190,
  strategy: "queued",
  writes: "library",
  card: { kind: "custom", label: "Edit user preset", progress: "Editing user presets" },
  inputSchema: editUserPresetInputSchema,
  description: `List, save, overwrite, rename, duplicate or delete the user's local synth presets. A preset holds the synthesizer's sound without the track's effects: say so when they make the sound.
Changes to this library are not project mutations, and the project's undo does not take them back. An overwritten or deleted sound is gone for good: do either only when the person has asked for just that, and otherwise save under a new name.
Factory presets can only be copied, through save.
To apply a preset to a track, use the assign operation of ${TOOL.edit_device} with the id that this tool returned.
Results hold only id, name, deviceKind, category and schemaVersion, never paths or patch payloads.`,
});
