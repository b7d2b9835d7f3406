import {
  type AskedRestore,
  EdgeError,
  type HistoryDirection,
  idTakingBack,
  isKeptStep,
  type KeptStep,
  matchEdgeFailure,
  mutationGivenUp,
} from "@corvane/agent";
import { type ClipRecord, type HistoryStepBasis, swapStepSides } from "@corvane/project-ops";
import { type AppView, getAppView } from "../../appState/appView.ts";
import { type Chosen, readChosen, restoreChosen } from "../../appState/chosen.ts";
import { chosenClipIdOf } from "../../appState/selectionSlice.ts";
import { messageOf } from "../../log/messageOf.ts";
import { createEventChannel } from "../../store/eventChannel.ts";
import { publishHistoryAvailability } from "../core/history/historyAvailability.ts";
import { postHistoryNotice } from "../core/history/historyNotice.ts";
import {
  currentHistory,
  dropHistoryEntry,
  type HistoryEntry,
  type HistoryLabel,
  type HistoryScope,
  type HistoryStep,
  moveHistoryEntry,
  type PendingRestore,
  replaceEntrySteps,
  type UndoHistory,
} from "../core/history/undoHistory.ts";
import { historyStepOfReplay } from "../core/mutations/mutationOutcome.ts";
import { type AcceptedCommand, submitResolvedCommand } from "../core/mutations/submitResolvedCommand.ts";
import { requireLocalProjectBridge } from "../core/store/localProjectBridge.ts";
import { DEFAULT_TRACK_VOLUME } from "../read/selectors/trackRecords.ts";
import { chooseAfterHistory } from "./chooseAfterHistory.ts";
import { historyText, tellHistory, tellOfPartedRecordings } from "./historyTexts.ts";
import { planOptimisticRestore } from "./optimisticRestore.ts";

/** An undo or redo that has changed the project. */
export interface HistoryApplied {
  readonly label: HistoryLabel;
  readonly scope: HistoryScope | null;
  readonly direction: HistoryDirection;
  readonly createdClipIds: readonly string[];
  /** Where to look: the clip that the next keys mean, if that is another or another one now, or else all that has changed. */
  readonly shownClips: readonly ClipRecord[];
  /** Another track is chosen than before. */
  readonly isOnOtherTrack: boolean;
  /** What there was until then. */
  readonly before: AppView;
  /** What the keys meant until then. */
  readonly chosenBefore: Chosen;
}

const historyApplied = createEventChannel<HistoryApplied>("historyApplied");
export const onHistoryApplied = historyApplied.on;

/** A press of Undo or Redo. */
export interface HistoryPress {
  readonly direction: HistoryDirection;
  /** How many steps had been recorded by then: what came later isn't meant. */
  readonly recordedSteps: number;
}

/**
 * Whoever has gone on editing doesn't want an undo any more that still waits. A redo is carried out all the same: after the
 * edit nothing could bring back what was undone before it.
 */
export const isStillWanted = (history: UndoHistory, { direction, recordedSteps }: HistoryPress): boolean =>
  direction === "redo" || history.recordedSteps === recordedSteps;

/**
 * "skip": nothing was done with the entry. The next one is due, if the press is still wanted. "failed": the press comes to
 * nothing, as the user has been told.
 */
type StepEnd = "done" | "skip" | "failed";

/** Undoes or redoes one entry. */
export async function runHistoryStep(history: UndoHistory, entry: HistoryEntry, press: HistoryPress): Promise<StepEnd> {
  const { direction, recordedSteps } = press;
  const prepared = await prepareHistoryRestore(history, entry, direction);
  if (currentHistory() !== history) return "done";
  if (!isStillWanted(history, press)) return "skip";
  if (prepared === "empty") {
    moveEntry(history, entry, direction, recordedSteps);
    return "skip";
  }
  if (prepared === "lost") {
    dropEntry(history, entry);
    tellHistory("warn", "lost", direction);
    return "failed";
  }
  if (prepared === "blocked") {
    tellHistory("error", "blocked", direction);
    return "failed";
  }

  // Until it has an outcome, each further try is the same request: the store carries it out once.
  entry.pending = prepared;
  const { requestKey, request, named } = prepared;
  const view = getAppView();
  const chosen = readChosen();
  const submit = (bases: AskedRestore["bases"]) =>
    submitResolvedCommand({
      projectId: history.session.projectId,
      requestKey,
      command: { kind: "history.restore", ...request, bases: [...bases] },
      intent: planOptimisticRestore(history.session, request),
      onAdopted(createdClipIds, before) {
        if (currentHistory() !== history) return;
        // Whoever has chosen something while the store was at it means that.
        if (isSamePlace(before, shown)) chooseAfterHistory(entry, direction, view);
        const { label, scope } = entry;
        const isOnOtherTrack = getAppView().trackId !== view.trackId;
        const shownClips = findShownClips(view, createdClipIds);
        const were = { before: view, chosenBefore: chosen };
        historyApplied.emit({ label, scope, direction, createdClipIds, shownClips, isOnOtherTrack, ...were });
      },
    });
  const restoring = submit(named);
  // The next key comes before the store's answer, and would find nothing chosen.
  chooseAfterHistory(entry, direction, view);
  const shown = getAppView();
  let result = await restoring;
  if (result.status === "accepted" && result.isStepGone) result = await submit(request.bases);
  const isApplied = result.status === "accepted" && result.applied;
  // What was to go is still there, and chosen again.
  if (!isApplied && currentHistory() === history && isLeftAlone(shown)) restoreChosen(chosen);
  if (result.status === "unknown") {
    tellHistory("error", "unknown", direction);
    return "failed";
  }
  entry.pending = null;
  if (result.status !== "accepted") {
    // What a full disk has refused can be undone as soon as there is room.
    if (result.error instanceof EdgeError) dropEntry(history, entry);
    return refuse(direction, result.error);
  }
  if (result.rejected) {
    dropEntry(history, entry);
    return refuse(direction, new Error(result.rejected));
  }
  if (!result.applied) return settleEmpty(history, entry, press, result);
  tellOfPartedRecordings(view);
  return settleApplied(history, entry, press, result);
}

const isSamePlace = (one: AppView, other: AppView): boolean =>
  one.trackId === other.trackId && chosenClipIdOf(one) === chosenClipIdOf(other);

/** Whether nobody has chosen anything since. What was shown as brought back may have gone again. */
function isLeftAlone(shown: AppView): boolean {
  const [view, shownId] = [getAppView(), chosenClipIdOf(shown)];
  const isGone = shownId !== null && !view.entities.clips.has(shownId) && chosenClipIdOf(view) === null;
  return isSamePlace(view, shown) || (isGone && view.trackId === shown.trackId);
}

function findShownClips(before: AppView, createdClipIds: readonly string[]): readonly ClipRecord[] {
  const { activeClipId, entities } = getAppView();
  const open = entities.clips.get(activeClipId ?? "");
  if (open && (activeClipId !== before.activeClipId || before.entities.clips.get(open.id) !== open)) return [open];
  const changed = [...before.entities.clips.values()].filter((clip) => entities.clips.get(clip.id) !== clip);
  const created = createdClipIds.flatMap((id) => entities.clips.get(id) ?? []);
  // As they are now, or as they were before they went. Those that went with their track have no place any more.
  return [...changed.map((clip) => entities.clips.get(clip.id) ?? clip), ...created].filter(({ trackId }) =>
    entities.tracks.has(trackId),
  );
}

function refuse(direction: HistoryDirection, error: unknown): StepEnd {
  postHistoryNotice({ type: "error", message: messageOf(error, historyText("rejected", direction)) });
  return "failed";
}

type Preparation = PendingRestore | "empty" | "lost" | "blocked";

async function prepareHistoryRestore(
  { session }: UndoHistory,
  entry: HistoryEntry,
  direction: HistoryDirection,
): Promise<Preparation> {
  if (entry.pending?.direction === direction) return entry.pending;
  await Promise.all(entry.steps.map(({ settled }) => settled));
  await resolveUnknownHistorySteps(session.projectId, entry);
  if (entry.steps.some(({ status }) => status === "unknown")) return "blocked";
  if (entry.steps.some(({ status, basis }) => status === "lost" || (status === "accepted" && !basis))) return "lost";
  const bases = entry.steps.flatMap(({ basis }) => basis ?? []);
  if (bases.length === 0) return "empty";
  const clientOpIds = entry.steps.map(({ requestKey }) => requestKey);
  const defaults = { track: { volume: DEFAULT_TRACK_VOLUME } };
  const { agentRevert } = entry;
  const request = { bases, clientOpIds, direction, defaults, ...(agentRevert && { agentRevert }) };
  const named = entry.steps.flatMap((step) => nameIfLarge(step, direction) ?? []);
  return { direction, requestKey: idTakingBack(crypto.randomUUID(), clientOpIds), request, named };
}

/** Another meter or tempo reaches every clip: in a long song, the window would stand still while such a step is packed. */
function nameIfLarge({ requestKey, basis, isKept }: HistoryStep, direction: HistoryDirection): HistoryStep["basis"] {
  const isLarge = basis && !isKeptStep(basis) && basis.before.project;
  return isLarge && isKept ? { keptFor: requestKey, isTurned: direction === "redo" } : basis;
}

/** Asks the store for changes of which nobody could say whether they were saved. */
async function resolveUnknownHistorySteps(projectId: string, entry: HistoryEntry): Promise<void> {
  for (const step of entry.steps) {
    if (step.status !== "unknown") continue;
    const record = await requireLocalProjectBridge()
      .getLocalMutationByClientOpId(projectId, step.requestKey)
      .catch((error) => (matchEdgeFailure(mutationGivenUp, error) ? null : undefined));
    if (record === null) {
      entry.steps = entry.steps.filter((each) => each !== step);
    } else if (record) {
      step.basis = historyStepOfReplay(record);
      step.status = step.basis ? "accepted" : "lost";
    }
  }
}

function settleApplied(
  history: UndoHistory,
  entry: HistoryEntry,
  { direction, recordedSteps }: HistoryPress,
  { requestKey, step, isStepKept, restored, skipped, meterSkipped, placesTaken, onNewTrack }: AcceptedCommand,
): StepEnd {
  entry.isPassedOver = false;
  if (step) {
    // Kept as the change that it takes back, so that a redo and the undo after it follow the same rules.
    const basis = direction === "undo" ? turned(step) : step;
    replaceEntrySteps(entry, { requestKey, basis, isKept: isStepKept });
    moveEntry(history, entry, direction, recordedSteps);
  } else {
    dropEntry(history, entry);
  }
  // It may be long ago, and bring back that tracks out of sight were deleted.
  if (entry.agentRevert) tellHistory("info", "agentRevert", direction);
  if (onNewTrack) tellHistory("info", "newTrack", direction);
  if (meterSkipped > 0) tellHistory("info", "meter", direction);
  else if (skipped > 0 && restored === 0) tellHistory("warn", placesTaken ? "covered" : "nothing", direction);
  else if (skipped > 0) tellHistory("info", placesTaken ? "partlyCovered" : "partial", direction);
  if (!step) tellHistory("warn", "noRecord", direction);
  // Others had done that already, and have only been told.
  return restored + skipped + meterSkipped === 0 ? "skip" : "done";
}

const turned = (step: HistoryStepBasis | KeptStep): HistoryStepBasis | KeptStep =>
  isKeptStep(step) ? { ...step, isTurned: !step.isTurned } : swapStepSides(step);

function settleEmpty(
  history: UndoHistory,
  entry: HistoryEntry,
  { direction, recordedSteps }: HistoryPress,
  { skipped, meterSkipped, placesTaken }: AcceptedCommand,
): StepEnd {
  const isPassedOver = skipped === 0 && meterSkipped === 0;
  if (isPassedOver && entry.agentRevert) {
    // It had found everything deleted. The store has noted all the same whether it holds.
    entry.isPassedOver = true;
    // Nothing was stored that turns its steps round, so the direction no longer says how they would have to be named.
    for (const step of entry.steps) step.isKept = false;
    moveEntry(history, entry, direction, recordedSteps);
  } else {
    dropEntry(history, entry);
  }
  if (isPassedOver) return "skip";
  tellHistory("warn", meterSkipped > 0 ? "meter" : placesTaken ? "covered" : "nothing", direction);
  return "failed";
}

/** How many steps had been recorded when Undo was pressed for an entry. */
const undoneAt = new WeakMap<HistoryEntry, number>();

/** What was edited between Undo and Redo, while the undo was still under way, came after the entry all the same. */
function moveEntry(
  history: UndoHistory,
  entry: HistoryEntry,
  direction: HistoryDirection,
  recordedSteps: number,
): void {
  if (direction === "undo") undoneAt.set(entry, recordedSteps);
  moveHistoryEntry(history, entry, direction, undoneAt.get(entry) ?? recordedSteps);
  publishHistoryAvailability();
}

function dropEntry(history: UndoHistory, entry: HistoryEntry): void {
  dropHistoryEntry(history, entry);
  publishHistoryAvailability();
}
