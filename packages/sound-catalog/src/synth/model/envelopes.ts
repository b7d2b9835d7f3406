import {
  defaultsOf,
  type FieldRules,
  type FieldValues,
  normalizeField,
  normalizeFields,
  numberRule,
} from "../../fieldRules.ts";
import { fieldsOf } from "../../fields.ts";
import { deepFreeze, isRecord } from "../../record.ts";
import { SYNTH_AMP_ENVELOPE_FIELDS, SYNTH_ENVELOPE_FIELDS } from "./synthFields.ts";

/** An attack, decay, sustain and release; times in milliseconds, sustain a level from 0 to 1. */
export type SynthGenericEnvelope = Readonly<FieldValues<typeof SYNTH_ENVELOPE_FIELDS>>;

/** The amplitude's envelope, the only one with a delay before the attack. */
export type SynthEnvelope = Readonly<FieldValues<typeof SYNTH_AMP_ENVELOPE_FIELDS>>;

/** The filter's own envelope in a legacy voice; the amount is how far it moves the cutoff at full level. */
export type SynthFilterEnvelope = Readonly<FieldValues<typeof SYNTH_FILTER_ENVELOPE_FIELDS>>;

export const SYNTH_FILTER_ENVELOPE_FIELDS = { amountOctaves: numberRule(-6, 6, 0), ...SYNTH_ENVELOPE_FIELDS };

export const DEFAULT_SYNTH_GENERIC_ENVELOPE: SynthGenericEnvelope = deepFreeze(defaultsOf(SYNTH_ENVELOPE_FIELDS));

export function normalizeSynthAmpEnvelope(input: unknown, fallback: SynthEnvelope): SynthEnvelope {
  return normalizeFields(SYNTH_AMP_ENVELOPE_FIELDS, fieldsOf(input), fallback);
}

export function normalizeSynthFilterEnvelope(input: unknown, fallback: SynthFilterEnvelope): SynthFilterEnvelope {
  return normalizeFields(SYNTH_FILTER_ENVELOPE_FIELDS, fieldsOf(input), fallback);
}

export function normalizeSynthGenericEnvelope(
  input: unknown,
  fallback: SynthGenericEnvelope = DEFAULT_SYNTH_GENERIC_ENVELOPE,
): SynthGenericEnvelope {
  return normalizeFields(SYNTH_ENVELOPE_FIELDS, fieldsOf(input), fallback);
}

export function normalizeAmpEnvelopeUpdate(input: unknown): Partial<SynthEnvelope> | undefined {
  return normalizeEnvelopeUpdate(SYNTH_AMP_ENVELOPE_FIELDS, input);
}

export function normalizeFilterEnvelopeUpdate(input: unknown): Partial<SynthFilterEnvelope> | undefined {
  return normalizeEnvelopeUpdate(SYNTH_FILTER_ENVELOPE_FIELDS, input);
}

function normalizeEnvelopeUpdate<Rules extends FieldRules>(
  rules: Rules,
  input: unknown,
): Partial<FieldValues<Rules>> | undefined {
  if (!isRecord(input)) return undefined;
  const update: Partial<FieldValues<Rules>> = {};
  for (const field in rules) {
    if (Object.hasOwn(input, field)) update[field] = normalizeField(rules[field], input[field], 0);
  }
  return Object.keys(update).length > 0 ? update : undefined;
}
