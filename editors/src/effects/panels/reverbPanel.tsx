/*
 * Turns the reverb's settings into the model of its card, with the decay as the main control. The
 * decay and the mix are built before the model because the display reads their numbers, while the
 * other numbers in the display come straight from the settings. The display gets no handlers here,
 * so edits come from the controls, the toggle, the routing and the presets.
 */
import { formatFrequency } from "@corvane/page/ui";
import { effectPresetIdsForKind, getEffectPresetParams } from "@corvane/sound-catalog";
import { ReverbDisplay } from "../displays/movement/ReverbDisplay.tsx";
import { formatSeconds, formatTimeMs } from "../formatRackValue.ts";
import { effectControls } from "./effectControls.ts";
import type { EffectPanelContext, EffectPanelModel } from "./effectPanel.ts";
import { nearestReverbPreset } from "./nearestPreset.ts";

const twoDecimals = (value: number) => value.toFixed(2);

export function reverbPanel(context: EffectPanelContext): EffectPanelModel {
  // The toggle below is handed a wet share of 0.35 if the stored one is 0; a stored 0.1 is kept.
  const { reverb } = context.effects;
  const { change, number, level, toggle, routing } = effectControls(context, "reverb");
  const decay = number({ label: "Decay", field: "decaySeconds", text: formatSeconds });
  // The route goes along with the field, since the reverb can be routed too.
  const mix = level("wet", reverb.route);
  return {
    title: "Reverb",
    routing,
    accent: context.effectAccents.reverb,
    enabled: reverb.enabled,
    onToggle: toggle({ wet: reverb.wet || 0.35 }),
    visual: (
      <ReverbDisplay
        trackId={context.trackId}
        accentColor={context.effectAccents.reverb}
        enabled={reverb.enabled}
        decay={decay.numericValue!}
        wet={mix.numericValue!}
        preDelayMs={reverb.preDelayMs}
        size={reverb.size}
        dampingHz={reverb.dampingHz}
        lowCutHz={reverb.lowCutHz}
        width={reverb.width}
      />
    ),
    main: decay,
    controls: [
      mix,
      number({ label: "Pre", field: "preDelayMs", text: formatTimeMs }),
      number({ label: "Size", field: "size", text: twoDecimals }),
      number({ label: "Damp", field: "dampingHz", text: formatFrequency }),
      number({ label: "Low cut", field: "lowCutHz", text: formatFrequency }),
      number({ label: "Width", field: "width", text: twoDecimals }),
    ],
    preset: nearestReverbPreset(reverb),
    presets: effectPresetIdsForKind("reverb"),
    // The preset's fields are passed on as they are, with no share of its own set on top as the
    // filter does.
    onPresetSelect: (name) => change({ ...getEffectPresetParams("reverb", name) }),
  };
}
