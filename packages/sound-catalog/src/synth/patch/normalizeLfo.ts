import { fieldsOf } from "../../effects/fields.ts";
import { clampBoolean, clampNumber } from "../model/clamp.ts";
import { DEFAULT_LFO, type SynthLfoParams } from "../model/lfo.ts";
import { LFO_WAVEFORM_LOOKUP, type SynthLfoWaveform } from "../model/nameSets.ts";

export function normalizeSynthLfoParams(input: unknown, fallback: SynthLfoParams = DEFAULT_LFO): SynthLfoParams {
  const given = fieldsOf(input);
  const syncDivision = typeof given.syncDivision === "string" ? given.syncDivision : fallback.syncDivision;
  return {
    enabled: clampBoolean(given.enabled, fallback.enabled),
    waveform: normalizeLfoWaveform(given.waveform, fallback.waveform),
    rateMode: given.rateMode === "sync" ? "sync" : "free",
    rateHz: clampNumber(given.rateHz, 0.01, 40, fallback.rateHz),
    ...(syncDivision !== undefined && { syncDivision }),
    phaseDeg: clampNumber(given.phaseDeg, 0, 360, fallback.phaseDeg),
    retrigger: clampBoolean(given.retrigger, fallback.retrigger),
    fadeInMs: clampNumber(given.fadeInMs, 0, 5000, fallback.fadeInMs),
  };
}

export function normalizeLfoWaveform(value: unknown, fallback: SynthLfoWaveform): SynthLfoWaveform {
  return LFO_WAVEFORM_LOOKUP.has(value) ? (value as SynthLfoWaveform) : fallback;
}
