import { type HistoryRestoreRequest, normalizeHistoryMeter, type ResolvedCommandTally } from "@corvane/agent";
import type { EngineProjectSnapshot, ProjectOperation } from "@corvane/project-ops";
import type { LocalProjectStore } from "../store.ts";
import { inMeterOf, withCarriedSteps } from "../sync/carriedSteps.ts";
import { tellTakenBack, withNotesWithout } from "../sync/notesHistory.ts";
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
  const { projectId } = live;
  const replayed = planReplayedUndo(store, live, command);
  if (replayed) return { ...replayed, ops: asCuts(live, replayed.ops) };
  const asked = withSamePieces(store, live, command);
  const timing = findImportedTiming(store, live, command);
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
  const left = direction === "undo" ? bases.at(-1)?.meter?.after : bases[0]?.meter?.before;
  const meter = normalizeHistoryMeter(live.project.timeSignature);
  if (left === undefined || left === meter) return request;
  return { ...request, bases: bases.map((basis) => inMeterOf({ before: meter, after: meter }, basis)) };
}
