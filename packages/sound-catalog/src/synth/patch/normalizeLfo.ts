/*
 * Completes the settings of an LFO from any input: the field table settles most of them against
 * the fallback, while the rate mode and the sync division are decided by hand. A lone waveform is
 * limited to the known names in the same way.
 */
import { clampChoice } from "../../clamp.ts";
import { normalizeFields } from "../../fieldRules.ts";
import { fieldsOf } from "../../fields.ts";
import { DEFAULT_LFO, type SynthLfoParams } from "../model/lfo.ts";
import { SYNTH_LFO_WAVEFORMS, type SynthLfoWaveform } from "../model/nameSets.ts";
import { SYNTH_LFO_FIELDS } from "../model/synthFields.ts";

export function normalizeSynthLfoParams(input: unknown, fallback: SynthLfoParams = DEFAULT_LFO): SynthLfoParams {
  const given = fieldsOf(input);
  const { phaseDeg, retrigger, fadeInMs, ...settings } = normalizeFields(SYNTH_LFO_FIELDS, given, fallback);
  // Any string passes, known division or not. If the fallback has none either, the key is left out
  // below.
  const syncDivision = typeof given.syncDivision === "string" ? given.syncDivision : fallback.syncDivision;
  return {
    ...settings,
    // What can't be read runs free, whatever the LFO did before.
    rateMode: given.rateMode === "sync" ? "sync" : "free",
    ...(syncDivision !== undefined && { syncDivision }),
    phaseDeg,
    retrigger,
    fadeInMs,
  };
}

export function normalizeLfoWaveform(value: unknown, fallback: SynthLfoWaveform): SynthLfoWaveform {
  return clampChoice(value, SYNTH_LFO_WAVEFORMS, fallback);
}
