/*
 * Offers an agent a read of playback, recording and engine readiness that needs no input.
 */
import { z } from "zod";
import { defineTool } from "../toolKit.ts";

/**
 * Strict and empty: {} passes, and an object with any key fails.
 */
export const inspectTransportInputSchema = z.strictObject({});

export const inspectTransportTool = defineTool({
  name: "inspect_transport",
  order: 60,
  strategy: "unqueued",
  writes: "none",
  card: { kind: "inspect", label: "Inspect transport", progress: "Inspecting transport" },
  inputSchema: inspectTransportInputSchema,
  description: "Read playback, recording and engine readiness. This never changes the transport.",
});
