import { normalizeHistoryMeter, reencodeNotes } from "@corvane/agent";
import { normalizeRavoScript } from "@corvane/midi-shared";
import type { ClipboardClip } from "@corvane/page/appState";
import { type IntentPatch, previewClipPatchFromOps } from "@corvane/page/project/core";
import {
  type ClipRecord,
  cloneAudioStateWithoutCrossfade,
  nextCopyDisplayName,
  type ProjectOperation,
  withoutGuardVersion,
} from "@corvane/project-ops";
import {
  type ClipMoveContext,
  clearSpanBetween,
  keepTouching,
  playedBeats,
  withClipPatch,
} from "./drag/planClipMoves.ts";

export interface ClipCopy {
  readonly id: string;
  readonly source: ClipboardClip | ClipRecord;
  /** In which the source's notes are written. */
  readonly timeSignature: string;
  readonly trackId: string;
  readonly startBeat: number;
}

/** Places copies that keep their distance, and makes room for them. */
export function planClipCopies(
  allClips: Iterable<ClipRecord>,
  copies: readonly ClipCopy[],
  { tempo, timeSignature }: Omit<ClipMoveContext, "trackOrder">,
): { readonly ops: readonly ProjectOperation[]; readonly intent: IntentPatch } {
  let clips: readonly ClipRecord[] = [...allClips];
  const ops: ProjectOperation[] = [];
  const add = (operations: readonly ProjectOperation[]) => {
    ops.push(...operations.map(withoutGuardVersion));
    clips = withClipPatch(clips, operations);
  };
  const placed = new Set(copies.map(({ id }) => id));

  const spans = copies.map((copy) => ({ ...copy, lengthBeats: playedBeats(copy.source, tempo) }));
  for (const { id, source, timeSignature: writtenIn, ...span } of keepTouching(spans)) {
    const { trackId, startBeat } = span;
    const { name, ravoscript, lengthBeats, contentOffsetBeats, asset } = source;
    const audioState = cloneAudioStateWithoutCrossfade(source.audioState);
    add(clearSpanBetween(clips, placed, span, { tempo, timeSignature }));
    const namesThere = clips.filter((clip) => clip.trackId === trackId).map((clip) => clip.name);
    const clip = {
      id,
      trackId,
      name: nextCopyDisplayName(name, namesThere),
      ravoscript: normalizeRavoScript(
        reencodeNotes(ravoscript, normalizeHistoryMeter(writtenIn), timeSignature),
        timeSignature,
      ),
      startBeat,
      lengthBeats,
      contentOffsetBeats,
      ...(asset && { asset }),
      ...(audioState && { audioState }),
    };
    add([{ type: "clip.create", clip }]);
  }
  return { ops, intent: { clips: previewClipPatchFromOps(ops) } };
}
