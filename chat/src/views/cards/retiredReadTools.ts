/*
 * Gets track and clip keys out of the results of retired read tools, with or without an envelope
 * around them.
 */
import type { RetiredToolName } from "@corvane/agent-contracts";
import { clipKeyOf, envelopeOf, listOf, type ResultData, recordOf, trackKeyOf } from "./resultData.ts";
import type { ActivityEntities } from "./toolCallCard.ts";

/** Some of them answered with an envelope, some without. */
export const retiredToolData = (output: unknown): ResultData =>
  recordOf(envelopeOf(output)?.data) ?? recordOf(output) ?? {};

export function retiredToolEntities(tool: RetiredToolName, output: unknown): ActivityEntities {
  const data = retiredToolData(output);
  if (tool === "read_track") return { trackKeys: [trackKeyOf(data)] };
  // The clip may sit under `clip` or be the data itself: a missing `clip` gives no key, and the
  // second attempt runs.
  if (tool === "read_clip") return { clipKeys: [clipKeyOf(data.clip) ?? clipKeyOf(data)] };
  return { trackKeys: listOf(data.tracks).map(trackKeyOf), clipKeys: listOf(data.clips).map(clipKeyOf) };
}
