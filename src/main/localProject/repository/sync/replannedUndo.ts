import type { LocalProjectOperation } from "@corvane/agent";
import {
  type ClipRecord,
  type EngineProjectSnapshot,
  type ProjectOperation,
  swapStepSides,
} from "@corvane/project-ops";
import { planCarriedStep } from "../edits/historyPlan.ts";
import { findHistoryStep } from "../edits/repeatedMutation.ts";
import { isUndo } from "../edits/resolvedCommandTally.ts";
import { withoutTurnedFronts } from "../edits/stayingParts.ts";
import type { LocalProjectStore } from "../store.ts";
import { idsMadeByOthersSince } from "./acceptedOperations.ts";
import { leaveTrack } from "./idleOperation.ts";
import { withPartsSince } from "./returnedParts.ts";

/** What brings clips back goes by what others have put in their places. */
const CHANGES_CLIPS = /^clip\.(update|move|transfer|split|delete)$/;

/**
 * What a waiting undo of recordings comes to on what others have made of them meanwhile: it is planned as if the user only asked
 * for it now. Undefined where some of it can't be done there.
 */
export function planUndoAnew(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  entry: LocalProjectOperation,
): readonly ProjectOperation[] | undefined {
  const { id, projectId, clientOpId = id, ops, metadata } = entry;
  // A redo makes its edit again, and is carried over like that.
  if (!isUndo(metadata) || !ops.every(({ type }) => CHANGES_CLIPS.test(type))) return undefined;
  const recorded = findHistoryStep(store, projectId, clientOpId);
  const step = recorded && store.carriedSteps.carryOver(projectId, id, recorded);
  const clips = step ? [step.before, step.after].flatMap((side) => Object.values<ClipRecord>(side.clips)) : [];
  if (!step || !clips.every(({ audioState }) => audioState)) return undefined;
  const request = { direction: "undo", clientOpIds: [clientOpId], bases: [swapStepSides(step)] } as const;
  // Nobody is asked about what others have turned around since: that stays as it is.
  const made = idsMadeByOthersSince(store, entry);
  const { step: apart } = withoutTurnedFronts(live, withPartsSince(store, live, request, made));
  const plan = planCarriedStep(store, live, apart);
  if (plan.skipped + plan.meterSkipped > 0 || plan.onNewTrack) return undefined;
  return plan.ops.length > 0 ? plan.ops : [leaveTrack(live.tracks[0]!.id)];
}
