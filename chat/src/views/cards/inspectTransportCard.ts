/*
 * Tells whether playback runs, and adds its readiness when that is a string: "playing, ready".
 */
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const inspectTransportCard: ToolCallCardEntry = {
  tool: "inspect_transport",
  summarize({ isPlaying, playbackReadiness }) {
    const state = isPlaying === true ? "playing" : "stopped";
    return typeof playbackReadiness === "string" ? `${state}, ${playbackReadiness}` : state;
  },
};
