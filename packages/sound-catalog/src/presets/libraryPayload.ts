/*
 * Decides whether a synthesizer patch can go into the user's preset library, and strips it of what
 * only the track needs. A track's patch first passes `prepareLibraryPayloadFromTrackPatch`; once
 * the project's samples have been replaced by embedded ones, `assertUserPresetLibraryPayload`
 * checks the result. Both return a refusal with a code and a message instead of throwing, and both
 * report only the first fault. The small `refuse...` functions each judge one reference, and
 * `firstRefusal` runs them over a list.
 */
import { SOUND_GENERATION_MAX_OUTPUT_BYTES } from "../generation/generationBounds.ts";
import { isKnownSynthOscillatorSampleId } from "../synth/model/curatedSamples.ts";
import type { SynthOscillatorParams } from "../synth/model/oscillator.ts";
import { SYNTH_PATCH_CONTENT_HASH_PATTERN, type SynthSampleReference } from "../synth/model/sampleReference.ts";
import type { SynthPatch } from "../synth/model/synthPatch.ts";
import { normalizeSynthPatch } from "../synth/patch/normalizeSynthPatch.ts";
import { isCanonicalSynthPatch } from "../synth/patch/synthPatchGuards.ts";
import {
  type EmbeddedSampleReference,
  listEmbeddedUserPresetSampleRefs,
  listProjectAssetSampleRefsForEmbed,
  listSampleRefs,
} from "./patchSampleRefs.ts";
import { EMBEDDED_REF_ON_TRACK_MESSAGE, type UserPresetErrorCode } from "./userPresetError.ts";

/** One for each oscillator. */
export const USER_PRESET_MAX_EMBEDDED_BLOBS = 2;

/** Every generated one-shot can be saved with a preset. */
export const USER_PRESET_MAX_EMBEDDED_BYTES = SOUND_GENERATION_MAX_OUTPUT_BYTES;

/**
 * The same pattern as for patches, under a name for presets. Capital letters don't match it.
 */
export const USER_PRESET_EMBEDDED_CONTENT_HASH_PATTERN = SYNTH_PATCH_CONTENT_HASH_PATTERN;

export const INCOMPLETE_PATCH_MESSAGE = "User presets require a complete canonical Synth patch.";
export const SAMPLE_TOO_LARGE_MESSAGE = `Embedded user-preset samples must be ≤ ${USER_PRESET_MAX_EMBEDDED_BYTES} bytes.`;

/** What the preset library keeps of a sound: its samples are built in or travel with it. */
export interface UserPresetLibraryPayload {
  /**
   * Without remembered samples when it comes from the two functions below.
   */
  readonly patch: SynthPatch;
}

interface UserPresetRefusal {
  readonly ok: false;
  readonly code: UserPresetErrorCode;
  readonly message: string;
}

/**
 * The `ok` field tells the two apart, so the payload can be read only after it has been checked.
 */
export type UserPresetPayloadResult =
  { readonly ok: true; readonly payload: UserPresetLibraryPayload } | UserPresetRefusal;

/**
 * A track's patch on its way into the library. Samples of the project are still named as such: their bytes have to be
 * copied before `assertUserPresetLibraryPayload` accepts the patch.
 */
export function prepareLibraryPayloadFromTrackPatch(trackPatch: unknown): UserPresetPayloadResult {
  // The input is unknown, and everything below relies on its being a whole patch.
  if (!isCanonicalSynthPatch(trackPatch)) return refuse("INVALID_PATCH", INCOMPLETE_PATCH_MESSAGE);
  // The memory goes before the samples are listed, so a large or missing sample that is only
  // remembered doesn't stop the patch from being saved.
  const patch = withoutSampleSourceMemory(normalizeSynthPatch(trackPatch));
  const isTooLarge = listProjectAssetSampleRefsForEmbed(patch).some(
    ({ asset }) => asset.byteLength > USER_PRESET_MAX_EMBEDDED_BYTES,
  );
  // Known from the reference alone, so it can be refused before any bytes are copied.
  if (isTooLarge) return refuse("INVALID_PATCH", SAMPLE_TOO_LARGE_MESSAGE);
  // Curated samples and those of the project pass here. Whether a curated id is known is asked
  // only by `refuseInLibrary`.
  return firstRefusal(listSampleRefs(patch), refuseOnTrack) ?? { ok: true, payload: { patch } };
}

/** Expects a normalised patch. */
export function assertUserPresetLibraryPayload(input: SynthPatch): UserPresetPayloadResult {
  const patch = withoutSampleSourceMemory(input);
  // Two passes: first the details of all embedded samples, then the kind of every sample. A faulty
  // embedded one in oscillator B is therefore reported before a wrong kind in A.
  return (
    firstRefusal(listEmbeddedUserPresetSampleRefs(patch), refuseEmbedded) ??
    firstRefusal(listSampleRefs(patch), refuseInLibrary) ?? { ok: true, payload: { patch } }
  );
}

/** The remembered samples are the track's business, and would have to be carried along. */
export function withoutSampleSourceMemory(patch: SynthPatch): SynthPatch {
  return { ...patch, oscA: withoutMemory(patch.oscA), oscB: withoutMemory(patch.oscB) };
}

/**
 * The copy comes from normalising, as for factory presets, so it can be changed without touching
 * the stored patch.
 */
export function copyUserPresetPatch(patch: SynthPatch): SynthPatch {
  return normalizeSynthPatch(patch);
}

/**
 * Taking the field out leaves no key behind, whereas setting it to undefined would.
 */
function withoutMemory({ lastSampleSource, ...oscillator }: SynthOscillatorParams): SynthOscillatorParams {
  return oscillator;
}

function refuseOnTrack({ kind }: SynthSampleReference): UserPresetRefusal | undefined {
  if (kind === "embedded") return refuse("EMBEDDED_REF_ON_TRACK", EMBEDDED_REF_ON_TRACK_MESSAGE);
  // The kinds that are left, curated and project samples, can be saved from a track.
  if (kind !== "unavailableLegacy") return undefined;
  return refuse(
    "UNAVAILABLE_LEGACY",
    "This patch references an unavailable legacy sample and cannot be saved as a preset.",
  );
}

function refuseEmbedded({
  contentHash,
  byteLength,
  mediaType,
}: EmbeddedSampleReference): UserPresetRefusal | undefined {
  if (!USER_PRESET_EMBEDDED_CONTENT_HASH_PATTERN.test(contentHash)) {
    return refuse("UNSUPPORTED_SCHEMA", "Embedded user-preset samples require a SHA-256 content hash.");
  }
  // `Number.isInteger` also turns down NaN, fractions and anything that isn't a number, so the
  // comparisons after it work on whole numbers.
  if (!Number.isInteger(byteLength) || byteLength <= 0) {
    return refuse("UNSUPPORTED_SCHEMA", "Embedded user-preset samples require a positive byteLength.");
  }
  // The limit itself is allowed. This has the code of an invalid patch, as for a track's sample
  // that is too large.
  if (byteLength > USER_PRESET_MAX_EMBEDDED_BYTES) return refuse("INVALID_PATCH", SAMPLE_TOO_LARGE_MESSAGE);
  // The type promises a string, but stored data may not keep to it, and `trim` would then throw. A
  // media type of blanks counts as none.
  if (typeof mediaType !== "string" || mediaType.trim() === "") {
    return refuse("UNSUPPORTED_SCHEMA", "Embedded user-preset samples require a mediaType.");
  }
  return undefined;
}

function refuseInLibrary(reference: SynthSampleReference): UserPresetRefusal | undefined {
  switch (reference.kind) {
    // Its hash, size and media type have already passed `refuseEmbedded`.
    case "embedded":
      return undefined;
    case "curated":
      // A built-in sample is stored by id alone, without bytes, so an unknown id would leave
      // nothing to play.
      if (isKnownSynthOscillatorSampleId(reference.sourceId)) return undefined;
      return refuse(
        "UNSUPPORTED_SCHEMA",
        "Library presets only store curated sample references from the canonical catalog.",
      );
    // Reached when a project's sample hasn't been turned into an embedded one yet.
    case "projectAsset":
      return refuse(
        "PROJECT_ASSET_UNSUPPORTED",
        "Library presets store copied sample bytes as embedded refs, not project assets.",
      );
    case "unavailableLegacy":
      return refuse(
        "UNAVAILABLE_LEGACY",
        "This patch references an unavailable legacy sample and cannot be stored as a preset.",
      );
    default:
      // Normalising passes references of kinds that it doesn't know.
      return refuse("UNSUPPORTED_SCHEMA", "Library presets only store curated or embedded sample references.");
  }
}

/**
 * Stops at the first refusal, so the order of the list decides what is reported. An empty list
 * gives undefined, and the callers' `??` then moves on to the next check or to success.
 */
function firstRefusal<T>(
  items: readonly T[],
  check: (item: T) => UserPresetRefusal | undefined,
): UserPresetRefusal | undefined {
  for (const item of items) {
    const refusal = check(item);
    if (refusal) return refusal;
  }
  return undefined;
}

function refuse(code: UserPresetErrorCode, message: string): UserPresetRefusal {
  return { ok: false, code, message };
}
