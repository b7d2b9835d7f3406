import { normalizeHistoryMeter, reencodeNotes } from "@corvane/agent";
import { normalizeRavoScript } from "@corvane/midi-shared";
import type { ClipboardClip } from "@corvane/page/appState";
import { clipCreateOp, type IntentPatch, previewClipPatchFromOps } from "@corvane/page/project/core";
import { applyClipOpsToList, copyOfClip } from "@corvane/page/project/edit";
import { type ClipRecord, type ProjectOperation, sliceWindow, withoutGuardVersion } from "@corvane/project-ops";
import { type ClipMoveContext, clearSpanBetween, cutTo, keepTouching, playedBeats } from "./drag/planClipMoves.ts";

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
  const tracks = new Set(copies.map(({ trackId }) => trackId));
  // Each copy reads all of them: of a large song, only the tracks that something is copied to.
  let clips: readonly ClipRecord[] = [...allClips].filter(({ trackId }) => tracks.has(trackId));
  const ops: ProjectOperation[] = [];
  const add = (operations: readonly ProjectOperation[]) => {
    ops.push(...operations.map(withoutGuardVersion));
    clips = applyClipOpsToList(clips, operations);
  };
  const placed = new Set(copies.map(({ id }) => id));

  const spans = copies.map((copy) => ({ ...copy, lengthBeats: playedBeats(copy.source, tempo) }));
  for (const { id, source, timeSignature: writtenIn, behind, ...span } of keepTouching(spans)) {
    const { trackId, startBeat } = span;
    const notes = reencodeNotes(source.ravoscript, normalizeHistoryMeter(writtenIn), timeSignature);
    const ravoscript = normalizeRavoScript(notes, timeSignature);
    const place = (
      pieceId: string,
      piece: ClipCopy["source"],
      there: Pick<ClipRecord, "startBeat" | "lengthBeats">,
    ) => {
      add(clearSpanBetween(clips, placed, { trackId, ...there }, { tempo, timeSignature }));
      const namesThere = clips.filter((clip) => clip.trackId === trackId).map(({ name }) => name);
      const copyPlace = { id: pieceId, trackId, startBeat: there.startBeat, ravoscript };
      add([clipCreateOp(copyOfClip(piece, copyPlace, namesThere))]);
    };
    place(id, { ...source, ...cutTo(span.lengthBeats, { ...source, startBeat }, tempo) }, span);
    for (const range of behind) {
      const window = sliceWindow({ ...source, startBeat }, range, tempo);
      place(crypto.randomUUID(), { ...source, ...window }, window);
    }
  }
  return { ops, intent: { clips: previewClipPatchFromOps(ops) } };
}
