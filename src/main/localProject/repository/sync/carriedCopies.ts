import type { OperationMetadata } from "@corvane/agent";
import {
  type ClipRecord,
  createdIds,
  type EngineProjectSnapshot,
  findClip,
  type ProjectOperation,
  recreateMissingOps,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { withMovedCuts } from "./carriedCuts.ts";

/**
 * A copy is the user's own from the moment when it is made. When others have deleted its original since, or other clips of
 * the track that it was made from, it is made of what it held. A clip that is `returning` counts as there.
 */
export function withCopiesOfTheirOwn(
  live: EngineProjectSnapshot,
  given: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  returning: ReadonlySet<string>,
): readonly ProjectOperation[] {
  const ops = withMovedCuts(live, given, metadata);
  const made = new Set(ops.flatMap(createdIds));
  const isGone = (clipId: string) => !made.has(clipId) && !returning.has(clipId) && !findClip(live, clipId);
  const hasOriginal = (op: ProjectOperation): boolean => {
    switch (op.type) {
      case "clip.duplicate":
        return !isGone(op.sourceClipId);
      case "clip.split": {
        const clip = findClip(live, op.clipId);
        if (!clip) return !isGone(op.clipId);
        // When others have cut it there as well, theirs is the right half by now.
        return !live.clips.some(
          ({ id, trackId, startBeat }) => id !== clip.id && trackId === clip.trackId && startBeat === op.splitBeat,
        );
      }
      case "track.duplicate": {
        const sources = Object.keys(op.clipIds);
        const present = live.clips.filter(({ trackId }) => trackId === op.sourceTrackId);
        const lanes = Object.keys(op.automationLaneIds ?? {});
        const presentLanes = (live.automationLanes ?? []).filter(({ trackId }) => trackId === op.sourceTrackId);
        return (
          live.tracks.some(({ id }) => id === op.sourceTrackId) &&
          hasSame(sources, present) &&
          hasSame(lanes, presentLanes)
        );
      }
      default:
        return true;
    }
  };
  const orphaned = new Set(ops.filter((op) => !hasOriginal(op)));
  const receipt = orphaned.size > 0 ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return ops;
  const { tracks, clips, automationLanes } = receipt.revert.afterSnapshots;
  const held = {
    tracks: Object.values(tracks),
    clips: Object.values(clips),
    automationLanes: Object.values(automationLanes),
  };
  return ops.flatMap((op) => {
    if (!orphaned.has(op)) return [op];
    const ids = createdIds(op);
    const copies = copiesOfStandingClips(live, op, clips);
    const copied = new Set(copies.map(({ newClipId }) => newClipId));
    const rest = { ...held, clips: held.clips.filter(({ id }) => !copied.has(id)) };
    const made = ids.filter((id) => !copied.has(id));
    return [...recreateMissingOps(rest, { tracks: made, clips: made, automationLanes: made }), ...copies];
  });
}

/**
 * What others have written in the original since, the copy has shown too: whoever deleted the original then relied on that.
 * Only where a clip still takes the same place is there surely room for such a copy.
 */
function copiesOfStandingClips(
  live: EngineProjectSnapshot,
  op: ProjectOperation,
  held: Readonly<Record<string, ClipRecord>>,
): Extract<ProjectOperation, { type: "clip.duplicate" }>[] {
  if (op.type !== "track.duplicate") return [];
  return Object.entries(op.clipIds).flatMap(([sourceClipId, newClipId]) => {
    const [source, copy] = [findClip(live, sourceClipId), held[newClipId]];
    if (!source || !copy || source.asset || source.ravoscript === copy.ravoscript) return [];
    if (source.startBeat !== copy.startBeat || source.lengthBeats !== copy.lengthBeats) return [];
    return [{ type: "clip.duplicate", sourceClipId, newClipId, trackId: op.newTrackId, name: copy.name }];
  });
}

const hasSame = (ids: readonly string[], entities: readonly { readonly id: string }[]) =>
  ids.length === entities.length && entities.every(({ id }) => ids.includes(id));
