import {
  carryChange,
  type EngineProjectSnapshot,
  findClip,
  findTrack,
  isSameDevice,
  type ProjectOperation,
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
  return ops.map((op): ProjectOperation => {
    const carried = <Entity extends object>(earlier?: Entity, mine?: Entity, theirs?: Entity) => {
      if (!earlier || !mine || !theirs) return {};
      const fields = writtenSettings(op) as (keyof Entity)[];
      return Object.fromEntries(fields.map((name) => [name, carryChange(earlier[name], mine[name], theirs[name])]));
    };
    if (op.type === "track.update") {
      const { trackId: id, updates } = op;
      const [earlier, mine] = [before.tracks[id], after.tracks[id]];
      const settings = carried(earlier, mine, findTrack(live, id));
      // A sound comes whole with the instrument that was chosen for it.
      const { instrumentSource: sound } = earlier && mine && !isSameDevice(earlier, mine) ? updates : {};
      return { ...op, updates: { ...updates, ...settings, ...(sound && { instrumentSource: sound }) } };
    }
    if (op.type !== "clip.update") return op;
    const { clipId: id, patch } = op;
    return { ...op, patch: { ...patch, ...carried(before.clips[id], after.clips[id], findClip(live, id)) } };
  });
}

/** Whether others have changed such settings where the waiting operations write them. */
export function mustCarrySettingsOver(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): boolean {
  return operations.some((op) => {
    const fields = writtenSettings(op);
    if (fields.length === 0) return false;
    const [earlier, later] = [before, after].map((snapshot): object | undefined =>
      op.type === "track.update"
        ? findTrack(snapshot, op.trackId)
        : findClip(snapshot, (op as { clipId: string }).clipId),
    );
    return earlier !== later;
  });
}

/** The fields with several settings in one that the operation writes. */
function writtenSettings(op: ProjectOperation): readonly string[] {
  const written = op.type === "track.update" ? op.updates : op.type === "clip.update" ? op.patch : {};
  return ["instrumentSource", "effects", "audioState"].filter((field) => (written as Fields)[field]);
}

type Fields = Readonly<Record<string, unknown>>;
