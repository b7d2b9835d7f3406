/*
 * Gathers the tool definitions, each from its own module, into one object keyed by tool name, and
 * answers lookups by name. Callers holding an arbitrary string go through getToolDefinition, which
 * returns undefined for unknown names; the check for tools that end a turn builds on it.
 */
import type { ToolDefinition } from "./toolKit.ts";
import { isToolName, type ToolName } from "./toolNames.ts";
import { askQuestionTool } from "./tools/ask_question.ts";
import { editArrangementTool } from "./tools/edit_arrangement.ts";
import { editAutomationTool } from "./tools/edit_automation.ts";
import { editDeviceTool } from "./tools/edit_device.ts";
import { editEffectChainTool } from "./tools/edit_effect_chain.ts";
import { editProjectTool } from "./tools/edit_project.ts";
import { editRavoscriptTool } from "./tools/edit_ravoscript.ts";
import { editTracksTool } from "./tools/edit_tracks.ts";
import { editUserPresetTool } from "./tools/edit_user_preset.ts";
import { generateAudioTool } from "./tools/generate_audio.ts";
import { importAttachmentTool } from "./tools/import_attachment.ts";
import { inspectAssetsTool } from "./tools/inspect_assets.ts";
import { inspectAudioTool } from "./tools/inspect_audio.ts";
import { inspectAutomationTool } from "./tools/inspect_automation.ts";
import { inspectClipTool } from "./tools/inspect_clip.ts";
import { inspectDeviceTool } from "./tools/inspect_device.ts";
import { inspectEffectChainTool } from "./tools/inspect_effect_chain.ts";
import { inspectExportReadinessTool } from "./tools/inspect_export_readiness.ts";
import { inspectProjectTool } from "./tools/inspect_project.ts";
import { inspectTracksTool } from "./tools/inspect_tracks.ts";
import { inspectTransportTool } from "./tools/inspect_transport.ts";
import { readAttachmentTool } from "./tools/read_attachment.ts";
import { requestMediaActionTool } from "./tools/request_media_action.ts";
import { setTransportTool } from "./tools/set_transport.ts";
import { suggestFollowUpsTool } from "./tools/suggest_follow_ups.ts";
import { transformMidiTool } from "./tools/transform_midi.ts";
import { updateTasksTool } from "./tools/update_tasks.ts";

/**
 * The satisfies clause turns a missing or extra tool name into a type error, while as const keeps
 * the precise type of each entry. It does not tie a key to the name inside its definition: two
 * swapped entries would still compile, and a test compares the two. The sequence of tools comes
 * from each definition's order field, not from the position here.
 */
export const TOOL_DEFINITIONS = {
  inspect_project: inspectProjectTool,
  inspect_tracks: inspectTracksTool,
  inspect_clip: inspectClipTool,
  inspect_device: inspectDeviceTool,
  inspect_effect_chain: inspectEffectChainTool,
  inspect_automation: inspectAutomationTool,
  inspect_transport: inspectTransportTool,
  inspect_assets: inspectAssetsTool,
  inspect_export_readiness: inspectExportReadinessTool,
  inspect_audio: inspectAudioTool,
  read_attachment: readAttachmentTool,
  edit_arrangement: editArrangementTool,
  edit_project: editProjectTool,
  edit_tracks: editTracksTool,
  edit_ravoscript: editRavoscriptTool,
  transform_midi: transformMidiTool,
  set_transport: setTransportTool,
  request_media_action: requestMediaActionTool,
  import_attachment: importAttachmentTool,
  generate_audio: generateAudioTool,
  edit_device: editDeviceTool,
  edit_user_preset: editUserPresetTool,
  edit_effect_chain: editEffectChainTool,
  edit_automation: editAutomationTool,
  update_tasks: updateTasksTool,
  ask_question: askQuestionTool,
  suggest_follow_ups: suggestFollowUpsTool,
} as const satisfies Record<ToolName, ToolDefinition>;

/** The definition of a tool, or nothing when no tool has that name. */
export function getToolDefinition(name: string): ToolDefinition | undefined {
  // The check narrows the string to a known name and must come first: indexing directly with
  // "constructor" would return an inherited function instead of undefined.
  return isToolName(name) ? TOOL_DEFINITIONS[name] : undefined;
}

export function isTurnEndingTool(name: string): boolean {
  // An unknown name gives undefined, and so does a tool without the flag; the comparison turns
  // both into false.
  return getToolDefinition(name)?.endsTurn === true;
}
