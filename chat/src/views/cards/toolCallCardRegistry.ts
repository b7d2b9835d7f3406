/*
 * Maps a tool's name to what the tool adds to its card. The keys are computed from the tool
 * definitions, so the compiler demands an entry for each tool whose card kind is "inspect" or
 * "custom" and refuses one for other kinds. The lookup accepts any string and gives undefined
 * where there is no entry.
 */
import { isToolName, type TOOL_DEFINITIONS, type ToolName } from "@corvane/agent-contracts";
import { askQuestionCard } from "./askQuestionCard.tsx";
import { editUserPresetCard } from "./editUserPresetCard.tsx";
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

/**
 * Taken from the definitions' own type, so a changed card kind there changes which entries are
 * required here.
 */
type CardOf<Name extends ToolName> = (typeof TOOL_DEFINITIONS)[Name]["card"];

/** The definition says all of a change's card. */
type ToolWithCardEntry = {
  /**
   * A name that maps to `never` vanishes from the union when the mapped type is indexed below,
   * which leaves just the names with a fitting kind.
   */
  [Name in ToolName]: CardOf<Name>["kind"] extends "inspect" | "custom" ? Name : never;
}[ToolName];

/** What each tool adds to its card. To change one, change that tool's file alone. */
export const toolCallCardRegistry: Readonly<Record<ToolWithCardEntry, ToolCallCardEntry>> = Object.freeze({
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
  set_transport: setTransportCard,
  request_media_action: requestMediaActionCard,
  edit_user_preset: editUserPresetCard,
  ask_question: askQuestionCard,
  suggest_follow_ups: suggestFollowUpsCard,
});

/**
 * The guard narrows the string to a tool name. The cast to a partial record then admits what the
 * registry's own type can't express: a real tool may have no entry.
 */
export const getToolCallCardEntry = (tool: string): ToolCallCardEntry | undefined =>
  isToolName(tool) ? (toolCallCardRegistry as Partial<Record<ToolName, ToolCallCardEntry>>)[tool] : undefined;
