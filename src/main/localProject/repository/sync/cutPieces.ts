import type { OperationStatus } from "@corvane/agent";
import {
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  MIN_CLIP_LENGTH_BEATS,
  type OperationOf,
  type ProjectOperation,
  sourceWindowEnd,
  splitWindow,
} from "@corvane/project-ops";
import { type Connected, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

/** A clip that was cut off another one. */
export interface CutPiece {
  readonly id: string;
  readonly sourceId: string;
  /** Where the cut was made. */
  readonly cutBeat: number;
}

/** By a split, or as room was made for something in the middle of a clip */
export function piecesIn(ops: readonly ProjectOperation[]): readonly CutPiece[] {
  const shortened = new Map(ops.flatMap((op) => (op.type === "clip.update" ? originOfPatch(op) : [])));
  return ops.flatMap((op, place): readonly CutPiece[] => {
    if (op.type === "clip.split") return [{ id: op.createdClipId, sourceId: op.clipId, cutBeat: op.splitBeat }];
    if (op.type !== "clip.create") return [];
    const cutBeat = op.clip.startBeat ?? 0;
    const sourceId = op.clip.asset
      ? soundBefore(ops, place)
      : op.clip.contentOffsetBeats && shortened.get(originKey(cutBeat, op.clip.contentOffsetBeats));
    return sourceId ? [{ id: op.clip.id, sourceId, cutBeat }] : [];
  });
}

/**
 * The recording whose next part is made there. Other takes of the same song lie at the same beats: only what follows at once, and
 * leaves room before it, is a part.
 */
function soundBefore(ops: readonly ProjectOperation[], place: number): string | undefined {
  const [op, before] = [ops[place], ops[place - 1]];
  if (op?.type !== "clip.create" || !op.clip.asset) return undefined;
  const isNext = before?.type === "clip.create" && before.clip.asset?.assetId === op.clip.asset.assetId;
  const sourceId = before?.type === "clip.update" ? before.clipId : isNext ? soundBefore(ops, place - 1) : undefined;
  const earlier = before?.type === "clip.update" ? before.patch : isNext ? before.clip : undefined;
  const [end, origin] = [endOfSound(earlier), originOfSound(earlier)];
  const isPart = op.clip.startBeat! > end + 1e-3 && Math.abs(originOfSound(op.clip) - origin) < 1e-3;
  return isPart ? sourceId : undefined;
}

type SoundWindow = Partial<Pick<ClipRecord, "startBeat" | "lengthBeats" | "audioState">>;

const endOfSound = ({ startBeat = Number.NaN, lengthBeats = Number.NaN }: SoundWindow = {}) => startBeat + lengthBeats;

/** The beat at which all of the sound would begin. */
function originOfSound({ startBeat = Number.NaN, lengthBeats = Number.NaN, audioState }: SoundWindow = {}): number {
  if (!audioState) return Number.NaN;
  const { sourceStartSeconds, sourceDurationSeconds, reversed } = audioState;
  const start = reversed ? -sourceWindowEnd(audioState) : sourceStartSeconds;
  return startBeat - (start * lengthBeats) / sourceDurationSeconds;
}

/**
 * Whether both have their notes or their sound in its place: another clip may have been put there, and by another tempo, a part that
 * was cut off elsewhere can begin at the same beat.
 */
function goesOnWith(clip: ClipRecord, part: ClipRecord): boolean {
  if (!clip.audioState) return originOfNotes(clip) === originOfNotes(part);
  const audioState = part.audioState && { ...part.audioState, reversed: clip.audioState.reversed };
  return Math.abs(originOfSound({ ...part, audioState }) - originOfSound(clip)) < 1e-3;
}

/** The clips, and those that the operations cut them off. */
export const withSources = (clipIds: Iterable<string>, ops: readonly ProjectOperation[]): ReadonlySet<string> =>
  withSourcesIn(clipIds, piecesIn(ops));

export function withSourcesIn(clipIds: Iterable<string>, pieces: readonly CutPiece[]): ReadonlySet<string> {
  const found = new Set(clipIds);
  for (const { id, sourceId } of pieces.toReversed()) if (found.has(id)) found.add(sourceId);
  return found;
}

function originOfPatch({ clipId, patch }: OperationOf<"clip.update">): (readonly [string, string])[] {
  const { startBeat, lengthBeats, contentOffsetBeats } = patch;
  const isWindow = startBeat !== undefined && lengthBeats !== undefined && contentOffsetBeats !== undefined;
  return isWindow ? [[originKey(startBeat, contentOffsetBeats), clipId]] : [];
}

/** Both parts of a clip would begin at the same beat, had neither been cut. */
const originKey = (startBeat: number, contentOffsetBeats: number) => (startBeat - contentOffsetBeats).toFixed(6);
const originOfNotes = (clip: ClipRecord) => originKey(clip.startBeat, clip.contentOffsetBeats);

export interface ConfirmedPiece extends CutPiece {
  readonly revision: number;
}

/** What others have cut since a revision, the earlier cuts first. A whole snapshot leaves nothing of them in the log. */
export const piecesOfOthersSince = (store: LocalProjectStore, projectId: string, revision: number) =>
  readPieces(store, projectId, revision, ["remote"]);

/** What the service has of all cuts, also those that were made here. */
export const allConfirmedPieces = (store: LocalProjectStore, projectId: string) =>
  readPieces(store, projectId, 0, ["remote", "confirmed"]);

function readPieces(
  store: LocalProjectStore,
  projectId: string,
  revision: number,
  statuses: readonly OperationStatus[],
): readonly ConfirmedPiece[] {
  const query = statement<{ revision: number; ops_json: string }>(
    store,
    `SELECT remote_revision AS revision, ops_json FROM project_operation_log
     WHERE project_id = ? AND remote_revision > ? AND status IN (SELECT value FROM json_each(?))
       AND (instr(ops_json, '"clip.split"') > 0 OR instr(ops_json, '"clip.create"') > 0)
     ORDER BY remote_revision`,
  );
  return query
    .all(projectId, revision, JSON.stringify(statuses))
    .flatMap((row) =>
      piecesIn(JSON.parse(row.ops_json) as ProjectOperation[]).map((piece) => ({ ...piece, revision: row.revision })),
    );
}

/** The pieces of the clip, and those that were cut off them. */
export function piecesOf(
  clipId: string,
  pieces: readonly CutPiece[],
  counts: (id: string) => boolean = () => true,
): readonly string[] {
  const found = new Set([clipId]);
  for (const { id, sourceId } of pieces) if (found.has(sourceId) && counts(id)) found.add(id);
  return [...found].slice(1);
}

/** The clip that the part was in before these cuts, or the part itself. */
export const clipBefore = (cuts: readonly CutPiece[], partId: string): string =>
  cuts.reduceRight((found, { id, sourceId }) => (id === found ? sourceId : found), partId);

/** By the clip. Edits of thousands of clips ask for each of them many times. */
const knownSources = new WeakMap<readonly CutPiece[], Map<string, ReadonlySet<string>>>();

/** Whether one was cut off the other, or both off the same clip. */
export function areOfOneClip(one: string, other: string, pieces: readonly CutPiece[]): boolean {
  const known = knownSources.get(pieces) ?? new Map<string, ReadonlySet<string>>();
  knownSources.set(pieces, known);
  const sourcesOf = (id: string) => {
    const sources = known.get(id) ?? withSourcesIn([id], pieces);
    known.set(id, sources);
    return sources;
  };
  return one === other || !sourcesOf(one).isDisjointFrom(sourcesOf(other));
}

interface LogPlace {
  /** At which the service has the edit, or on which it was made. */
  readonly revision: number;
  readonly localSequence: number;
}

/** Where the log has the edit. */
export function placeOf(store: Connected, projectId: string, clientOpId: string | undefined): LogPlace | undefined {
  const query = statement<LogPlace>(
    store,
    `SELECT COALESCE(remote_revision, base_revision) AS revision, local_sequence AS localSequence
     FROM project_operation_log
     WHERE id = (SELECT operation_id FROM client_operation_keys WHERE project_id = ? AND client_op_id = ?)`,
  );
  return query.get(projectId, clientOpId ?? "");
}

/**
 * Tells of a piece whether it wasn't there yet when an edit was made. A cut that is undone and done again makes the same one anew, and
 * what was done to its clip in between has never reached that. Others' work counts in the order in which the service has it.
 */
export function newSince(
  store: LocalProjectStore,
  projectId: string,
  { revision, localSequence }: LogPlace,
): (id: string) => boolean {
  const query = statement<{ ops_json: string }>(
    store,
    `SELECT ops_json FROM project_operation_log
     WHERE project_id = ? AND status <> 'tombstoned' AND instr(ops_json, ?) > 0
       AND CASE status WHEN 'remote' THEN remote_revision <= ? ELSE local_sequence <= ? END
     ORDER BY remote_revision IS NULL DESC, remote_revision DESC, local_sequence DESC LIMIT 1`,
  );
  return (id) => {
    const latest = query.get(projectId, id, revision, localSequence);
    const ops: readonly ProjectOperation[] = latest ? JSON.parse(latest.ops_json) : [];
    return !latest || ops.some((op) => op.type === "clip.delete" && op.clipId === id);
  };
}

/** Whether both show the same part of their notes. */
export const showSamePart = (clip: ClipRecord, other: ClipRecord): boolean =>
  clip.contentOffsetBeats === other.contentOffsetBeats && clip.lengthBeats === other.lengthBeats;

/** What an entry's own cuts leave, one after the other, of clips as others have them now. */
export function cutsOn(live: EngineProjectSnapshot) {
  const pieces = new Map<string, ClipRecord>();
  return {
    find: (clipId: string) => pieces.get(clipId) ?? findClip(live, clipId),
    /** Whether others have a clip there that begins where this one is to be cut. */
    isCutThere: (clip: ClipRecord, { splitBeat }: OperationOf<"clip.split">) =>
      live.clips.some(
        (each) =>
          each.id !== clip.id &&
          each.trackId === clip.trackId &&
          each.startBeat === splitBeat &&
          each.asset?.assetId === clip.asset?.assetId &&
          goesOnWith(clip, each),
      ),
    /** Whether there is something to cut at that place. */
    cut(clip: ClipRecord, { splitBeat, createdClipId }: OperationOf<"clip.split">): boolean {
      const minimumPieceBeats = clip.audioState ? 0 : MIN_CLIP_LENGTH_BEATS;
      const split = splitWindow(clip, splitBeat, live.project.tempo, { minimumPieceBeats });
      if (!split.ok) return false;
      pieces.set(clip.id, { ...clip, ...split.left });
      pieces.set(createdClipId, { ...clip, ...split.right, id: createdClipId });
      return true;
    },
  };
}
