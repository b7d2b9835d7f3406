/*
 * Decides whether an unknown value is a synth patch, at three levels of strictness that build on
 * one another: it has a known version, it has all its sections, or everything in it is valid. The
 * guards return a verdict and change nothing. Ranges and names come from the field tables of the
 * model, while the checks here add which keys may stand where. The version of a patch decides
 * which form of the mod matrix is asked for.
 */
import { STORED_FILTER_Q } from "../../effects/effectKinds.ts";
import { isRecord } from "../../record.ts";
import type { SynthEnvelope, SynthGenericEnvelope } from "../model/envelopes.ts";
import { SYNC_DIVISION_MAX_LENGTH, type SynthLfoParams } from "../model/lfo.ts";
import type { SynthModSlot } from "../model/modRoute.ts";
import {
  SYNTH_AMP_ENVELOPE_FIELDS,
  SYNTH_AMP_FIELDS,
  SYNTH_ENVELOPE_FIELDS,
  SYNTH_FILTER_FIELDS,
  SYNTH_LFO_FIELDS,
  SYNTH_MASTER_LEVEL,
  SYNTH_NOISE_FIELDS,
  SYNTH_SUB_FIELDS,
} from "../model/synthFields.ts";
import {
  LEGACY_SYNTH_PATCH_VERSION,
  SYNTH_PATCH_SECTION_KEYS,
  SYNTH_PATCH_VERSION,
  type SynthPatch,
} from "../model/synthPatch.ts";
import { areFieldsValid, hasExactFields, isFieldValid } from "./fieldGuards.ts";
import { isLegacySynthModMatrix, isSynthModMatrix } from "./modMatrixGuards.ts";
import { isSynthOscillatorParams } from "./oscillatorGuards.ts";
import { hasOnlyKeys, hasOptionalValue } from "./strictRecord.ts";

/**
 * The stored range of q has to come after the spread to replace the one for updates. With it a q
 * of 24 passes and 24.01 fails.
 */
const STORED_FILTER_FIELDS = { ...SYNTH_FILTER_FIELDS, q: STORED_FILTER_Q };

/**
 * Vouches for the version alone; the other keys stay unknown, so each must be tested before use.
 */
type VersionedSynthPatch = Readonly<Record<string, unknown>> & {
  readonly version: typeof SYNTH_PATCH_VERSION | typeof LEGACY_SYNTH_PATCH_VERSION;
};

export type LegacySynthPatch = Omit<SynthPatch, "version" | "modMatrix"> & {
  readonly version: typeof LEGACY_SYNTH_PATCH_VERSION;
  /**
   * Slots rather than routes: the same route may occur twice, and a slot may be off.
   */
  readonly modMatrix: readonly SynthModSlot[];
};

/** A whole patch rather than a change to one, however much of it is there: it is to be normalised, not merged. */
export function isVersionedSynthPatch(value: unknown): value is VersionedSynthPatch {
  // The comparison is strict, so 2 and 3 pass while "3" and 4 don't.
  return isRecord(value) && (value.version === SYNTH_PATCH_VERSION || value.version === LEGACY_SYNTH_PATCH_VERSION);
}

/** A whole patch with all its sections, whatever they hold. */
export function isCompleteSynthPatchDocument(
  value: unknown,
): value is VersionedSynthPatch & Readonly<Record<(typeof SYNTH_PATCH_SECTION_KEYS)[number], unknown>> {
  // Looks for own keys and not at their values, so a section that is null counts as present.
  return isVersionedSynthPatch(value) && SYNTH_PATCH_SECTION_KEYS.every((key) => Object.hasOwn(value, key));
}

/**
 * A patch with nothing missing, nothing unknown and every value in range. It may still be of the older version, and its
 * resonance may lie outside the range that normalising brings it into.
 */
export function isCanonicalSynthPatch(value: unknown): value is SynthPatch | LegacySynthPatch {
  // The first two checks make the property reads below possible. Each section has its own line: a
  // key added to the section list without one would be required here, yet its content would go
  // unchecked. The version picks the matrix guard, so a matrix with a repeated route passes in
  // version 2 and fails in version 3.
  return (
    isVersionedSynthPatch(value) &&
    hasOnlyKeys(value, ["version", ...SYNTH_PATCH_SECTION_KEYS]) &&
    isSynthOscillatorParams(value.oscA) &&
    isSynthOscillatorParams(value.oscB) &&
    hasExactFields(value.sub, SYNTH_SUB_FIELDS) &&
    hasExactFields(value.noise, SYNTH_NOISE_FIELDS) &&
    hasExactFields(value.filter, STORED_FILTER_FIELDS) &&
    isAmp(value.amp) &&
    isEnvelopeSection(value.env2) &&
    isEnvelopeSection(value.env3) &&
    isSynthLfoParams(value.lfo1) &&
    isSynthLfoParams(value.lfo2) &&
    (value.version === SYNTH_PATCH_VERSION ? isSynthModMatrix : isLegacySynthModMatrix)(value.modMatrix) &&
    isFieldValid(value.masterLevel, SYNTH_MASTER_LEVEL)
  );
}

export function isSynthEnvelope(value: unknown): value is SynthEnvelope {
  return hasExactFields(value, SYNTH_AMP_ENVELOPE_FIELDS);
}

export function isSynthGenericEnvelope(value: unknown): value is SynthGenericEnvelope {
  // The fields must match exactly, and these have no delay: even a delayMs of 0 makes the envelope
  // invalid.
  return hasExactFields(value, SYNTH_ENVELOPE_FIELDS);
}

export function isSynthLfoParams(value: unknown): value is SynthLfoParams {
  // The division may be absent, but a key that is there must hold a valid text, so undefined
  // fails. Whether it suits the rate mode isn't asked.
  return (
    hasOnlyKeys(value, Object.keys(SYNTH_LFO_FIELDS), ["syncDivision"]) &&
    areFieldsValid(value, SYNTH_LFO_FIELDS) &&
    hasOptionalValue(value, "syncDivision", isSyncDivision)
  );
}

function isAmp(value: unknown): boolean {
  // The envelope isn't in the table of amp fields, so it is added to the allowed keys and tested
  // by its own guard.
  return (
    hasOnlyKeys(value, ["envelope", ...Object.keys(SYNTH_AMP_FIELDS)]) &&
    isSynthEnvelope(value.envelope) &&
    areFieldsValid(value, SYNTH_AMP_FIELDS)
  );
}

function isEnvelopeSection(value: unknown): boolean {
  return hasOnlyKeys(value, ["envelope"]) && isSynthGenericEnvelope(value.envelope);
}

function isSyncDivision(value: unknown): boolean {
  // Counts UTF-16 units, as the update schema does, and doesn't trim: a single space passes.
  return typeof value === "string" && value.length >= 1 && value.length <= SYNC_DIVISION_MAX_LENGTH;
}
