/*
 * Puts the result of an inspecting tool into words and shows it as one row.
 */
import { describeInspectResult, type InspectPresentation } from "./describeInspectResult.ts";
import { ToolCardRow } from "./ToolCardRow.tsx";
import type { ToolCallResult } from "./toolCardOutcome.ts";

interface InspectToolCardProps extends ToolCallResult {
  readonly presentation: InspectPresentation;
  readonly toolCallId: string;
}

/** What the agent looked at. */
export function InspectToolCard({ presentation, toolCallId: _, ...call }: InspectToolCardProps) {
  const outcome = describeInspectResult(presentation, call);
  // Only a success has details; the check also narrows the type, so the field can be read.
  const details = outcome.kind === "success" ? outcome.details : undefined;
  return <ToolCardRow tool={presentation.tool} outcome={outcome} details={details} />;
}
