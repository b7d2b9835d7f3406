/*
 * Counts the inspected tracks for the summary and hands on one key per track as entities.
 */
import { countOf, listOf, trackKeyOf } from "./resultData.ts";
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const inspectTracksCard: ToolCallCardEntry = {
  tool: "inspect_tracks",
  summarize: ({ tracks }) => countOf(listOf(tracks).length, "track"),
  entities: ({ tracks }) => ({ trackKeys: listOf(tracks).map(trackKeyOf) }),
};
