// What a user changes of the model presets. Each function answers a new map, or the very same when nothing changes.

import {
  canonicalModelId,
  EFFORT_LEVEL_LABELS,
  EFFORT_LEVELS,
  type EffortLevel,
  getModelEffortSpec,
  resolveModelEffort,
} from "@corvane/agent-contracts";
import type { AgentPresetId } from "@corvane/api-contracts";
import type { AccountSettingsPatch } from "../api/requestBodies.ts";
import { findChatModelOption } from "./chatModels.ts";
import type { ModelPreset } from "./modelPresetsSlice.ts";

/** Only presets that the user has changed are in it; null when there is none. */
export type PresetOverrides = AccountSettingsPatch["agent_preset_overrides"];

interface PresetOverride {
  readonly model: string;
  /** Without one, the model's own default. */
  readonly effort?: string;
}

/** What a preset runs with now. */
export function effectivePresetChoice(
  preset: Pick<ModelPreset, "model" | "effort" | "defaultModel" | "defaultEffort">,
  override: PresetOverride | undefined,
): { readonly model: string; readonly effort: EffortLevel | undefined } {
  const { model, effort } =
    override ?? (preset.defaultModel ? { model: preset.defaultModel, effort: preset.defaultEffort } : preset);
  return { model, effort: resolveModelEffort(model, knownEffort(effort)) };
}

export const presetOverrideEntry = (model: string, effort: string | undefined): PresetOverride =>
  effort && effort !== getModelEffortSpec(model)?.default ? { model, effort } : { model };

/** A model that the menus don't offer is refused. */
export function withPresetModel(overrides: PresetOverrides, presetId: AgentPresetId, model: string): PresetOverrides {
  const option = findChatModelOption(model);
  if (!option) return overrides;
  const effort = knownEffort(overrides?.[presetId]?.effort);
  const isAccepted = effort && getModelEffortSpec(option.value)?.levels.includes(effort);
  return { ...overrides, [presetId]: presetOverrideEntry(option.value, isAccepted ? effort : undefined) };
}

export const withPresetEffort = (
  overrides: PresetOverrides,
  presetId: AgentPresetId,
  model: string,
  effort: EffortLevel,
): PresetOverrides => ({ ...overrides, [presetId]: presetOverrideEntry(canonicalModelId(model), effort) });

export function withoutPresetOverride(overrides: PresetOverrides, presetId: AgentPresetId): PresetOverrides {
  if (!overrides?.[presetId]) return overrides;
  const { [presetId]: _removed, ...kept } = overrides;
  return Object.keys(kept).length > 0 ? kept : null;
}

/** The levels that the model can be set to; undefined for one that has no such setting. */
export function getModelEffortChoices(
  model: string,
): readonly { readonly level: EffortLevel; readonly label: string }[] | undefined {
  return getModelEffortSpec(model)?.levels.map((level) => ({ level, label: EFFORT_LEVEL_LABELS[level] }));
}

const knownEffort = (effort: string | undefined): EffortLevel | undefined =>
  EFFORT_LEVELS.find((level) => level === effort);
