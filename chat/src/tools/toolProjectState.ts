/*
 * Turns the agent's snapshot of the open project into the form that the operation engine reads.
 * Tracks come from the project's listing, and the ids of clips and automation lanes are gathered
 * from the tracks, with the master's lanes after them. Each record is then copied field by field
 * or spread, so the result has objects of its own at the top level, while nested values such as
 * effects stay shared with the snapshot.
 */
import {
  type AgentProjectSnapshot,
  listMasterAutomationLaneIds,
  listProjectTracks,
  listTrackAutomationLaneIds,
  listTrackClipIds,
} from "@corvane/page/project/read";
import {
  type ClipRecord,
  decodeEntityVersion,
  type EngineProjectSnapshot,
  entityVersion,
  type TrackRecord,
} from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";

/** The open project in the operation engine's form: where names are looked up, and operations are tried first. */
export function buildToolProjectState(snapshot: AgentProjectSnapshot): EngineProjectSnapshot {
  // Revision 0 stands in until one is confirmed, and the result carries the same number twice, at
  // the top and inside "project".
  const { projectId, confirmedRevision: revision = 0, activeCompositionSettings: settings } = snapshot;
  const { quantization, loopStart, loopEnd, loopEnabled, masterVolumeDb } = snapshot;
  const listed = listProjectTracks(snapshot as Parameters<typeof listProjectTracks>[0]);
  // A set, so a clip that is listed more than once is still converted once.
  const clipIds = new Set(listed.flatMap(({ id }) => listTrackClipIds(viewOf(snapshot), id)));
  const laneIds = [
    ...listed.flatMap(({ id }) => listTrackAutomationLaneIds(viewOf(snapshot), id)),
    ...listMasterAutomationLaneIds(viewOf(snapshot)),
  ];
  return {
    projectId,
    revision,
    project: {
      id: projectId,
      name: snapshot.projectName ?? "",
      revision,
      ...pickDefined({
        tempo: settings?.tempo,
        key: settings?.selectedKey || undefined,
        scale: settings?.selectedScale || undefined,
        timeSignature: settings?.timeSignature || undefined,
        quantization,
        loopStart,
        loopEnd,
        loopEnabled,
        masterVolumeDb,
      }),
    },
    tracks: listed.map((track, index) => toToolTrack(track, index, projectId)).sort(byPlace),
    clips: Array.from(clipIds, (id) => toClipDigest(snapshot.entities.clips.get(id) as ClipRecord)),
    automationLanes: laneIds.map((id) => ({ ...snapshot.entities.automationLanes.get(id)! })),
  };
}

/** The readers of the project's lists want no more than what the agent's snapshot has. */
export const viewOf = (snapshot: AgentProjectSnapshot) =>
  snapshot as unknown as Parameters<typeof listTrackAutomationLaneIds>[0];

/**
 * Fills what the engine's form needs: a missing script becomes empty, a version that can't be
 * decoded becomes version 0, and the two recording flags are true only for a real true. A track
 * without a finite "orderIndex" takes its place in the listing, which is why the caller maps
 * before it sorts.
 */
function toToolTrack(track: TrackRecord, index: number, projectId: string): TrackRecord {
  const { id, name, ravoscript, version, orderIndex, recordArmed, monitorEnabled, deviceKind } = track;
  const { presetId, instrumentId, trackKind, colorIndex, volume, pan, muted, solo } = track;
  const { effects, instrumentSource, automationMode } = track;
  return {
    id,
    name,
    projectId,
    deviceKind,
    ravoscript: ravoscript ?? "",
    version: decodeEntityVersion(version) ?? entityVersion(0),
    orderIndex: Number.isFinite(orderIndex) ? orderIndex : index,
    recordArmed: recordArmed === true,
    monitorEnabled: monitorEnabled === true,
    ...pickDefined({ presetId, instrumentId, trackKind, colorIndex, volume, pan, muted, solo }),
    ...pickDefined({ effects, instrumentSource, automationMode }),
  };
}

/**
 * Equal places are settled by id, so the order doesn't hang on the listing: tracks "b" and "a",
 * both at 2, come out as "a", "b".
 */
const byPlace = (a: TrackRecord, b: TrackRecord): number =>
  a.orderIndex - b.orderIndex || (a.id < b.id ? -1 : a.id > b.id ? 1 : 0);

/** A clip as the tools know it, and tell it. */
export const toClipDigest = (clip: ClipRecord): ClipRecord => {
  const { id, trackId, name, ravoscript, version, startBeat, lengthBeats, contentOffsetBeats, asset, audioState } =
    clip;
  return {
    id,
    trackId,
    name,
    ravoscript,
    version,
    startBeat,
    lengthBeats,
    contentOffsetBeats,
    ...pickDefined({ asset, audioState }),
  };
};
