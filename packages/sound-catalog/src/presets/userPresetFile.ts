/*
 * Writes a preset and its samples as one JSON text, with the bytes in base64, and reads that form
 * back from parsed JSON. Both directions check that the blobs match the references in the
 * envelope, that each blob has its stated length and that none is above the size limit. Reading
 * goes from the outside in: file shape, format version, envelope, single blobs, then the blobs as
 * a set.
 */
import { z } from "zod";
import { decodeBase64, encodeBase64 } from "./base64.ts";
import {
  SAMPLE_TOO_LARGE_MESSAGE,
  USER_PRESET_EMBEDDED_CONTENT_HASH_PATTERN,
  USER_PRESET_MAX_EMBEDDED_BLOBS,
  USER_PRESET_MAX_EMBEDDED_BYTES,
} from "./libraryPayload.ts";
import { assertBlobSetMatchesEnvelope, type UserPresetFileBlob } from "./presetFileBlobs.ts";
import { parseUserPresetEnvelope, type UserPresetEnvelope } from "./userPresetEnvelope.ts";
import { UserPresetError } from "./userPresetError.ts";

export const USER_PRESET_FILE_FORMAT = "ravo.userPreset.file";
export const USER_PRESET_FILE_FORMAT_VERSION = 1;

/** A preset on its way between two libraries, with the samples that it plays. */
export interface UserPresetFile {
  readonly format: typeof USER_PRESET_FILE_FORMAT;
  readonly formatVersion: typeof USER_PRESET_FILE_FORMAT_VERSION;
  readonly envelope: UserPresetEnvelope;
  readonly blobs: readonly UserPresetFileBlob[];
}

/**
 * An empty sample is refused, as its length must be positive. The media type is trimmed here,
 * before it is compared with the reference in the patch.
 */
export const blobJsonSchema = z.strictObject({
  contentHash: z.string().regex(USER_PRESET_EMBEDDED_CONTENT_HASH_PATTERN),
  byteLength: z.int().positive(),
  mediaType: z.string().trim().min(1),
  dataBase64: z.string().min(1),
});

/**
 * The version may be any whole number and the envelope anything at all, so that a file of another
 * version is refused by its number and not for its envelope.
 */
export const fileJsonSchema = z.strictObject({
  format: z.literal(USER_PRESET_FILE_FORMAT),
  formatVersion: z.int(),
  envelope: z.unknown(),
  blobs: z.array(blobJsonSchema).max(USER_PRESET_MAX_EMBEDDED_BLOBS),
});

export function serializeRavoPresetFile({ envelope, blobs }: UserPresetFile): string {
  // Runs before any encoding, so a mismatch is found without converting samples. The envelope
  // itself is written as given and not parsed again.
  assertBlobSetMatchesEnvelope(envelope, blobs);
  return JSON.stringify({
    format: USER_PRESET_FILE_FORMAT,
    formatVersion: USER_PRESET_FILE_FORMAT_VERSION,
    envelope,
    blobs: blobs.map(({ contentHash, byteLength, mediaType, bytes }) => {
      if (bytes.length !== byteLength) {
        throw new UserPresetError("INVALID_PATCH", "Exported sample blob length did not match the library row.");
      }
      // The lengths are known to be equal by now, so this limits the real bytes as well as the
      // stated number.
      assertBlobSize(byteLength);
      return { contentHash, byteLength, mediaType, dataBase64: encodeBase64(bytes) };
    }),
  });
}

/** From parsed JSON. That each blob has the hash it claims is for the library to verify. */
export function parseRavoPresetFile(value: unknown): UserPresetFile {
  const parsed = fileJsonSchema.safeParse(value);
  if (!parsed.success) {
    throw new UserPresetError("UNSUPPORTED_SCHEMA", parsed.error.issues[0]?.message ?? "Invalid user preset file.");
  }
  const { format, formatVersion } = parsed.data;
  if (formatVersion !== USER_PRESET_FILE_FORMAT_VERSION) {
    throw new UserPresetError("UNSUPPORTED_SCHEMA", `Unsupported user preset file version: ${formatVersion}`);
  }
  const envelope = parseUserPresetEnvelope(parsed.data.envelope);
  const blobs = parsed.data.blobs.map(({ dataBase64, ...blob }): UserPresetFileBlob => {
    // Checking the stated length first means that a blob declared too large is never decoded.
    assertBlobSize(blob.byteLength);
    const bytes = decodeBase64(dataBase64);
    // When decoding gives no bytes, the optional chaining yields undefined, which equals no
    // length. Text that can't be decoded therefore ends in the same error as a wrong length.
    if (bytes?.length !== blob.byteLength) {
      throw new UserPresetError("INVALID_PATCH", "Imported sample blob length did not match the file header.");
    }
    return { ...blob, bytes };
  });
  // This compares only the stated facts, which the loop above has already tied to the decoded
  // bytes.
  assertBlobSetMatchesEnvelope(envelope, blobs);
  return { format, formatVersion, envelope, blobs };
}

function assertBlobSize(byteLength: number): void {
  // A sample of exactly the maximum size is allowed.
  if (byteLength > USER_PRESET_MAX_EMBEDDED_BYTES) throw new UserPresetError("INVALID_PATCH", SAMPLE_TOO_LARGE_MESSAGE);
}
