/*
 * Answers what automation a project or one track holds and, on request, what a new lane could
 * move. Nothing here waits, so the generation and the snapshot are read in one go and no second
 * generation check is needed. `trackId` narrows lanes, modes and targets alike, while `laneId`
 * narrows the lanes alone. An unknown track or lane comes back as a success with a warning, not as
 * a failure.
 */
import { inspectAutomationInputSchema } from "@corvane/agent-contracts";
import { listAutomationLanes, listAutomationTargets, summarizeAutomationLane } from "@corvane/editors/automation";
import { type AgentProjectSnapshot, isProjectTrack, listProjectTrackIds } from "@corvane/page/project/read";
import { type AutomationLaneRecord, collator, isAudioTrack, type TrackRecord } from "@corvane/project-ops";
import {
  DEFAULT_AUTOMATION_RECORDING_MODE,
  getParamSpecById,
  lookupParamSpec,
  type ParamSpec,
  pickDefined,
} from "@corvane/sound-catalog";
import type { z } from "zod";
import { defineClientTool } from "../clientTool.ts";
import { successToolResult } from "../results/inspectResult.ts";
import { inspectToolResults } from "../results/resultFamilies.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import { noteReadLanes } from "../runs/knownLanes.ts";
import { viewOf } from "../toolProjectState.ts";
import { adaptInspectToolRun, beginInspectTool, type InspectToolContext } from "./inspectCall.ts";

export const inspectAutomationToolEntry = defineClientTool({
  tool: "inspect_automation",
  run: adaptInspectToolRun(inspectAutomationInputSchema, runInspectAutomation),
  results: inspectToolResults,
});

export function runInspectAutomation(
  { trackId, laneId, includePoints = false, includeTargets }: z.infer<typeof inspectAutomationInputSchema>,
  context: InspectToolContext,
): ToolResultEnvelope {
  const { workingGeneration: projectRevision, envelopeBase } = beginInspectTool(context, "inspect.automation");
  const snapshot = context.port.getSnapshot();
  const view = viewOf(snapshot);
  const notFound = (message: string) => ({ warnings: [{ code: "ENTITY_NOT_FOUND", message }] });
  // Must come before the tracks are looked up below, which takes for granted that `trackId` names
  // one. This answer has no `mode` or `targets`, even when targets were asked for.
  if (trackId && !isProjectTrack(view, trackId)) {
    const nothing = { projectRevision, lanes: [], trackModes: [] };
    return successToolResult(nothing, envelopeBase, notFound(`Track not found: ${trackId}`));
  }

  const { lanes } = listAutomationLanes(view, { trackId });
  const wanted = laneId ? lanes.filter(({ lane }) => lane.id === laneId) : lanes;
  // Only lanes whose points go out in this answer are noted; a summary without points leaves the
  // note as it was.
  if (includePoints) {
    noteReadLanes(
      context,
      wanted.map(({ lane }) => lane),
    );
  }
  const tracks = (trackId ? [trackId] : listProjectTrackIds(view)).map((id) => snapshot.entities.tracks.get(id)!);
  const trackModes = tracks.map(({ id, automationMode = DEFAULT_AUTOMATION_RECORDING_MODE }) => ({
    trackId: id,
    mode: automationMode,
  }));
  const data = {
    projectRevision,
    lanes: wanted.map(({ lane }) => laneDigest(snapshot, lane, includePoints)),
    trackModes,
    ...(trackId && { mode: trackModes[0]?.mode }),
    ...(includeTargets && { targets: listTargets(tracks, !trackId) }),
  };
  // With both ids given, the lane is sought only among those listed for that track. Modes and
  // targets are answered even when it isn't found.
  const isMissing = Boolean(laneId) && wanted.length === 0;
  return successToolResult(data, envelopeBase, isMissing ? notFound(`Automation lane not found: ${laneId}`) : {});
}

/**
 * `beatRange` is left out for a lane without points, which has no start or end to tell. `mode` is
 * the one stored on the track, without the default that `trackModes` fills in. Points are copied,
 * so the answer shares no point object with the snapshot.
 */
function laneDigest(snapshot: AgentProjectSnapshot, lane: AutomationLaneRecord, includePoints: boolean) {
  const summary = summarizeAutomationLane(viewOf(snapshot), lane);
  const { laneId, trackId, targetId, enabled, pointCount, startBeat, endBeat, unit } = summary;
  return {
    laneId,
    trackId,
    targetId,
    enabled,
    pointCount,
    ...(pointCount > 0 && { beatRange: { startBeat, endBeat } }),
    unit,
    interpolation: (targetId && getParamSpecById(targetId)?.interpolation) || null,
    ...pickDefined({ mode: trackId ? snapshot.entities.tracks.get(trackId)?.automationMode : undefined }),
    ...(includePoints && { points: lane.points.map((point) => ({ ...point })) }),
  };
}

/** What a new lane could move. */
function listTargets(tracks: readonly TrackRecord[], withMaster: boolean) {
  const ofTracks = tracks.flatMap((track) =>
    listAutomationTargets(track, isAudioTrack(track) ? undefined : track.deviceKind).flatMap((option) => {
      const spec = lookupParamSpec(option.target, option);
      return spec ? [targetDigest(spec, track.id, option.group, option.label)] : [];
    }),
  );
  // master.gain belongs to no track, so it is offered only when no `trackId` was given, and its
  // own `trackId` is null.
  const master = withMaster && getParamSpecById("master.gain");
  const targets = master ? [...ofTracks, targetDigest(master, null, "Master", "Master Gain")] : ofTracks;
  // The same parameter of several tracks ends up side by side, ordered by track id. Sorting in
  // place is fine because the array was made in this function.
  return targets.sort(
    (a, b) =>
      collator.compare(a.targetId, b.targetId) || collator.compare(a.trackId ?? "master", b.trackId ?? "master"),
  );
}

const targetDigest = (
  { targetId, displayName, unit, interpolation }: ParamSpec,
  trackId: string | null,
  group: string,
  label: string,
) => ({ targetId, displayName, unit, interpolation, trackId, group, label });
