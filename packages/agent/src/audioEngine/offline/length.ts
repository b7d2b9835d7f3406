import { AUDIO_EVIDENCE_RANGE_SLACK_SECONDS } from "@corvane/agent-contracts";

/** Whether a length breaks its limit. One worked out from a range may be a rounding error longer than the range is. */
export function isLongerThan(seconds: number, maxSeconds: number): boolean {
  return seconds > maxSeconds + AUDIO_EVIDENCE_RANGE_SLACK_SECONDS;
}
