/*
 * Turns an inspect call into what its card shows. Whatever readToolCall finds to be no success
 * goes back unchanged; a success gets a summary line and, where the presentation offers them,
 * details.
 */
import type { ReactNode } from "react";
import { finiteNumber, recordOf } from "./resultData.ts";
import type { ToolCallCardEntry } from "./toolCallCard.ts";
import {
  readToolCall,
  type ToolCallResult,
  type ToolCardNames,
  type ToolCardOutcome,
  type ToolResultSummary,
  unavailableLine,
  warningTextOf,
} from "./toolCardOutcome.ts";

export interface InspectPresentation extends ToolCardNames, Pick<ToolCallCardEntry, "summarize" | "details"> {}

interface InspectResult extends ToolResultSummary {
  /** In place of the summary. */
  readonly details?: ReactNode;
}

export function describeInspectResult(
  presentation: InspectPresentation,
  call: ToolCallResult,
): ToolCardOutcome<InspectResult> {
  const { label, summarize } = presentation;
  const outcome = readToolCall(presentation, call);
  if (outcome.kind !== "success") return outcome;
  const { envelope } = outcome;
  const details = presentation.details?.(envelope.data);
  // Null means the presentation's details turned this data down, while undefined means there are
  // none to show. Keep the check strict, or each tool without details would lose its summary.
  if (details === null) return unavailableLine(label);
  const summary = summaryOf(envelope.data, summarize);
  return { kind: "success", label, summary, warningText: warningTextOf(envelope), details };
}

function summaryOf(value: unknown, summarize: InspectPresentation["summarize"]): string {
  const data = recordOf(value);
  if (!data) return "no data";
  // The tool's own summary wins, and it is asked only once the data is known to be a record.
  if (summarize) return summarize(data);
  const revision = finiteNumber(data.projectRevision);
  return revision === undefined ? "ok" : `rev ${revision}`;
}
