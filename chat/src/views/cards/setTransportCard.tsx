/*
 * Passes a transport call to its card, with the call id renamed and the input left out.
 */
import { TransportToolCard } from "./TransportToolCard.tsx";
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const setTransportCard: ToolCallCardEntry = {
  tool: "set_transport",
  Card: ({ part: { callId, input: _, ...call } }) => <TransportToolCard toolCallId={callId} {...call} />,
};
