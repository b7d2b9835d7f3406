/*
 * Decides whether a span of audio is allowed, and returns the reason for a refusal as a failure
 * value. A project range is judged by its beats first and then goes on to the seconds check, which
 * tests sign and order, then length, then, where asked, the absolute end. The first fault found is
 * the one returned.
 */
import { type AudioEvidenceFailure, audioEvidenceFailure } from "./failure.ts";
import { isFiniteNumber } from "./records.ts";
import { AUDIO_EVIDENCE_MAX_ABSOLUTE_END_SECONDS, AUDIO_EVIDENCE_MAX_RANGE_SECONDS } from "./tables.ts";

export interface AudioEvidenceSecondsRange {
  startSeconds: number;
  endSeconds: number;
}

export interface AudioEvidenceBeatRange extends AudioEvidenceSecondsRange {
  startBeat: number;
  endBeat: number;
}

/** A window of exactly the longest length comes out longer by a rounding error: (424.4 + 600) - 424.4 > 600. */
export const AUDIO_EVIDENCE_RANGE_SLACK_SECONDS = 1e-6;

export function validateAudioEvidenceSecondsRange(
  { startSeconds, endSeconds }: AudioEvidenceSecondsRange,
  { absoluteEnd }: { absoluteEnd: boolean },
): { ok: true } | AudioEvidenceFailure {
  // Has to come before the limits: comparisons with NaN are false, so a NaN bound would count as
  // neither too long nor too late.
  if (!isRange(startSeconds, endSeconds)) return invalidRange();
  if (endSeconds - startSeconds > AUDIO_EVIDENCE_MAX_RANGE_SECONDS + AUDIO_EVIDENCE_RANGE_SLACK_SECONDS) {
    return audioEvidenceFailure(
      "AUDIO_RANGE_TOO_LONG",
      `Audio evidence range cannot exceed ${AUDIO_EVIDENCE_MAX_RANGE_SECONDS} seconds.`,
    );
  }
  // The slack covers the length only: here an end of 1800 passes and 1800.5 doesn't.
  if (absoluteEnd && endSeconds > AUDIO_EVIDENCE_MAX_ABSOLUTE_END_SECONDS) {
    return audioEvidenceFailure(
      "AUDIO_RANGE_TOO_LONG",
      `Audio evidence cannot render beyond ${AUDIO_EVIDENCE_MAX_ABSOLUTE_END_SECONDS} seconds.`,
    );
  }
  return { ok: true };
}

/** The check for a range of the project, whose beats and seconds name the same span. */
export function validateAudioEvidenceBeatRange(range: AudioEvidenceBeatRange): { ok: true } | AudioEvidenceFailure {
  if (!isRange(range.startBeat, range.endBeat)) return invalidRange();
  return validateAudioEvidenceSecondsRange(range, { absoluteEnd: true });
}

/**
 * An empty span fails too: beats 4 to 4 are refused, since the end must lie after the start.
 */
function isRange(start: unknown, end: unknown): boolean {
  return isFiniteNumber(start) && isFiniteNumber(end) && start >= 0 && end > start;
}

function invalidRange(): AudioEvidenceFailure {
  return audioEvidenceFailure(
    "AUDIO_RANGE_INVALID",
    "Audio evidence range must be finite, nonnegative, and increasing.",
  );
}
