import type { LocalProjectOperation } from "@corvane/agent";
import {
  createdIds,
  type EngineProjectSnapshot,
  type ProjectOperation,
  targetsOf,
  valuesEqual,
} from "@corvane/project-ops";

interface Part {
  readonly id: string;
  readonly trackId?: string | null;
}

/**
 * What replaying the waiting entries on a new confirmed snapshot gives, without replaying them: possible when others have
 * only worked on other tracks. `working` is the replay on the former one. Null when that can't be told for certain.
 */
export function placeBeside(
  former: EngineProjectSnapshot,
  confirmed: EngineProjectSnapshot,
  entries: readonly LocalProjectOperation[],
  working: EngineProjectSnapshot,
): EngineProjectSnapshot | null {
  const project = mergedProject(former, confirmed, entries, working);
  if (!project || !haveSameTracks(former, confirmed) || !haveSameTracks(former, working)) return null;

  const own = tracksOf(entries, [former, working]);
  const theirs = changedTracks(former, confirmed);
  // No two tracks have the same name, not even for a moment between two entries.
  const mayCollide =
    confirmed.tracks.some(({ name }, index) => name !== former.tracks[index]?.name) &&
    entries.some(({ ops }) => ops.some(namesTrack));
  if (!own || mayCollide || !own.isDisjointFrom(theirs) || bringsBack(former, entries)) return null;

  const clips = mergedParts(former.clips, confirmed.clips, working.clips, own);
  const lanes = mergedParts(
    former.automationLanes ?? [],
    confirmed.automationLanes ?? [],
    working.automationLanes ?? [],
    own,
  );
  if (!clips || !lanes) return null;
  const hasLanes = confirmed.automationLanes ?? working.automationLanes;
  return {
    ...confirmed,
    project,
    tracks: confirmed.tracks.map((track, index) => (own.has(track.id) ? working.tracks[index]! : track)),
    clips,
    ...(hasLanes && { automationLanes: lanes }),
  };
}

/** Audio and notes depend on the tempo and the meter, on whichever track they are. */
function mergedProject(
  { project: former }: EngineProjectSnapshot,
  { project: confirmed, revision }: EngineProjectSnapshot,
  entries: readonly LocalProjectOperation[],
  { project: working }: EngineProjectSnapshot,
): EngineProjectSnapshot["project"] | null {
  if (former.tempo !== confirmed.tempo || former.timeSignature !== confirmed.timeSignature) return null;
  const updates = entries.flatMap(({ ops }) => ops.flatMap((op) => (op.type === "project.update" ? op.updates : [])));
  if (updates.some(({ tempo, timeSignature }) => tempo !== undefined || timeSignature !== undefined)) return null;
  if (updates.length === 0) return confirmed;
  return valuesEqual({ ...former, revision }, { ...confirmed, revision }) ? { ...working, revision } : null;
}

/** Whether an entry makes again what was deleted: that stands behind all that others have made since. */
function bringsBack(
  { clips, automationLanes = [] }: EngineProjectSnapshot,
  entries: readonly LocalProjectOperation[],
): boolean {
  const known = new Set([...clips, ...automationLanes].map(({ id }) => id));
  return entries.some(({ ops }) => ops.some((op) => createdIds(op).some((id) => known.has(id))));
}

function namesTrack(op: ProjectOperation): boolean {
  if (op.type === "track.update") return op.updates.name !== undefined;
  return op.type === "track.create" || op.type === "track.duplicate";
}

function haveSameTracks({ tracks }: EngineProjectSnapshot, after: EngineProjectSnapshot): boolean {
  return tracks.length === after.tracks.length && tracks.every(({ id }, index) => id === after.tracks[index]?.id);
}

/** The tracks that the entries read or write, with null for what is on none. Null when one can't be found. */
function tracksOf(
  entries: readonly LocalProjectOperation[],
  snapshots: readonly EngineProjectSnapshot[],
): ReadonlySet<string | null> | null {
  const homes = new Map<string, Set<string | null>>();
  const addHome = (id: string, trackId: string | null) => homes.set(id, (homes.get(id) ?? new Set()).add(trackId));
  for (const { tracks, clips, automationLanes = [] } of snapshots) {
    for (const { id } of tracks) addHome(id, id);
    for (const { id, trackId } of [...clips, ...automationLanes]) addHome(id, trackId);
  }
  const operations = entries.flatMap(({ ops }) => ops);
  const newLanes = operations.flatMap((op) => (op.type === "automation.lane.create" ? op.lane.trackId : []));
  const found = new Set<string | null>(newLanes);
  const created = new Set(operations.flatMap(createdIds));
  for (const { id } of operations.flatMap(targetsOf)) {
    // The id of an effect, an instrument or a point begins with that of what it is in.
    const home = homes.get(id.split("\0")[0]!);
    // What was made and deleted since was on a track that the entry that made it names.
    if (!home && !created.has(id)) return null;
    for (const trackId of home ?? []) found.add(trackId);
  }
  return found;
}

function changedTracks(former: EngineProjectSnapshot, confirmed: EngineProjectSnapshot): ReadonlySet<string | null> {
  const partsOf = ({ clips, automationLanes = [] }: EngineProjectSnapshot) => [...clips, ...automationLanes];
  const [before, after] = [new Set<object>(partsOf(former)), new Set<object>(partsOf(confirmed))];
  const changed = [
    ...partsOf(former).filter((part) => !after.has(part)),
    ...partsOf(confirmed).filter((part) => !before.has(part)),
  ].map(({ trackId }) => trackId);
  const tracks = confirmed.tracks.filter((track, index) => track !== former.tracks[index]).map(({ id }) => id);
  return new Set([...changed, ...tracks]);
}

/** Own tracks' parts as they are in the working snapshot, new ones at the end. Null when any has changed its place. */
function mergedParts<Entity extends Part>(
  former: readonly Entity[],
  confirmed: readonly Entity[],
  working: readonly Entity[],
  own: ReadonlySet<string | null>,
): Entity[] | null {
  const known = new Set(former.map(({ id }) => id));
  const firstNew = working.findIndex(({ id }) => !known.has(id));
  const kept = firstNew < 0 ? working : working.slice(0, firstNew);
  const added = firstNew < 0 ? [] : working.slice(firstNew);
  if (added.some(({ id }) => known.has(id))) return null;
  const present = new Map(kept.map((part) => [part.id, part]));
  const stayed = former.filter(({ id }) => present.has(id));
  if (stayed.some(({ id }, index) => id !== kept[index]?.id)) return null;
  const merged = confirmed.flatMap((part) => (own.has(part.trackId ?? null) ? (present.get(part.id) ?? []) : part));
  return [...merged, ...added];
}
