import {
  carryChange,
  carrySound,
  type EngineProjectSnapshot,
  findClip,
  findTrack,
  isSameDevice,
  type ProjectOperation,
  type TrackRecord,
  valuesEqual,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import type { WaitingEntry } from "./carriedNotes.ts";

/**
 * The entry's operations as they are to be applied to the project as it is now. No operation sets a single drum pad, or the
 * fade of an audio clip: it comes with all that the track or the clip had beside it, which others may have changed since.
 */
export function carrySettingsOver(
  live: EngineProjectSnapshot,
  { ops, metadata }: WaitingEntry,
): readonly ProjectOperation[] {
  const receipt = ops.some((op) => writtenSettings(op).length > 0) ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return ops;
  const { beforeSnapshots: before, afterSnapshots: after } = receipt.revert;
  const isTempoLeft = before.project?.tempo === after.project?.tempo;
  const lastTempoOp = ops.findLast((op) => op.type === "project.update" && op.updates.tempo !== undefined);
  const sidesOf = (id: string) => [before.tracks[id], after.tracks[id], findTrack(live, id)] as const;
  return ops.map((op): ProjectOperation => {
    const carried = <Entity extends object>(earlier?: Entity, mine?: Entity, theirs?: Entity) => {
      if (!earlier || !mine || !theirs) return {};
      const fields = writtenSettings(op) as (keyof Entity)[];
      return Object.fromEntries(fields.map((name) => [name, carryChange(earlier[name], mine[name], theirs[name])]));
    };
    if (op.type === "device.clearPatch") {
      const instrumentSource = carriedSound(undefined, ...sidesOf(op.trackId));
      return instrumentSource ? { type: "track.update", trackId: op.trackId, updates: { instrumentSource } } : op;
    }
    if (op.type === "track.update") {
      const { updates } = op;
      const sides = sidesOf(op.trackId);
      const sound = updates.instrumentSource && carriedSound(updates.instrumentSource, ...sides);
      return { ...op, updates: { ...updates, ...carried(...sides), ...(sound && { instrumentSource: sound }) } };
    }
    // An undo or a recorded sound that needs another tempo for a moment goes back to the one that there is by now.
    if (op.type === "project.update" && isTempoLeft && op === lastTempoOp) {
      return { ...op, updates: { ...op.updates, tempo: live.project.tempo ?? null } };
    }
    if (op.type !== "clip.update") return op;
    const { clipId: id, patch } = op;
    return { ...op, patch: { ...patch, ...carried(before.clips[id], after.clips[id], findClip(live, id)) } };
  });
}

/** Nothing where the sound is carried over like other settings. */
function carriedSound(written: Sound, earlier?: TrackRecord, mine?: TrackRecord, theirs?: TrackRecord): Sound {
  if (!earlier || !mine) return undefined;
  // A sound comes whole with the instrument that it belongs to.
  if (!isSameDevice(earlier, mine) || (theirs && !isSameDevice(mine, theirs))) return written;
  const [before, live] = [earlier.instrumentSource, theirs?.instrumentSource];
  if (!theirs || valuesEqual(before, live)) return undefined;
  // Undoing the first turn of a knob takes the whole patch away, in which others may have turned another one since.
  return carrySound(theirs, { before, mine: mine.instrumentSource, theirs: live });
}

type Sound = TrackRecord["instrumentSource"];

/** Whether others have changed such settings where the waiting operations write them. */
export function mustCarrySettingsOver(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): boolean {
  return operations.some((op) => {
    const fields = writtenSettings(op);
    if (fields.length === 0) return false;
    if (op.type === "project.update") return before.project.tempo !== after.project.tempo;
    const [earlier, later] = [before, after].map((snapshot): object | undefined =>
      op.type === "track.update" || op.type === "device.clearPatch"
        ? findTrack(snapshot, op.trackId)
        : findClip(snapshot, (op as { clipId: string }).clipId),
    );
    return earlier !== later;
  });
}

/** The fields that the operation writes and that aren't only its own: those with several settings in one, and the tempo. */
function writtenSettings(op: ProjectOperation): readonly string[] {
  if (op.type === "device.clearPatch") return ["instrumentSource"];
  if (op.type === "project.update") return op.updates.tempo === undefined ? [] : ["tempo"];
  const written = op.type === "track.update" ? op.updates : op.type === "clip.update" ? op.patch : {};
  return ["instrumentSource", "effects", "audioState"].filter((field) => (written as Fields)[field]);
}

type Fields = Readonly<Record<string, unknown>>;
