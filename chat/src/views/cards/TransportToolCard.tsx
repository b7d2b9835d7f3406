import { describeTransportResult } from "./describeTransportResult.ts";
import { ToolCardRow } from "./ToolCardRow.tsx";
import type { ToolCallResult } from "./toolCardOutcome.ts";

interface TransportToolCardProps extends ToolCallResult {
  readonly toolCallId: string;
}

/** What the agent did to the playback, and what came of it. */
export const TransportToolCard = ({ toolCallId: _, ...call }: TransportToolCardProps) => (
  <ToolCardRow tool="set_transport" outcome={describeTransportResult(call)} />
);
