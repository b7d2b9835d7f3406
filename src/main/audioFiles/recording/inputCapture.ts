import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import type { InputCaptureStopPayload, TakeDestination } from "@corvane/agent";
import type { DesktopPage } from "@corvane/desktop";
import { existingAudioSidecarService, getAudioSidecarService } from "../../audioSidecar/index.ts";
import { getUserDataDirectory } from "../../localProject/index.ts";
import { AudioRecordingError, OTHER_TAKE_RUNS } from "../mediaErrors.ts";
import { allocateAudioRecordingCapturePath, resolveContainedCaptureRoot } from "./capturePaths.ts";
import { parseInputCaptureStartPayload, parseInputCaptureStopPayload } from "./captureProtocol.ts";
import { readCutOffTake } from "./cutOffTake.ts";
import {
  findTakeSound,
  isGrowingFileName,
  keptTakePath,
  removeTake,
  type TakeRecord,
  writeTakeRecord,
} from "./takeRecord.ts";

// There is one take at a time. It belongs to the page that began it, and to nobody once that page has gone.

export type StoppedTake = TakeRecord & { capture: InputCaptureStopPayload };

interface RunningTake {
  record: TakeRecord;
  page: CapturingPage;
  /** The host that records it. Another one knows nothing of it. */
  hostProcessId: number | undefined;
  /** Whoever wanted to stop it couldn't, and has given it up. */
  isLeft: boolean;
}

type CapturingPage = Pick<DesktopPage, "on">;

/** Longer than the host takes to forget where the last take began. */
const TAKE_START_LOOK_MS = 500;

let running: RunningTake | null = null;
const watchedPages = new WeakSet<CapturingPage>();

export const isBeingRecorded = (takeId: string): boolean => running?.record.id === takeId;

/** Of a take that couldn't be stopped. */
export function hasRunningSound(): boolean {
  const root = resolveContainedCaptureRoot(getUserDataDirectory());
  return running !== null && root !== null && findTakeSound(root, running.record) !== undefined;
}

/** Refused while the page that began another take may still stop it. */
export function startAudioInputCapture(
  { transportStartSeconds: wantedStart, ...destination }: TakeDestination & { transportStartSeconds?: number },
  page: CapturingPage,
): Promise<{ transportStartSeconds: number }> {
  keepTakesOf(page);
  return inTurn(async () => {
    if (running && !running.isLeft) throw new AudioRecordingError(OTHER_TAKE_RUNS);
    await keepRunning();

    const id = randomUUID();
    const root = dirname(await allocateAudioRecordingCapturePath(getUserDataDirectory(), id));
    const service = getAudioSidecarService();
    await service.ensureStarted();
    await service.openDevice();
    const answer = await service.startInputCapture({ transportStartSeconds: wantedStart }).catch((error) => {
      if (error.code === "timeout") void endUnwantedCapture(root, id);
      throw error;
    });
    const { transportStartSeconds, takeFilePath } = parseInputCaptureStartPayload(answer);
    const growingFile = takeFilePath && basename(takeFilePath);
    const record: TakeRecord = {
      version: 1,
      id,
      ...destination,
      startedAt: Date.now(),
      transportStartSeconds,
      ...(growingFile && isGrowingFileName(growingFile) && { growingFile }),
    };
    running = { record, page, hostProcessId: service.host.processId, isLeft: false };
    try {
      await writeTakeRecord(root, record);
    } catch (error) {
      await discardRunning();
      throw error;
    }
    noteTakeStart(root, running);
    return { transportStartSeconds };
  });
}

/**
 * The host says where the take began when it is stopped, but it may break down before. Without that, the clip would begin
 * with the count-in.
 */
function noteTakeStart(root: string, take: RunningTake) {
  const timer = setInterval(() => {
    // Without a host, the studio is ending: the take is kept as it is.
    const takeStart = existingAudioSidecarService()?.host.latestDiagnostics?.takeStart;
    if (takeStart || running !== take) clearInterval(timer);
    if (!takeStart) return;
    void inTurn(async () => {
      if (running !== take) return;
      take.record = { ...take.record, takeStart };
      await rewriteTakeRecord(root, take.record);
    });
  }, TAKE_START_LOOK_MS);
  timer.unref();
}

/** Stops the take and leaves it in the capture folder, with its record. */
export function stopAudioInputCapture(destination: TakeDestination): Promise<StoppedTake> {
  return inTurn(() => stopRunning({ destination }));
}

/** Stops the take and throws it away. */
export function abortAudioInputCapture(): Promise<void> {
  return inTurn(discardRunning);
}

/** For when the studio ends. The take waits until its project is opened again. */
export function keepRunningTake(): Promise<void> {
  return inTurn(keepRunning);
}

/** Whoever couldn't stop a take has given it up, but it may still be running. */
export function keepTakeLeftRunning(): Promise<void> {
  return inTurn(async () => (running?.isLeft ? keepRunning() : undefined));
}

/** For a start that the host hasn't answered in time: as soon as the microphone is open, the host would record for nobody. */
async function endUnwantedCapture(root: string, takeId: string): Promise<void> {
  // What ends may instead be an earlier take that couldn't be stopped. That one must not be lost.
  const mayBeWanted = running !== null;
  const path = mayBeWanted ? keptTakePath(root, takeId) : join(root, `${takeId}.wav`);
  try {
    // The host does this after the start and before whatever is asked later. Should it take too long to be waited for, the
    // file is cleared away when the studio starts again.
    await getAudioSidecarService().stopInputCapture(path);
    if (!mayBeWanted) await rm(path, { force: true });
  } catch (error) {
    console.warn("[audio-recording] A take that began too late wasn't there to be ended:", error);
  }
}

function keepTakesOf(page: CapturingPage) {
  if (watchedPages.has(page)) return;
  watchedPages.add(page);
  // Closed, reloaded or broken down.
  page.on("gone", () => void inTurn(async () => (running?.page === page ? keepRunning() : undefined)));
}

async function discardRunning(): Promise<void> {
  const { capture, ...record } = await stopRunning();
  await removeTake(dirname(capture.outputFilePath), record);
}

async function keepRunning(): Promise<void> {
  if (!running) return;
  try {
    const { capture } = await stopRunning({ isKept: true });
    console.info(`[audio-recording] A take that nobody stopped is kept at "${capture.outputFilePath}".`);
  } catch (error) {
    // The audio host keeps its file, which the record names.
    console.warn("[audio-recording] A take that nobody stopped can't be ended:", error);
  }
}

async function stopRunning({
  destination,
  isKept = false,
}: {
  destination?: TakeDestination;
  isKept?: boolean;
} = {}): Promise<StoppedTake> {
  const take = running;
  if (!take) throw new AudioRecordingError("Nothing is being recorded", "not_active");
  const { id } = take.record;
  const ownPath = await allocateAudioRecordingCapturePath(getUserDataDirectory(), id);
  const path = isKept ? keptTakePath(dirname(ownPath), id) : ownPath;
  let capture: InputCaptureStopPayload;
  try {
    capture = await endCapture(take, path);
  } catch (cause) {
    take.isLeft = true;
    throw new AudioRecordingError((cause as Error).message, "capture_failed", { cause });
  }
  running = null;
  const stopped = { ...take.record, ...destination, capture };
  await rewriteTakeRecord(dirname(path), stopped);
  return stopped;
}

async function endCapture({ record, hostProcessId, isLeft }: RunningTake, path: string) {
  const hasHost = () => getAudioSidecarService().host.processId === hostProcessId;
  const findSound = () => findTakeSound(dirname(path), record);
  try {
    if (hasHost()) return await askHostToStop(path);
  } catch (error) {
    // The host may have done what it was asked the last time, when nobody waited any more.
    const sound = isLeft ? findSound() : undefined;
    const isFinished = sound !== undefined && basename(sound) !== record.growingFile;
    if (hasHost() && !isFinished) throw error;
  }
  const sound = findSound();
  if (!sound) throw new AudioRecordingError("The audio host ended, and left no recording");
  return readCutOffTake(sound, record);
}

async function askHostToStop(path: string): Promise<InputCaptureStopPayload> {
  const capture = parseInputCaptureStopPayload(await getAudioSidecarService().stopInputCapture(path));
  if (!isSamePath(capture.outputFilePath, path)) {
    throw new AudioRecordingError("Sidecar returned a capture path that does not match the allocated owned path");
  }
  if (!existsSync(path)) throw new AudioRecordingError("Recorded WAV file was not written");
  return { ...capture, outputFilePath: path };
}

function isSamePath(one: string, other: string): boolean {
  const [a, b] = [resolve(one), resolve(other)];
  return process.platform === "win32" ? a.toLowerCase() === b.toLowerCase() : a === b;
}

/** An older record will do, should the disk be full: what the new one adds can be found out again. */
export async function rewriteTakeRecord(root: string, record: TakeRecord): Promise<void> {
  await writeTakeRecord(root, record).catch((error) => {
    console.warn("[audio-recording] A take's record couldn't be brought up to date:", error);
  });
}

let lastTurn: Promise<unknown> = Promise.resolve();

/** A stop that comes while a take still begins must find it running, or the microphone would stay on. */
function inTurn<Result>(task: () => Promise<Result>): Promise<Result> {
  const turn = lastTurn.then(task);
  lastTurn = turn.catch(() => {});
  return turn;
}
