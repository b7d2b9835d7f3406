/*
 * Tests writing a preset file and reading it back, and the refusals on both sides. The reading
 * cases start from the JSON form that json() builds, the writing cases from the typed form that
 * file() builds. Valid defaults let each row show only what it breaks, and the expected message
 * tells apart failures that share a code.
 */
import { expect, test } from "vitest";
import { encodeBase64 } from "./base64.ts";
import { embedded, envelope, hashA, hashB, patchPlaying, projectAsset } from "./testing/userPresets.ts";
import type { UserPresetEnvelope } from "./userPresetEnvelope.ts";
import { parseRavoPresetFile, serializeRavoPresetFile, type UserPresetFile } from "./userPresetFile.ts";

/**
 * Chosen for their base64 form, "+/+/AQ==", which contains both characters that differ in the
 * URL-safe alphabet and also needs padding.
 */
const bytes = new Uint8Array([251, 255, 191, 1]);
const blob = { contentHash: hashA, byteLength: 4, mediaType: "audio/wav", bytes };

const playing = (...samples: Parameters<typeof patchPlaying>) =>
  envelope({ payload: { patch: patchPlaying(...samples) } });

const file = (envelope: UserPresetEnvelope, ...blobs: UserPresetFile["blobs"]): UserPresetFile => ({
  format: "ravo.userPreset.file",
  formatVersion: 1,
  envelope,
  blobs,
});

test("what is written reads back the same", () => {
  // More bytes than fit into one call's arguments.
  const long = Uint8Array.from({ length: 200_001 }, (_, index) => index * 7);
  // Values wrap at 256 when stored in the array: index 37 gives 259, which is kept as 3.
  const longBlob = { contentHash: hashB, byteLength: long.length, mediaType: "audio/flac", bytes: long };
  // The three files have no sample, one blob shared by both oscillators, and two blobs whose order
  // differs from that of the oscillators. The order of the blobs must be kept.
  for (const preset of [
    file(playing()),
    file(playing(embedded(hashA), embedded(hashA)), blob),
    file(playing(embedded(hashB, long.length, "audio/flac"), embedded(hashA)), blob, longBlob),
  ]) {
    expect(parseRavoPresetFile(JSON.parse(serializeRavoPresetFile(preset)))).toStrictEqual(preset);
  }
});

/**
 * The first argument replaces top-level fields and comes last, so it can replace the blobs too.
 * The second changes fields of the single blob.
 */
const json = (changes: object = {}, blobChanges: object = {}) => ({
  ...file(playing(embedded(hashA))),
  blobs: [
    { contentHash: hashA, byteLength: 4, mediaType: "audio/wav", dataBase64: encodeBase64(bytes), ...blobChanges },
  ],
  ...changes,
});

// The same four bytes in standard base64, in the URL-safe alphabet without padding, and with
// whitespace scattered through it.
test.each(["+/+/AQ==", "-_-_AQ", " -_-\n_AQ = "])("base64 as %j", (dataBase64) => {
  expect(parseRavoPresetFile(json({}, { dataBase64 })).blobs).toEqual([blob]);
});

const schema = expect.any(String);
const tooLarge = "Embedded user-preset samples must be ≤ 2097152 bytes.";
const wrongLength = "Imported sample blob length did not match the file header.";

// Some rows have two faults to pin the order of the checks. Version 2 is reported before the null
// envelope, and the project asset before the blob of 3e6 bytes. The blob of 2097153 bytes is
// refused for its size although its text isn't base64, so the size is checked before decoding.
// With an allowed size, the same text counts as a wrong length.
test.each<[string, string, object]>([
  ["UNSUPPORTED_SCHEMA", schema, json({ formatVersion: "1" })],
  ["UNSUPPORTED_SCHEMA", schema, json({ formatVersion: 2, blobs: Array(3).fill(json().blobs[0]) })],
  ["UNSUPPORTED_SCHEMA", schema, json({}, { dataBase64: "" })],
  ["UNSUPPORTED_SCHEMA", "Unsupported user preset file version: 2", json({ formatVersion: 2, envelope: null })],
  ["PROJECT_ASSET_UNSUPPORTED", schema, json({ envelope: playing(projectAsset(hashA)) }, { byteLength: 3e6 })],
  ["INVALID_PATCH", tooLarge, json({}, { byteLength: 2097153, dataBase64: "*" })],
  ["INVALID_PATCH", wrongLength, json({}, { byteLength: 5 })],
  ["INVALID_PATCH", wrongLength, json({}, { dataBase64: "*" })],
  ["INVALID_PATCH", "User preset file blobs must match the embedded sample references.", json({ envelope: playing() })],
])("a file is refused: %s, %s", (code, message, value) => {
  expect(() => parseRavoPresetFile(value)).toThrow(expect.objectContaining({ code, message }));
});

// The media type with a trailing space shows that the comparison is exact. In the last row
// subarray(1) leaves three bytes under a stated length of four.
test.each<[string, string, UserPresetFile]>([
  [
    "UNSUPPORTED_SCHEMA",
    `Conflicting embedded sample references share content hash ${hashA}.`,
    file(playing(embedded(hashA), embedded(hashA, 5)), blob),
  ],
  ["UNSUPPORTED_SCHEMA", "User preset file has duplicate sample blobs.", file(playing(embedded(hashA)), blob, blob)],
  ["NOT_FOUND", `Missing sample blob ${hashB} in the user preset file.`, file(playing(embedded(hashB)), blob)],
  [
    "INVALID_PATCH",
    `Sample blob metadata did not match embedded sample reference ${hashA}.`,
    file(playing(embedded(hashA, 4, "audio/wav ")), blob),
  ],
  [
    "INVALID_PATCH",
    "Exported sample blob length did not match the library row.",
    file(playing(embedded(hashA)), { ...blob, bytes: bytes.subarray(1) }),
  ],
])("nothing is written: %s, %s", (code, message, preset) => {
  expect(() => serializeRavoPresetFile(preset)).toThrow(expect.objectContaining({ code, message }));
});
