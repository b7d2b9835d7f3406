import { followClipChange } from "./clipsOnTrack.ts";
import type {
  AutomationLaneRecord,
  ClipRecord,
  EngineProjectSnapshot,
  ProjectMetadataRecord,
  TrackRecord,
} from "./records.ts";

/**
 * A batch's own copy of a snapshot. Its lists and its project record belong to the batch, which may change them as it
 * likes. The records in the lists belong to every snapshot that holds them: put a new one in the old one's place.
 */
export interface WorkingSnapshot {
  readonly projectId: string;
  revision: number;
  project: ProjectMetadataRecord;
  tracks: TrackRecord[];
  clips: ClipRecord[];
  automationLanes?: AutomationLaneRecord[];
}

/** Here, and only here, the lists become the batch's own. */
export function beginWorkingSnapshot(snapshot: EngineProjectSnapshot): WorkingSnapshot {
  const { automationLanes, ...rest } = snapshot;
  return {
    ...rest,
    project: { ...snapshot.project },
    tracks: [...snapshot.tracks],
    clips: [...snapshot.clips],
    ...(automationLanes && { automationLanes: [...automationLanes] }),
  };
}

/** What a batch touched. Each list holds an id once, in the order in which the ids came. */
export interface TouchedIds<List = readonly string[]> {
  readonly affectedTrackIds: List;
  readonly affectedClipIds: List;
  readonly affectedAutomationLaneIds: List;
  readonly deletedClipIds: List;
  readonly deletedTrackIds: List;
  readonly deletedAutomationLaneIds: List;
}

/** The lists of a batch under way, to which each of its operations adds. */
export type BatchIds = TouchedIds<string[]>;

/** What long lists hold: a batch may touch thousands. */
const members = new WeakMap<readonly string[], Set<string>>();
const LONG_LIST = 64;

export function appendUnique(ids: string[], id: string): void {
  if (ids.length < LONG_LIST) {
    if (!ids.includes(id)) ids.push(id);
    return;
  }
  let known = members.get(ids);
  // Others may have added to the list as well.
  if (known?.size !== ids.length) known = new Set(ids);
  members.set(ids, known);
  if (!known.has(id)) ids.push(id);
  known.add(id);
}

export function findTrack(snapshot: EngineProjectSnapshot, trackId: string): TrackRecord | undefined {
  return snapshot.tracks.find((track) => track.id === trackId);
}

export function findClip({ clips }: Pick<EngineProjectSnapshot, "clips">, clipId: string): ClipRecord | undefined {
  return clips[placeOf(clips, clipId)];
}

export function findAutomationLane(snapshot: EngineProjectSnapshot, laneId: string): AutomationLaneRecord | undefined {
  return snapshot.automationLanes?.find((lane) => lane.id === laneId);
}

export function replaceTrack(snapshot: WorkingSnapshot, track: TrackRecord): void {
  replaceById(snapshot.tracks, track);
}

export function appendClip({ clips }: Pick<WorkingSnapshot, "clips">, clip: ClipRecord): void {
  clips.push(clip);
  followClipChange(clips, { added: clip });
}

export function replaceClip({ clips }: Pick<WorkingSnapshot, "clips">, clip: ClipRecord): void {
  const removed = replaceById(clips, clip);
  followClipChange(clips, { removed, added: clip });
}

export function removeClip({ clips }: WorkingSnapshot, clip: ClipRecord): void {
  clips.splice(placeOf(clips, clip.id), 1);
  noteRemoval(clips, clip.id);
  followClipChange(clips, { removed: clip });
}

export function replaceAutomationLane(snapshot: WorkingSnapshot, lane: AutomationLaneRecord): void {
  replaceById(ensureAutomationLanes(snapshot), lane);
}

export function ensureAutomationLanes(snapshot: WorkingSnapshot): AutomationLaneRecord[] {
  snapshot.automationLanes ??= [];
  return snapshot.automationLanes;
}

/** Gives what stood there. */
function replaceById<Item extends { readonly id: string }>(items: Item[], item: Item): Item {
  const index = placeOf(items, item.id);
  const former = items[index];
  if (!former) throw new Error(`There is no ${item.id} to replace`);
  items[index] = item;
  return former;
}

interface KnownPlaces {
  searches: number;
  /** Of the items at the beginning of the list, of which there are so many. */
  count: number;
  readonly byId: Map<string, number>;
  /** How many have gone since: others can stand as much further to the front. */
  removed: number;
}

/** Where things stood in lists that are searched often, as by a batch that changes every clip. */
const knownPlaces = new WeakMap<readonly object[], KnownPlaces>();
const OFTEN = 32;
const MOST_REMOVED = 100;

function placeOf(items: readonly { readonly id: string }[], id: string): number {
  const known = knownPlaces.get(items) ?? { searches: 0, count: 0, byId: new Map(), removed: 0 };
  knownPlaces.set(items, known);
  known.searches += 1;
  if (known.searches < OFTEN) return items.findIndex((item) => item.id === id);
  // What is new comes last, and what is replaced keeps its id.
  for (; known.count < items.length; known.count += 1) {
    const item = items[known.count]!;
    if (!known.byId.has(item.id)) known.byId.set(item.id, known.count);
  }
  let place = known.byId.get(id) ?? -1;
  while (place >= 0 && items[place]?.id !== id) place -= 1;
  return place;
}

function noteRemoval(items: readonly object[], id: string): void {
  const known = knownPlaces.get(items);
  if (!known || known.count === 0) return;
  known.byId.delete(id);
  known.count -= 1;
  known.removed += 1;
  if (known.removed > MOST_REMOVED) knownPlaces.set(items, { searches: OFTEN, count: 0, byId: new Map(), removed: 0 });
}
