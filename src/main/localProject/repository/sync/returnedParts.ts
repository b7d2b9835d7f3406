import type { LocalProjectOperation } from "@corvane/agent";
import {
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  type ProjectOperation,
  selectById,
  targetsOf,
} from "@corvane/project-ops";
import { readCutsSince } from "../agent/notesInPieces.ts";
import { isResolvedCommand, takesWorkBack } from "../edits/resolvedCommandTally.ts";
import { turnedAlong } from "../edits/turnedBack.ts";
import type { LocalProjectStore } from "../store.ts";
import { opsOfOthersSince, partsTurnedBackSince } from "./acceptedOperations.ts";
import { partsTurnedBack } from "./heardSounds.ts";

/** Whether others have brought back parts of recordings that the operations turn around. */
export function mustTurnReturnedParts(
  before: EngineProjectSnapshot,
  confirmed: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
): boolean {
  const turned = turnedSounds(before, ops);
  if (turned.size === 0) return false;
  return confirmed.clips.some(({ id, asset }) => asset && turned.has(asset.assetId) && !findClip(before, id));
}

function turnedSounds(live: EngineProjectSnapshot, ops: readonly ProjectOperation[]): ReadonlySet<string> {
  const sounds = ops.flatMap((op) => {
    if (op.type !== "clip.update" || !op.patch.audioState) return [];
    const { asset, audioState } = findClip(live, op.clipId) ?? {};
    return asset && audioState?.reversed !== op.patch.audioState.reversed ? asset.assetId : [];
  });
  return new Set(sounds);
}

/**
 * What a waiting entry comes to where one person brings a part of a recording back while another one turns the rest back, or around
 * again: neither could do that to what the other did, so the part is turned by whoever comes second.
 */
export function withReturnedPartsTurned(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  entry: LocalProjectOperation,
  ops: readonly ProjectOperation[],
): readonly ProjectOperation[] {
  const { projectId, baseRevision, metadata } = entry;
  const isReturning = ops.some((op) => op.type === "clip.create" && op.clip.audioState);
  const theirs = isReturning ? partsTurnedBackSince(store, projectId, baseRevision) : [];
  const isTurning = (isResolvedCommand(metadata) || takesWorkBack(metadata)) && turnedSounds(live, ops).size > 0;
  const mine = isTurning ? partsTurnedBack(live, ops) : [];
  if (theirs.length + mine.length === 0) return ops;

  const cuts = readCutsSince(store, projectId, 0);
  const own = new Set(ops.flatMap(targetsOf).map(({ id }) => id));
  const returned = opsOfOthersSince(store, entry)
    .flat()
    .flatMap((op) => (op.type === "clip.create" && op.clip.id && !own.has(op.clip.id) ? op.clip.id : []));
  return [
    ...ops.map((op) => {
      if (op.type !== "clip.create" || !op.clip.audioState) return op;
      const { audioState } = theirs.reduce((part, turns) => turnedAlong(part, turns, cuts), op.clip as ClipRecord);
      return { ...op, clip: { ...op.clip, audioState: audioState! } };
    }),
    ...selectById(live.clips, returned).flatMap((part): ProjectOperation[] => {
      const { audioState } = part.audioState ? turnedAlong(part, mine, cuts) : part;
      return audioState && audioState !== part.audioState
        ? [{ type: "clip.update", clipId: part.id, patch: { audioState } }]
        : [];
    }),
  ];
}
