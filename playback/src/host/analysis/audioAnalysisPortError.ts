/*
 * Turns the audio host's refusals into errors with fixed codes and wording, so that a caller never
 * sees the host's own message. The mapping also decides whether a retry makes sense, and a busy
 * host adds how long to wait first.
 */
import type { AudioHostError } from "@corvane/agent";
import type { AudioEvidenceErrorCode } from "@corvane/agent-contracts";

interface AudioAnalysisRetry {
  /**
   * Left out, it counts as false: an error asks for a retry only where the thrower says so.
   */
  retryable?: boolean;
  retryAfterMs?: number;
}

/** Why a sound couldn't be measured. */
export class AudioAnalysisPortError extends Error {
  override readonly name = "AudioAnalysisPortError";
  readonly code: AudioEvidenceErrorCode;
  readonly retryable: boolean;
  readonly retryAfterMs?: number;

  constructor(
    code: AudioEvidenceErrorCode,
    message: string,
    { retryable = false, retryAfterMs }: AudioAnalysisRetry = {},
  ) {
    super(message);
    this.code = code;
    this.retryable = retryable;
    this.retryAfterMs = retryAfterMs;
  }
}

/**
 * Also the pause that the port falls back on when a busy error names none.
 */
export const BUSY_RETRY_MS = 500;

/** The host's own words are for the log, not for the one who asked. */
export function toAudioAnalysisPortError({
  code,
  recoverable,
}: Pick<AudioHostError, "code" | "recoverable">): AudioAnalysisPortError {
  switch (code) {
    case "AUDIO_ENGINE_BUSY":
      return new AudioAnalysisPortError("AUDIO_ENGINE_BUSY", "Audio analysis is busy.", {
        retryable: true,
        retryAfterMs: BUSY_RETRY_MS,
      });
    case "AUDIO_ANALYSIS_CANCELED":
      return audioAnalysisCanceled();
    default:
      // Codes without a case of their own end here, and keep only the host's word on whether a
      // retry may help.
      return new AudioAnalysisPortError("AUDIO_ANALYSIS_FAILED", "Audio analysis failed.", {
        retryable: recoverable === true,
      });
  }
}

export function audioAnalysisCanceled(): AudioAnalysisPortError {
  return new AudioAnalysisPortError("AUDIO_ANALYSIS_CANCELED", "Audio analysis was canceled.");
}
