import { isRecord } from "../../record.ts";
import type { SynthEnvelope, SynthGenericEnvelope } from "../model/envelopes.ts";
import type { SynthLfoParams } from "../model/lfo.ts";
import type { SynthModSlot } from "../model/modRoute.ts";
import { FILTER_MODE_LOOKUP, LFO_WAVEFORM_LOOKUP } from "../model/nameSets.ts";
import {
  LEGACY_SYNTH_PATCH_VERSION,
  SYNTH_PATCH_SECTION_KEYS,
  SYNTH_PATCH_VERSION,
  type SynthPatch,
} from "../model/synthPatch.ts";
import { isLegacySynthModMatrix, isSynthModMatrix } from "./modMatrixGuards.ts";
import { isSynthOscillatorParams } from "./oscillatorGuards.ts";
import { hasOnlyKeys, hasOptionalValue, isBoolean, isFiniteNumberInRange } from "./strictRecord.ts";

export type VersionedSynthPatch = Readonly<Record<string, unknown>> & {
  readonly version: typeof SYNTH_PATCH_VERSION | typeof LEGACY_SYNTH_PATCH_VERSION;
};

export type LegacySynthPatch = Omit<SynthPatch, "version" | "modMatrix"> & {
  readonly version: typeof LEGACY_SYNTH_PATCH_VERSION;
  readonly modMatrix: readonly SynthModSlot[];
};

/** A whole patch rather than a change to one, however much of it is there: it is to be normalised, not merged. */
export function isVersionedSynthPatch(value: unknown): value is VersionedSynthPatch {
  return isRecord(value) && (value.version === SYNTH_PATCH_VERSION || value.version === LEGACY_SYNTH_PATCH_VERSION);
}

/** A whole patch with all its sections, whatever they hold. */
export function isCompleteSynthPatchDocument(
  value: unknown,
): value is VersionedSynthPatch & Readonly<Record<(typeof SYNTH_PATCH_SECTION_KEYS)[number], unknown>> {
  return isVersionedSynthPatch(value) && SYNTH_PATCH_SECTION_KEYS.every((key) => Object.hasOwn(value, key));
}

/**
 * A patch with nothing missing, nothing unknown and every value in range. It may still be of the older version, and its
 * resonance may lie outside the range that normalising brings it into.
 */
export function isCanonicalSynthPatch(value: unknown): value is SynthPatch | LegacySynthPatch {
  return (
    isVersionedSynthPatch(value) &&
    hasOnlyKeys(value, ["version", ...SYNTH_PATCH_SECTION_KEYS]) &&
    isSynthOscillatorParams(value.oscA) &&
    isSynthOscillatorParams(value.oscB) &&
    isSub(value.sub) &&
    isNoise(value.noise) &&
    isFilter(value.filter) &&
    isAmp(value.amp) &&
    isEnvelopeSection(value.env2) &&
    isEnvelopeSection(value.env3) &&
    isSynthLfoParams(value.lfo1) &&
    isSynthLfoParams(value.lfo2) &&
    (value.version === SYNTH_PATCH_VERSION ? isSynthModMatrix : isLegacySynthModMatrix)(value.modMatrix) &&
    isLevel(value.masterLevel)
  );
}

export function isSynthEnvelope(value: unknown): value is SynthEnvelope {
  return (
    hasOnlyKeys(value, ["delayMs", "attackMs", "decayMs", "sustain", "releaseMs"]) &&
    isFiniteNumberInRange(value.delayMs, 0, 5000) &&
    hasEnvelopeStages(value)
  );
}

export function isSynthGenericEnvelope(value: unknown): value is SynthGenericEnvelope {
  return hasOnlyKeys(value, ["attackMs", "decayMs", "sustain", "releaseMs"]) && hasEnvelopeStages(value);
}

export function isSynthLfoParams(value: unknown): value is SynthLfoParams {
  return (
    hasOnlyKeys(
      value,
      ["enabled", "waveform", "rateMode", "rateHz", "phaseDeg", "retrigger", "fadeInMs"],
      ["syncDivision"],
    ) &&
    isBoolean(value.enabled) &&
    LFO_WAVEFORM_LOOKUP.has(value.waveform) &&
    (value.rateMode === "free" || value.rateMode === "sync") &&
    isFiniteNumberInRange(value.rateHz, 0.01, 40) &&
    hasOptionalValue(value, "syncDivision", isSyncDivision) &&
    isFiniteNumberInRange(value.phaseDeg, 0, 360) &&
    isBoolean(value.retrigger) &&
    isFiniteNumberInRange(value.fadeInMs, 0, 5000)
  );
}

function isSub(value: unknown): boolean {
  return (
    hasOnlyKeys(value, ["enabled", "waveform", "octave", "level"]) &&
    isBoolean(value.enabled) &&
    (value.waveform === "sine" || value.waveform === "square") &&
    (value.octave === -1 || value.octave === -2) &&
    isLevel(value.level)
  );
}

function isNoise(value: unknown): boolean {
  return (
    hasOnlyKeys(value, ["enabled", "type", "level"]) &&
    isBoolean(value.enabled) &&
    value.type === "white" &&
    isLevel(value.level)
  );
}

function isFilter(value: unknown): boolean {
  return (
    hasOnlyKeys(value, ["enabled", "mode", "cutoffHz", "q", "keytrack", "velocityToFilter"]) &&
    isBoolean(value.enabled) &&
    FILTER_MODE_LOOKUP.has(value.mode) &&
    isFiniteNumberInRange(value.cutoffHz, 20, 18000) &&
    isFiniteNumberInRange(value.q, 0.1, 24) &&
    isLevel(value.keytrack) &&
    isLevel(value.velocityToFilter)
  );
}

function isAmp(value: unknown): boolean {
  return (
    hasOnlyKeys(value, ["envelope", "velocityToAmp"]) && isSynthEnvelope(value.envelope) && isLevel(value.velocityToAmp)
  );
}

function isEnvelopeSection(value: unknown): boolean {
  return hasOnlyKeys(value, ["envelope"]) && isSynthGenericEnvelope(value.envelope);
}

function hasEnvelopeStages({ attackMs, decayMs, sustain, releaseMs }: Readonly<Record<string, unknown>>): boolean {
  return (
    isFiniteNumberInRange(attackMs, 0, 5000) &&
    isFiniteNumberInRange(decayMs, 0, 10000) &&
    isLevel(sustain) &&
    isFiniteNumberInRange(releaseMs, 0, 10000)
  );
}

function isSyncDivision(value: unknown): boolean {
  return typeof value === "string" && value.length >= 1 && value.length <= 16;
}

function isLevel(value: unknown): boolean {
  return isFiniteNumberInRange(value, 0, 1);
}
