/*
 * Tests both gates an answer passes: the schema, which names the offending field, and the
 * verification, which returns a result with the decoded audio or an error. One valid one-shot
 * answer is the base, and each case changes a few of its fields. The decoder is built from `atob`
 * and Node's hash.
 */
import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import {
  type SoundGenerationDecoder,
  type SoundGenerationHttpSuccess,
  soundGenerationHttpSuccessSchema,
  verifySoundGenerationHttpSuccess,
} from "./generationAnswer.ts";

const sha256Hex = (bytes: Uint8Array) => createHash("sha256").update(bytes).digest("hex");
const decoder: SoundGenerationDecoder = {
  decodeBase64: (text) => Uint8Array.from(atob(text), (unit) => unit.charCodeAt(0)),
  sha256Hex,
};

/**
 * Not a real WAV file: verification compares length and digest and does not parse the audio.
 */
const bytes = new TextEncoder().encode("RIFF, or so it says");
const answer: SoundGenerationHttpSuccess = {
  version: 1,
  kind: "one_shot",
  capability: "sound_generation.one_shot",
  encodedMediaType: "audio/wav",
  byteLength: bytes.length,
  sha256: sha256Hex(bytes),
  encodedAudioBase64: btoa(String.fromCharCode(...bytes)),
  provider: "someone",
  model: "something",
};

test("an answer is refused where it exceeds its kind, at the field that does", () => {
  const issues = (changed: Partial<SoundGenerationHttpSuccess>) =>
    soundGenerationHttpSuccessSchema
      .safeParse({ ...answer, ...changed })
      .error?.issues.map(({ path, message }) => [path.join("."), message]);
  expect(issues({})).toBeUndefined();
  expect(issues({ kind: "sample" })).toEqual([
    ["capability", "capability must be sound_generation.audio_track for kind sample"],
  ]);
  // Both values are one above the one-shot limit yet far below that of audio tracks, so it is the
  // rule for the kind that refuses them.
  expect(issues({ byteLength: 2097153, encodedAudioBase64: "A".repeat(2796205) })).toEqual([
    ["byteLength", "byteLength exceeds 2097152 for kind one_shot"],
    ["encodedAudioBase64", "encodedAudioBase64 exceeds 2796204 for kind one_shot"],
  ]);
});

test("a verified answer gives its audio, and a seed only when it had one", () => {
  const { version, byteLength, encodedAudioBase64, ...facts } = answer;
  // `toStrictEqual` tells a missing key from one set to `undefined`, so this also proves that no
  // `seed` key is added.
  expect(verifySoundGenerationHttpSuccess(answer, decoder)).toStrictEqual({ ok: true, value: { ...facts, bytes } });
  // A seed of 0 is falsy but real, and has to survive.
  expect(verifySoundGenerationHttpSuccess({ ...answer, seed: 0 }, decoder)).toMatchObject({ value: { seed: 0 } });
});

// The first case also has a `byteLength` of 0, which shows that the capability is checked before
// the bounds.
test.each<[string, Partial<SoundGenerationHttpSuccess>]>([
  ["Generation capability does not match kind", { kind: "loop", byteLength: 0 }],
  ["Generation response output bounds are invalid", { byteLength: 1.5, sha256: "" }],
  ["Generation response output bytes failed verification", { byteLength: bytes.length + 1 }],
  ["Generation response output bytes failed verification", { sha256: sha256Hex(new Uint8Array(1)) }],
  // `atob` throws here.
  ["Generation response output bytes failed verification", { encodedAudioBase64: "*" }],
])("%s", (message, changed) => {
  expect(verifySoundGenerationHttpSuccess({ ...answer, ...changed }, decoder)).toStrictEqual({
    ok: false,
    error: { code: "INVALID_PROVIDER_OUTPUT", message, retryable: false },
  });
});
