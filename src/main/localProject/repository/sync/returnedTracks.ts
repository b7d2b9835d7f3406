import type { OperationMetadata, ProjectState, SavedEntity } from "@corvane/agent";
import {
  createdIds,
  type EngineProjectSnapshot,
  findAutomationLane,
  findClip,
  findTrack,
  firstAvailableDisplayName,
  type OperationOf,
  type ProjectOperation,
  recreateMissingOps,
  trackNames,
  withoutMissingTargets,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { isResolvedCommand } from "../edits/resolvedCommandTally.ts";
import type { WaitingEntry } from "./carriedNotes.ts";
import { leaveTrack } from "./idleOperation.ts";
import { hasNewSample } from "./newSample.ts";

interface WithReturnedTracks {
  readonly ops: readonly ProjectOperation[];
  readonly tracks: readonly SavedEntity[];
  /** How many operations were only about what has gone with the tracks. */
  readonly lostCount: number;
}

/**
 * Somebody records on a track, or puts a sample of their own into its instrument, while another person deletes it. The sound
 * exists nowhere else, so the track comes back for it, empty but for that. `former` is the project as it was before the
 * deletion arrived. Where the clip was then moved to a track that is yet to be made, and the first one deleted here as well,
 * it is back only until then.
 */
export function returnTracksFor(
  { ops, metadata }: WaitingEntry,
  live: EngineProjectSnapshot,
  known: Pick<ProjectState, "confirmedSnapshot" | "workingSnapshot"> | undefined,
  isMadeLater: (id: string) => boolean,
): WithReturnedTracks {
  const former = known?.workingSnapshot;
  const made = new Set(ops.flatMap(createdIds));
  const needed = ops.flatMap((op) => {
    if (op.type === "track.update") return fillsInstrument(op, metadata, former) ? op.trackId : [];
    return op.type === "clip.create" ? op.clip.trackId : [];
  });
  const missing = new Set(needed.filter((id) => !made.has(id) && !findTrack(live, id)));
  if (missing.size === 0 || !former) return { ops, tracks: [], lostCount: 0 };
  const staying = former.tracks.filter(({ id }) => missing.has(id));
  const passing = [...missing].flatMap((id) => {
    if (findTrack(former, id)) return [];
    const movedOn = ops.flatMap((op) =>
      op.type === "clip.create" && op.clip.trackId === id ? (findClip(former, op.clip.id) ?? []) : [],
    );
    const later = findTrack(former, movedOn[0]?.trackId ?? "");
    // After the user had to decide, nobody knows the first one any more. One like the next will do until then.
    return later ? (findTrack(known.confirmedSnapshot, id) ?? { ...later, id }) : [];
  });
  const tracks = [...staying, ...passing];
  if (tracks.length === 0) return { ops, tracks: [], lostCount: 0 };
  const names = trackNames(live);
  const renamed = tracks.map((track) => {
    const name = firstAvailableDisplayName(track.name, names);
    names.push(name);
    return { ...track, name };
  });
  const lanes =
    former.automationLanes?.filter(({ id, trackId }) => missing.has(trackId ?? "") && !isMadeLater(id)) ?? [];
  const ids = { tracks: renamed.map(({ id }) => id), clips: [], automationLanes: lanes.map(({ id }) => id) };
  const recreation = recreateMissingOps({ ...former, tracks: renamed }, ids);
  // The room that the take needed was made by cutting clips that have gone with the track.
  const wanted = [...recreation, ...ops];
  const possible = withoutMissingTargets(live, wanted);
  return {
    ops: possible,
    tracks: renamed.slice(0, staying.length).map(({ id, name }) => ({ id, name })),
    lostCount: wanted.length - possible.length,
  };
}

/**
 * The operations with new clips at once on the tracks to which they were moved later, where others have deleted the first one
 * and it isn't to come back: it was deleted here as well.
 */
export function onLaterTracks(
  ops: readonly ProjectOperation[],
  live: EngineProjectSnapshot,
  shown: EngineProjectSnapshot | undefined,
): readonly ProjectOperation[] {
  const made = new Set(ops.flatMap(createdIds));
  return ops.map((op) => {
    if (op.type !== "clip.create" || !shown) return op;
    const { id, trackId } = op.clip;
    if (made.has(trackId) || findTrack(live, trackId) || findTrack(shown, trackId)) return op;
    const later = findClip(shown, id)?.trackId;
    return later && findTrack(live, later) ? { ...op, clip: { ...op.clip, trackId: later } } : op;
  });
}

/** Whether it brings a sample that the track has still. */
function fillsInstrument(
  { trackId, updates }: OperationOf<"track.update">,
  metadata: OperationMetadata | undefined,
  former: EngineProjectSnapshot | undefined,
): boolean {
  const earlier =
    updates.instrumentSource && readLocalMutationReceipt(metadata)?.revert.beforeSnapshots.tracks[trackId];
  const seen = former && findTrack(former, trackId);
  return !!earlier && !!seen && hasNewSample(earlier, seen);
}

/**
 * A track that was to come back for a clip may be there by now: its deletion was undone, or somebody else's recording
 * brought it back. Then only the clip is still to be made. The same holds for the undoing of a deletion that left the track
 * to others: `deletedHere` are the tracks that waiting entries of this device delete.
 */
export function withoutStandingTracks(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  deletedHere: ReadonlySet<string>,
): readonly ProjectOperation[] {
  const standing = new Set(ops.flatMap((op) => createdTrackId(op) ?? []).filter((id) => findTrack(live, id)));
  const receipt = standing.size > 0 ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return ops;
  // An entry that made the track itself and finds it there has been accepted, and waits for the answer. But what an undo
  // makes has been there before, and others may have brought it back.
  const { tracks: before } = receipt.revert.beforeSnapshots;
  const falls = new Set(
    [...standing].filter((id) => Object.hasOwn(before, id) || deletedHere.has(id) || isResolvedCommand(metadata)),
  );
  const [first] = falls;
  if (!first) return ops;
  const rest = ops.filter((op, index) => {
    // A track that stayed has its automation still.
    if (op.type === "automation.lane.create" && falls.has(op.lane.trackId ?? "")) {
      return !findAutomationLane(live, op.lane.id);
    }
    const previous = ops[index - 1];
    // What a new track can't be given at once is set right after.
    const setsUp = op.type === "track.update" && previous && createdTrackId(previous) === op.trackId;
    return !falls.has((setsUp ? op.trackId : createdTrackId(op)) ?? "");
  });
  if (rest.length === 0) return [leaveTrack(first)];
  // The clips in whose place the new one was put have come back with the track.
  const deleted = new Set(rest.flatMap((op) => (op.type === "clip.delete" ? op.clipId : [])));
  const back = receipt.deletedClipIds.filter((id) => !deleted.has(id) && findClip(live, id));
  return [...back.map((clipId) => ({ type: "clip.delete", clipId }) as const), ...rest];
}

/** Whether a new track may have others beside it than it was put between. */
export const mustPlaceTracks = (
  { tracks }: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
): boolean => ops.some(createdTrackId) && tracks.some(({ id }, index) => id !== after.tracks[index]?.id);

/** The operations with new tracks where they were `shown` among the others, which may have other numbers by now. */
export function besideSameTracks(
  ops: readonly ProjectOperation[],
  live: EngineProjectSnapshot,
  shown: EngineProjectSnapshot | undefined,
): readonly ProjectOperation[] {
  if (!shown || !ops.some(createdTrackId)) return ops;
  const order = live.tracks.map(({ id }) => id);
  const seen = shown.tracks.map(({ id }) => id);
  return ops.map((op) => {
    if (op.type === "track.delete" && order.includes(op.trackId)) order.splice(order.indexOf(op.trackId), 1);
    const id = createdTrackId(op);
    if (op.type !== "track.create" || id === undefined || op.track.orderIndex === undefined) return op;
    const place = Math.max(0, seen.indexOf(id));
    const below = seen.includes(id) && seen.slice(place).find((other) => order.includes(other));
    const above = seen.slice(0, place).findLast((other) => order.includes(other));
    let { orderIndex } = op.track;
    if (below) orderIndex = order.indexOf(below);
    else if (above) orderIndex = order.indexOf(above) + 1;
    order.splice(orderIndex, 0, id);
    return orderIndex === op.track.orderIndex ? op : { ...op, track: { ...op.track, orderIndex } };
  });
}

function createdTrackId(op: ProjectOperation): string | undefined {
  return op.type === "track.create" ? op.track.id : undefined;
}
