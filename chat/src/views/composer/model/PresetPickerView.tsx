/*
 * Shows the presets as stops of a slider, under a header that describes the active one. When no
 * listed preset is active, the header says Custom with the model and effort in use, and the slider
 * has no thumb until a stop is chosen.
 */
import { useUserSettings } from "@corvane/page/settings";
import { chatModelLabel } from "../../transcript/list/modelChangeMarkers.ts";
import { ModelEffortHeader } from "./ModelEffortHeader.tsx";
import { labelWithEffort, modelLabelWithEffort, presetLineText, presetValueText } from "./modelLabels.ts";
import { StopSlider } from "./StopSlider.tsx";
import type { ModelControl } from "./useModelControl.ts";

export function PresetPickerView({ control }: { readonly control: ModelControl }) {
  const { settings } = useUserSettings();
  const { presets, activePreset, presetSaved, model, effort, setPreset } = control;
  // -1 when no listed preset is active. The lookup below then gives undefined, which leads to the
  // Custom header and a null value for the slider.
  const selected = presets.findIndex(({ id }) => id === activePreset);
  const preset = presets[selected];
  const choose = (index: number) => {
    const id = presets[index]?.id;
    if (id) setPreset(id);
  };
  return (
    <>
      {preset ? (
        <ModelEffortHeader
          title={preset.label}
          subtitle={labelWithEffort(preset.modelLabel, preset.model, preset.effort)}
          line={presetLineText(preset, settings)}
        />
      ) : (
        <ModelEffortHeader
          title="Custom"
          subtitle={labelWithEffort(chatModelLabel(model), model, effort)}
          line="Move the slider to return to a preset."
        />
      )}
      <StopSlider
        label="Preset"
        stops={presets.map((each) => ({ key: String(each.id), valueText: presetValueText(each) }))}
        value={preset ? selected : null}
        emptyValueText={`Custom, ${modelLabelWithEffort(model, effort)}`}
        onMove={choose}
        // What the service had chosen becomes the user's own choice.
        onPick={(index) => {
          // The slider calls no onMove for a stop that is already selected, so a press or Enter on
          // it can only be saved from here.
          if (index === selected && !presetSaved) choose(index);
        }}
      />
    </>
  );
}
