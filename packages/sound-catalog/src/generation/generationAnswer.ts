/*
 * Checks a service answer that carries audio as base64 and turns it into bytes. The schema covers
 * the form of the answer and the limits of its kind. The verification then goes from the cheap
 * checks to the costly one: capability, bounds, and last the decoding with a comparison of length
 * and digest. It gives back either the output or an error value, and the first check that fails
 * decides the message. Decoding and hashing come from the caller, so this code is not tied to one
 * runtime.
 */
import { z } from "zod";
import { textLength } from "../textLength.ts";
import {
  AUDIO_TRACK_SOUND_GENERATION_MAX_ENCODED_AUDIO_BASE64_CHARS,
  SOUND_GENERATION_BOUNDS,
} from "./generationBounds.ts";
import type { SoundGenerationError } from "./generationError.ts";
import {
  capabilityIdForSoundGenerationKind,
  SOUND_GENERATION_CAPABILITY_IDS,
  soundGenerationKindSchema,
} from "./generationKinds.ts";

/** The service's answer that carries a generated sound. */
export const soundGenerationHttpSuccessSchema = z
  .strictObject({
    version: z.literal(1),
    kind: soundGenerationKindSchema,
    capability: z.enum(Object.values(SOUND_GENERATION_CAPABILITY_IDS)),
    encodedMediaType: z.literal("audio/wav"),
    byteLength: z.int().positive(),
    sha256: z.string().regex(/^[0-9a-f]{64}$/),
    encodedAudioBase64: z.string().check(...textLength(1, AUDIO_TRACK_SOUND_GENERATION_MAX_ENCODED_AUDIO_BASE64_CHARS)),
    provider: z.string().check(...textLength(1, 128)),
    model: z.string().check(...textLength(1, 256)),
    seed: z.int().optional(),
  })
  .superRefine(({ kind, capability, byteLength, encodedAudioBase64 }, context) => {
    const refuse = (field: string, message: string) =>
      context.addIssue({ code: "custom", path: [field], message: `${message} for kind ${kind}` });
    const expected = capabilityIdForSoundGenerationKind(kind);
    // The field's own check allows the length of an audio track, the largest there is. The lower
    // one-shot limit is applied only here: 2796205 characters pass the field and fail against
    // 2796204. The three checks are independent, so one answer can collect several issues.
    const { maxOutputBytes, maxEncodedAudioBase64Chars } = SOUND_GENERATION_BOUNDS[kind];
    if (capability !== expected) refuse("capability", `capability must be ${expected}`);
    if (byteLength > maxOutputBytes) refuse("byteLength", `byteLength exceeds ${maxOutputBytes}`);
    if (encodedAudioBase64.length > maxEncodedAudioBase64Chars) {
      refuse("encodedAudioBase64", `encodedAudioBase64 exceeds ${maxEncodedAudioBase64Chars}`);
    }
  });

export type SoundGenerationHttpSuccess = z.infer<typeof soundGenerationHttpSuccessSchema>;

/**
 * What remains of an answer once verified: the base64 text and the stated length give way to the
 * bytes themselves.
 */
export interface SoundGenerationOutput
  extends Pick<SoundGenerationHttpSuccess, "kind" | "capability" | "encodedMediaType" | "provider" | "model" | "seed"> {
  readonly bytes: Uint8Array;
  readonly sha256: string;
}

/**
 * Supplied by the caller. `decodeBase64` may throw on bad input, since the verification catches
 * it.
 */
export interface SoundGenerationDecoder {
  decodeBase64(text: string): Uint8Array;
  /** In lower-case hexadecimal. */
  sha256Hex(bytes: Uint8Array): string;
}

type SoundGenerationVerification =
  | { readonly ok: true; readonly value: SoundGenerationOutput }
  | { readonly ok: false; readonly error: SoundGenerationError };

/** The audio of an answer, once it is what the answer says it is. Never throws. */
export function verifySoundGenerationHttpSuccess(
  answer: SoundGenerationHttpSuccess,
  decoder: SoundGenerationDecoder,
): SoundGenerationVerification {
  const { kind, capability, encodedMediaType, provider, model, seed } = answer;
  if (capability !== capabilityIdForSoundGenerationKind(kind))
    return refusal("Generation capability does not match kind");
  // Has to come before decoding, so that a text over the limit is turned away without the work and
  // memory of decoding it.
  if (!isWithinBounds(answer)) return refusal("Generation response output bounds are invalid");
  const output = decodeVerified(answer, decoder);
  if (!output) return refusal("Generation response output bytes failed verification");
  // The seed is spread in only when present, so the key is absent rather than `undefined`.
  // Comparing with `undefined` keeps a seed of 0.
  return {
    ok: true,
    value: { kind, capability, encodedMediaType, ...output, provider, model, ...(seed !== undefined && { seed }) },
  };
}

/**
 * Repeats limits of the schema because the parameter's type alone doesn't prove that the answer
 * was parsed. `Number.isSafeInteger` turns away fractions and `NaN`.
 */
function isWithinBounds({ kind, encodedMediaType, encodedAudioBase64, byteLength }: SoundGenerationHttpSuccess) {
  const { maxOutputBytes, maxEncodedAudioBase64Chars } = SOUND_GENERATION_BOUNDS[kind];
  return (
    encodedMediaType === "audio/wav" &&
    encodedAudioBase64.length > 0 &&
    encodedAudioBase64.length <= maxEncodedAudioBase64Chars &&
    Number.isSafeInteger(byteLength) &&
    byteLength > 0 &&
    byteLength <= maxOutputBytes
  );
}

function decodeVerified(
  { encodedAudioBase64, byteLength, sha256 }: SoundGenerationHttpSuccess,
  decoder: SoundGenerationDecoder,
): Pick<SoundGenerationOutput, "bytes" | "sha256"> | undefined {
  try {
    const bytes = decoder.decodeBase64(encodedAudioBase64);
    const digest = decoder.sha256Hex(bytes);
    // The length check matters at the limit: 2796204 characters without padding decode to 2097153
    // bytes, one more than a one-shot may have, while `byteLength` is already known to be within
    // bounds. The digest is compared as text, so upper-case hexadecimal would not match.
    return bytes.length === byteLength && digest === sha256 ? { bytes, sha256: digest } : undefined;
  } catch {
    // A strict decoder throws at broken base64, which is one more way for the bytes to be wrong.
    return undefined;
  }
}

/**
 * Every refusal has the same code and is marked as not retryable; only the message tells the
 * checks apart.
 */
function refusal(message: string): SoundGenerationVerification {
  return { ok: false, error: { code: "INVALID_PROVIDER_OUTPUT", message, retryable: false } };
}
