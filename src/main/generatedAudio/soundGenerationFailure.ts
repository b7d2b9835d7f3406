/*
 * Turns the outcome of a sound request into a result object, so that a failure comes back as a
 * value instead of a rejection. requestResult awaits the work it is given. A
 * SoundGenerationRequestError keeps its code and other details but gets the fixed message for that
 * code, while anything else is logged in reduced form and answered as INTERNAL.
 */
import type { GeneratedAudioJobResult } from "@corvane/agent";
import type { SoundGenerationError } from "@corvane/sound-catalog";

/** A failure that the page is told of. Of any other it learns only that there was one. */
export class SoundGenerationRequestError extends Error {
  override readonly name = "SoundGenerationRequestError";
  readonly details: SoundGenerationError;

  constructor(details: SoundGenerationError, options?: ErrorOptions) {
    super(details.message, options);
    this.details = details;
  }
}

export const cancelled = (): SoundGenerationRequestError =>
  new SoundGenerationRequestError({ code: "CANCELLED", message: "Sound generation cancelled", retryable: false });

const UNAVAILABLE = "Audio generation is temporarily unavailable.";
const FAILED = "Sound generation failed.";

/** What the hosted service or a generator writes is for the log. */
const PUBLIC_MESSAGES: Readonly<Record<SoundGenerationError["code"], string>> = {
  AUTH_REQUIRED: "Sign in to generate audio.",
  PROJECT_FORBIDDEN: "Audio generation is unavailable for this project.",
  RATE_LIMITED: "Audio generation is busy. Please try again.",
  CONTENT_REJECTED: "The audio request could not be processed.",
  PROVIDER_TIMEOUT: UNAVAILABLE,
  PROVIDER_UNAVAILABLE: UNAVAILABLE,
  PROVIDER_QUOTA_EXCEEDED: UNAVAILABLE,
  INVALID_PROVIDER_OUTPUT: "Generated audio was invalid. Please try again.",
  CANCELLED: "Sound generation cancelled.",
  PROVIDER_UNCONFIGURED: FAILED,
  INTERNAL: FAILED,
};

type Generated = Extract<GeneratedAudioJobResult, { ok: true }>["data"];

export async function requestResult(run: () => Promise<Generated>): Promise<GeneratedAudioJobResult> {
  try {
    // Awaited inside the try, so that a rejection ends in the catch just as a synchronous throw
    // from run does.
    return { ok: true, data: await run() };
  } catch (error) {
    if (error instanceof SoundGenerationRequestError) return { ok: false, error: publicRequestError(error) };
    console.error("[generated-audio] Request failed", unexpectedErrorDiagnostic(error));
    return { ok: false, error: { code: "INTERNAL", message: "Sound generation failed", retryable: false } };
  }
}

/**
 * The message stands after the spread and so replaces the one in details; the other fields pass
 * unchanged.
 */
const publicRequestError = ({ details }: SoundGenerationRequestError): SoundGenerationError => ({
  ...details,
  message: PUBLIC_MESSAGES[details.code],
});

/** The message may hold a path or the user's prompt. */
function unexpectedErrorDiagnostic(error: unknown): { errorClass: string; code?: string } {
  const { name, code } = error instanceof Error ? (error as NodeJS.ErrnoException) : {};
  // A name can be set to any text, so only one plain word ending in "Error" is logged: "TypeError"
  // passes, "Error: /home/x" becomes "UnknownError", as does a thrown value that is no Error.
  const errorClass = name && /^(?:[A-Za-z][A-Za-z0-9]*)?Error$/.test(name) ? name : "UnknownError";
  return { errorClass, ...(isErrorCode(code) && { code }) };
}

/**
 * Takes codes like "ENOENT", up to 64 characters; numbers and texts with spaces or small letters
 * are left out.
 */
const isErrorCode = (code: unknown): code is string => typeof code === "string" && /^[A-Z][A-Z0-9_]{0,63}$/.test(code);
