// What an undo will probably do, to be shown before the store has worked out what it really does.

import {
  type AskedRestore,
  type HistoryRestoreRequest,
  hasOnlyMoved,
  isKeptStep,
  planRestoreRequest,
} from "@corvane/agent";
import type {
  AutomationLaneRecord,
  ClipRecord,
  EngineProjectSnapshot,
  ProjectMetadataRecord,
  ProjectOperation,
  TrackRecord,
} from "@corvane/project-ops";
import { pageLogger } from "../../log/pageLogger.ts";
import type { IntentPatch } from "../core/changeIntent.ts";
import { previewClipPatchFromOps } from "../core/commands/previewClipPatch.ts";
import type { AcceptedWorkingState } from "../core/projection/acceptedWorkingState.ts";
import { acceptedSessionState, type ProjectSession } from "../core/projectSession.ts";

export function planOptimisticRestore(session: ProjectSession, asked: AskedRestore): IntentPatch {
  const accepted = acceptedSessionState(session);
  const bases = asked.bases.flatMap((basis) => (isKeptStep(basis) ? [] : basis));
  const request = { ...asked, bases };
  if (!accepted || bases.length < asked.bases.length || isOnMissingTracks(request, accepted)) return {};
  try {
    return intentFromRestoreOps(planRestoreRequest(request, snapshotOf(session.projectId, accepted, request)).ops);
  } catch (error) {
    pageLogger.debug("[projectClient] an undo can't be shown before it is done", error);
    return {};
  }
}

/** A track comes back with the store's answer, and its clips with it: before that, there is nowhere to show them. */
function isOnMissingTracks({ bases }: HistoryRestoreRequest, { tracks, clips }: AcceptedWorkingState): boolean {
  return bases.every(
    ({ before, after }) =>
      !(before.project || after.project) &&
      [before, after]
        .flatMap((side) => Object.values(side.clips))
        .every(({ id, trackId }) => !tracks.has(trackId) && !clips.has(id)) &&
      // Their order, too, is the store's to say.
      Object.keys({ ...before.tracks, ...after.tracks }).every(
        (id) => !tracks.has(id) || hasOnlyMoved(before.tracks[id], after.tracks[id]),
      ),
  );
}

function snapshotOf(
  projectId: string,
  accepted: AcceptedWorkingState,
  request: HistoryRestoreRequest,
): EngineProjectSnapshot {
  const { confirmedRevision: revision, metadata, trackOrder, tracks, automationLanes } = accepted;
  return {
    projectId,
    revision,
    project: metadata ?? { id: projectId, name: "", revision },
    tracks: trackOrder.flatMap((id) => tracks.get(id) ?? []),
    clips: clipsAround(request, accepted),
    automationLanes: [...automationLanes.values()],
  };
}

/** Those on the tracks that the steps have touched: in a long song, looking at all of them takes longer than the rest. */
function clipsAround({ bases }: HistoryRestoreRequest, { clips, clipsByTrack }: AcceptedWorkingState): ClipRecord[] {
  const sides = bases.flatMap(({ before, after }) => [before, after]);
  // Another tempo or meter reaches every clip.
  if (sides.some(({ project }) => project)) return [...clips.values()];
  const trackIds = sides.flatMap((side) => [
    ...Object.keys(side.tracks),
    ...Object.values(side.clips).flatMap(({ id, trackId }) => [trackId, clips.get(id)?.trackId ?? trackId]),
  ]);
  return [...new Set(trackIds)].flatMap((id) =>
    (clipsByTrack.get(id) ?? []).flatMap((clipId) => clips.get(clipId) ?? []),
  );
}

export function intentFromRestoreOps(operations: readonly ProjectOperation[]): IntentPatch {
  const tracks: Record<string, Partial<TrackRecord>> = {};
  const automationLanes: Record<string, Partial<AutomationLaneRecord>> = {};
  let metadata: Partial<ProjectMetadataRecord> = {};
  for (const operation of operations) {
    if (operation.type === "track.update") {
      const { version, instrumentId, presetId, ...updates } = operation.updates;
      tracks[operation.trackId] = {
        ...tracks[operation.trackId],
        ...(updates as Partial<TrackRecord>),
        ...(presetId && { presetId }),
      };
    } else if (operation.type === "automation.lane.setEnabled") {
      // A fader's move that has switched it off is undone with it: its track would play at its own level until then.
      automationLanes[operation.laneId] = { enabled: operation.enabled };
    } else if (operation.type === "project.update") {
      const { name, description, tags, ...settings } = operation.updates;
      metadata = { ...metadata, ...settings };
    }
  }
  return {
    clips: previewClipPatchFromOps(operations),
    tracks,
    ...(Object.keys(automationLanes).length > 0 && { automationLanes }),
    ...(Object.keys(metadata).length > 0 && { metadata }),
  };
}
