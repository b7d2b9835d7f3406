import { mergeCoalescedOperations, type ProjectOperation } from "@corvane/project-ops";

export const COALESCEABLE_OP_TYPES: ReadonlySet<ProjectOperation["type"]> = new Set([
  "clip.update",
  "project.update",
  "track.update",
]);

/**
 * A gesture's operations with those of its next request, in the orders in which they may apply. Each goes into the one
 * that it continues, and what has no partner is kept: a gesture may move many clips, and not always the same ones.
 */
export function mergeGestureOperations(
  earlier: readonly ProjectOperation[],
  later: readonly ProjectOperation[],
): ProjectOperation[][] {
  const merged = [...earlier];
  for (const operation of later) {
    const partner = merged.findLastIndex((other) => continues(operation, other));
    if (partner < 0) merged.push(operation);
    else merged.splice(partner, 1, ...mergeCoalescedOperations([merged[partner]!], [operation]));
  }
  // Clips that are dragged together make room for each other, in the other order once they are dragged back.
  const continued = new Set(
    later.flatMap((operation) => merged.findLast((other) => continues(operation, other)) ?? []),
  );
  return [merged, [...merged.filter((operation) => !continued.has(operation)), ...continued]];
}

function continues(operation: ProjectOperation, other: ProjectOperation): boolean {
  switch (operation.type) {
    case "clip.update":
      return other.type === "clip.update" && other.clipId === operation.clipId;
    case "track.update":
      return other.type === "track.update" && other.trackId === operation.trackId;
    case "project.update":
      return other.type === "project.update";
    default:
      return false;
  }
}
