/*
 * Defines the envelope that holds a saved preset and turns unknown data into one.
 * parseUserPresetEnvelope checks the shape with zod first, then device, schema version, category,
 * lineage and patch, and throws a UserPresetError at the first failure. The patch is normalized
 * before the library's payload check, and the payload returned is the one which that check hands
 * back. The helpers for ids, names and revisions work on single values and can be used without
 * parsing an envelope.
 */
import { z } from "zod";
import { normalizeSynthPatch } from "../synth/patch/normalizeSynthPatch.ts";
import { isCanonicalSynthPatch } from "../synth/patch/synthPatchGuards.ts";
import { textLength } from "../textLength.ts";
import { isSynthFactoryPresetCategory, type SynthFactoryPresetCategory } from "./factoryPresetCategories.ts";
import { isSynthFactoryPresetId } from "./factoryPresets.ts";
import {
  assertUserPresetLibraryPayload,
  INCOMPLETE_PATCH_MESSAGE,
  type UserPresetLibraryPayload,
} from "./libraryPayload.ts";
import { UserPresetError } from "./userPresetError.ts";

export const USER_PRESET_SCHEMA_VERSION = 1;
export const USER_PRESET_DEVICE_KIND = "synth";
export const USER_PRESET_NAME_MAX_LENGTH = 80;
/**
 * nextUserPresetRevision turns this into "2". Zero is not a valid revision.
 */
export const USER_PRESET_INITIAL_REVISION = "1";
/**
 * Accepts version 4 UUIDs in upper or lower case: the third group starts with 4 and the fourth
 * with 8, 9, a or b. Without a global flag, test() keeps no position between calls, so the pattern
 * can be shared.
 */
export const USER_PRESET_ID_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

/** A sound that the user saved, as the library and a preset file hold it. */
export interface UserPresetEnvelope {
  readonly id: string;
  /** Counts up in decimal whenever the preset is overwritten. */
  readonly revision: string;
  readonly deviceKind: typeof USER_PRESET_DEVICE_KIND;
  readonly schemaVersion: typeof USER_PRESET_SCHEMA_VERSION;
  readonly name: string;
  readonly category?: SynthFactoryPresetCategory;
  readonly createdAt: string;
  readonly updatedAt: string;
  /** What the sound was made from. */
  readonly lineage?: UserPresetLineage;
  readonly payload: UserPresetLibraryPayload;
}

/**
 * Both fields are optional, and an empty lineage is valid as well.
 */
export interface UserPresetLineage {
  readonly factoryPresetId?: string;
  readonly copiedFromUserPresetId?: string;
}

const userPresetId = z.string().regex(USER_PRESET_ID_PATTERN);

/** The shape alone, so that what a later version of the studio wrote is told apart from what is broken. */
export const userPresetEnvelopeSchema = z.strictObject({
  id: userPresetId,
  revision: z.string().regex(/^[1-9]\d*$/),
  deviceKind: z.string().min(1),
  schemaVersion: z.int(),
  name: z
    .string()
    .trim()
    .check(...textLength(1, USER_PRESET_NAME_MAX_LENGTH)),
  category: z.string().min(1).optional(),
  createdAt: z.iso.datetime(),
  updatedAt: z.iso.datetime(),
  lineage: z
    .strictObject({ factoryPresetId: z.string().min(1).optional(), copiedFromUserPresetId: userPresetId.optional() })
    .optional(),
  payload: z.strictObject({ patch: z.unknown().optional() }),
});

export function parseUserPresetEnvelope(value: unknown): UserPresetEnvelope {
  const parsed = userPresetEnvelopeSchema.safeParse(value);
  if (!parsed.success) {
    // Only the first problem that zod finds is reported, even if there are several.
    throw new UserPresetError("UNSUPPORTED_SCHEMA", parsed.error.issues[0]?.message ?? "Invalid user preset envelope.");
  }
  const { id, revision, deviceKind, schemaVersion, name, category, createdAt, updatedAt, lineage, payload } =
    parsed.data;
  // The schema lets through any non-empty device and any whole version number, so that these two
  // checks can name the value they refuse. They also narrow both fields to the literal types that
  // the envelope needs. A "sampler" preset with version 2 is reported as an unsupported device.
  if (deviceKind !== USER_PRESET_DEVICE_KIND) {
    throw new UserPresetError("UNSUPPORTED_DEVICE", `Unsupported user preset device kind: ${deviceKind}`);
  }
  if (schemaVersion !== USER_PRESET_SCHEMA_VERSION) {
    throw new UserPresetError("UNSUPPORTED_SCHEMA", `Unsupported user preset schema version: ${schemaVersion}`);
  }
  if (category !== undefined && !isSynthFactoryPresetCategory(category)) {
    throw new UserPresetError("UNSUPPORTED_CATEGORY", `Unsupported user preset category: ${category}`);
  }
  if (lineage?.factoryPresetId !== undefined && !isSynthFactoryPresetId(lineage.factoryPresetId)) {
    throw new UserPresetError("UNSUPPORTED_SCHEMA", `Unknown factory lineage id: ${lineage.factoryPresetId}`);
  }
  // The schema accepts a payload without a patch, so an empty payload is first refused here.
  if (!isCanonicalSynthPatch(payload.patch)) throw new UserPresetError("INVALID_PATCH", INCOMPLETE_PATCH_MESSAGE);
  // Normalizing brings a patch in the legacy version to the current one before its sample
  // references are judged. A project asset among them is refused, because the library keeps its
  // own copies.
  const checked = assertUserPresetLibraryPayload(normalizeSynthPatch(payload.patch));
  if (!checked.ok) throw new UserPresetError(checked.code, checked.message);
  // Optional fields are spread in only when present, so no key holds undefined.
  return {
    id,
    revision,
    deviceKind,
    schemaVersion,
    name,
    ...(category !== undefined && { category }),
    createdAt,
    updatedAt,
    ...(lineage && { lineage }),
    payload: checked.payload,
  };
}

export function isUserPresetId(id: unknown): id is string {
  return typeof id === "string" && USER_PRESET_ID_PATTERN.test(id);
}

export function normalizeUserPresetName(name: string): string {
  const trimmed = name.trim();
  // The limit applies after trimming and counts UTF-16 units, so an emoji can take up two of the
  // 80 or more.
  if (trimmed === "" || trimmed.length > USER_PRESET_NAME_MAX_LENGTH) {
    throw new UserPresetError("INVALID_NAME", `User preset name must be 1–${USER_PRESET_NAME_MAX_LENGTH} characters.`);
  }
  return trimmed;
}

export function nextUserPresetRevision(revision: string): string {
  const current = Number(revision);
  // The pattern is needed beside the number check, since Number("1e3") is a safe integer too.
  // Counting is numeric, so "9" is followed by "10".
  if (!/^[1-9]\d*$/.test(revision) || !Number.isSafeInteger(current)) {
    throw new UserPresetError("UNSUPPORTED_SCHEMA", `Invalid user preset revision: ${revision}`);
  }
  return String(current + 1);
}
