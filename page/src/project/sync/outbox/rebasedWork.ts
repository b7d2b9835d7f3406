import type { DroppedOperation, ReturnedTrack } from "@corvane/agent";
import type { OperationTargetKind } from "@corvane/project-ops";
import { postHistoryNotice } from "../../core/history/historyNotice.ts";
import { getOpQueueStore } from "../../core/store/opQueueStore.ts";

/** What became of waiting edits when others' changes came in between. */
export interface RebasedWork {
  readonly droppedOperations?: readonly DroppedOperation[];
  readonly returnedTracks?: readonly ReturnedTrack[];
  readonly keptTracks?: readonly ReturnedTrack[];
}

export async function reportRebasedWork(
  projectId: string,
  { droppedOperations, returnedTracks = [], keptTracks = [] }: RebasedWork,
): Promise<void> {
  showDroppedOperationsNotice(droppedOperations);
  // The page's copy of the outbox still has them.
  if (droppedOperations) await getOpQueueStore().refreshDurableEntries(projectId);
  for (const { name } of returnedTracks) {
    const message = `The track “${name}” was deleted on another device, and is back because of your new clip`;
    postHistoryNotice({ type: "info", message });
  }
  for (const { name } of keptTracks) {
    const message = `The track “${name}” wasn't deleted: it has new clips from another device`;
    postHistoryNotice({ type: "info", message });
  }
}

/** The first kind that anything dropped names gives the reason. */
const REASONS: readonly (readonly [OperationTargetKind, string])[] = [
  ["track", "the track was deleted"],
  ["clip", "the clip was deleted"],
  ["automationLane", "the automation lane was deleted"],
  ["effect", "the effect was removed"],
  ["automationPoint", "the automation point was changed"],
];

export function showDroppedOperationsNotice(dropped: readonly DroppedOperation[] = []): void {
  if (dropped.length === 0) return;
  const kinds = new Set(dropped.flatMap(({ entityKinds }) => entityKinds));
  const [, reason] = REASONS.find(([kind]) => kinds.has(kind)) ?? REASONS[0];
  const message = `${countedChanges(dropped.length)} couldn't be applied because ${reason} on another device`;
  postHistoryNotice({ type: "warn", message });
}

export const countedChanges = (count: number): string => `${count} ${count === 1 ? "change" : "changes"}`;
