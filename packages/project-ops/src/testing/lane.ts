import type { AutomationLaneRecord } from "../records.ts";

/** A lane with a point on every beat, from the first on. */
export function testLane(id: string, target: AutomationLaneRecord["target"], ...values: number[]) {
  return {
    id,
    trackId: target.kind === "master" ? null : target.trackId,
    target,
    points: values.map((value, timeBeats) => ({ timeBeats, value })),
  } satisfies AutomationLaneRecord;
}
