/*
 * Measures a value's JSON text in UTF-8 bytes and refuses it when it is too large or can't be
 * written as JSON. Refusals are returned as failure objects and not thrown.
 */
import { type AudioEvidenceFailure, audioEvidenceFailure } from "./failure.ts";
import { AUDIO_EVIDENCE_MAX_RESULT_BYTES } from "./tables.ts";

export function validateAudioEvidencePayload(value: unknown): { ok: true; byteLength: number } | AudioEvidenceFailure {
  const byteLength = serializedAudioEvidenceByteLength(value);
  if (byteLength === null) {
    return audioEvidenceFailure("AUDIO_RESULT_INVALID", "Audio evidence result must be JSON serializable.");
  }
  // A result of exactly the maximum size still passes.
  if (byteLength > AUDIO_EVIDENCE_MAX_RESULT_BYTES) {
    return audioEvidenceFailure(
      "AUDIO_RESULT_TOO_LARGE",
      `Audio evidence result cannot exceed ${AUDIO_EVIDENCE_MAX_RESULT_BYTES} bytes.`,
    );
  }
  return { ok: true, byteLength };
}

/** The UTF-8 length of the value's JSON text, or null when it has none. */
export function serializedAudioEvidenceByteLength(value: unknown): number | null {
  const text = toJson(value);
  return text === undefined ? null : utf8Length(text);
}

/**
 * JSON.stringify throws on cycles and BigInt values but returns undefined for undefined itself or
 * a function; both ways end in the same answer here.
 */
function toJson(value: unknown): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    return undefined;
  }
}

/** Counted without encoding the text, since trimming a mix measures it again and again. */
function utf8Length(text: string): number {
  let length = 0;
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index);
    if (unit < 0x80) length += 1;
    else if (unit < 0x800) length += 2;
    else if (isHighSurrogate(unit) && isLowSurrogate(text.charCodeAt(index + 1))) {
      // A surrogate pair is one character of 4 bytes in two code units, so the second unit is
      // skipped. A high surrogate at the end of the text is compared with NaN, finds no partner
      // and counts 3.
      length += 4;
      index++;
    } else length += 3;
  }
  return length;
}

const isHighSurrogate = (unit: number) => unit >= 0xd800 && unit <= 0xdbff;
const isLowSurrogate = (unit: number) => unit >= 0xdc00 && unit <= 0xdfff;
