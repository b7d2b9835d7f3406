import { type LocalProjectOperation, notesWrittenBy } from "@corvane/agent";
import {
  AUDIO_CLIP_BEAT_EPSILON,
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  type HistoryStepBasis,
  type ProjectOperation,
  valuesEqual,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { withoutClips } from "../edits/lostSounds.ts";
import { isResolvedCommand } from "../edits/resolvedCommandTally.ts";
import type { LocalProjectStore } from "../store.ts";
import { lengthOf, originOf, soundSettings } from "./carriedCuts.ts";
import { isAbout } from "./carriedEnds.ts";
import { linesOf } from "./carriedNotes.ts";
import { deletedIds, leaveTrack } from "./keptWork.ts";
import { rewriteEntry } from "./rewrittenEntries.ts";

// Somebody takes the deletion of a piece back that others have joined to its clip again: all of it is there already, and would
// sound twice.

/** The clip that shows all that the piece would, where it would: it begins earlier, since the piece was cut off it. */
export function findShowing({ clips, project }: EngineProjectSnapshot, piece: ClipRecord): ClipRecord | undefined {
  const { tempo } = project;
  const endOf = (clip: ClipRecord) => clip.startBeat + lengthOf(clip, tempo);
  const origin = originOf(piece, tempo);
  return clips.find(
    (clip) =>
      clip.trackId === piece.trackId &&
      clip.asset?.assetId === piece.asset?.assetId &&
      clip.startBeat < piece.startBeat - AUDIO_CLIP_BEAT_EPSILON &&
      endOf(clip) > endOf(piece) - AUDIO_CLIP_BEAT_EPSILON &&
      Math.abs(originOf(clip, tempo) - origin) < AUDIO_CLIP_BEAT_EPSILON &&
      valuesEqual(soundSettings(clip), soundSettings(piece)) &&
      new Set(linesOf(piece.ravoscript)).isSubsetOf(new Set(linesOf(clip.ravoscript))),
  );
}

/** The steps without the clips of which all is there already, and how many those are. */
export function withoutShownClips<
  Steps extends { readonly bases: readonly HistoryStepBasis[]; direction: "undo" | "redo" },
>(live: EngineProjectSnapshot, steps: Steps): { readonly step: Steps; readonly shownCount: number } {
  const shown = new Set<string>();
  for (const { before, after } of steps.bases) {
    const [from, to] = steps.direction === "undo" ? [after, before] : [before, after];
    for (const clip of Object.values(to.clips)) {
      const showing = from.clips[clip.id] || findClip(live, clip.id) ? undefined : findShowing(live, clip);
      if (showing && !from.clips[showing.id] && !to.clips[showing.id]) shown.add(clip.id);
    }
  }
  if (shown.size === 0) return { step: steps, shownCount: 0 };
  const bases = steps.bases.map((basis) => {
    return { ...basis, before: withoutClips(basis.before, shown), after: withoutClips(basis.after, shown) };
  });
  return { step: { ...steps, bases }, shownCount: shown.size };
}

/**
 * The same for such an undo that still waits: whether there was one. Who goes on with both parts of the clip has it cut again. So
 * has who cut it while others had deleted it, for whom the piece was to be made of what it held.
 */
export function leaveShownPieces(
  store: LocalProjectStore,
  confirmed: EngineProjectSnapshot,
  pending: readonly LocalProjectOperation[],
): boolean {
  const cutAgain = new Map<ClipRecord, readonly ClipRecord[]>();
  const isFound = pending.map(({ id, ops, metadata }, place) => {
    const receipt = ops.some(({ type }) => type === "clip.create") ? readLocalMutationReceipt(metadata) : null;
    if (!receipt) return false;
    const rest = ops.flatMap((op): readonly ProjectOperation[] => {
      const made = op.type === "clip.create" ? receipt.revert.afterSnapshots.clips[op.clip.id] : undefined;
      if (op.type !== "clip.create" || !made || findClip(confirmed, made.id)) return [op];
      const piece = { ...made, ...op.clip };
      const showing = findShowing(confirmed, piece);
      if (!showing || ops.some(isAbout(showing))) return [op];
      const [earlier, later] = [pending.slice(0, place), pending.slice(place + 1)].map((entries) =>
        entries.flatMap((each) => each.ops),
      );
      if (earlier!.some(isPlacing(showing))) return [op];
      // Cut off again, it would take more along than the piece had.
      if (!isResolvedCommand(metadata) && deletedIds(later!).has(piece.id)) return [op];
      const isNeeded =
        !isResolvedCommand(metadata) ||
        later!.some((each) => isPlacing(showing)(each) || JSON.stringify(each).includes(piece.id));
      if (!isNeeded) return [];
      const others = cutAgain.get(showing) ?? [];
      cutAgain.set(showing, [...others, piece]);
      return [cutOff([showing, ...others], piece)];
    });
    if (valuesEqual(rest, ops)) return false;
    rewriteEntry(store, id, rest.length > 0 ? rest : [leaveTrack(confirmed.tracks[0]!.id)]);
    return true;
  });
  return isFound.includes(true);
}

/** Whether it does more with the clip than writing in it. */
const isPlacing = (clip: ClipRecord) => (op: ProjectOperation) => isAbout(clip)(op) && !notesWrittenBy(op);

/** Off the part of the clip that lies before it. */
function cutOff(parts: readonly ClipRecord[], { id, name, startBeat }: ClipRecord): ProjectOperation {
  const before = parts.filter((part) => part.startBeat < startBeat);
  const last = before.reduce((one, other) => (other.startBeat > one.startBeat ? other : one));
  return { type: "clip.split", clipId: last.id, splitBeat: startBeat, createdClipId: id, rightClipName: name };
}
