import { getAppView } from "@corvane/page/appState";
import { postHistoryNotice, submitPlannedProjectMutation } from "@corvane/page/project/core";
import { sleep } from "@corvane/page/time";
import { transportStore } from "@corvane/playback/host";
import { runWaitingAudioClipEdits } from "../../arrangement/clips/AudioClipEditQueue.ts";
import { finishRecording, finishTake } from "../../recording/finishRecording.ts";
import type { TakeEnding } from "../../recording/recordingCommands.ts";
import { isTakeRunning, recordingStore } from "../../recording/recordingSlice.ts";
import { waitForImports } from "../import/importSession.ts";
import { OTHER_PROJECT_MESSAGE } from "./mediaExportClient.ts";

/** A project's sound begins only when the former one's is let go: of long recordings that are still loading, after minutes. */
const LONGEST_OPENING_MS = 5 * 60_000;

const TAKE_IS_LATE_MESSAGE = "A take is still being saved. Try again in a moment.";
const TAKE_FIRST_MESSAGE = "The export that you asked for begins as soon as this recording has ended.";

/** What is read of the open project afterwards stays as it is, and can be heard. */
export async function settleProject(isReady?: () => Promise<unknown>): Promise<void> {
  const { projectId } = getAppView();
  await settleChanges(projectId, isReady);
  requireOpen(projectId);
  await waitForEngine();
}

/**
 * Stops the song, and ends when all that was imported, recorded and changed so far is in the store: the stop itself
 * changes the project, since it writes the recorded automation. Imports, and what else has to be ready, may take minutes:
 * a take that is begun meanwhile isn't cut off.
 */
export async function settleChanges(projectId: string, isReady?: () => Promise<unknown>): Promise<void> {
  await stopSong(projectId);
  await waitForImports();
  await isReady?.();
  await waitForLaterTake(projectId);
  await stopSong(projectId);
  await waitForImports();
  await waitForQueuedChanges(projectId);
}

/**
 * What a copy of the project as it is now needs of that: it doesn't wait for imports. The copy is opened when it is ready, and
 * then nothing can be undone in either.
 */
export async function settleEdits(projectId: string): Promise<void> {
  await stopSong(projectId, { isLeftBehind: true });
  await waitForQueuedChanges(projectId);
}

/** What notes need of that: a running take ends, and a song that only plays goes on. */
export async function settleNotes(): Promise<void> {
  const { projectId } = getAppView();
  if (!(await finishTake())) throw new Error(TAKE_IS_LATE_MESSAGE);
  await waitForImports();
  await waitForQueuedChanges(projectId);
  requireOpen(projectId);
}

async function stopSong(projectId: string, ending?: TakeEnding): Promise<void> {
  if (!(await finishRecording(projectId, ending))) throw new Error(TAKE_IS_LATE_MESSAGE);
}

async function waitForLaterTake(projectId: string): Promise<void> {
  const isRunning = () =>
    getAppView().projectId === projectId && isTakeRunning(recordingStore.getState().recordingStatus);
  if (!isRunning()) return;
  postHistoryNotice({ type: "info", message: TAKE_FIRST_MESSAGE });
  const { promise, resolve } = Promise.withResolvers<void>();
  const unsubscribe = recordingStore.subscribe(() => !isRunning() && resolve());
  await promise;
  unsubscribe();
}

/** Takes its turn after all changes that were asked for before, and changes nothing. */
async function waitForQueuedChanges(projectId: string): Promise<void> {
  runWaitingAudioClipEdits();
  await submitPlannedProjectMutation(projectId, () => {
    throw new Error("There is nothing to change");
  });
}

/** An import may take long enough for another one to be opened. */
function requireOpen(projectId: string): void {
  if (getAppView().projectId !== projectId) throw new Error(OTHER_PROJECT_MESSAGE);
}

/**
 * A project that has just been opened is about to be made ready for its sound. The export needn't wait for that to end: of long
 * recordings it takes a minute, and whoever pressed Export would find a question after it, and no files.
 */
async function waitForEngine(): Promise<void> {
  const begun = Promise.withResolvers<void>();
  const look = () => transportStore.getState().playbackReadiness !== "idle" && begun.resolve();
  const unsubscribe = transportStore.subscribe(look);
  look();
  await Promise.race([begun.promise, sleep(LONGEST_OPENING_MS)]);
  unsubscribe();
}
