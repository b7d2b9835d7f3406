import { TOOL, type ToolName } from "../toolNames.ts";

/** What kind of work an editing tool does, for naming what an agent run was mostly about. */
export type AgentFeature = "arrange" | "midi_edit" | "sound_gen" | "sound_design" | "mix";

export const TOOL_FEATURE: Readonly<Partial<Record<ToolName, AgentFeature>>> = Object.freeze({
  [TOOL.edit_arrangement]: "arrange",
  [TOOL.edit_project]: "arrange",
  [TOOL.edit_tracks]: "arrange",
  [TOOL.import_attachment]: "arrange",
  [TOOL.edit_ravoscript]: "midi_edit",
  [TOOL.transform_midi]: "midi_edit",
  [TOOL.generate_audio]: "sound_gen",
  [TOOL.edit_device]: "sound_design",
  [TOOL.edit_user_preset]: "sound_design",
  [TOOL.edit_effect_chain]: "mix",
  [TOOL.edit_automation]: "mix",
});

/** The order in which features win ties. */
export const AGENT_FEATURE_ORDER: readonly AgentFeature[] = Object.freeze([
  "sound_gen",
  "midi_edit",
  "arrange",
  "sound_design",
  "mix",
]);

/** The feature that most of a run's tool calls belong to; "chat_other" when none belongs to any. */
export function dominantAgentFeature(toolNames: readonly string[]): AgentFeature | "chat_other" {
  const uses = new Map<AgentFeature, number>();
  for (const name of toolNames) {
    const feature = Object.hasOwn(TOOL_FEATURE, name) ? TOOL_FEATURE[name as ToolName] : undefined;
    if (feature) uses.set(feature, (uses.get(feature) ?? 0) + 1);
  }
  const most = Math.max(...uses.values());
  return AGENT_FEATURE_ORDER.find((feature) => uses.get(feature) === most) ?? "chat_other";
}
