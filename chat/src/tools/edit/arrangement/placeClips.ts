import {
  applyProjectOperations,
  type ClipRecord,
  type EngineProjectSnapshot,
  type OperationOf,
  type ProjectOperation,
} from "@corvane/project-ops";
import { isMove, movedClip, orderMoves } from "./moveTogether.ts";
import { withoutRoundedEnd } from "./roundedEnds.ts";

type Operations = readonly ProjectOperation[];

/** The operations in an order in which they can be done, with what makes room for them. */
export function placeClips(operations: Operations, state: EngineProjectSnapshot): Operations {
  const trims = trimRoundedEnds(operations, state);
  if (trims.length === 0) return orderMoves(operations, state);
  const { snapshot } = applyProjectOperations(state, trims, { guardPolicy: "latest" });
  return [...trims, ...orderMoves(operations, snapshot)];
}

function trimRoundedEnds(operations: Operations, { clips, project }: EngineProjectSnapshot): Operations {
  const moved = new Set<string>();
  const placed = operations.flatMap((operation): ClipRecord[] => {
    // A copy stands for its clip, whose end it has.
    const isCopy = operation.type === "clip.duplicate";
    if (!isCopy && !isMove(operation)) return [];
    const clip = clips.find(({ id }) => id === (isCopy ? operation.sourceClipId : operation.clipId));
    if (!clip) return [];
    if (isCopy) return [{ ...clip, ...placeOfCopy(operation, clip) }];
    const place = movedClip(clip, operation);
    if (place.startBeat === clip.startBeat && place.trackId === clip.trackId) return [];
    moved.add(clip.id);
    return [place];
  });
  const all = [...clips.filter(({ id }) => !moved.has(id)), ...placed];
  return [...new Set(placed.map(({ trackId }) => trackId))].flatMap((trackId) => {
    const inOrder = all.filter((clip) => clip.trackId === trackId).sort((a, b) => a.startBeat - b.startBeat);
    return inOrder.flatMap((clip, index): Operations => {
      const next = inOrder[index + 1];
      if (!next || !(placed.includes(clip) || placed.includes(next))) return [];
      const window = withoutRoundedEnd(clip, next, project.tempo);
      if (!window) return [];
      return [{ type: "clip.update", clipId: clip.id, patch: { expectedVersion: clip.version, ...window } }];
    });
  });
}

const placeOfCopy = (
  { trackId, startBeat }: OperationOf<"clip.duplicate">,
  clip: ClipRecord,
): Pick<ClipRecord, "trackId" | "startBeat"> => ({
  trackId: trackId ?? clip.trackId,
  startBeat: startBeat ?? clip.startBeat,
});
