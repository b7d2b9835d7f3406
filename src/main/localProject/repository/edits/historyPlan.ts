/*
 * Turns a request to undo or redo into operations that fit the live project, with counts of what
 * is restored and skipped. The request first gets a chance as a replayed undo. Otherwise it goes
 * through a chain of rewrites, each working on the step that the one before has returned, until
 * the operations are planned from what is left. What the rewrites set aside is added to the
 * counts, so the caller still hears of it. An undo whose plan would just delete clips that nothing
 * takes back is dropped at the end.
 */
import {
  type HistoryRestoreRequest,
  mergeHistorySteps,
  normalizeHistoryMeter,
  type ResolvedCommandTally,
} from "@corvane/agent";
import { type EngineProjectSnapshot, findClip, isDeletion, type ProjectOperation } from "@corvane/project-ops";
import type { LocalProjectStore } from "../store.ts";
import { inMeterOf, withCarriedSteps } from "../sync/carriedSteps.ts";
import { deletedIds } from "../sync/keptWork.ts";
import { tellTakenBack, withNotesWithout } from "../sync/notesHistory.ts";
import { haveSameContent } from "../sync/remadeParts.ts";
import { withInstrumentsOfOthers } from "../sync/replacedInstruments.ts";
import { planReplayedUndo } from "../sync/replayedUndo.ts";
import { withPartsSince } from "../sync/returnedParts.ts";
import { withSamePieces } from "../sync/samePieces.ts";
import { withNotesShownElsewhere, withoutShownClips } from "../sync/shownPieces.ts";
import { withEndsElsewhere } from "./endsElsewhere.ts";
import { findImportedTiming, withTimingBefore, withTimingOfOthers } from "./importedTiming.ts";
import { withoutLostClips } from "./lostSounds.ts";
import { asCuts, withCutsInPlace } from "./redoneCuts.ts";
import { planBesideParts } from "./stayingParts.ts";

type HistoryPlan = ResolvedCommandTally & { readonly ops: readonly ProjectOperation[] };

/** The operations that undo or redo steps on the project as others have left it. */
export function planHistoryCommand(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  command: HistoryRestoreRequest,
): HistoryPlan {
  const plan = planChange(store, live, command);
  const lost = command.direction === "undo" ? clipsOnlyLost(live, command, plan.ops) : 0;
  // The larger count is taken, not the sum: with 2 clips lost and 1 already skipped, 2 are
  // reported.
  return lost > 0 ? { ...plan, ops: [], restored: 0, skipped: Math.max(lost, plan.skipped) } : plan;
}

/**
 * Others may have deleted what a part was cut off before they knew of the cut, or put something behind it. When no clip takes the
 * part back, it would be gone with its cut.
 */
function clipsOnlyLost(
  live: EngineProjectSnapshot,
  { bases }: HistoryRestoreRequest,
  ops: readonly ProjectOperation[],
): number {
  if (ops.length === 0 || !ops.every(isDeletion)) return 0;
  const { before, after } = mergeHistorySteps(bases);
  // Clips that outlived the step but are shorter now than before it. One of 8 beats that is 4 long
  // now counts, one that is 8 again doesn't, and one that is gone counts as 0 beats.
  const cut = Object.values(before.clips).filter(({ id, lengthBeats }) => {
    return after.clips[id] && !((findClip(live, id)?.lengthBeats ?? 0) >= lengthBeats);
  });
  const isLost = (id: string) => {
    const part = after.clips[id];
    return before.clips[id] !== undefined || (part !== undefined && cut.some((clip) => haveSameContent(clip, part)));
  };
  const deleted = deletedIds(ops);
  // Deleting a track takes its clips along, so they count as going, too.
  const going = live.clips.filter(({ id, trackId }) => deleted.has(id) || deleted.has(trackId));
  // A single clip that isn't lost gives 0, and the plan is carried out.
  return going.every(({ id }) => isLost(id)) ? going.length : 0;
}

function planChange(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  command: HistoryRestoreRequest,
): HistoryPlan {
  const { projectId } = live;
  const replayed = planReplayedUndo(store, live, command);
  if (replayed) return { ...replayed, ops: asCuts(live, replayed.ops) };
  const asked = withSamePieces(store, live, command);
  const timing = findImportedTiming(store, live, command);
  // The request as asked is passed on beside the carried one, since the timing from before the
  // imports is read from what was recorded.
  const steps = withTimingBefore(withCarriedSteps(store, projectId, asked), asked, timing);
  const { step, keptCount } = withTimingOfOthers(live, withPartsSince(store, live, steps), timing);
  const plan = planCarriedStep(store, live, step);
  return { ...plan, skipped: plan.skipped + keptCount };
}

/** The same for steps that are as they have become since (`withCarriedSteps`). */
function planCarriedStep(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  carried: HistoryRestoreRequest,
): HistoryPlan {
  const asLeft = withInstrumentsOfOthers(
    store,
    live.projectId,
    withNotesShownElsewhere(live, inMeterOfToday(live, carried)),
  );
  const cut = withCutsInPlace(store, live, asLeft);
  const { step: found, lostCount } = withoutLostClips(store, live, cut.step);
  const { step: shown, shownCount } = withoutShownClips(live, found);
  const { step, taken } = withNotesWithout(store, live, withEndsElsewhere(store, live, shown));
  const plan = planBesideParts(store, step, live);
  // Clips already shown and cuts made in place count as restored, lost ones as skipped. After a
  // lost clip the plan's `placesTaken` is overwritten with undefined.
  return {
    ...plan,
    ops: tellTakenBack(asCuts(live, plan.ops), taken),
    restored: plan.restored + shownCount + cut.madeCount,
    skipped: plan.skipped + lostCount + cut.lostCount + taken.filter(({ isLost }) => isLost).length,
    ...(lostCount > 0 && { placesTaken: undefined }),
  };
}

/** Where others have brought another meter since, theirs stays, and all else that the steps did is taken back in that. */
function inMeterOfToday(live: EngineProjectSnapshot, request: HistoryRestoreRequest): HistoryRestoreRequest {
  const { bases, direction } = request;
  // The meter that the steps expect to find: an undo starts behind the last step, a redo in front
  // of the first.
  const left = direction === "undo" ? bases.at(-1)?.meter?.after : bases[0]?.meter?.before;
  const meter = normalizeHistoryMeter(live.project.timeSignature);
  if (left === undefined || left === meter) return request;
  // After a step from 4/4 to 3/4, with 6/8 in the project now, an undo gets 6/8 as the meter of
  // both sides.
  return { ...request, bases: bases.map((basis) => inMeterOf({ before: meter, after: meter }, basis)) };
}
