import { deepFreeze, isRecord } from "../../record.ts";
import { clampNumber } from "./clamp.ts";

/** An attack, decay, sustain and release; times in milliseconds, sustain a level from 0 to 1. */
export interface SynthGenericEnvelope {
  readonly attackMs: number;
  readonly decayMs: number;
  readonly sustain: number;
  readonly releaseMs: number;
}

/** The amplitude's envelope, the only one with a delay before the attack. */
export interface SynthEnvelope extends SynthGenericEnvelope {
  readonly delayMs: number;
}

/** The filter's own envelope in a legacy voice; the amount is how far it moves the cutoff at full level. */
export interface SynthFilterEnvelope extends SynthGenericEnvelope {
  readonly amountOctaves: number;
}

export const DEFAULT_SYNTH_GENERIC_ENVELOPE: SynthGenericEnvelope = deepFreeze({
  attackMs: 5,
  decayMs: 400,
  sustain: 0.5,
  releaseMs: 150,
});

const FIELD_RANGES = {
  amountOctaves: [-6, 6],
  delayMs: [0, 5000],
  attackMs: [0, 5000],
  decayMs: [0, 10000],
  sustain: [0, 1],
  releaseMs: [0, 10000],
} as const;

type EnvelopeField = keyof typeof FIELD_RANGES;

const GENERIC_FIELDS = ["attackMs", "decayMs", "sustain", "releaseMs"] as const;
const AMP_FIELDS = ["delayMs", ...GENERIC_FIELDS] as const;
const FILTER_FIELDS = ["amountOctaves", ...GENERIC_FIELDS] as const;

export function normalizeSynthAmpEnvelope(input: unknown, fallback: SynthEnvelope): SynthEnvelope {
  return normalizeEnvelope(AMP_FIELDS, input, fallback);
}

export function normalizeSynthFilterEnvelope(input: unknown, fallback: SynthFilterEnvelope): SynthFilterEnvelope {
  return normalizeEnvelope(FILTER_FIELDS, input, fallback);
}

export function normalizeSynthGenericEnvelope(
  input: unknown,
  fallback: SynthGenericEnvelope = DEFAULT_SYNTH_GENERIC_ENVELOPE,
): SynthGenericEnvelope {
  return normalizeEnvelope(GENERIC_FIELDS, input, fallback);
}

export function normalizeAmpEnvelopeUpdate(input: unknown): Partial<SynthEnvelope> | undefined {
  return normalizeEnvelopeUpdate(AMP_FIELDS, input);
}

export function normalizeFilterEnvelopeUpdate(input: unknown): Partial<SynthFilterEnvelope> | undefined {
  return normalizeEnvelopeUpdate(FILTER_FIELDS, input);
}

function normalizeEnvelope<F extends EnvelopeField>(
  fields: readonly F[],
  input: unknown,
  fallback: Readonly<Record<F, number>>,
): Record<F, number> {
  const given = isRecord(input) ? input : {};
  const envelope = {} as Record<F, number>;
  for (const field of fields) envelope[field] = clampField(field, given[field], fallback[field]);
  return envelope;
}

function normalizeEnvelopeUpdate<F extends EnvelopeField>(
  fields: readonly F[],
  input: unknown,
): Partial<Record<F, number>> | undefined {
  if (!isRecord(input)) return undefined;
  const update: Partial<Record<F, number>> = {};
  for (const field of fields) {
    if (Object.hasOwn(input, field)) update[field] = clampField(field, input[field], 0);
  }
  return Object.keys(update).length > 0 ? update : undefined;
}

function clampField(field: EnvelopeField, value: unknown, fallback: number): number {
  const [min, max] = FIELD_RANGES[field];
  return clampNumber(value, min, max, fallback);
}
