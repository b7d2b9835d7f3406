import type { DroppedOperation, RebasedWork } from "@corvane/agent";
import type { OperationTargetKind } from "@corvane/project-ops";
import { postHistoryNotice } from "../../core/history/historyNotice.ts";
import { getOpQueueStore } from "../../core/store/opQueueStore.ts";

export async function reportRebasedWork(
  projectId: string,
  { droppedOperations, undoneClientOpIds, ...saved }: RebasedWork,
): Promise<void> {
  showDroppedOperationsNotice(droppedOperations);
  // The page's copy of the outbox still has them.
  if (droppedOperations || undoneClientOpIds) await getOpQueueStore().refreshDurableEntries(projectId);
  const { returnedTracks = [], returnedClips = [], returnedLanes = [] } = saved;
  const { keptTracks = [], keptClips = [], keptLanes = [], keptEffects = [], goneLanes = [], ownTracks = [] } = saved;
  const tell = (message: string) => postHistoryNotice({ type: "info", message });
  const isBack = "was deleted on another device, and is back because of";
  for (const { name } of returnedTracks) tell(`The track “${name}” ${isBack} your work on it`);
  for (const { name } of returnedClips) tell(`The clip “${name}” ${isBack} your new notes`);
  for (const { name } of returnedLanes) tell(`Automation of “${name}” ${isBack} your new points`);
  for (const { name } of keptTracks) tell(`The track “${name}” wasn't deleted: another device has worked on it since`);
  for (const { name } of keptClips) tell(`The clip “${name}” wasn't deleted: it has new notes from another device`);
  for (const { name } of keptLanes) {
    tell(`Automation of “${name}” wasn't deleted: it has new points from another device`);
  }
  for (const { name } of keptEffects) {
    tell(`An effect of “${name}” wasn't removed: another device has automated it since`);
  }
  for (const { name } of goneLanes) {
    tell(`Automation of “${name}” from another device was deleted: it moved the instrument that you have replaced`);
  }
  const { hiddenNotes = [], hiddenNotesOfOthers = [] } = saved;
  for (const { name } of hiddenNotes) {
    tell(
      `New notes of yours in “${name}” are hidden: another device has cut off that part. Make the clip longer to see them`,
    );
  }
  for (const { name } of hiddenNotesOfOthers) {
    tell(
      `“${name}” has new notes from another device in the part that you have cut off. Make the clip longer to see them`,
    );
  }
  for (const { name } of ownTracks) {
    tell(`What you added is on the new track “${name}”: another device has used its place`);
  }
}

/** The first kind that anything dropped names gives the reason. */
const REASONS: readonly (readonly [OperationTargetKind, string])[] = [
  ["track", "the track was deleted"],
  ["clip", "the clip was deleted"],
  ["automationLane", "the automation lane was deleted"],
  ["effect", "the effect was removed"],
  ["instrument", "the instrument was changed"],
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
