/*
 * Builds the card model for the spectrum, whose single control is the decay and whose display
 * needs just the track, the colour and whether it is enabled.
 */
import { SpectrumDisplay } from "../displays/SpectrumDisplay.tsx";
import { formatPercent } from "../formatRackValue.ts";
import { effectControls } from "./effectControls.ts";
import type { EffectPanelContext, EffectPanelModel } from "./effectPanel.ts";

export function spectrumPanel(context: EffectPanelContext): EffectPanelModel {
  const { enabled } = context.effects.spectrum;
  const { number, toggle } = effectControls(context, "spectrum");
  const accent = context.effectAccents.spectrum;
  return {
    title: "Spectrum",
    accent,
    enabled,
    showStatusLabel: false,
    onToggle: toggle(),
    visual: <SpectrumDisplay trackId={context.trackId} accentColor={accent} enabled={enabled} />,
    controls: [number({ label: "Decay", field: "decay", text: formatPercent })],
    preset: "",
    presets: [],
    // The list of presets is empty, so no name can be picked from it.
    onPresetSelect: () => {},
  };
}
