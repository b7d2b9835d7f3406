/*
 * Lists the user's model presets, each with a model picker, an effort select and a reset button. A
 * row merges the preset with the user's override for display, and every change goes through its
 * write function, which saves the whole overrides value under one setting. The new value comes
 * back through that setting, so the row keeps no state of its own.
 */
import type { EffortLevel } from "@corvane/agent-contracts";
import { type ModelPreset, useUserModelPresets } from "../../models/modelPresetsSlice.ts";
import {
  effectivePresetChoice,
  getModelEffortChoices,
  type PresetOverrides,
  withoutPresetOverride,
  withPresetEffort,
  withPresetModel,
} from "../../models/presetOverrides.ts";
import { IconButton } from "../../ui/Button.tsx";
import { SelectField } from "../../ui/SelectField.tsx";
import { SettingsGroup, SettingsRow } from "../frame/SettingsRows.tsx";
import { useAccountSettingsLoaded, useUserSetting, useUserSettingsActions } from "../UserSettingsProvider.tsx";
import { PresetModelPicker } from "./PresetModelPicker.tsx";

export function CustomizePresetsGroup() {
  const presets = useUserModelPresets()?.presets ?? [];
  // No heading without rows: this covers presets that aren't there as well as an empty list.
  if (presets.length === 0) return null;
  return (
    <SettingsGroup
      label="Customize presets"
      description="Choose the model and effort behind each preset in the chat model menu. Stops you do not change use the default."
    >
      {presets.map((preset) => (
        <PresetOverrideRow key={preset.id} preset={preset} />
      ))}
    </SettingsGroup>
  );
}

export function PresetOverrideRow({ preset }: { preset: ModelPreset }) {
  const { id, label } = preset;
  const { updateUserSettings } = useUserSettingsActions();
  // An edit builds on the overrides as they are now, so the controls wait until the account's
  // settings are loaded.
  const disabled = !useAccountSettingsLoaded();
  const overrides = useUserSetting("agent_preset_overrides");
  // Undefined when the user has changed nothing for this preset; the row then says "Default" and
  // has no reset button.
  const override = overrides?.[id];
  const { model, effort } = effectivePresetChoice(preset, override);
  // Follows the effective model, not the preset's own, so another model brings its own efforts.
  // Without choices, an empty span takes the place of the select.
  const efforts = getModelEffortChoices(model);

  function write(changed: PresetOverrides) {
    // Compared by reference: when a helper hands back the very object it was given, nothing is
    // saved. Undefined is turned into null so that the patch carries an explicit value for "no
    // overrides".
    if (changed !== overrides) updateUserSettings({ agent_preset_overrides: changed ?? null });
  }

  return (
    <SettingsRow
      title={label}
      description={override ? undefined : "Default"}
      control={
        <>
          <PresetModelPicker
            label={label}
            model={model}
            disabled={disabled}
            onChoose={(chosen) => write(withPresetModel(overrides, id, chosen))}
          />
          {efforts ? (
            <SelectField
              className="preset-effort"
              aria-label={`${label} effort`}
              value={effort}
              disabled={disabled}
              onChange={({ target }) => write(withPresetEffort(overrides, id, model, target.value as EffortLevel))}
            >
              {efforts.map((choice) => (
                <option key={choice.level} value={choice.level}>
                  {choice.label}
                </option>
              ))}
            </SelectField>
          ) : (
            <span className="preset-effort" />
          )}
          {override ? (
            <IconButton
              icon="rotate-ccw"
              label={`Reset ${label} to default`}
              title="Reset to default"
              disabled={disabled}
              onClick={() => write(withoutPresetOverride(overrides, id))}
            />
          ) : (
            <span className="preset-reset" />
          )}
        </>
      }
    />
  );
}
