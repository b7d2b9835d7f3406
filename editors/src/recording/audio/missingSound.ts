import type { CommittedTake } from "@corvane/agent";

const CUT = "The recording broke off: sound that was played later is missing.";
const GAPS = "The recording has short gaps: the computer was too busy to take in all of the sound.";

/** What is to be said of a take that lacks sound. Gaps before `fromSeconds` don't matter: there the bar was counted. */
export function missingSound(capture: CommittedTake["capture"], fromSeconds = 0): string | null {
  const { isCut, missingFrames, lastGapSeconds = Number.POSITIVE_INFINITY } = capture;
  if (isCut) return CUT;
  return missingFrames > 0 && lastGapSeconds > fromSeconds ? GAPS : null;
}
