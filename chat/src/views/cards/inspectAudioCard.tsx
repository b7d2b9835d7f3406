/*
 * Shows audio evidence for data that passes the contract's check; the null otherwise makes
 * describeInspectResult call the result unavailable.
 */
import { isInspectAudioResultData } from "@corvane/agent-contracts";
import { AudioEvidenceDetails } from "./audio/AudioEvidenceDetails.tsx";
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const inspectAudioCard: ToolCallCardEntry = {
  tool: "inspect_audio",
  details: (data) => (isInspectAudioResultData(data) ? <AudioEvidenceDetails result={data} /> : null),
};
