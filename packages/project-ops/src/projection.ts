/*
 * Finds out what differs between two working snapshots and packs that into a patch for the page. A
 * change comes either from comparing snapshots, in computeWorkingSnapshotChange, or from the lists
 * that a mutation reports, in projectionChangeFromMutation; buildProjectProjectionPatch then looks
 * up the named records in the current snapshot. The change therefore holds ids only, and it has to
 * be paired with the snapshot that it leads to. The small helpers index, select and group records
 * by id and keep the order of the snapshot's lists.
 */
import type { ConfirmedRevision, WorkingGeneration } from "./clocks.ts";
import type {
  AutomationLaneRecord,
  ClipRecord,
  EngineProjectSnapshot,
  ProjectMetadataRecord,
  TrackRecord,
} from "./records.ts";
import { valuesEqual } from "./valueEqual.ts";
import type { TouchedIds } from "./workingSnapshot.ts";

/** What of a project's working snapshot became different. */
export interface ProjectProjectionChange extends TouchedIds {
  /** False when nothing that the page shows changed; every list is then empty. */
  readonly workingProjectionChanged: boolean;
  /** The whole state was replaced: whoever follows it reads it anew instead of applying the patch. */
  readonly entityBootstrap: boolean;
  /**
   * When true, the patch also carries the whole project record as projectMetadata.
   */
  readonly projectUpdated: boolean;
  /** The tracks whose list of clips is sent again. */
  readonly clipOrderTrackIds: readonly string[];
}

/** Brings the page's view of a project from one working generation to the next, with whole records only. */
export interface ProjectProjectionPatch extends ProjectProjectionChange {
  readonly projectId: string;
  readonly workingGeneration: WorkingGeneration;
  readonly confirmedRevision: ConfirmedRevision;
  /**
   * The ids of all tracks in snapshot order, sent with each patch, since a mere reordering names
   * no affected track.
   */
  readonly trackOrder: readonly string[];
  /**
   * Has entries only for the tracks whose list is sent; a track that is missing here keeps the
   * list it had. An empty list means that the track has no clips.
   */
  readonly clipOrderByTrack: Readonly<Record<string, readonly string[]>>;
  readonly automationLaneOrderByTrack: Readonly<Record<string, readonly string[]>>;
  /**
   * The lanes that belong to no track, complete in each patch, so no change has to say whether
   * their order moved.
   */
  readonly masterAutomationLaneIds: readonly string[];
  readonly upsertedTracks: readonly TrackRecord[];
  /** Of the affected tracks those to which nothing has happened but another place, with that. They aren't sent again. */
  readonly trackPlaces?: Readonly<Record<string, number>>;
  readonly upsertedClips: readonly ClipRecord[];
  readonly upsertedAutomationLanes: readonly AutomationLaneRecord[];
  /**
   * Present only when projectUpdated is true.
   */
  readonly projectMetadata?: ProjectMetadataRecord;
}

/** What the patch needs of the store's project state. */
interface ProjectedState {
  readonly projectId: string;
  readonly workingGeneration: WorkingGeneration;
  readonly confirmedRevision: ConfirmedRevision;
  readonly workingSnapshot: EngineProjectSnapshot;
}

/**
 * One shared object stands for "no change". The lists are frozen one by one because freezing the
 * outer object alone would leave them open to changes, and spreading it hands out the same lists.
 */
export const EMPTY_PROJECT_PROJECTION_CHANGE: ProjectProjectionChange = Object.freeze({
  workingProjectionChanged: false,
  entityBootstrap: false,
  projectUpdated: false,
  affectedTrackIds: Object.freeze([]),
  affectedClipIds: Object.freeze([]),
  affectedAutomationLaneIds: Object.freeze([]),
  deletedTrackIds: Object.freeze([]),
  deletedClipIds: Object.freeze([]),
  deletedAutomationLaneIds: Object.freeze([]),
  clipOrderTrackIds: Object.freeze([]),
});

/** "known": what the page shows already. A track that comes or goes gives all tracks below it another place. */
export function buildProjectProjectionPatch(
  { projectId, workingGeneration, confirmedRevision, workingSnapshot }: ProjectedState,
  change: ProjectProjectionChange,
  known?: EngineProjectSnapshot,
): ProjectProjectionPatch {
  const { tracks, clips, automationLanes, project } = workingSnapshot;
  // A set keeps insertion order, so it serves both as the lookup for existing tracks and as the
  // source of trackOrder.
  const trackIds = new Set(collectIds(tracks));
  const clipIds = clipIdsByTrack(workingSnapshot);
  const lanes = laneIdsByTrack(workingSnapshot);
  // Ids of tracks that aren't in the snapshot are left out, as a mutation may name them. A track
  // without clips or lanes has no entry in the map and gets an empty list, which tells the page to
  // clear what it had.
  const ordersOf = (ids: readonly string[], idsByTrack: ReadonlyMap<string, readonly string[]>) =>
    Object.fromEntries(ids.filter((id) => trackIds.has(id)).map((id) => [id, idsByTrack.get(id) ?? []]));
  const affectedTracks = selectById(tracks, change.affectedTrackIds);
  // Stays undefined when no known snapshot is given. Then isSent holds for each track, and the
  // patch has no trackPlaces key.
  const trackPlaces = known && placesOfMoved(affectedTracks, known);
  const isSent = (trackId: string) => !trackPlaces || !Object.hasOwn(trackPlaces, trackId);
  // When the change names no clip lists, the affected tracks take their place.
  const reordered = change.clipOrderTrackIds.length > 0 ? change.clipOrderTrackIds : change.affectedTrackIds;
  // Looked up before the patch is put together, because the tracks of these lanes need their lane
  // order sent too. A master lane has no track and adds nothing there.
  const upsertedAutomationLanes = selectById(automationLanes, change.affectedAutomationLaneIds);
  // A new lane changes nothing of its track's own record.
  const withOtherLanes = [
    ...change.affectedTrackIds.filter(isSent),
    ...upsertedAutomationLanes.flatMap(({ trackId }) => trackId ?? []),
  ];
  return {
    projectId,
    workingGeneration,
    confirmedRevision,
    ...change,
    trackOrder: [...trackIds],
    clipOrderByTrack: ordersOf(reordered.filter(isSent), clipIds),
    automationLaneOrderByTrack: ordersOf(withOtherLanes, lanes.byTrack),
    masterAutomationLaneIds: lanes.master,
    upsertedTracks: affectedTracks.filter(({ id }) => isSent(id)),
    ...(trackPlaces && { trackPlaces }),
    upsertedClips: selectById(clips, change.affectedClipIds),
    upsertedAutomationLanes,
    ...(change.projectUpdated && { projectMetadata: project }),
  };
}

/**
 * Gives the new place of each track that differs from its known record in orderIndex alone.
 */
function placesOfMoved(tracks: readonly TrackRecord[], known: EngineProjectSnapshot): Record<string, number> {
  const before = indexById(known.tracks);
  const moved = tracks.filter((track) => {
    const { id, orderIndex } = track;
    const old = before.get(id);
    // Puts the new place into the old record and compares the rest: a track that went from place 1
    // to 0 matches, but not if its name changed as well. A track unknown to the page has no old
    // record and so is never reduced to a place.
    return old && old.orderIndex !== orderIndex && valuesEqual({ ...old, orderIndex }, track);
  });
  return Object.fromEntries(moved.map(({ id, orderIndex }) => [id, orderIndex]));
}

/** Takes the engine's word for what a mutation touched. */
export function projectionChangeFromMutation(
  impact: TouchedIds & { readonly projectUpdated: boolean },
): ProjectProjectionChange {
  // The lists are copied, so later changes to the engine's own arrays don't reach the change.
  const ids = {
    affectedTrackIds: [...impact.affectedTrackIds],
    affectedClipIds: [...impact.affectedClipIds],
    affectedAutomationLaneIds: [...impact.affectedAutomationLaneIds],
    deletedTrackIds: [...impact.deletedTrackIds],
    deletedClipIds: [...impact.deletedClipIds],
    deletedAutomationLaneIds: [...impact.deletedAutomationLaneIds],
  };
  // A project update counts by itself, even when it touched no track, clip or lane.
  const workingProjectionChanged = impact.projectUpdated || Object.values(ids).some((list) => list.length > 0);
  // The engine's lists don't tell which clip orders changed, so the clip lists of all affected
  // tracks are sent again.
  return {
    workingProjectionChanged,
    entityBootstrap: false,
    projectUpdated: impact.projectUpdated,
    ...ids,
    clipOrderTrackIds: [...impact.affectedTrackIds],
  };
}

/**
 * Compares by content, except for the project's revision and time. The entityBootstrap flag is
 * only passed through and has no influence on the comparison.
 */
export function computeWorkingSnapshotChange(
  previous: EngineProjectSnapshot,
  next: EngineProjectSnapshot,
  { entityBootstrap = false }: { readonly entityBootstrap?: boolean } = {},
): ProjectProjectionChange {
  const tracks = diffEntities(previous.tracks, next.tracks);
  const clips = diffEntities(previous.clips, next.clips);
  const lanes = diffEntities(previous.automationLanes, next.automationLanes);
  const projectUpdated = projectMetadataChanged(previous.project, next.project);
  // A clip that moves from one track to another changes the lists of both, although neither
  // track's record needs to differ.
  const reordered = tracksWithOtherClips(previous, next);
  // The id lists of tracks and lanes are compared as well, since a pure reordering leaves the
  // affected and deleted lists empty. For clips the lists per track already show that.
  const workingProjectionChanged =
    projectUpdated ||
    reordered.length > 0 ||
    [tracks, clips, lanes].some(({ affected, deleted }) => affected.length > 0 || deleted.length > 0) ||
    !sameIds(previous.tracks, next.tracks) ||
    !sameIds(previous.automationLanes, next.automationLanes);
  if (!workingProjectionChanged) return { ...EMPTY_PROJECT_PROJECTION_CHANGE, entityBootstrap };
  // A deleted track that had clips turns up among the reordered ones, because its list went from
  // some ids to none. It is taken out again below.
  const deletedTracks = new Set(tracks.deleted);
  return {
    workingProjectionChanged,
    entityBootstrap,
    projectUpdated,
    affectedTrackIds: tracks.affected,
    affectedClipIds: clips.affected,
    affectedAutomationLaneIds: lanes.affected,
    deletedTrackIds: tracks.deleted,
    deletedClipIds: clips.deleted,
    deletedAutomationLaneIds: lanes.deleted,
    clipOrderTrackIds: [...new Set([...reordered, ...tracks.affected])].filter((id) => !deletedTracks.has(id)),
  };
}

type Entity = { readonly id: string };

/** An entity whose members only changed their order counts as affected. */
export function diffEntities(
  previous: readonly Entity[] | undefined,
  next: readonly Entity[] | undefined,
): { affected: string[]; deleted: string[] } {
  // Building both maps first makes each lookup direct, instead of searching the other list for
  // each entity.
  const [before, after] = [indexById(previous), indexById(next)];
  return {
    affected: collectIds(next).filter((id) => {
      const [old, now] = [before.get(id), after.get(id)];
      // Identity comes first because unchanged records are often the same object, which saves
      // turning them into text. A missing old record means that the entity is new, and new ones
      // count as affected.
      return old !== now && (old === undefined || entityJson(old) !== entityJson(now));
    }),
    deleted: collectIds(previous).filter((id) => !after.has(id)),
  };
}

function tracksWithOtherClips(previous: EngineProjectSnapshot, next: EngineProjectSnapshot): string[] {
  const [before, after] = [clipIdsByTrack(previous), clipIdsByTrack(next)];
  // Takes the tracks of both sides, so that one which got its first clip or lost its last is found
  // too. A missing entry compares as an empty list.
  return [...new Set([...before.keys(), ...after.keys()])].filter(
    (trackId) => entityJson(before.get(trackId) ?? []) !== entityJson(after.get(trackId) ?? []),
  );
}

function sameIds(previous: readonly Entity[] | undefined, next: readonly Entity[] | undefined): boolean {
  // JSON text compares length, members and order in one go, and quoting keeps neighboring ids
  // apart.
  return entityJson(collectIds(previous)) === entityJson(collectIds(next));
}

/** The revision and the time of the last change say nothing that the page shows. */
export function projectMetadataChanged(previous: ProjectMetadataRecord, next: ProjectMetadataRecord): boolean {
  // Revision and time are taken out by destructuring, so whatever field is added to the record
  // later takes part in the comparison.
  const shown = ({ revision, updatedAt, ...rest }: ProjectMetadataRecord) => entityJson(rest);
  return shown(previous) !== shown(next);
}

/** Not canonical: the same members in another order give another text. */
export function entityJson(entity: unknown): string {
  return JSON.stringify(entity);
}

export function collectIds(items: readonly Entity[] | undefined): string[] {
  return (items ?? []).map(({ id }) => id);
}

export function indexById<Item extends Entity>(items: readonly Item[] | undefined): Map<string, Item> {
  // Should an id occur twice, the later item wins.
  return new Map((items ?? []).map((item) => [item.id, item]));
}

/**
 * The result follows the order of the items, not of the ids. Ids without an item are skipped, and
 * a repeated id doesn't repeat its item.
 */
export function selectById<Item extends Entity>(items: readonly Item[] | undefined, ids: readonly string[]): Item[] {
  if (ids.length === 0) return [];
  const wanted = new Set(ids);
  return (items ?? []).filter(({ id }) => wanted.has(id));
}

/**
 * Within a track the clips keep their order from the snapshot. A track without clips has no entry,
 * so callers have to supply the empty list.
 */
export function clipIdsByTrack({ clips }: EngineProjectSnapshot): Map<string, string[]> {
  return new Map(
    Map.groupBy(clips, ({ trackId }) => trackId)
      .entries()
      .map(([id, own]) => [id, collectIds(own)]),
  );
}

/**
 * The default covers a snapshot without a lane list; both results are then empty.
 */
export function laneIdsByTrack({ automationLanes = [] }: EngineProjectSnapshot): {
  byTrack: Map<string, string[]>;
  master: string[];
} {
  const byTrack = new Map<string, string[]>();
  const master: string[] = [];
  for (const { id, trackId } of automationLanes) {
    // A lane without a track id belongs to the master and must not end up under a track key.
    if (!trackId) master.push(id);
    else if (byTrack.has(trackId)) byTrack.get(trackId)!.push(id);
    else byTrack.set(trackId, [id]);
  }
  return { byTrack, master };
}
