import { clipKeyOf, envelopeOf, listOf, type ResultData, recordOf, trackKeyOf } from "./resultData.ts";
import type { ActivityEntities } from "./toolCallCard.ts";

/** The agent has them no more, but old chats hold their calls. */
const RETIRED_READ_TOOLS = ["read_arrangement", "read_clip", "read_track"] as const;
export type RetiredReadTool = (typeof RETIRED_READ_TOOLS)[number];

export const isRetiredReadTool = (name: string): name is RetiredReadTool =>
  (RETIRED_READ_TOOLS as readonly string[]).includes(name);

/** Some of them answered with an envelope, some without. */
export const retiredToolData = (output: unknown): ResultData =>
  recordOf(envelopeOf(output)?.data) ?? recordOf(output) ?? {};

export function retiredToolEntities(tool: RetiredReadTool, output: unknown): ActivityEntities {
  const data = retiredToolData(output);
  if (tool === "read_track") return { trackKeys: [trackKeyOf(data)] };
  if (tool === "read_clip") return { clipKeys: [clipKeyOf(data.clip) ?? clipKeyOf(data)] };
  return { trackKeys: listOf(data.tracks).map(trackKeyOf), clipKeys: listOf(data.clips).map(clipKeyOf) };
}
