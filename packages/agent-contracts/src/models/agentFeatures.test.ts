/*
 * Checks that a tie goes to the earlier feature in the order, that the larger count wins
 * otherwise, and that unlisted tools, "constructor" and an empty run give "chat_other".
 */
import { expect, it } from "vitest";
import { dominantAgentFeature } from "./agentFeatures.ts";

it.each([
  [["edit_tracks", "edit_ravoscript"], "midi_edit"],
  [["edit_device", "edit_user_preset", "generate_audio"], "sound_design"],
  [["edit_automation", "edit_automation", "generate_audio"], "mix"],
  [["inspect_project", "update_tasks", "read_clip", "constructor"], "chat_other"],
  [[], "chat_other"],
])("a run of %j is mostly about %s", (tools, feature) => {
  expect(dominantAgentFeature(tools)).toBe(feature);
});
