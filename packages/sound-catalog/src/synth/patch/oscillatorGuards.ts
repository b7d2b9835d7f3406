/*
 * Decides whether a value already is a complete, current oscillator, without repairing anything as
 * the normalisers do. The checks nest: the oscillator guard calls those for its source, its sample
 * memory and its unison, and the source guard goes down to the sample reference. An unexpected key
 * at any of these levels makes the whole value refused. Keys and ranges come from the shared field
 * tables, so a field added there is demanded here too.
 */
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
  SYNTH_OSCILLATOR_FIELDS,
  SYNTH_SAMPLE_FIELDS,
  SYNTH_SAMPLE_PLAYBACK_MODE,
  SYNTH_SAMPLE_WINDOW_FIELDS,
  SYNTH_UNISON_FIELDS,
  SYNTH_WAVEFORM_FIELDS,
} from "../model/synthFields.ts";
import { areFieldsValid, hasExactFields, isFieldValid } from "./fieldGuards.ts";
import { hasOnlyKeys, hasOptionalValue, isIntegerInRange, isNonEmptyString } from "./strictRecord.ts";

const OSCILLATOR_KEYS = [...Object.keys(SYNTH_OSCILLATOR_FIELDS), "source", "unison"];
const SAMPLE_KEYS = ["mode", "sampleRef", ...Object.keys(SYNTH_SAMPLE_FIELDS)];
const SAMPLE_WINDOW_KEYS = Object.keys(SYNTH_SAMPLE_WINDOW_FIELDS) as (keyof typeof SYNTH_SAMPLE_WINDOW_FIELDS)[];

export function isSynthOscillatorParams(value: unknown): value is SynthOscillatorParams {
  // The key check comes first and narrows the value to a record, which the later lines rely on.
  // The two memories are optional, since an oscillator may have nothing to remember.
  return (
    hasOnlyKeys(value, OSCILLATOR_KEYS, ["lastSynthWaveformPosition", "lastSampleSource"]) &&
    areFieldsValid(value, SYNTH_OSCILLATOR_FIELDS) &&
    isSynthOscillatorSource(value.source) &&
    hasOptionalValue(value, "lastSynthWaveformPosition", (position) =>
      isFieldValid(position, SYNTH_WAVEFORM_FIELDS.waveformPosition),
    ) &&
    hasOptionalValue(value, "lastSampleSource", isSynthOscillatorSampleSource) &&
    isSynthOscillatorUnison(value.unison)
  );
}

export function isSynthOscillatorSource(value: unknown): value is SynthOscillatorSource {
  // Everything that isn't a synth source goes to the sample guard, which also refuses non-objects
  // and unknown modes. A missing mode is therefore refused here, although normalising would read
  // it as synth.
  if (!isRecord(value) || value.mode !== "synth") return isSynthOscillatorSampleSource(value);
  return (
    hasOnlyKeys(value, ["mode", ...Object.keys(SYNTH_WAVEFORM_FIELDS)]) && areFieldsValid(value, SYNTH_WAVEFORM_FIELDS)
  );
}

export function isSynthOscillatorSampleSource(value: unknown): value is SynthOscillatorSampleSource {
  // Start, end and fades may each be missing, because normalising writes only those that were
  // given. A time that is present must be within its range.
  return (
    hasOnlyKeys(value, SAMPLE_KEYS, [...SAMPLE_WINDOW_KEYS, "playbackMode"]) &&
    value.mode === "sample" &&
    isSynthSampleReference(value.sampleRef) &&
    areFieldsValid(value, SYNTH_SAMPLE_FIELDS) &&
    SAMPLE_WINDOW_KEYS.every((key) =>
      hasOptionalValue(value, key, (time) => isFieldValid(time, SYNTH_SAMPLE_WINDOW_FIELDS[key])),
    ) &&
    hasOptionalValue(value, "playbackMode", (mode) => isFieldValid(mode, SYNTH_SAMPLE_PLAYBACK_MODE))
  );
}

export function isSynthSampleReference(value: unknown): value is SynthSampleReference {
  if (!isRecord(value)) return false;
  // Each kind has its own exact set of keys. A reference of an unknown kind survives normalising
  // unchanged, but is refused here.
  switch (value.kind) {
    case "curated":
      // The id must be one of the known samples. One that isn't can only stand as an
      // unavailableLegacy reference.
      return hasOnlyKeys(value, ["kind", "sourceId"]) && isKnownSynthOscillatorSampleId(value.sourceId);
    case "projectAsset":
      return (
        hasOnlyKeys(value, ["kind", "asset"], ["displayName"]) &&
        projectAssetReferenceSchema.safeParse(value.asset).success &&
        hasOptionalValue(value, "displayName", isDisplayName)
      );
    case "embedded":
      // The length starts at 1, so empty content is refused. The media type only has to be a
      // non-empty string and isn't compared with a list.
      return (
        hasOnlyKeys(value, ["kind", "contentHash", "byteLength", "mediaType"], ["displayName"]) &&
        typeof value.contentHash === "string" &&
        SYNTH_PATCH_CONTENT_HASH_PATTERN.test(value.contentHash) &&
        isIntegerInRange(value.byteLength, 1, Number.MAX_SAFE_INTEGER) &&
        isNonEmptyString(value.mediaType) &&
        hasOptionalValue(value, "displayName", isDisplayName)
      );
    case "unavailableLegacy":
      // Any non-empty id passes, since this kind exists to keep the name of a sample that can't be
      // found.
      return hasOnlyKeys(value, ["kind", "legacySampleId"]) && isNonEmptyString(value.legacySampleId);
    default:
      return false;
  }
}

export function isSynthOscillatorUnison(value: unknown): value is SynthOscillatorUnison {
  return hasExactFields(value, SYNTH_UNISON_FIELDS);
}

function isDisplayName(value: unknown): boolean {
  // A name is valid only if cleaning leaves it unchanged: " Soft   Kick " would become "Soft Kick"
  // and is refused. A name that cleaning drops altogether gives undefined and fails as well.
  return typeof value === "string" && normalizeSynthSampleDisplayName(value) === value;
}
