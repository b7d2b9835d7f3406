import type { HistoryRestoreRequest } from "@corvane/agent";
import {
  type ClipRecord,
  contentKey,
  createdIds,
  type EngineProjectSnapshot,
  findClip,
  type HistoryStepBasis,
  indexById,
  type OperationOf,
  type ProjectOperation,
  type ProjectTempo,
  splitWindow,
} from "@corvane/project-ops";
import { applyOpsToSnapshot } from "../replay.ts";
import { contentStart, isAt, lengthOf, originOf, playSamePart } from "../sync/carriedCuts.ts";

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

/**
 * Others have cut or trimmed a clip since a cut of it was undone here: done again, the cut is made in what has that place of the
 * notes or the sound now. Also tells how many cuts others have made as well, and of how many the place is gone.
 */
export function withCutsInPlace<Request extends HistoryRestoreRequest>(live: EngineProjectSnapshot, request: Request) {
  const { tempo } = live.project;
  let [madeCount, lostCount] = [0, 0];
  const endOf = (clip: ClipRecord) => contentStart(clip, tempo) + lengthOf(clip, tempo);
  const bases = request.bases.map((basis) => {
    const cut = request.direction === "redo" ? cutIn(basis, tempo) : undefined;
    const present = cut && findClip(live, cut.clip.id);
    if (!cut || (present && playSamePart(present, cut.clip, tempo))) return basis;
    const origin = originOf(present ?? cut.clip, tempo);
    const ofClip = live.clips.filter(
      (clip) =>
        clip.trackId === cut.clip.trackId &&
        clip.asset?.assetId === cut.clip.asset?.assetId &&
        isAt(originOf(clip, tempo), origin),
    );
    const parts = new Map(ofClip.map((clip) => [clip.id, clip]));
    for (const piece of cut.pieces) {
      const { id, name } = piece;
      const position = contentStart(piece, tempo);
      const holder = [...parts.values()].find((part) => contentStart(part, tempo) < position && position < endOf(part));
      const split = holder && splitWindow(holder, origin + position, tempo, { minimumPieceBeats: 0 });
      if (split?.ok) {
        parts.set(holder!.id, { ...holder!, ...split.left });
        parts.set(id, { ...holder!, ...split.right, id, name });
      } else if (ofClip.some((part) => isAt(contentStart(part, tempo), position))) madeCount += 1;
      else lostCount += 1;
    }
    const [before, after] = [ofClip, parts.values()].map((clips) => Object.fromEntries(indexById([...clips])));
    return { ...basis, before: { ...basis.before, clips: before! }, after: { ...basis.after, clips: after! } };
  });
  return { step: { ...request, bases }, madeCount, lostCount };
}

/** The clip that a step cuts, and the pieces that it cuts off that; nothing when it does anything else. */
function cutIn({ before, after }: HistoryStepBasis, tempo: ProjectTempo) {
  const [clip, ...others] = Object.values(before.clips);
  const parts = Object.values(after.clips).sort((one, other) => contentStart(one, tempo) - contentStart(other, tempo));
  if (!clip || others.length > 0 || parts.length < 2 || parts[0]!.id !== clip.id) return undefined;
  const ends = parts.map((part) => contentStart(part, tempo) + lengthOf(part, tempo));
  const isNext = (part: ClipRecord, index: number) =>
    isAt(originOf(part, tempo), originOf(clip, tempo)) &&
    isAt(contentStart(part, tempo), index === 0 ? contentStart(clip, tempo) : ends[index - 1]!);
  const isWhole = parts.every(isNext) && isAt(ends.at(-1)!, contentStart(clip, tempo) + lengthOf(clip, tempo));
  return isWhole ? { clip, pieces: parts.slice(1) } : undefined;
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
