/*
 * Makes the model of the distortion's card. Its presets are the names of the curves, so the preset
 * list and the Curve dropdown both write the same `curve` field and can't disagree. The curve is
 * stored as an index but offered as a position, and both directions use the range from 0 to
 * `LAST_CURVE`.
 */
import { formatFrequency } from "@corvane/page/ui";
import { DistortionDisplay } from "../displays/movement/DistortionDisplay.tsx";
import { formatDecibels, formatPercent } from "../formatRackValue.ts";
import { DISTORTION_CURVE_NAMES, distortionCurveName } from "../rackChoices.ts";
import { positionToValue, valueToPosition } from "../rackNumericSpecs.ts";
import { effectControls } from "./effectControls.ts";
import type { EffectPanelContext, EffectPanelModel } from "./effectPanel.ts";

const LAST_CURVE = DISTORTION_CURVE_NAMES.length - 1;
/**
 * Computed in the same way as the dropdown's current value, so that the two numbers are equal and
 * the right option is found.
 */
const CURVE_OPTIONS = DISTORTION_CURVE_NAMES.map((label, curve) => ({
  value: valueToPosition(curve, 0, LAST_CURVE),
  label,
}));
const LEAST_AUDIBLE_WET = 0.25;

export function distortionPanel(context: EffectPanelContext): EffectPanelModel {
  const { distortion } = context.effects;
  const { change, number, level, toggle } = effectControls(context, "distortion");
  const drive = number({
    label: "Drive",
    field: "amount",
    text: formatPercent,
    // Turning Drive up with the mix at 0 would change nothing audible, so the mix is raised too:
    // an amount of 0.1 gives a wet of 0.25, an amount of 0.6 gives 0.6. A mix above 0 is left
    // alone.
    fieldsOf: (amount) => ({
      enabled: true,
      amount,
      wet: distortion.wet || Math.max(LEAST_AUDIBLE_WET, amount),
    }),
  });
  const mix = level("wet");
  return {
    title: "Distortion",
    accent: context.effectAccents.distortion,
    enabled: distortion.enabled,
    onToggle: toggle({ wet: distortion.wet || 0.34 }),
    visual: (
      <DistortionDisplay
        trackId={context.trackId}
        accentColor={context.effectAccents.distortion}
        enabled={distortion.enabled}
        amount={drive.numericValue!}
        wet={mix.numericValue!}
        curve={distortion.curve}
        toneHz={distortion.toneHz}
      />
    ),
    main: drive,
    controls: [
      mix,
      {
        kind: "mode",
        label: "Curve",
        options: CURVE_OPTIONS,
        value: valueToPosition(distortion.curve, 0, LAST_CURVE),
        // Rounding undoes any fraction left by the way to a position and back, as the curve has to
        // be a whole index.
        onChange: (position) => change({ curve: Math.round(positionToValue(position, 0, LAST_CURVE)) }),
      },
      number({ label: "Tone", field: "toneHz", text: formatFrequency }),
      number({ label: "Output", field: "outputDb", text: formatDecibels }),
    ],
    preset: distortionCurveName(distortion.curve),
    presets: DISTORTION_CURVE_NAMES,
    // `indexOf` gives -1 for an unknown name; the first curve is taken then.
    onPresetSelect: (name) => change({ curve: Math.max(0, DISTORTION_CURVE_NAMES.indexOf(name)) }),
  };
}
