/*
 * Gathers the tools' entries into one map from tool name to entry, and looks an entry up by a name
 * that may be unknown. The Record over ToolName makes the compiler refuse a missing or a surplus
 * name. It doesn't compare a key with the tool field of its entry, so these two have to be kept
 * equal by hand. The bodies have different outcomes, which defineClientTool hides behind unknown
 * so that they fit in one map. The freeze keeps entries from being swapped at run time, but
 * doesn't reach into the entries themselves.
 */
import { isToolName, type ToolName } from "@corvane/agent-contracts";
import { generateAudioToolEntry } from "./audio/generateAudio.ts";
import { importAttachmentToolEntry } from "./audio/importAttachment.ts";
import { inspectAudioToolEntry } from "./audio/inspectAudio.ts";
import { readAttachmentToolEntry } from "./audio/readAttachment.ts";
import { setTransportToolEntry } from "./audio/setTransport.ts";
import type { ClientToolEntry } from "./clientTool.ts";
import { askQuestionToolEntry } from "./coordination/askQuestion.ts";
import { suggestFollowUpsToolEntry } from "./coordination/suggestFollowUps.ts";
import { updateTasksToolEntry } from "./coordination/updateTasks.ts";
import { editArrangementToolEntry } from "./edit/editArrangement.ts";
import { editAutomationToolEntry } from "./edit/editAutomation.ts";
import { editDeviceToolEntry } from "./edit/editDevice.ts";
import { editEffectChainToolEntry } from "./edit/editEffectChain.ts";
import { editProjectToolEntry } from "./edit/editProject.ts";
import { editRavoscriptToolEntry } from "./edit/editRavoscript.ts";
import { editTracksToolEntry } from "./edit/editTracks.ts";
import { editUserPresetToolEntry } from "./edit/editUserPreset.ts";
import { transformMidiToolEntry } from "./edit/transformMidi.ts";
import { inspectAssetsToolEntry } from "./inspect/inspectAssets.ts";
import { inspectAutomationToolEntry } from "./inspect/inspectAutomation.ts";
import { inspectClipToolEntry } from "./inspect/inspectClip.ts";
import { inspectDeviceToolEntry } from "./inspect/inspectDevice.ts";
import { inspectEffectChainToolEntry } from "./inspect/inspectEffectChain.ts";
import { inspectExportReadinessToolEntry } from "./inspect/inspectExportReadiness.ts";
import { inspectProjectToolEntry } from "./inspect/inspectProject.ts";
import { inspectTracksToolEntry } from "./inspect/inspectTracks.ts";
import { inspectTransportToolEntry } from "./inspect/inspectTransport.ts";
import { requestMediaActionToolEntry } from "./media/requestMediaAction.ts";

/**
 * Every tool that the page runs. A tool is a file that exports its entry: a body, and the family of results by which it
 * answers. To give a tool its body, change that file alone; a new tool also needs its definition in agent-contracts and a
 * line here.
 */
export const clientToolRegistry: Readonly<Record<ToolName, ClientToolEntry>> = Object.freeze({
  inspect_project: inspectProjectToolEntry,
  inspect_tracks: inspectTracksToolEntry,
  inspect_clip: inspectClipToolEntry,
  inspect_device: inspectDeviceToolEntry,
  inspect_effect_chain: inspectEffectChainToolEntry,
  inspect_automation: inspectAutomationToolEntry,
  inspect_transport: inspectTransportToolEntry,
  inspect_assets: inspectAssetsToolEntry,
  inspect_export_readiness: inspectExportReadinessToolEntry,
  inspect_audio: inspectAudioToolEntry,
  read_attachment: readAttachmentToolEntry,
  edit_arrangement: editArrangementToolEntry,
  edit_project: editProjectToolEntry,
  edit_tracks: editTracksToolEntry,
  edit_ravoscript: editRavoscriptToolEntry,
  transform_midi: transformMidiToolEntry,
  set_transport: setTransportToolEntry,
  request_media_action: requestMediaActionToolEntry,
  import_attachment: importAttachmentToolEntry,
  generate_audio: generateAudioToolEntry,
  edit_device: editDeviceToolEntry,
  edit_user_preset: editUserPresetToolEntry,
  edit_effect_chain: editEffectChainToolEntry,
  edit_automation: editAutomationToolEntry,
  update_tasks: updateTasksToolEntry,
  ask_question: askQuestionToolEntry,
  suggest_follow_ups: suggestFollowUpsToolEntry,
});

/**
 * Takes any string and answers null for a name that isn't a tool's, so callers have to handle
 * null. The check comes before the lookup for two reasons: it narrows the string to a key of the
 * map, and it keeps the lookup from running on arbitrary text. A bare lookup would give undefined
 * for most unknown names, and for one such as "constructor" it would give what the object
 * inherits.
 */
export const getClientToolEntry = (toolName: string): ClientToolEntry | null =>
  isToolName(toolName) ? clientToolRegistry[toolName] : null;
