// The project's lanes in the words of a report.
import {
  type LanesView,
  listMasterAutomationLaneIds,
  listProjectTrackIds,
  listTrackAutomationLaneIds,
} from "@corvane/page/project/read";
import { type AutomationLaneRecord, collator } from "@corvane/project-ops";
import { type AutomationPoint, lookupParamSpec, type ParamSpecUnit } from "@corvane/sound-catalog";
import { effectKindOfAutomationTarget } from "./automationTargetKey.ts";
import { isLaneEnabled } from "./findLanes.ts";

interface AutomationPointsSummary {
  readonly pointCount: number;
  /**
   * Absent, like endBeat, when the lane has no points.
   */
  readonly startBeat?: number;
  readonly endBeat?: number;
}

interface AutomationLaneSummary extends AutomationPointsSummary {
  readonly laneId: string;
  readonly trackId: string | null;
  readonly trackName: string | null;
  readonly targetId: string | null;
  readonly targetLabel: string;
  readonly unit: ParamSpecUnit | null;
  readonly enabled: boolean;
}

interface ListedLane {
  readonly lane: AutomationLaneRecord;
}

/**
 * The points need not be in order, since the ends are found by minimum and maximum: points at
 * beats 4, 1 and 9 give a count of 3, a start of 1 and an end of 9.
 */
export function summarizeAutomationPoints(points: readonly AutomationPoint[]): AutomationPointsSummary {
  // Math.min and Math.max of nothing give Infinity and -Infinity, which must not reach a report as
  // beats.
  if (points.length === 0) return { pointCount: 0 };
  const beats = points.map(({ timeBeats }) => timeBeats);
  return { pointCount: points.length, startBeat: Math.min(...beats), endBeat: Math.max(...beats) };
}

export function summarizeAutomationLane(view: LanesView, lane: AutomationLaneRecord): AutomationLaneSummary {
  // A lane without a track, or one whose track the view doesn't hold, still gets a summary; its
  // trackName is then null.
  const track = lane.trackId === null ? undefined : view.entities.tracks.get(lane.trackId);
  const effectKind = effectKindOfAutomationTarget(lane.target, track?.effects);
  // Without a spec the lane is still summarized: targetId and unit become null and the label is
  // "Automation".
  const spec = lookupParamSpec(lane.target, { effectKind, deviceKind: track?.deviceKind });
  return {
    laneId: lane.id,
    trackId: lane.trackId,
    trackName: track?.name ?? null,
    targetId: spec?.targetId ?? null,
    targetLabel: spec?.displayName ?? "Automation",
    unit: spec?.unit ?? null,
    enabled: isLaneEnabled(lane),
    ...summarizeAutomationPoints(lane.points),
  };
}

export const listTrackAutomationLanes = (view: LanesView, trackId: string): readonly ListedLane[] =>
  lanesById(view, listTrackAutomationLaneIds(view, trackId));

export const listMasterAutomationLanes = (view: LanesView): readonly ListedLane[] =>
  lanesById(view, listMasterAutomationLaneIds(view));

interface AutomationLaneFilter {
  readonly trackId?: string;
  readonly trackName?: string;
}

/** Track by track. The master's lanes come last, unless certain tracks are meant. */
export function listAutomationLanes(
  view: LanesView,
  { trackId, trackName }: AutomationLaneFilter = {},
): { readonly lanes: readonly ListedLane[] } {
  if (!view.projectId) return { lanes: [] };
  // Given both filters, a track must match both. Names are compared whole and with their case, and
  // an empty string counts as no filter.
  const trackIds = listProjectTrackIds(view).filter(
    (id) => (!trackId || id === trackId) && (!trackName || view.entities.tracks.get(id)!.name === trackName),
  );
  const lanes = trackIds.flatMap((id) => listTrackAutomationLanes(view, id));
  return { lanes: trackId || trackName ? lanes : [...lanes, ...listMasterAutomationLanes(view)] };
}

/**
 * Sorting by id with the shared collator keeps the order independent of how the view stores the
 * lanes, and toSorted leaves the given list as it was. Each id must have its lane in the view,
 * because the lookup isn't checked.
 */
const lanesById = ({ entities }: LanesView, ids: readonly string[]): readonly ListedLane[] =>
  ids.toSorted(collator.compare).map((id) => ({ lane: entities.automationLanes.get(id)! }));
