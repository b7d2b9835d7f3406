import {
  type AutomationLaneRecord,
  type EntitySnapshots,
  findAutomationLane,
  findLaneByTarget,
  guardedLane,
  valuesEqual,
  withLastingTarget,
} from "@corvane/project-ops";
import { restorePoints } from "../automation/mergedPoints.ts";
import { LANE_GROUPS, unchangedSince } from "./fieldGroups.ts";
import { planEntities, type RestoreStep, type Wanted } from "./planEntities.ts";
import { threeWay } from "./threeWay.ts";

export function planLanes(
  { live, from, to, tally }: RestoreStep,
  trackIds: ReadonlySet<string>,
): Wanted<AutomationLaneRecord> {
  const lanesOf = (side: EntitySnapshots) =>
    Object.values(side.automationLanes).map((lane) => guardedLane(lane, tracksThen(side)));
  // A track that the step didn't touch was then as it is now.
  const tracksThen = (side: EntitySnapshots) => [...Object.values(side.tracks), ...live.tracks];
  // Others had made the same lane, and its points have gone into theirs.
  const joined = lanesOf(from).filter(
    (lane) => !to.automationLanes[lane.id] && !findAutomationLane(live, lane.id) && findLaneByTarget(live, lane),
  );
  tally.skipped += joined.length;
  return planEntities<AutomationLaneRecord>(
    {
      live: (live.automationLanes ?? []).map((lane) => guardedLane(lane, live.tracks)),
      from: lanesOf(from),
      to: lanesOf(to),
      isAsRecorded: (current, recorded) => unchangedSince(current, recorded, LANE_GROUPS),
      merge: (current, expected, target) =>
        threeWay(current, ...besideOthersPoints(current, expected, target), LANE_GROUPS, tally),
      recreate: ({ id, trackId }) => {
        const hasTrack = trackId === null || trackIds.has(trackId);
        if (hasTrack) tally.restored += 1;
        else tally.skipped += 1;
        return hasTrack ? withLastingTarget(to.automationLanes[id]!, tracksThen(to)) : undefined;
      },
    },
    tally,
  );
}

/** The step on either side as if the points that others have drawn since had been there, so that they stay. */
function besideOthersPoints(
  current: AutomationLaneRecord,
  expected: AutomationLaneRecord,
  target: AutomationLaneRecord,
) {
  const points = restorePoints(current.points, expected.points, target.points);
  if (valuesEqual(points, current.points)) return [expected, target] as const;
  return [
    { ...expected, points: current.points },
    { ...target, points },
  ] as const;
}
