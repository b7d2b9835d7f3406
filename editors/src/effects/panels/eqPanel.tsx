/*
 * Makes the model of the EQ's card from three gain knobs. The same three controls serve the card
 * and the picture, so dragging a handle and turning a knob run through the same callbacks.
 */
import { effectPresetIdsForKind, getEffectPresetParams } from "@corvane/sound-catalog";
import { type EqBandHandlers, EqDisplay } from "../displays/response/EqDisplay.tsx";
import { formatDecibels } from "../formatRackValue.ts";
import { effectControls } from "./effectControls.ts";
import type { EffectPanelContext, EffectPanelModel, ValueEffectControl } from "./effectPanel.ts";
import { nearestEqPreset } from "./nearestPreset.ts";

export function eqPanel(context: EffectPanelContext): EffectPanelModel {
  const { eq } = context.effects;
  const { change, number, toggle } = effectControls(context, "eq");
  // The order low, mid, high matters: the handlers given to the picture are matched to the bands
  // by place.
  const bands = [
    number({ label: "Low", field: "lowDb", text: formatDecibels }),
    number({ label: "Mid", field: "midDb", text: formatDecibels }),
    number({ label: "High", field: "highDb", text: formatDecibels }),
  ] as const;
  const [low, mid, high] = bands;
  // Collects one property of the three bands: the second entry of `ofBands("onChange")` is the mid
  // knob's `onChange`, which takes a position, not decibels. The cast is needed because `map`
  // loses the fixed length, and it also drops undefined from the type without checking for it.
  const ofBands = <Name extends keyof ValueEffectControl>(name: Name) =>
    bands.map((band) => band[name]) as unknown as EqBandHandlers<NonNullable<ValueEffectControl[Name]>>;
  return {
    title: "EQ",
    accent: context.effectAccents.eq,
    enabled: eq.enabled,
    onToggle: toggle(),
    visual: (
      <EqDisplay
        trackId={context.trackId}
        accentColor={context.effectAccents.eq}
        enabled={eq.enabled}
        low={low.numericValue!}
        mid={mid.numericValue!}
        high={high.numericValue!}
        onChange={ofBands("onChange")}
        onDragStart={ofBands("onDragStart")}
        onDragEnd={ofBands("onDragEnd")}
        onDragCancel={ofBands("onDragCancel")}
        onReset={ofBands("onReset")}
      />
    ),
    controls: bands,
    preset: nearestEqPreset(eq),
    presets: effectPresetIdsForKind("eq"),
    onPresetSelect: (name) => change({ ...getEffectPresetParams("eq", name) }),
  };
}
