import type { AutomationLaneRecord } from "../records.ts";

/** The sound catalog has the form of a lane, which is always written whole. */
const LANE_FIELDS = {
  id: "identity",
  trackId: "identity",
  target: "content",
  points: "content",
  enabled: "content",
} as const satisfies { readonly [Field in keyof Required<AutomationLaneRecord>]: "identity" | "content" };

export const LANE_CONTENT = (Object.keys(LANE_FIELDS) as (keyof AutomationLaneRecord)[]).filter(
  (field) => LANE_FIELDS[field] === "content",
);
