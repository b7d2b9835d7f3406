/*
 * Lays out a measured sound as text. describeAudioEvidence makes the varying sentences from the
 * result, while the notes on later edits and on not hearing are fixed here and appear for each
 * result. Lines then shows each group of sentences under its heading.
 */
import type { AudioEvidenceResult, SignalEvidenceWithOptionalEstimates } from "@corvane/agent-contracts";
import { useMemo } from "react";
import { describeAudioEvidence } from "./describeAudioEvidence.ts";

interface AudioEvidenceDetailsProps {
  readonly result: AudioEvidenceResult<SignalEvidenceWithOptionalEstimates>;
}

/** What was measured of a sound. It says twice that nobody has listened. */
export function AudioEvidenceDetails({ result }: AudioEvidenceDetailsProps) {
  // The sentences are built anew only when another result object arrives, not on each render of
  // the parent.
  const { target, range, cache, evidenceTier, measurements, estimates, warnings } = useMemo(
    () => describeAudioEvidence(result),
    [result],
  );
  return (
    <div className="audio-evidence">
      <p>
        <b>{target}</b> · {range} · cache {cache}
      </p>
      <p>{evidenceTier}</p>
      <p>
        Captured project state at analysis start; later edits do not relabel this result. Inspect again for current
        state.
      </p>
      <Lines heading="Measurements" isStrong lines={measurements} />
      <Lines heading="Estimates (applicability and confidence shown)" lines={estimates} />
      <Lines heading="Objective warnings" lines={warnings} />
      <p>Analyzed audio; did not hear audio.</p>
    </div>
  );
}

interface LinesProps {
  readonly heading: string;
  readonly isStrong?: boolean;
  readonly lines: readonly string[];
}

function Lines({ heading, isStrong = false, lines }: LinesProps) {
  // Without lines the heading goes too, so a sound without warnings shows no empty "Objective
  // warnings".
  if (lines.length === 0) return null;
  return (
    <>
      <p>{isStrong ? <b>{heading}</b> : heading}</p>
      <ul>
        {lines.map((line, index) => (
          <li key={index}>{line}</li>
        ))}
      </ul>
    </>
  );
}
