import { canonicalModelId, type EffortLevel, getModelEffortSpec } from "@corvane/agent-contracts";
import type { AgentPresetId } from "@corvane/api-contracts";
import { type ModelPreset, modelPresetsStore, useModelPresetsState } from "@corvane/page/models";
import { useUserSettings } from "@corvane/page/settings";
import { hasOwnServer, resolveChatModelSelection } from "../../../session/chatModelSelection.ts";

/** The model that the agent will use, and how to choose another. It counts from the next message on. */
export interface ModelControl {
  /** False where only one model can answer. */
  readonly hasModels: boolean;
  /** Whether models are chosen one by one, instead of from the presets. */
  readonly advanced: boolean;
  setAdvanced(advanced: boolean): void;
  readonly presets: readonly ModelPreset[];
  readonly activePreset: AgentPresetId | undefined;
  /** False while the preset is only the service's own choice. */
  readonly presetSaved: boolean;
  /** The user's own choice, which is none of the presets. */
  readonly custom: { readonly model: string; readonly effort: EffortLevel | undefined } | undefined;
  setPreset(id: AgentPresetId): void;
  readonly model: string;
  readonly effort: EffortLevel | undefined;
  /** Stands in for the model's name while nobody knows which one it is. */
  readonly modelLabelOverride: string | undefined;
  setModel(id: string): void;
  setEffort(level: EffortLevel): void;
}

export function useModelControl(): ModelControl {
  const { settings, updateUserSettings, accountSettingsLoaded } = useUserSettings();
  const { mode, preset, presets, model, effort } = resolveChatModelSelection({ settings, ...useModelPresetsState() });
  const presetsStatus = modelPresetsStore.use.modelPresetsStatus();
  const isModelKnown = accountSettingsLoaded && presetsStatus !== "idle";
  const { agent_effort_level: storedLevel } = settings;
  const isCustom = mode === "custom";
  const hasModels = !hasOwnServer(presets);

  function choose(id: string, wanted: EffortLevel | undefined): void {
    const level = wanted && wanted !== getModelEffortSpec(id)?.default ? wanted : null;
    updateUserSettings({
      selected_model: canonicalModelId(id),
      ...((level !== null || storedLevel !== null) && { agent_effort_level: level }),
    });
  }

  return {
    hasModels,
    advanced: hasModels && settings.show_advanced_model_options,
    setAdvanced: (advanced) => updateUserSettings({ show_advanced_model_options: advanced }),
    // One that this user can't choose would jump back at once.
    presets: presets.filter(({ id, available }) => id && (available || id === preset)),
    activePreset: isCustom ? undefined : preset,
    presetSaved: mode === "preset",
    custom: isCustom ? { model, effort } : undefined,
    setPreset: (id) => updateUserSettings({ agent_effort_preset: id, selected_model: null, agent_effort_level: null }),
    model,
    effort,
    modelLabelOverride: isModelKnown || isCustom ? undefined : "Default",
    setModel(id) {
      const isAccepted = storedLevel && getModelEffortSpec(id)?.levels.includes(storedLevel);
      choose(id, isAccepted ? storedLevel : undefined);
    },
    setEffort: (level) => choose(model, level),
  };
}
