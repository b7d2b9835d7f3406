import { isRecord } from "../../record.ts";
import { isKnownSynthOscillatorSampleId } from "../model/curatedSamples.ts";
import type {
  SynthOscillatorParams,
  SynthOscillatorSampleSource,
  SynthOscillatorSource,
  SynthOscillatorUnison,
} from "../model/oscillator.ts";
import { projectAssetReferenceSchema } from "../model/projectAssetReference.ts";
import { normalizeSynthSampleDisplayName } from "../model/sampleDisplayName.ts";
import { SYNTH_PATCH_CONTENT_HASH_PATTERN, type SynthSampleReference } from "../model/sampleReference.ts";
import {
  hasOnlyKeys,
  hasOptionalValue,
  isBoolean,
  isFiniteNumberInRange,
  isIntegerInRange,
  isNonEmptyString,
} from "./strictRecord.ts";

export function isSynthOscillatorParams(value: unknown): value is SynthOscillatorParams {
  return (
    hasOnlyKeys(
      value,
      ["enabled", "source", "level", "octave", "coarseSemitones", "fineCents", "unison"],
      ["lastSynthWaveformPosition", "lastSampleSource"],
    ) &&
    isBoolean(value.enabled) &&
    isSynthOscillatorSource(value.source) &&
    hasOptionalValue(value, "lastSynthWaveformPosition", isWaveformPosition) &&
    hasOptionalValue(value, "lastSampleSource", isSynthOscillatorSampleSource) &&
    isFiniteNumberInRange(value.level, 0, 1) &&
    isIntegerInRange(value.octave, -2, 2) &&
    isIntegerInRange(value.coarseSemitones, -48, 48) &&
    isFiniteNumberInRange(value.fineCents, -100, 100) &&
    isSynthOscillatorUnison(value.unison)
  );
}

export function isSynthOscillatorSource(value: unknown): value is SynthOscillatorSource {
  if (!isRecord(value) || value.mode !== "synth") return isSynthOscillatorSampleSource(value);
  return hasOnlyKeys(value, ["mode", "waveformPosition"]) && isWaveformPosition(value.waveformPosition);
}

export function isSynthOscillatorSampleSource(value: unknown): value is SynthOscillatorSampleSource {
  return (
    hasOnlyKeys(
      value,
      ["mode", "sampleRef", "rootMidiNote", "pitchTracking"],
      ["startMs", "endMs", "fadeInMs", "fadeOutMs", "playbackMode"],
    ) &&
    value.mode === "sample" &&
    isSynthSampleReference(value.sampleRef) &&
    isIntegerInRange(value.rootMidiNote, 0, 127) &&
    isBoolean(value.pitchTracking) &&
    hasOptionalValue(value, "startMs", isSamplePoint) &&
    hasOptionalValue(value, "endMs", isSamplePoint) &&
    hasOptionalValue(value, "fadeInMs", isFade) &&
    hasOptionalValue(value, "fadeOutMs", isFade) &&
    hasOptionalValue(value, "playbackMode", (mode) => mode === "oneShot" || mode === "gate")
  );
}

export function isSynthSampleReference(value: unknown): value is SynthSampleReference {
  if (!isRecord(value)) return false;
  switch (value.kind) {
    case "curated":
      return hasOnlyKeys(value, ["kind", "sourceId"]) && isKnownSynthOscillatorSampleId(value.sourceId);
    case "projectAsset":
      return (
        hasOnlyKeys(value, ["kind", "asset"], ["displayName"]) &&
        projectAssetReferenceSchema.safeParse(value.asset).success &&
        hasOptionalValue(value, "displayName", isDisplayName)
      );
    case "embedded":
      return (
        hasOnlyKeys(value, ["kind", "contentHash", "byteLength", "mediaType"], ["displayName"]) &&
        typeof value.contentHash === "string" &&
        SYNTH_PATCH_CONTENT_HASH_PATTERN.test(value.contentHash) &&
        isIntegerInRange(value.byteLength, 1, Number.MAX_SAFE_INTEGER) &&
        isNonEmptyString(value.mediaType) &&
        hasOptionalValue(value, "displayName", isDisplayName)
      );
    case "unavailableLegacy":
      return hasOnlyKeys(value, ["kind", "legacySampleId"]) && isNonEmptyString(value.legacySampleId);
    default:
      return false;
  }
}

export function isSynthOscillatorUnison(value: unknown): value is SynthOscillatorUnison {
  return (
    hasOnlyKeys(value, ["voices", "detuneCents", "spread"]) &&
    isIntegerInRange(value.voices, 1, 8) &&
    isFiniteNumberInRange(value.detuneCents, 0, 100) &&
    isFiniteNumberInRange(value.spread, 0, 1)
  );
}

function isWaveformPosition(value: unknown): boolean {
  return isFiniteNumberInRange(value, 0, 3);
}

function isSamplePoint(value: unknown): boolean {
  return isFiniteNumberInRange(value, 0, 5000);
}

function isFade(value: unknown): boolean {
  return isFiniteNumberInRange(value, 0, 500);
}

function isDisplayName(value: unknown): boolean {
  return typeof value === "string" && normalizeSynthSampleDisplayName(value) === value;
}
