import type { AudioEvidenceErrorCode } from "./tables.ts";

interface AudioEvidenceError {
  code: AudioEvidenceErrorCode;
  message: string;
  retryable: boolean;
}

export interface AudioEvidenceFailure {
  ok: false;
  error: AudioEvidenceError;
}

/** The same call would fail again: these failures lie in the request or in the result, not in the moment. */
export function audioEvidenceFailure(code: AudioEvidenceErrorCode, message: string): AudioEvidenceFailure {
  return { ok: false, error: { code, message, retryable: false } };
}
