import type { AgentMutationTurn } from "@corvane/agent";
import { laneContext } from "@corvane/editors/automation";
import type { ProjectView } from "@corvane/page/project/read";
import type { AutomationLaneRecord, TrackRecord } from "@corvane/project-ops";
import { useMemo } from "react";
import { type ChangeGroupLookups, namesOfGone } from "../model/changeGroups.ts";
import { automationLaneTitle } from "../model/fieldLabels.ts";

const laneTitle = (lane: AutomationLaneRecord, track: TrackRecord | undefined): string =>
  automationLaneTitle(lane.target, laneContext(lane, track));

/** What the working project, and what is gone from it, is called in the review. */
export function useReviewLookups(
  { tracks, clips, automationLanes }: Pick<ProjectView, "tracks" | "clips" | "automationLanes">,
  turns: readonly AgentMutationTurn[],
): ChangeGroupLookups {
  return useMemo(
    () => ({
      names: new Map([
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
}
