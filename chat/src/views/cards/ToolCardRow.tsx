import "./cards.css";
import type { ReactNode } from "react";
import { ActivityStatusRow } from "../transcript/activity/ActivityStatusRow.tsx";
import type { ToolCardOutcome, ToolResultSummary } from "./toolCardOutcome.ts";

interface ToolCardRowProps {
  readonly tool: string;
  readonly outcome: ToolCardOutcome<ToolResultSummary>;
  /** Of a success, in place of its summary. */
  readonly details?: ReactNode;
  readonly defaultExpanded?: boolean;
}

/** One call of a tool. */
export function ToolCardRow({ tool, outcome, details, defaultExpanded = false }: ToolCardRowProps) {
  const testId = `tool-card-${tool}`;
  if (outcome.kind === "loading") return <ActivityStatusRow testId={testId} status="running" summary={outcome.text} />;
  if (outcome.kind === "line") {
    const { status, text } = outcome;
    return <ActivityStatusRow testId={testId} status={status} summary={text} details={outcome.details} />;
  }
  return (
    <ActivityStatusRow
      // A row decides only once whether it is open, and this one may have got something to show since.
      key={defaultExpanded ? "open" : "closed"}
      testId={testId}
      status="completed"
      summary={`${outcome.label} complete`}
      details={details ?? <ToolResultLine result={outcome} />}
      defaultExpanded={defaultExpanded}
    />
  );
}

/** "Edit tracks: 2 tracks (Bass, Keys) · revertable" */
export const ToolResultLine = ({ result }: { readonly result: ToolResultSummary }) => (
  <div>
    <b>{result.label}:</b> {result.summary}
    {result.warningText}
    {result.revertText}
  </div>
);
