import type { ProjectOperation } from "./operationForms.ts";

/**
 * What replaces the pending operations when a gesture goes on, as a fader does while it is dragged. Only the first
 * operation of each list is looked at, and what can't be merged is replaced by the later list: whoever has more than
 * one operation merges them one by one.
 */
export function mergeCoalescedOperations(
  earlier: readonly ProjectOperation[] | null | undefined,
  later: readonly ProjectOperation[],
): readonly ProjectOperation[] {
  const [before] = earlier ?? [];
  const [after] = later;
  if (before?.type === "project.update" && after?.type === "project.update") {
    return [{ ...after, updates: { ...before.updates, ...after.updates } }];
  }
  if (before?.type === "track.update" && after?.type === "track.update" && before.trackId === after.trackId) {
    const { version } = before.updates;
    // The first operation's version is the one that the whole gesture started from.
    const guard = version === undefined ? {} : { version };
    return [{ ...after, updates: { ...before.updates, ...after.updates, ...guard } }];
  }
  if (before?.type === "clip.update" && after?.type === "clip.update" && before.clipId === after.clipId) {
    const { expectedVersion } = before.patch;
    const guard = expectedVersion === undefined ? {} : { expectedVersion };
    return [{ ...after, patch: { ...before.patch, ...after.patch, ...guard } }];
  }
  return later;
}
