/*
 * Sends a generation request with the user's token and turns the answer into checked audio bytes.
 * The body is read under a size limit, parsed, matched against the schema and the kind asked for,
 * and lastly verified with a base64 decoder and a SHA-256 digest. Error answers take a path of
 * their own with a smaller limit.
 */
import { createHash } from "node:crypto";
import {
  isRecord,
  type SoundGenerationHttpSuccess,
  type SoundGenerationOutput,
  soundGenerationBoundsFor,
  soundGenerationFailureEnvelopeSchema,
  soundGenerationHttpSuccessSchema,
  verifySoundGenerationHttpSuccess,
} from "@corvane/sound-catalog";
import type { AssetApiClient } from "../assets/index.ts";
import type { GeneratedAudioOrder } from "./generatedAudioJob.ts";
import { SoundGenerationRequestError } from "./soundGenerationFailure.ts";

const ERROR_BODY_LIMIT_BYTES = 64 * 1024;

/** Has the hosted service generate a sound, and checks what it answers. */
export async function fetchGeneratedAudio(
  apiClient: Pick<AssetApiClient, "getApiBaseUrl" | "getAuthToken">,
  { generationKind, request }: Pick<GeneratedAudioOrder, "generationKind" | "request">,
  signal: AbortSignal,
): Promise<SoundGenerationOutput> {
  const authToken = apiClient.getAuthToken();
  if (!authToken) throw new Error("Nobody is signed in");
  const route = generationKind === "one_shot" ? "one-shot" : "audio-track";
  const response = await fetch(`${apiClient.getApiBaseUrl()}/agent/sound-generation/${route}`, {
    method: "POST",
    headers: { "Content-Type": "application/json", Authorization: `Bearer ${authToken}` },
    body: JSON.stringify(request),
    signal,
  });
  if (!response.ok) throw await failureOf(response);
  const text = await readBoundedBody(response, soundGenerationBoundsFor(generationKind).maxWireBytes);
  const answer = soundGenerationHttpSuccessSchema.parse(parseSuccess(text));
  // An answer can fit the schema and still be of the other kind.
  if (answer.kind !== generationKind) throw malformed();
  return verify(answer);
}

async function failureOf(response: Response): Promise<Error> {
  const failure = soundGenerationFailureEnvelopeSchema.safeParse(
    parseJson(await readBoundedBody(response, ERROR_BODY_LIMIT_BYTES)),
  );
  // A well-formed envelope keeps the service's own error. Otherwise the status is all that is
  // told.
  if (failure.success) return new SoundGenerationRequestError(failure.data.error);
  return new Error(`Sound generation failed (${response.status})`);
}

/** Stops as soon as there is more than the limit. */
export async function readBoundedBody(response: Response, limit: number): Promise<string> {
  const declared = response.headers.get("content-length");
  // Refuses early by the header: with a limit of 65536, "65536" passes, while "65537" and "-1"
  // don't. A missing header passes, and the count below decides.
  if (declared !== null && !(/^\d+$/.test(declared) && Number(declared) <= limit)) {
    await response.body?.cancel();
    throw overLimit();
  }
  const chunks: Uint8Array[] = [];
  let byteLength = 0;
  // Leaving the loop cancels the rest.
  for await (const chunk of response.body ?? []) {
    // Counts what really arrives, since the header may be missing or differ from the decoded
    // length.
    byteLength += chunk.length;
    if (byteLength > limit) throw overLimit();
    chunks.push(chunk);
  }
  // Decoded in one piece, so a character split between two chunks stays whole. Bytes that aren't
  // UTF-8 throw instead of being replaced.
  return new TextDecoder("utf-8", { fatal: true }).decode(Buffer.concat(chunks));
}

function verify(answer: SoundGenerationHttpSuccess): SoundGenerationOutput {
  const verification = verifySoundGenerationHttpSuccess(answer, {
    decodeBase64: (text) => Buffer.from(text, "base64"),
    sha256Hex: (bytes) => createHash("sha256").update(bytes).digest("hex"),
  });
  if (!verification.ok) throw new Error("Malformed generation response");
  return verification.value;
}

const AUDIO_FIELD = '"encodedAudioBase64":"';

/** Without the audio, which is copied as it stands: to parse ten million letters would hold up everybody else. */
function parseSuccess(text: string): unknown {
  // If the field is missing, indexOf gives -1 and start falls one short of the field's length,
  // which isPlain detects.
  const start = text.indexOf(AUDIO_FIELD) + AUDIO_FIELD.length;
  const end = text.indexOf('"', start);
  const encodedAudioBase64 = text.slice(start, end);
  // A backslash means that the raw text may differ from its value, or that the quote found is an
  // escaped one. Such text is parsed whole, as is text with a space after the colon.
  const isPlain = start >= AUDIO_FIELD.length && end >= start && !encodedAudioBase64.includes("\\");
  if (!isPlain) return parseJson(text);
  // For {"a":1,"encodedAudioBase64":"QUJD"} the parser sees the same object with nothing between
  // the last quotes, and QUJD is put back afterwards.
  const rest = parseJson(text.slice(0, start) + text.slice(end));
  return isRecord(rest) ? { ...rest, encodedAudioBase64 } : rest;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // The parser's own message quotes the text.
    throw malformed();
  }
}

const malformed = () => new Error("Malformed sound generation response");
const overLimit = () => new Error("Sound generation response exceeded the wire limit");
