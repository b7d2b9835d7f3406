/*
 * Sums up a read attachment in one line and adds audio details when the result holds an analysis.
 */
import { isInspectAudioResultData } from "@corvane/agent-contracts";
import { AudioEvidenceDetails } from "./audio/AudioEvidenceDetails.tsx";
import { summarizeAttachment } from "./audio/summarizeAttachment.ts";
import { recordOf } from "./resultData.ts";
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const readAttachmentCard: ToolCallCardEntry = {
  tool: "read_attachment",
  summarize: summarizeAttachment,
  details(data) {
    const analysis = recordOf(data)?.analysis;
    // The analysis is unknown data until the guard accepts it, and undefined leaves the line
    // alone.
    return isInspectAudioResultData(analysis) ? <AudioEvidenceDetails result={analysis} /> : undefined;
  },
};
