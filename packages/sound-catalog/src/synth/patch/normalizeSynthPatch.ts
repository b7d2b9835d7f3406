/*
 * Reads each section of an unknown input separately, so that one broken section doesn't spoil the
 * rest, and always builds a new patch with all sections. Numbers and choices go through the field
 * tables, while oscillators, LFOs, envelopes and the modulation matrix have their own normalisers.
 * Merging an update ends here too, so the result must come out unchanged when it is put in again.
 */
import { normalizeField, normalizeFields } from "../../fieldRules.ts";
import { fieldsOf } from "../../fields.ts";
import { normalizeSynthAmpEnvelope, normalizeSynthGenericEnvelope } from "../model/envelopes.ts";
import { normalizeSynthModMatrix } from "../model/modMatrix.ts";
import {
  SYNTH_AMP_FIELDS,
  SYNTH_FILTER_FIELDS,
  SYNTH_MASTER_LEVEL,
  SYNTH_NOISE_FIELDS,
  SYNTH_SUB_FIELDS,
} from "../model/synthFields.ts";
import { DEFAULT_SYNTH_PATCH, SYNTH_PATCH_VERSION, type SynthPatch } from "../model/synthPatch.ts";
import { normalizeSynthLfoParams } from "./normalizeLfo.ts";
import { normalizeSynthOscillatorParams } from "./normalizeOscillator.ts";

/**
 * A complete patch out of whatever was stored or written down: an older patch, part of one, or nothing. What is missing
 * or unusable comes from the default patch.
 */
export function normalizeSynthPatch(input: unknown): SynthPatch {
  const given = fieldsOf(input);
  const fallback = DEFAULT_SYNTH_PATCH;
  const amp = fieldsOf(given.amp);
  // The version is written, never read from the input. Oscillators and LFOs are handed their own
  // defaults because a pair can differ. For the matrix, only null or undefined brings in the
  // default, so an empty list is passed on as given.
  return {
    version: SYNTH_PATCH_VERSION,
    oscA: normalizeSynthOscillatorParams(given.oscA, fallback.oscA),
    oscB: normalizeSynthOscillatorParams(given.oscB, fallback.oscB),
    sub: normalizeFields(SYNTH_SUB_FIELDS, fieldsOf(given.sub)),
    noise: normalizeFields(SYNTH_NOISE_FIELDS, fieldsOf(given.noise)),
    filter: normalizeFields(SYNTH_FILTER_FIELDS, fieldsOf(given.filter)),
    amp: {
      envelope: normalizeSynthAmpEnvelope(amp.envelope, fallback.amp.envelope),
      ...normalizeFields(SYNTH_AMP_FIELDS, amp),
    },
    env2: { envelope: normalizeSynthGenericEnvelope(fieldsOf(given.env2).envelope) },
    env3: { envelope: normalizeSynthGenericEnvelope(fieldsOf(given.env3).envelope) },
    lfo1: normalizeSynthLfoParams(given.lfo1, fallback.lfo1),
    lfo2: normalizeSynthLfoParams(given.lfo2, fallback.lfo2),
    modMatrix: normalizeSynthModMatrix(given.modMatrix ?? fallback.modMatrix),
    masterLevel: normalizeField(SYNTH_MASTER_LEVEL, given.masterLevel),
  };
}
