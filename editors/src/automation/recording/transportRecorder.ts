// Starts the recording of automation with the song, and writes what was recorded when it stops.
import { beatsToBarBeatParts } from "@corvane/midi-shared";
import { getAppView } from "@corvane/page/appState";
import { messageOf, pageLogger, withFullStop } from "@corvane/page/log";
import { type HistoryGesture, ProjectCommitUnknownError } from "@corvane/page/project/core";
import { persistTransportStopModes } from "@corvane/page/project/edit";
import { getActiveTimeSignature } from "@corvane/page/project/read";
import { sessionStore } from "@corvane/page/session";
import { createEventChannel } from "@corvane/page/store";
import { usePlatformAdapter } from "@corvane/page/ui";
import { transportStore } from "@corvane/playback/host";
import { type AutomationLaneRecord, valuesEqual } from "@corvane/project-ops";
import { AUTOMATION_MAX_POINTS_PER_LANE } from "@corvane/sound-catalog";
import { useEffect } from "react";
import { KEPT_IN_PAGE } from "../../recording/unsavedTake.ts";
import { replaceAutomationLanePoints } from "../laneOperations.ts";
import { automationTargetKey } from "../targets/automationTargetKey.ts";
import { automationRecorder, type FinalizedLane } from "./AutomationRecorder.ts";
import { forgetHeldValues, hearRecording } from "./heardRecording.ts";
import {
  forgetAutomation,
  type KeptLane,
  keepAutomation,
  listKeptAutomation,
  outlastsStudio,
} from "./keptAutomation.ts";
import { punchOutNotices } from "./punchOutNotices.ts";
import { fitRecordedPoints } from "./recordedSpans.ts";
import { readRecordingBeat, readStopBeat, restartRecordingBeat } from "./recordingBeat.ts";
import { heardLane, laneContext, listWritePassTargets, seedWritePass } from "./writePasses.ts";

const UNSAVED_MESSAGE = "The recorded automation couldn't be saved. The lane is as it was before.";
const KEPT_MESSAGE =
  "The recorded automation couldn't be saved. It is kept: open another project and this one again to bring it back, and don't change its lane before.";
const KEPT_IN_PAGE_MESSAGE = `The recorded automation couldn't be saved. ${KEPT_IN_PAGE} Don't change its lane before.`;
const UNCERTAIN_MESSAGE =
  "The recorded automation may not have been saved. Its lane will show whether it was as soon as the project can be read again.";
const FULL_LANE = `The lane is full: it holds ${AUTOMATION_MAX_POINTS_PER_LANE} points.`;
const DELETED_LANE = "What was recorded isn't saved: its automation lane was deleted while the song played.";

const REPLACED_REST =
  "“Write” has replaced the rest of the lane, too. To keep its later points, undo, and record in “Touch” or “Latch”.";

const KEEP_INTERVAL_MS = 3000;

/** What the user has to know of a take that isn't in its lane, or not all of it. */
const writeNotices = createEventChannel<string>("automationWriteNotices");
/** What the last stops are still writing. */
const pendingWrites = new Set<Promise<unknown>>();

function keepPending(write: Promise<unknown>): void {
  const settled = write.finally(() => pendingWrites.delete(settled));
  pendingWrites.add(settled);
}

/** Writes every lane that was recorded into, and ends the recording. It never fails: who listens hears of a failure. */
async function commitFinalizedAutomation(projectId: string, recorder = automationRecorder): Promise<void> {
  const stopBeat = readStopBeat();
  recorder.closeGestures(stopBeat);
  const lanes = recorder.collectFinalizedLanes(stopBeat, { projectId });
  const places = recorder.takeHistoryPlaces();
  const hasReplacedRest = lanes.some((lane) => replacesRest(lane, stopBeat));
  recorder.reset();
  const results = await Promise.allSettled(
    lanes.map((lane) => bringIntoProject(lane, places.get(lane.takeId)?.gesture)),
  );
  for (const place of places.values()) place.release();
  const failures = results.filter((result) => result.status === "rejected");
  if (failures.length === 0) {
    if (hasReplacedRest) writeNotices.emit(REPLACED_REST);
    return;
  }
  pageLogger.error("[AutomationRecording] Recorded automation was not saved", failures[0]!.reason);
  const { reason } = failures.find((failure) => failure.reason instanceof ProjectCommitUnknownError) ?? failures[0]!;
  writeNotices.emit(unsavedMessage(reason));
}

/** A write pass replaces all that follows, also where the song hasn't been. */
function replacesRest({ laneId, spans }: FinalizedLane, stopBeat: number): boolean {
  const points = getAppView().entities.automationLanes.get(laneId)?.points ?? [];
  return (
    spans.some(({ to }) => to === Number.POSITIVE_INFINITY) && points.some(({ timeBeats }) => timeBeats > stopBeat)
  );
}

function unsavedMessage(error: unknown): string {
  if (error instanceof ProjectCommitUnknownError) return UNCERTAIN_MESSAGE;
  return error instanceof RefusedRecordingError ? error.message : UNSAVED_MESSAGE;
}

/** The store has refused it, such as while the disk is full. It is kept for later. */
class RefusedRecordingError extends Error {
  override readonly name = "RefusedRecordingError";

  constructor(cause: unknown, lane: KeptLane) {
    const reason = messageOf(cause, "");
    const text = outlastsStudio(lane) ? KEPT_MESSAGE : KEPT_IN_PAGE_MESSAGE;
    super(reason ? `${withFullStop(reason)} ${text}` : text, { cause });
  }
}

/** Answers whether it is there now. */
async function bringIntoProject(recorded: KeptLane, gesture?: HistoryGesture): Promise<boolean> {
  const isWritten = await writeLane(recorded, gesture);
  forgetAutomation(recorded);
  return isWritten;
}

async function writeLane(recorded: KeptLane, gesture: HistoryGesture | undefined): Promise<boolean> {
  const { takeId, laneId, projectId, target, refusedOver } = recorded;
  const lane = getAppView().entities.automationLanes.get(laneId);
  if (recorded.spans.length === 0) return false;
  if (!lane) {
    writeNotices.emit(DELETED_LANE);
    return false;
  }
  if (target && automationTargetKey(target) !== automationTargetKey(lane.target)) {
    forgetAutomation(recorded);
    throw new Error("The lane moves something else by now, which has other values");
  }
  // The user knew that it isn't there: what he has done since counts.
  if (refusedOver && !valuesEqual(refusedOver, lane.points)) return false;
  const fitted = fitToLane(lane, recorded);
  if (!fitted) {
    writeNotices.emit(`${FULL_LANE} What was recorded isn't in it.`);
    return false;
  }
  const { points, spans, cutAt } = fitted;
  keepAutomation({ ...recorded, points, spans });
  try {
    await replaceAutomationLanePoints(projectId, laneId, points, {
      recordedSpans: spans.map(({ from, to }) => [from, to] as const),
      requestKey: takeId,
      ...(gesture && { gesture }),
    });
  } catch (error) {
    if (error instanceof ProjectCommitUnknownError) throw error;
    keepAutomation({ ...recorded, points, spans, refusedOver: lane.points });
    throw new RefusedRecordingError(error, recorded);
  }
  if (cutAt !== null) {
    const { bar } = beatsToBarBeatParts(cutAt, getActiveTimeSignature(getAppView()));
    writeNotices.emit(`${FULL_LANE} What was recorded after bar ${bar} isn't in it.`);
  }
  return true;
}

function fitToLane(lane: AutomationLaneRecord, recorded: FinalizedLane) {
  const track = getAppView().entities.tracks.get(lane.trackId ?? "");
  return fitRecordedPoints(heardLane(lane, track), recorded, laneContext(lane, track));
}

/** For whoever is about to delete lanes while the song plays: an undo brings them back with what was recorded until then. */
export function saveRecordedLanes(isGoing: (lane: AutomationLaneRecord) => boolean): void {
  const { projectId } = sessionStore.getState();
  const { automationLanes } = getAppView().entities;
  const taken = automationRecorder.takeOut(({ laneId }) => {
    const lane = automationLanes.get(laneId);
    return lane !== undefined && isGoing(lane);
  });
  if (projectId) keepPending(commitFinalizedAutomation(projectId, taken));
}

/** The song may play for many minutes, and nothing is written before it stops. */
function keepRecordingSoFar(): void {
  for (const recorded of automationRecorder.collectLanesSoFar(readStopBeat())) {
    const lane = getAppView().entities.automationLanes.get(recorded.laneId);
    const fitted = lane && recorded.spans.length > 0 ? fitToLane(lane, recorded) : null;
    if (fitted) keepAutomation({ ...recorded, points: fitted.points, spans: fitted.spans });
  }
}

/** Writes what the store has refused, or a page that was killed has left behind. Answers the lanes that have it now. */
export async function recoverAutomation(projectId: string): Promise<readonly AutomationLaneRecord[]> {
  // Where another project has been opened since, all of its lanes would seem to have been deleted.
  if (getAppView().projectId !== projectId) return [];
  const left = listKeptAutomation(projectId).filter(({ takeId }) => !automationRecorder.isRecording(takeId));
  // What the store refuses, such as while the disk is full, is tried again when the project is opened next.
  const results = await Promise.allSettled(left.map((lane) => bringIntoProject(lane)));
  const failure = results.find((result) => result.status === "rejected");
  if (failure) throw failure.reason;
  const written = left.filter((_, index) => (results[index] as PromiseFulfilledResult<boolean>).value);
  return written.flatMap(({ laneId }) => getAppView().entities.automationLanes.get(laneId) ?? []);
}

/**
 * For whoever is about to leave the project, before the song is stopped: what a write pass would replace beyond its end
 * stays, since nothing can be undone later.
 */
export const keepRestOfLanes = (): void => automationRecorder.keepWhatFollows(readStopBeat());

/**
 * For whoever is about to leave the project or to read it as a whole, after the song has been stopped: ends when all
 * that was recorded is in the project.
 */
export async function finishAutomationRecording(): Promise<void> {
  const projectId = automationRecorder.getBoundProjectId();
  if (projectId && projectId === sessionStore.getState().projectId) keepPending(commitFinalizedAutomation(projectId));
  while (pendingWrites.size > 0) await Promise.all(pendingWrites);
}

/** Answers how to end it. What has been recorded by then is written, unless its project has been left. */
export function followTransportForRecording(): () => void {
  const openProject = () => sessionStore.getState().projectId || null;
  let lastProjectId = openProject();
  let passProjectId: string | null = null;
  let wasPlaying = transportStore.getState().isPlaying;
  let keptAtMs = Number.NEGATIVE_INFINITY;

  function discard() {
    passProjectId = null;
    automationRecorder.reset();
  }
  function start() {
    restartRecordingBeat();
    passProjectId = openProject();
    if (!passProjectId) return discard();
    const view = getAppView();
    for (const target of listWritePassTargets(view)) seedWritePass(view, target);
    forgetHeldValues();
    hearRecording();
  }
  function goOn() {
    readRecordingBeat();
    hearRecording();
    if (!automationRecorder.hasSessions() || performance.now() - keptAtMs < KEEP_INTERVAL_MS) return;
    keepRecordingSoFar();
    keptAtMs = performance.now();
  }
  function stop() {
    const boundProjectId = automationRecorder.getBoundProjectId();
    const projectId = passProjectId ?? boundProjectId;
    passProjectId = null;
    const isOthers = (id: string | null) => id !== null && id !== projectId;
    if (!projectId || isOthers(boundProjectId) || isOthers(openProject())) automationRecorder.reset();
    // Collected before the modes change: each is written as it was recorded.
    else keepPending(commitFinalizedAutomation(projectId));
    keepPending(persistTransportStopModes());
  }
  const unsubscribe = transportStore.subscribe(({ isPlaying }) => {
    const projectId = openProject();
    const hasStarted = isPlaying && !wasPlaying;
    const hasStopped = !isPlaying && wasPlaying;
    wasPlaying = isPlaying;
    if (projectId !== lastProjectId) {
      lastProjectId = projectId;
      discard();
    } else if (hasStarted) start();
    else if (hasStopped) stop();
    else if (isPlaying) goOn();
  });
  return () => {
    unsubscribe();
    if (wasPlaying && passProjectId !== null && passProjectId === openProject()) stop();
    discard();
  };
}

/** Mounted once, by the workspace. */
export function useAutomationTransportRecorder(): void {
  const adapter = usePlatformAdapter();
  const projectId = sessionStore.use.projectId();
  // Another project begins anew.
  useEffect(followTransportForRecording, [projectId]);
  useEffect(() => writeNotices.on((message) => adapter.notify("warn", message)), [adapter]);
  useEffect(() => punchOutNotices.on((message) => adapter.notify("info", message)), [adapter]);
}
