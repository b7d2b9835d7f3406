/*
 * Builds the tables from which the review names tracks, clips and automation lanes and finds the
 * track a clip or lane belongs to. They are derived anew whenever the project's maps or the turns
 * are new objects, then compared with the tables returned last. If nothing in them differs, the
 * earlier object is returned, so that whatever is memoised on it isn't computed again.
 */
import type { AgentMutationTurn } from "@corvane/agent";
import { laneContext } from "@corvane/editors/automation";
import { keepSameMap } from "@corvane/page/project/core";
import type { ProjectView } from "@corvane/page/project/read";
import type { AutomationLaneRecord, TrackRecord } from "@corvane/project-ops";
import { useMemo } from "react";
import { type ChangeGroupLookups, namesOfGone } from "../model/changeGroups.ts";
import { automationLaneTitle } from "../model/fieldLabels.ts";
import { useKept } from "./useKept.ts";

const laneTitle = (lane: AutomationLaneRecord, track: TrackRecord | undefined): string =>
  automationLaneTitle(lane.target, laneContext(lane, track));

/** What the working project, and what is gone from it, is called in the review. */
export function useReviewLookups(
  { tracks, clips, automationLanes }: Pick<ProjectView, "tracks" | "clips" | "automationLanes">,
  turns: readonly AgentMutationTurn[],
): ChangeGroupLookups {
  // In a Map a later entry replaces an earlier one with the same key, so what exists now comes
  // last: a track t1 that is listed as deleted but is back in the project gets its present name
  // under track:t1.
  const lookups = useMemo(
    () => ({
      names: new Map([
        ...turns
          .flatMap(({ deletedSince = [] }) => deletedSince)
          .map(({ entityType, entityId, deletedName = "" }) => [`${entityType}:${entityId}`, deletedName] as const),
        ...namesOfGone(turns.flatMap(({ mutations }) => mutations)),
        ...[...tracks.values()].map(({ id, name }) => [`track:${id}`, name] as const),
        ...[...clips.values()].map(({ id, name }) => [`clip:${id}`, name] as const),
        ...[...automationLanes.values()].map(
          (lane) => [`automation_lane:${lane.id}`, laneTitle(lane, tracks.get(lane.trackId ?? ""))] as const,
        ),
      ]),
      clipTrackById: new Map([...clips.values()].map(({ id, trackId }) => [id, trackId])),
      automationTrackById: new Map([...automationLanes.values()].map(({ id, trackId }) => [id, trackId ?? null])),
    }),
    [tracks, clips, automationLanes, turns],
  );
  return useKept(lookups, keepSameLookups);
}

/**
 * All or nothing: if one of the three maps differs, the new object is returned whole. On the first
 * call there is no earlier one to keep.
 */
function keepSameLookups(before: ChangeGroupLookups | undefined, now: ChangeGroupLookups): ChangeGroupLookups {
  const isSame =
    keepSameMap(before?.names, now.names) === before?.names &&
    keepSameMap(before?.clipTrackById, now.clipTrackById) === before?.clipTrackById &&
    keepSameMap(before?.automationTrackById, now.automationTrackById) === before?.automationTrackById;
  return before && isSame ? before : now;
}
