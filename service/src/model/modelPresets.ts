/*
 * Turns a preset into a concrete model, and lists the presets for display. Both go through
 * `presetChoice`, so the list shows the same model that a caller of it gets for the same
 * arguments. The order of `usable` matters: its first provider supplies the default models, so it
 * must not be empty unless a local model is given to `describePresets`.
 */
import {
  type EffortLevel,
  OFFERED_MODELS,
  type OfferedModelId,
  ownKeyProviderOf,
  type ProviderKeyProvider,
  resolveModelEffort,
} from "@corvane/agent-contracts";
import { AGENT_PRESET_IDS, type AgentPresetId } from "@corvane/api-contracts";
import type { UserSettings } from "../settings/userSettings.ts";

const DEFAULT_PRESET: AgentPresetId = "balanced";

const PRESET_LABELS: Readonly<Record<AgentPresetId, string>> = { quick: "Quick", balanced: "Balanced", deep: "Deep" };

const PRESET_MODELS: Readonly<Record<ProviderKeyProvider, Readonly<Record<AgentPresetId, OfferedModelId>>>> = {
  anthropic: {
    quick: "anthropic/claude-haiku-5.5",
    balanced: "anthropic/claude-sonnet-5.5",
    deep: "anthropic/claude-opus-5.5",
  },
  openai: { quick: "openai/gpt-6.1-terra", balanced: "openai/gpt-6.1-sol", deep: "openai/gpt-6-astra" },
  google: { quick: "google/gemini-3.8-flash", balanced: "google/gemini-3.8-flash", deep: "google/gemini-4-argon" },
};

/**
 * Keyed by plain strings, so that a user's own model id can be looked up even if it isn't among
 * the offered ones.
 */
const modelLabels = new Map(Object.entries(OFFERED_MODELS).map(([id, { label }]) => [id, label]));

/** The model behind a preset: the user's own choice for it where its provider can be asked, else this service's. */
export function presetChoice(
  preset: AgentPresetId = DEFAULT_PRESET,
  usable: readonly ProviderKeyProvider[],
  settings: UserSettings | null,
): { model: string; effort?: EffortLevel; isOverride: boolean } {
  const own = settings?.agent_preset_overrides?.[preset];
  // A choice whose provider isn't in `usable` is passed over silently, and the preset then counts
  // as not overridden.
  if (own && usable.some((provider) => provider === ownKeyProviderOf(own.model))) {
    return { model: own.model, effort: own.effort as EffortLevel | undefined, isOverride: true };
  }
  // With `usable` as ["openai", "google"] and the preset "deep", this gives "openai/gpt-6-astra".
  return { model: PRESET_MODELS[usable[0]][preset], isOverride: false };
}

export function describePresets(
  usable: readonly ProviderKeyProvider[],
  settings: UserSettings | null,
  localModel: string | undefined,
): object {
  const describe = (id: AgentPresetId) => {
    // A local model stands behind every preset alike, and returning here keeps `usable` from being
    // read.
    if (localModel) return { model: `local/${localModel}`, modelLabel: localModel, override: "none" };
    const { model, effort, isOverride } = presetChoice(id, usable, settings);
    // Worked out even when an override is active, so that the result holds both the choice and
    // what it replaces.
    const defaultModel = PRESET_MODELS[usable[0]][id];
    return {
      model,
      modelLabel: modelLabels.get(model) ?? model,
      effort: resolveModelEffort(model, effort),
      override: isOverride ? "active" : "none",
      defaultModel,
      defaultModelLabel: OFFERED_MODELS[defaultModel].label,
      defaultEffort: resolveModelEffort(defaultModel),
    };
  };
  return {
    defaultPreset: DEFAULT_PRESET,
    presets: AGENT_PRESET_IDS.map((id) => ({ id, label: PRESET_LABELS[id], ...describe(id) })),
  };
}
