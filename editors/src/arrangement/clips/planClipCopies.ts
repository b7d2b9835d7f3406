import { normalizeHistoryMeter, reencodeNotes } from "@corvane/agent";
import { normalizeRavoScript } from "@corvane/midi-shared";
import type { ClipboardClip } from "@corvane/page/appState";
import { type IntentPatch, previewClipPatchFromOps } from "@corvane/page/project/core";
import {
  audioWindowLengthBeats,
  buildClearSpanOps,
  type ClipRecord,
  cloneAudioStateWithoutCrossfade,
  nextCopyDisplayName,
  type ProjectOperation,
  withoutGuardVersion,
} from "@corvane/project-ops";
import { type ClipMoveContext, withClipPatch } from "./drag/planClipMoves.ts";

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
  const normalize = (script: string) => normalizeRavoScript(script, timeSignature);
  const placed = new Set(copies.map(({ id }) => id));

  for (const { id, source, timeSignature: writtenIn, trackId, startBeat } of copies) {
    const { name, ravoscript, lengthBeats, contentOffsetBeats, asset } = source;
    const audioState = cloneAudioStateWithoutCrossfade(source.audioState);
    const span = {
      trackId,
      startBeat,
      lengthBeats: audioState ? audioWindowLengthBeats(audioState, tempo) : lengthBeats,
    };
    const standing = clips.filter((clip) => !placed.has(clip.id));
    add(buildClearSpanOps(standing, span, { tempo, normalize, createClipId: () => crypto.randomUUID() }));
    const namesThere = clips.filter((clip) => clip.trackId === trackId).map((clip) => clip.name);
    const clip = {
      id,
      trackId,
      name: nextCopyDisplayName(name, namesThere),
      ravoscript: normalize(reencodeNotes(ravoscript, normalizeHistoryMeter(writtenIn), timeSignature)),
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
