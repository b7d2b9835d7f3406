import { isToolName, type ToolName } from "@corvane/agent-contracts";
import { askQuestionCard } from "./askQuestionCard.tsx";
import { editArrangementCard } from "./editArrangementCard.ts";
import { editAutomationCard } from "./editAutomationCard.ts";
import { editDeviceCard } from "./editDeviceCard.ts";
import { editEffectChainCard } from "./editEffectChainCard.ts";
import { editProjectCard } from "./editProjectCard.ts";
import { editRavoscriptCard } from "./editRavoscriptCard.ts";
import { editTracksCard } from "./editTracksCard.ts";
import { editUserPresetCard } from "./editUserPresetCard.tsx";
import { generateAudioCard } from "./generateAudioCard.ts";
import { importAttachmentCard } from "./importAttachmentCard.ts";
import { inspectAssetsCard } from "./inspectAssetsCard.ts";
import { inspectAudioCard } from "./inspectAudioCard.tsx";
import { inspectAutomationCard } from "./inspectAutomationCard.ts";
import { inspectClipCard } from "./inspectClipCard.ts";
import { inspectDeviceCard } from "./inspectDeviceCard.ts";
import { inspectEffectChainCard } from "./inspectEffectChainCard.ts";
import { inspectExportReadinessCard } from "./inspectExportReadinessCard.ts";
import { inspectProjectCard } from "./inspectProjectCard.ts";
import { inspectTracksCard } from "./inspectTracksCard.ts";
import { inspectTransportCard } from "./inspectTransportCard.ts";
import { readAttachmentCard } from "./readAttachmentCard.tsx";
import { requestMediaActionCard } from "./requestMediaActionCard.tsx";
import { setTransportCard } from "./setTransportCard.tsx";
import { suggestFollowUpsCard } from "./suggestFollowUpsCard.tsx";
import type { ToolCallCardEntry } from "./toolCallCard.ts";
import { transformMidiCard } from "./transformMidiCard.ts";
import { updateTasksCard } from "./updateTasksCard.ts";

/** What each tool adds to its card. To change one, change that tool's file alone. */
export const toolCallCardRegistry: Readonly<Record<ToolName, ToolCallCardEntry>> = Object.freeze({
  inspect_project: inspectProjectCard,
  inspect_tracks: inspectTracksCard,
  inspect_clip: inspectClipCard,
  inspect_device: inspectDeviceCard,
  inspect_effect_chain: inspectEffectChainCard,
  inspect_automation: inspectAutomationCard,
  inspect_transport: inspectTransportCard,
  inspect_assets: inspectAssetsCard,
  inspect_export_readiness: inspectExportReadinessCard,
  inspect_audio: inspectAudioCard,
  read_attachment: readAttachmentCard,
  edit_arrangement: editArrangementCard,
  edit_project: editProjectCard,
  edit_tracks: editTracksCard,
  edit_ravoscript: editRavoscriptCard,
  transform_midi: transformMidiCard,
  set_transport: setTransportCard,
  request_media_action: requestMediaActionCard,
  import_attachment: importAttachmentCard,
  generate_audio: generateAudioCard,
  edit_device: editDeviceCard,
  edit_user_preset: editUserPresetCard,
  edit_effect_chain: editEffectChainCard,
  edit_automation: editAutomationCard,
  update_tasks: updateTasksCard,
  ask_question: askQuestionCard,
  suggest_follow_ups: suggestFollowUpsCard,
});

export const getToolCallCardEntry = (tool: string): ToolCallCardEntry | undefined =>
  isToolName(tool) ? toolCallCardRegistry[tool] : undefined;
