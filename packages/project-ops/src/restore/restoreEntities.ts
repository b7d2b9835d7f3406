import { beatsToBarBeatParts } from "@corvane/midi-shared";
import { retimeAudioClipToTempo } from "../audioClip.ts";
import type { ProjectTempo } from "../audioTime.ts";
import { clipsOnTrack } from "../clipsOnTrack.ts";
import type { ProjectOperation } from "../operationForms.ts";
import type {
  AutomationLaneRecord,
  ClipRecord,
  EngineProjectSnapshot,
  ProjectMetadataRecord,
  TrackRecord,
} from "../records.ts";
import { findClip, findTrack } from "../workingSnapshot.ts";
import { buildClipRestoreOps } from "./clipRestoreOps.ts";
import { clipsCollide } from "./freeSlots.ts";
import { placeOnNewTracks } from "./placeOnNewTracks.ts";
import { buildProjectRestoreOps } from "./projectRestoreOps.ts";
import { isWithin, restoreClips, withSoundingLength } from "./restoreClips.ts";
import { clearLanes, restoreLanes } from "./restoreLanes.ts";
import { restoreTrackOrder } from "./restoreTrackOrder.ts";
import { restoreTracks } from "./restoreTracks.ts";
import { attemptOperations, type Refusal, type Trial } from "./trial.ts";

/** The states that entities are to get, by id; null for one that is to go. What isn't named stays as it is. */
interface WantedEntities {
  readonly project?: ProjectMetadataRecord;
  readonly tracks: ReadonlyMap<string, TrackRecord | null>;
  readonly clips: ReadonlyMap<string, ClipRecord | null>;
  /** Those clips as they were then, where the tempo, or others' work on them, may have changed since. */
  readonly formerClips?: readonly ClipRecord[];
  readonly automationLanes: ReadonlyMap<string, AutomationLaneRecord | null>;
  /** Whether a clip whose whole place others have taken comes back on a new track. Else it stays deleted. */
  readonly mayAddTracks?: boolean;
}

interface EntityRestore {
  /** They apply to the given snapshot as one batch. */
  readonly operations: readonly ProjectOperation[];
  /** What stays as it is, wholly or in part. */
  readonly kept: readonly KeptEntity[];
  /** Clips that come back shorter than they were, because others are there by now. */
  readonly coveredClipIds: readonly string[];
  /** Clips that come back on a new track. */
  readonly besideClipIds: readonly string[];
}

export interface KeptEntity {
  readonly entityType: "track" | "clip" | "automation_lane";
  readonly entityId: string;
  readonly reason: string;
}

function clipInTheWay(clip: ClipRecord, live: EngineProjectSnapshot, wanted: WantedEntities["clips"]): string {
  const { name, trackId, startBeat, lengthBeats } = clip;
  const others = clipsOnTrack(live, trackId)
    .around(startBeat, lengthBeats)
    .filter((other) => clipsCollide(clip, other) && !wanted.has(other.id));
  // What is in the way may begin long after the clip itself, or end long before it.
  const taken = others.length > 0 ? others : [clip];
  const from = Math.max(startBeat, Math.min(...taken.map((other) => other.startBeat)));
  const to = Math.min(startBeat + lengthBeats, Math.max(...taken.map((other) => other.startBeat + other.lengthBeats)));
  const barAt = (beat: number) => beatsToBarBeatParts(beat, live.project.timeSignature ?? undefined).bar;
  const [first, last] = [barAt(from), barAt(to - 0.01)];
  const bars = first < last ? `bars ${first} to ${last}` : `bar ${first}`;
  const place = `${bars} of "${findTrack(live, trackId)?.name ?? "its track"}"`;
  return `"${name}" can't go back to where it was: other clips are there by now. Undo what put them there, or move them away from ${place}, then try again.`;
}

/**
 * The operations that bring entities back to earlier states, in an order in which the engine takes them all: what
 * another needs comes before it, and a track goes only once nothing of anyone's is left on it.
 */
export function restoreEntities(live: EngineProjectSnapshot, wanted: WantedEntities): EntityRestore {
  // Clips are planned by themselves: no track, device or lane depends on them.
  const trial: Trial = { snapshot: { ...live, clips: [] }, operations: [] };
  if (wanted.project) attemptOperations(trial, buildProjectRestoreOps(wanted.project, live.project));
  const clearedLanes = clearLanes(trial, wanted.automationLanes);

  const removedTrackIds = live.tracks.map(({ id }) => id).filter((id) => wanted.tracks.get(id) === null);
  const isEmptied = (id: string) =>
    !isHeld(id, live.clips, wanted.clips) && !isHeld(id, live.automationLanes, wanted.automationLanes);
  const goingTrackIds = new Set(removedTrackIds.filter(isEmptied));
  const trackRefusals = restoreTracks(trial, statesIn(wanted.tracks), goingTrackIds);

  const { tempo } = trial.snapshot.project;
  const touched = live.clips.filter(({ id }) => wanted.clips.has(id));
  const trackIds = new Set([...touched, ...statesIn(wanted.clips)].map(({ trackId }) => trackId));
  const standing = live.clips.filter(({ id, trackId }) => trackIds.has(trackId) && wanted.clips.get(id) !== null);
  const restored = restoreClips(
    tempo === live.project.tempo ? standing : standing.map((clip) => retimeAudioClipToTempo(clip, tempo)),
    statesIn(wanted.clips),
    new Set(trial.snapshot.tracks.map(({ id }) => id)).difference(goingTrackIds),
    tempo,
    wanted.formerClips,
  );

  const blocked = restored.keptIds.flatMap((id) => wanted.clips.get(id) ?? []);
  const hasNewTrack = ({ id, trackId }: ClipRecord) =>
    Boolean(wanted.mayAddTracks && findTrack(trial.snapshot, trackId)) && !findClip(live, id);
  const [unplaced, left] = [blocked.filter(hasNewTrack), blocked.filter((clip) => !hasNewTrack(clip))];
  const pieces = touched.filter((clip) => wanted.clips.get(clip.id) === null && isPieceOf(clip, left, tempo));
  if (pieces.length > 0) return withPiecesLeft(live, wanted, pieces);
  // The other way round: what can't be split again mustn't lose its end.
  const cut = restored.cutIds.flatMap((id) => wanted.clips.get(id) ?? []);
  const ends = [...blocked, ...cut].filter(({ id }) => !findClip(live, id));
  const whole = touched.filter((clip) => {
    const shorter = wanted.clips.get(clip.id);
    return shorter && ends.some((end) => isPieceOf(end, [clip], tempo) && !isPieceOf(end, [shorter], tempo));
  });
  if (whole.length > 0) return withPiecesLeft(live, wanted, [...whole, ...ends]);

  const deletedTrackIds = goingTrackIds.difference(new Set(restored.clips.map(({ trackId }) => trackId)));
  const going = touched.filter(({ id, trackId }) => wanted.clips.get(id) === null && !deletedTrackIds.has(trackId));
  trial.operations.push(...going.flatMap((clip) => buildClipRestoreOps(undefined, clip).ops), ...restored.operations);
  for (const trackId of deletedTrackIds) attemptOperations(trial, [{ type: "track.delete", trackId }]);
  const isMoved = ({ id, orderIndex }: TrackRecord) => orderIndex !== findTrack(live, id)?.orderIndex;
  restoreTrackOrder(trial, statesIn(wanted.tracks).filter(isMoved));

  const { refusals: laneRefusals, lostIds } = restoreLanes(trial, statesIn(wanted.automationLanes), clearedLanes);
  if (lostIds.length > 0) return withLanesLeft(live, wanted, lostIds, laneRefusals);
  const besideClipIds = placeOnNewTracks(trial, unplaced);
  const keptTrackIds = removedTrackIds.filter((id) => !deletedTrackIds.has(id));
  return {
    operations: trial.operations,
    kept: [
      ...trackRefusals.map(({ id, reason }) => kept("track", id, reason)),
      ...keptTrackIds.map((id) => kept("track", id, "The track holds clips or automation of others")),
      ...blocked.filter(({ id }) => !besideClipIds.includes(id)).map((clip) => keptClip(clip, live, wanted)),
      ...laneRefusals.map(({ id, reason }) => kept("automation_lane", id, reason)),
    ],
    coveredClipIds: restored.cutIds,
    besideClipIds,
  };
}

/** Whether the clip holds a part of a recording that one of the others was to play again in the same place. */
function isPieceOf(clip: ClipRecord, others: readonly ClipRecord[], tempo: ProjectTempo): boolean {
  return others.some(
    (other) =>
      clip.asset && clip.asset.assetId === other.asset?.assetId && isWithin(clip, withSoundingLength(other, tempo)),
  );
}

/** A recording that was split while a faster tempo laid it over the next can't be joined again: no part of it may go. */
function withPiecesLeft(
  live: EngineProjectSnapshot,
  wanted: WantedEntities,
  pieces: readonly ClipRecord[],
): EntityRestore {
  const pieceIds = new Set(pieces.map(({ id }) => id));
  const others = [...wanted.clips].filter(([id]) => !pieceIds.has(id));
  const restore = restoreEntities(live, { ...wanted, clips: new Map(others) });
  return { ...restore, kept: [...restore.kept, ...pieces.map((clip) => keptClip(clip, live, wanted))] };
}

/** What can't be put back isn't taken away: the lanes stay, and with them what they move. */
function withLanesLeft(
  live: EngineProjectSnapshot,
  wanted: WantedEntities,
  laneIds: readonly string[],
  refusals: readonly Refusal[],
): EntityRestore {
  const others = [...wanted.automationLanes].filter(([id]) => !laneIds.includes(id));
  const restore = restoreEntities(live, { ...wanted, automationLanes: new Map(others) });
  const left = refusals.filter(({ id }) => laneIds.includes(id));
  return { ...restore, kept: [...restore.kept, ...left.map(({ id, reason }) => kept("automation_lane", id, reason))] };
}

const keptClip = (clip: ClipRecord, live: EngineProjectSnapshot, wanted: WantedEntities): KeptEntity =>
  kept("clip", clip.id, clipInTheWay(clip, live, wanted.clips));

function kept(entityType: KeptEntity["entityType"], entityId: string, reason: string): KeptEntity {
  return { entityType, entityId, reason };
}

/** Whether anything on the track is neither to go nor to move elsewhere. */
function isHeld<Entity extends { readonly id: string; readonly trackId: string | null }>(
  onTrackId: string,
  entities: readonly Entity[] = [],
  wanted: ReadonlyMap<string, Entity | null>,
): boolean {
  return entities.some(({ id, trackId }) => {
    const state = wanted.get(id);
    return trackId === onTrackId && (state === undefined || state?.trackId === onTrackId);
  });
}

function statesIn<State>(wanted: ReadonlyMap<string, State | null>): State[] {
  return [...wanted.values()].filter((state) => state !== null);
}
