/*
 * Checks the byte count of a value's JSON text against Node's own count, and the size limit on
 * both sides of its edge.
 */
import { expect, it } from "vitest";
import { serializedAudioEvidenceByteLength, validateAudioEvidencePayload } from "./payloadSize.ts";

it("counts the bytes of the JSON text as UTF-8", () => {
  // The values cover characters of two, three and four bytes, and half a surrogate pair, which
  // JSON.stringify writes as an ASCII escape.
  for (const value of ["é", "😀", "\ud800", { name: "Bässe – 低音", list: [1.5, null, "a\n"] }]) {
    expect(serializedAudioEvidenceByteLength(value)).toBe(Buffer.byteLength(JSON.stringify(value)));
  }
  const cycle: Record<string, unknown> = {};
  // JSON.stringify throws on an object that contains itself, and the result must be null, not an
  // error.
  cycle.self = cycle;
  expect(serializedAudioEvidenceByteLength(cycle)).toBeNull();
  expect(serializedAudioEvidenceByteLength(undefined)).toBeNull();
});

it("refuses a result above 64 KiB or without a JSON text", () => {
  // The two quotation marks of the JSON text count too, so 65534 letters make exactly 65536 bytes.
  expect(validateAudioEvidencePayload("x".repeat(65534))).toEqual({ ok: true, byteLength: 65536 });
  expect(validateAudioEvidencePayload("x".repeat(65535))).toEqual({
    ok: false,
    error: {
      code: "AUDIO_RESULT_TOO_LARGE",
      message: "Audio evidence result cannot exceed 65536 bytes.",
      retryable: false,
    },
  });
  expect(validateAudioEvidencePayload(undefined)).toMatchObject({
    error: { code: "AUDIO_RESULT_INVALID", message: "Audio evidence result must be JSON serializable." },
  });
});
