/*
 * Builds the presets from the few settings in which they differ from the default patch;
 * normalizing fills in the rest, such as the enabled oscA. It also means that a changed default
 * reaches these presets. The two detuned saws lie 14 cents apart, at -7 and 7.
 */
import { deepFreeze } from "../../record.ts";
import { DEFAULT_SYNTH_PATCH, type SynthPatch } from "../model/synthPatch.ts";
import { SYNTH_WAVEFORM_ANCHOR_POSITIONS } from "../model/waveformPosition.ts";
import { normalizeSynthPatch } from "./normalizeSynthPatch.ts";

const SAW = { mode: "synth", waveformPosition: SYNTH_WAVEFORM_ANCHOR_POSITIONS.saw };

/** Plain patches to build others on. */
export const SYNTH_PATCH_PRESETS: Readonly<Record<"initSine" | "detunedSawLead" | "subBass", SynthPatch>> = deepFreeze({
  initSine: DEFAULT_SYNTH_PATCH,
  detunedSawLead: normalizeSynthPatch({
    oscA: { source: SAW, level: 0.55, fineCents: -7 },
    oscB: { enabled: true, source: SAW, level: 0.55, fineCents: 7 },
    filter: { enabled: true, cutoffHz: 4200, q: 0.9 },
    modMatrix: [{ source: "env2", target: "filterCutoff", depth: 0.16 }],
    masterLevel: 0.18,
  }),
  subBass: normalizeSynthPatch({
    oscA: { source: SAW, level: 0.45 },
    sub: { enabled: true, level: 0.65 },
    filter: { enabled: true, cutoffHz: 900, q: 0.8 },
    modMatrix: [{ source: "env2", target: "filterCutoff", depth: 0.1 }],
    masterLevel: 0.22,
  }),
});
