/*
 * Makes the texts for the model button, the headers and the preset slider. An effort is named only
 * if the model has an effort spec and the level has a label; otherwise the model's or preset's
 * label stands alone. Optional pieces go through joined, which drops a missing one along with its
 * separator.
 */
import {
  EFFORT_LEVEL_LABELS,
  type EffortLevel,
  getModelEffortSpec,
  isByokEnabledForModel,
  modelProviderName,
} from "@corvane/agent-contracts";
import type { AgentPresetId } from "@corvane/api-contracts";
import type { ModelPreset } from "@corvane/page/models";
import { chatModelLabel } from "../../transcript/list/modelChangeMarkers.ts";
import type { ModelControl } from "./useModelControl.ts";

const PRESET_DESCRIPTIONS: Readonly<Record<AgentPresetId, string>> = {
  quick: "Fast answers and small edits.",
  balanced: "Everyday production work.",
  deep: "Hardest problems, most thorough.",
};

/** Nothing for a model that can't be told how hard to think. */
function effortLabel(model: string, effort: string | undefined): string | undefined {
  // hasOwn keeps out names that objects inherit, such as toString, so the lookup below reads only
  // the table's own entries.
  if (!effort || !getModelEffortSpec(model) || !Object.hasOwn(EFFORT_LEVEL_LABELS, effort)) return undefined;
  return EFFORT_LEVEL_LABELS[effort as EffortLevel];
}

/**
 * Empty strings are dropped like undefined, so no separator is left over at an end.
 */
const joined = (separator: string, ...texts: readonly (string | undefined)[]) => texts.filter(Boolean).join(separator);

export const modelLabelWithEffort = (model: string, effort?: string): string =>
  joined(" ", chatModelLabel(model), effortLabel(model, effort));

export const labelWithEffort = (label: string, model: string, effort?: string): string =>
  joined(" · ", label, effortLabel(model, effort));

/** The short text stands on the button; the full one is read out. */
export function modelEffortTriggerLabel(
  control: Pick<ModelControl, "advanced" | "presets" | "activePreset" | "custom" | "model" | "effort"> &
    Partial<Pick<ModelControl, "modelLabelOverride">>,
): { readonly short: string; readonly full: string } {
  const { advanced, presets, activePreset, custom, modelLabelOverride } = control;
  const running = modelLabelWithEffort(control.model, control.effort);
  // In the simplified view Custom comes first, then the active preset. When its id isn't listed,
  // the model is named as in the advanced view.
  if (!advanced && presets.length > 0) {
    if (custom) return { short: "Custom", full: `Custom, ${running}` };
    const preset = presets.find(({ id }) => id === activePreset);
    if (preset) return { short: preset.label, full: presetValueText(preset) };
  }
  // The override gets its turn only where neither Custom nor a preset was named above.
  const text = modelLabelOverride ?? running;
  return { short: text, full: text };
}

export const presetValueText = ({ label, model, effort }: ModelPreset): string =>
  `${label}, ${modelLabelWithEffort(model, effort)}`;

/** What the preset is for, and who pays for it when that isn't the studio's own plan. */
export function presetLineText(
  { id, model }: Pick<ModelPreset, "id" | "model">,
  settings: Parameters<typeof isByokEnabledForModel>[0],
): string {
  // Empty when the user's own key isn't used. If the id is missing too, the whole result is an
  // empty string, for which the header draws no line.
  const billing = isByokEnabledForModel(settings, model) ? `Billed to your ${modelProviderName(model)} API key.` : "";
  return joined(" ", id && PRESET_DESCRIPTIONS[id], billing);
}
