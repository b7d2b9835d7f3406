// What belongs to the open project, and in which order. An id in a list counts only once, and only when its entity exists
// and says the same: for a moment, a list may be ahead of the entities or behind them.

import type { AutomationLaneRecord, ClipRecord, TrackRecord } from "@corvane/project-ops";
import type { AppView } from "../../../appState/appView.ts";
import type { ProjectEntities, ProjectLists } from "../../../appState/projectView.ts";

export interface TracksView {
  /** Empty when no project is open. */
  readonly projectId: string;
  readonly entities: Pick<ProjectEntities, "tracks">;
  readonly lists: Pick<ProjectLists, "tracksByProject">;
}

export interface ClipsView extends TracksView {
  readonly entities: Pick<ProjectEntities, "tracks" | "clips">;
  readonly lists: Pick<ProjectLists, "tracksByProject" | "clipsByTrack">;
}

export type LanesView = Pick<AppView, "projectId" | "entities" | "lists">;

export const uniqueIds = (ids: Iterable<string>): readonly string[] => [...new Set(ids)];

/** In the order in which they are shown. */
export const listProjectTrackIds = ({ projectId, entities, lists }: TracksView): readonly string[] =>
  uniqueIds(lists.tracksByProject.get(projectId) ?? []).filter((id) => entities.tracks.get(id)?.id === id);

export const isProjectTrack = ({ projectId, entities, lists }: TracksView, trackId: string): boolean =>
  entities.tracks.get(trackId)?.id === trackId && Boolean(lists.tracksByProject.get(projectId)?.includes(trackId));

/** Without a list, the tracks that say that they belong to the project. */
export function listProjectTracks(view: TracksView): readonly TrackRecord[] {
  const { projectId, entities, lists } = view;
  if (!projectId) return [];
  if (!lists.tracksByProject.has(projectId)) {
    const own = Array.from(entities.tracks.values()).filter((track) => track.projectId === projectId);
    return own.sort((a, b) => (a.id < b.id ? -1 : 1));
  }
  return listProjectTrackIds(view)
    .map((id) => entities.tracks.get(id)!)
    .filter((track) => !track.projectId || track.projectId === projectId);
}

type TrackSource = Pick<TrackRecord, "id" | "ravoscript" | "instrumentSource" | "muted" | "solo">;

export const listTrackSources = (view: TracksView): readonly TrackSource[] =>
  listProjectTracks(view).map(({ id, ravoscript, instrumentSource, muted, solo }) => ({
    id,
    ravoscript,
    instrumentSource,
    muted,
    solo,
  }));

/** Without a list, the clips that say that they lie on the track. */
export function listTrackClipIds(
  { entities: { clips }, lists }: Pick<ClipsView, "entities" | "lists">,
  trackId: string,
): readonly string[] {
  const listed = lists.clipsByTrack.get(trackId);
  if (listed) return uniqueIds(listed).filter((id) => isClipOf(clips.get(id), id, trackId));
  return Array.from(clips).flatMap(([id, clip]) => (clip.trackId === trackId ? [id] : []));
}

const isClipOf = (clip: ClipRecord | undefined, id: string, trackId: string): boolean =>
  clip?.id === id && clip.trackId === trackId;

export const listTrackClips = (view: ClipsView, trackId: string): readonly ClipRecord[] =>
  isProjectTrack(view, trackId) ? listTrackClipIds(view, trackId).map((id) => view.entities.clips.get(id)!) : [];

export function isProjectClip(view: ClipsView, clipId: string): boolean {
  const clip = view.entities.clips.get(clipId);
  if (clip?.id !== clipId || !isProjectTrack(view, clip.trackId)) return false;
  return view.lists.clipsByTrack.get(clip.trackId)?.includes(clipId) ?? true;
}

/** Track by track. */
export const listProjectClips = (view: ClipsView): readonly ClipRecord[] =>
  listProjectTrackIds(view).flatMap((trackId) =>
    listTrackClipIds(view, trackId).map((id) => view.entities.clips.get(id)!),
  );

export const countTrackClips = (view: ClipsView, trackId: string): number => listTrackClips(view, trackId).length;

export const countProjectClips = (view: ClipsView): number => listProjectClips(view).length;

/** Whether there is anything that could be heard or lost. */
export const projectHasContent = (view: ClipsView): boolean =>
  listProjectTrackIds(view).some((trackId) => listTrackClipIds(view, trackId).length > 0);

export function listTrackAutomationLaneIds(view: LanesView, trackId: string): readonly string[] {
  if (!isProjectTrack(view, trackId)) return [];
  const { automationLanes } = view.entities;
  return uniqueIds(view.lists.automationLanesByTrack.get(trackId) ?? []).filter((id) =>
    isLaneOf(automationLanes.get(id), id, trackId),
  );
}

export const countTrackAutomationLanes = (view: LanesView, trackId: string): number =>
  listTrackAutomationLaneIds(view, trackId).length;

export const listMasterAutomationLaneIds = ({ entities, lists }: Pick<LanesView, "entities" | "lists">) =>
  uniqueIds(lists.masterAutomationLaneIds).filter((id) => isLaneOf(entities.automationLanes.get(id), id, null));

export function isProjectAutomationLane(view: LanesView, laneId: string): boolean {
  const lane = view.entities.automationLanes.get(laneId);
  if (lane?.id !== laneId) return false;
  const ids = lane.trackId ? listTrackAutomationLaneIds(view, lane.trackId) : listMasterAutomationLaneIds(view);
  return ids.includes(laneId);
}

/** Without a track, a lane belongs to the master. */
function isLaneOf(lane: AutomationLaneRecord | undefined, id: string, trackId: string | null): boolean {
  if (lane?.id !== id || (lane.trackId ?? null) !== trackId) return false;
  const { target } = lane;
  return target.kind === "master" ? trackId === null : target.trackId === trackId;
}

interface ClipAssetReference {
  readonly kind: "clip";
  readonly clipId: string;
  readonly trackId: string;
}

/** By asset id: the clips that play it. */
export function listClipAssetReferences(
  clips: Iterable<ClipRecord>,
): ReadonlyMap<string, readonly ClipAssetReference[]> {
  const references = new Map<string, ClipAssetReference[]>();
  for (const { id: clipId, trackId, asset } of clips) {
    if (!asset?.assetId) continue;
    const known = references.get(asset.assetId) ?? [];
    references.set(asset.assetId, [...known, { kind: "clip", clipId, trackId }]);
  }
  return references;
}
