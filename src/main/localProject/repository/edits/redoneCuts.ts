import {
  type ClipRecord,
  contentKey,
  createdIds,
  type EngineProjectSnapshot,
  findClip,
  type OperationOf,
  type ProjectOperation,
} from "@corvane/project-ops";
import { applyOpsToSnapshot } from "../replay.ts";

/**
 * Operations that make a clip shorter and its end anew, as when a cut is done again, are that cut: so other devices know which
 * clip the pieces belong to.
 */
export function asCuts(live: EngineProjectSnapshot, ops: readonly ProjectOperation[]): readonly ProjectOperation[] {
  const pieces = ops.filter(makesClip).sort((one, other) => startOf(one) - startOf(other));
  const cuts = new Map<ProjectOperation, readonly ProjectOperation[]>();
  for (const op of pieces.length > 0 ? ops : []) {
    const clip = op.type === "clip.update" && op.patch.lengthBeats !== undefined && findClip(live, op.clipId);
    const ends = clip ? pieces.filter((piece) => isIn(clip, piece)) : [];
    if (clip && ends.length > 0) cuts.set(op, cutsFor(clip.id, ends));
  }
  if (cuts.size === 0) return ops;
  const made = new Set([...cuts.values()].flat().flatMap(createdIds));
  const others = ops.filter((op) => !makesClip(op) || !made.has(op.clip.id));
  const asked = others.flatMap((op) => cuts.get(op) ?? [op]);
  return leadToTheSame(live, ops, asked) ? asked : ops;
}

type ClipCreate = OperationOf<"clip.create">;

const makesClip = (op: ProjectOperation): op is ClipCreate => op.type === "clip.create";
const startOf = ({ clip }: ClipCreate): number => clip.startBeat ?? 0;

const isIn = ({ trackId, startBeat, lengthBeats }: ClipRecord, piece: ClipCreate): boolean =>
  piece.clip.trackId === trackId && startOf(piece) > startBeat && startOf(piece) < startBeat + lengthBeats;

/** From the left to the right: each piece is cut off the one before it. */
function cutsFor(clipId: string, pieces: readonly ClipCreate[]): ProjectOperation[] {
  return pieces.map((piece, index) => ({
    type: "clip.split",
    clipId: pieces[index - 1]?.clip.id ?? clipId,
    splitBeat: startOf(piece),
    createdClipId: piece.clip.id,
    rightClipName: piece.clip.name,
  }));
}

function leadToTheSame(live: EngineProjectSnapshot, ...ways: (readonly ProjectOperation[])[]): boolean {
  const known = new Set(live.clips);
  try {
    const [one, other] = ways.map((ops) => {
      const changed = applyOpsToSnapshot(live, ops, 0, "latest").snapshot.clips.filter((clip) => !known.has(clip));
      return changed.map((clip) => `${clip.id} ${contentKey("clip", clip)}`).sort();
    });
    return one!.length === other!.length && one!.every((clip, index) => clip === other![index]);
  } catch {
    return false;
  }
}
