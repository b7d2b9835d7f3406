import type { SidecarOfflineAnalysisFinding } from "@corvane/agent/audioEngine";
import { AUDIO_EVIDENCE_THRESHOLDS, type SignalEvidence } from "@corvane/agent-contracts";

/** A likely fault in the sound, such as clipping. */
export type SignalFinding = Omit<SidecarOfflineAnalysisFinding, "tap">;

const { clippedSampleAbsolute, dcOffsetAbsolute, silenceActivityRatio, negativeCorrelation, tailActivityRatio } =
  AUDIO_EVIDENCE_THRESHOLDS;

/**
 * With a tail, sound at its very end means that it was cut off. Without one, the music may simply go on after the
 * range.
 */
export function findFaults(evidence: SignalEvidence, hasTail: boolean): SignalFinding[] {
  const { clippedSamples, dcOffset, activity, stereo } = evidence;
  const findings: SignalFinding[] = [];
  function check(code: SignalFinding["code"], measuredValue: number, threshold: number, isFault: boolean) {
    if (isFault) findings.push({ code, measuredValue, threshold });
  }
  const clipped = clippedSamples.value;
  check("CLIPPING_DETECTED", clipped, clippedSampleAbsolute, clipped >= clippedSampleAbsolute);
  const offset = Math.max(Math.abs(dcOffset.left), Math.abs(dcOffset.right));
  check("DC_OFFSET_DETECTED", offset, dcOffsetAbsolute, offset >= dcOffsetAbsolute);
  const active = activity.active.value;
  check("SILENCE_DETECTED", active, silenceActivityRatio, active < silenceActivityRatio);
  const correlation = stereo.correlation.value ?? 1;
  check("NEGATIVE_CORRELATION_DETECTED", correlation, negativeCorrelation, correlation <= negativeCorrelation);
  const tail = activity.tail.value;
  check("TAIL_CUT_AT_CEILING", tail, tailActivityRatio, hasTail && tail >= tailActivityRatio);
  return findings;
}
