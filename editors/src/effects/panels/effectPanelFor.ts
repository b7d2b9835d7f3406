/*
 * Picks the function that makes an effect's card and calls it with the context. A model is made
 * anew on each call; nothing is cached.
 */
import type { TrackEffectKind } from "@corvane/sound-catalog";
import { chorusPanel } from "./chorusPanel.tsx";
import { delayPanel } from "./delayPanel.tsx";
import { distortionPanel } from "./distortionPanel.tsx";
import { compressorPanel, limiterPanel } from "./dynamicsPanels.tsx";
import type { EffectPanelContext, EffectPanelModel } from "./effectPanel.ts";
import { eqPanel } from "./eqPanel.tsx";
import { filterPanel } from "./filterPanel.tsx";
import { reverbPanel } from "./reverbPanel.tsx";
import { spectrumPanel } from "./spectrumPanel.tsx";

/**
 * Typed as a record over the whole of `TrackEffectKind`: a kind added to the catalog fails the
 * type check here until it has a panel.
 */
const PANELS: Readonly<Record<TrackEffectKind, (context: EffectPanelContext) => EffectPanelModel>> = {
  filter: filterPanel,
  eq: eqPanel,
  compressor: compressorPanel,
  distortion: distortionPanel,
  limiter: limiterPanel,
  chorus: chorusPanel,
  delay: delayPanel,
  reverb: reverbPanel,
  spectrum: spectrumPanel,
};

export const effectPanelFor = (kind: TrackEffectKind, context: EffectPanelContext): EffectPanelModel =>
  PANELS[kind](context);
