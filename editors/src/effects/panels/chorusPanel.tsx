/*
 * Turns a track's chorus settings into the model of its card. Values go from the context through
 * `number` and `level` to both the knobs and the picture; a gesture goes back as a change of
 * fields to `applyEffects`. Nothing is kept between calls, so a model is only as current as its
 * context.
 */
import { effectPresetIdsForKind, getEffectPresetParams } from "@corvane/sound-catalog";
import { ChorusDisplay } from "../displays/movement/ChorusDisplay.tsx";
import { formatPercent, formatTimeMs } from "../formatRackValue.ts";
import { effectControls } from "./effectControls.ts";
import type { EffectPanelContext, EffectPanelModel } from "./effectPanel.ts";
import { nearestChorusPreset } from "./nearestPreset.ts";

export function chorusPanel(context: EffectPanelContext): EffectPanelModel {
  const { chorus } = context.effects;
  const { change, number, level, toggle, routing } = effectControls(context, "chorus");
  // Depth and mix are made ahead of the model because the picture draws their `numericValue`, and
  // so agrees with the knobs where automation moves them away from the stored settings.
  const depth = number({ label: "Depth", field: "depth", text: formatPercent });
  // The route picks the label and the automation parameter; the field written is `wet` either way.
  const mix = level("wet", chorus.route);
  return {
    title: "Chorus",
    routing,
    accent: context.effectAccents.chorus,
    enabled: chorus.enabled,
    onToggle: toggle({ wet: chorus.wet || 0.28 }),
    visual: (
      <ChorusDisplay
        trackId={context.trackId}
        accentColor={context.effectAccents.chorus}
        enabled={chorus.enabled}
        depth={depth.numericValue!}
        rateHz={chorus.frequencyHz}
        delayMs={chorus.delayTimeMs}
        wet={mix.numericValue!}
        voices={chorus.voices}
        stereoPhaseDeg={chorus.stereoPhaseDeg}
        feedback={chorus.feedback}
      />
    ),
    main: depth,
    controls: [
      number({ label: "Rate", field: "frequencyHz", text: (hz) => `${hz.toFixed(2)} Hz` }),
      number({ label: "Delay", field: "delayTimeMs", text: formatTimeMs }),
      mix,
      number({
        label: "Voices",
        field: "voices",
        text: (voices) => `${Math.round(voices)}`,
        // A knob can stop between two whole numbers: 2.6 is shown and stored as 3. `fieldsOf`
        // bypasses `change`, so it has to switch the effect on itself.
        fieldsOf: (voices) => ({ enabled: true, voices: Math.round(voices) }),
      }),
      number({ label: "FB", field: "feedback", text: formatPercent }),
      number({ label: "Phase", field: "stereoPhaseDeg", text: (degrees) => `${Math.round(degrees)}°` }),
    ],
    preset: nearestChorusPreset(chorus),
    presets: effectPresetIdsForKind("chorus"),
    onPresetSelect: (name) => change({ ...getEffectPresetParams("chorus", name) }),
  };
}
