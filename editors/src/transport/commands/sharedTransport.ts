/*
 * Keeps one transport runtime and one player for the page in slots on globalThis, and passes
 * commands on to the runtime. It is made when first needed, and taken out of its slot before it is
 * disposed of, so that a later command gets a new one. Disposals form a chain of promises, whose
 * end a new runtime receives as awaitOwnership. Whoever takes a runtime out also sets the store to
 * idle at once, without waiting for the chain.
 */
import { getAppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { getSharedMultiTrackPlayer, MultiTrackPlayer } from "@corvane/playback/bridge";
import { buildTransportSnapshot, clampStartToLoop, transportStore } from "@corvane/playback/host";
import { setSharedMultiTrackPlayer } from "@corvane/playback/plans";
import type { TransportCommand, TransportCommandResult } from "./transportCommand.ts";
import { TransportCommandRuntime } from "./transportRuntime.ts";

// The page's one transport. It lies where all code of the page finds it, however often that has been loaded.

const slots = globalThis as {
  __ravo_sharedTransportRuntime__?: TransportCommandRuntime | null;
  __ravo_sharedTransportDisposal__?: Promise<void> | null;
  __ravo_sharedMultiTrackPlayerRefCount__?: number;
};
// Keeps the count when the module is loaded again; a plain 0 would forget the users who still hold
// the player.
slots.__ravo_sharedMultiTrackPlayerRefCount__ ??= 0;

let orders = 0;

/** Rises with each order of the user's that starts or ends something. */
export const countPlayAndStopOrders = (): number => orders;

export function runTransportCommand(command: TransportCommand): Promise<TransportCommandResult> {
  // A seek, tempo or loop command leaves the count as it is.
  if (["play", "audition", "stop", "cancel"].includes(command.action)) orders += 1;
  return ensureTransportRuntime().execute(command);
}

/** Ends when nothing plays any more. */
export async function stopTransportPlayback(): Promise<TransportCommandResult> {
  // Counted here as well, because this stop goes straight to the runtime and not through
  // runTransportCommand.
  orders += 1;
  const runtime = slots.__ravo_sharedTransportRuntime__;
  if (runtime) return runtime.execute({ action: "stop" });
  // No runtime is made just to be stopped: the state is reset, and a disposal still under way is
  // waited for.
  resetTransportToIdle();
  await slots.__ravo_sharedTransportDisposal__;
  return idleTransportResult();
}

export const getTransportCommandSnapshot = (): TransportCommandResult =>
  slots.__ravo_sharedTransportRuntime__?.getSnapshot() ?? idleTransportResult();

/** Play has been pressed, and nothing is heard yet. */
export const isTransportStarting = (): boolean => slots.__ravo_sharedTransportRuntime__?.isStarting === true;

/** For whoever is about to record: there is no song yet to record with. */
export const isTransportAuditioning = (): boolean => slots.__ravo_sharedTransportRuntime__?.isAuditioning === true;

/** To be given back with `releaseSharedPlayback`. */
export function acquireSharedPlayback(): MultiTrackPlayer {
  slots.__ravo_sharedMultiTrackPlayerRefCount__! += 1;
  const player = getSharedMultiTrackPlayer() ?? new MultiTrackPlayer();
  setSharedMultiTrackPlayer(player);
  ensureTransportRuntime();
  return player;
}

export function releaseSharedPlayback(): void {
  // Never below 0, or one release too many would swallow the next user's acquire.
  const users = Math.max(0, slots.__ravo_sharedMultiTrackPlayerRefCount__! - 1);
  slots.__ravo_sharedMultiTrackPlayerRefCount__ = users;
  if (users > 0) return;
  const player = getSharedMultiTrackPlayer();
  // The runtime's disposal begins now, even if others are still in the chain. The player follows
  // only once that has ended.
  const disposal = takeRuntime()?.dispose();
  setSharedMultiTrackPlayer(null);
  resetTransportToIdle();
  chainTransportDisposal(async () => {
    await disposal;
    player?.dispose();
  }).catch((error) => pageLogger.debug("[sharedTransport] The player could not be disposed of", error));
}

/** For work on the engine that no transport may come near to: the next command waits until it has been done. */
export function disposeTransportRuntimeThen<Value>(task: () => Promise<Value>): Promise<Value> {
  const runtime = takeRuntime();
  // The stop is sent at once, so the song doesn't play on while earlier disposals finish. If the
  // stop or the disposal fails, the task isn't run and the caller gets the error.
  const stopped = runtime?.execute({ action: "stop" });
  resetTransportToIdle({ keepStartMarker: true });
  return chainTransportDisposal(async () => {
    await stopped;
    await runtime?.dispose();
    return task();
  });
}

/**
 * Answers undefined when there was no runtime to tear down.
 */
export function teardownTransportForProjectSwitch(): Promise<TransportCommandResult | undefined> {
  const runtime = takeRuntime();
  const torn = runtime?.teardownForProjectSwitch();
  resetTransportToIdle();
  return chainTransportDisposal(async () => {
    const result = await torn;
    await runtime?.dispose();
    return result;
  });
}

export function resetTransportToIdle({ keepStartMarker = false } = {}): void {
  const view = getAppView();
  const { isLooping, loopStart, loopEnd, playbackStartPosition, tempo } = buildTransportSnapshot(
    transportStore.getState(),
    view,
  );
  // With a start at 20 and no loop, keeping the marker leaves both it and the playhead at 20;
  // otherwise the marker is null and the playhead goes to 0.
  const marker = keepStartMarker ? playbackStartPosition : isLooping ? loopStart : null;
  const currentTime = isLooping ? clampStartToLoop(marker, loopStart, loopEnd) : (marker ?? 0);
  if (!keepStartMarker) transportStore.setState({ playbackStartRestore: null });
  const { setTransportState, setPlaybackReadiness, setAudioEngineHealth } = transportStore.getState();
  setTransportState({ isPlaying: false, currentTime, playbackStartPosition: marker, tempo });
  setPlaybackReadiness("idle");
  setAudioEngineHealth(null);
}

export function idleTransportResult(): TransportCommandResult {
  const { returnPlayheadOnStop, ...snapshot } = buildTransportSnapshot(transportStore.getState(), getAppView());
  return {
    ...snapshot,
    isPlaying: false,
    countInActive: false,
    audition: null,
    enginePlaying: null,
    warnings: [],
    error: null,
    lastRequestedAction: null,
    heardAudio: false,
  };
}

function ensureTransportRuntime(): TransportCommandRuntime {
  slots.__ravo_sharedTransportRuntime__ ??= new TransportCommandRuntime({
    getPlayer: getSharedMultiTrackPlayer,
    awaitOwnership: slots.__ravo_sharedTransportDisposal__,
  });
  return slots.__ravo_sharedTransportRuntime__;
}

function takeRuntime(): TransportCommandRuntime | null {
  const runtime = slots.__ravo_sharedTransportRuntime__ ?? null;
  slots.__ravo_sharedTransportRuntime__ = null;
  return runtime;
}

/** One after the other. The caller gets the task's own outcome. */
function chainTransportDisposal<Value>(task: () => Promise<Value>): Promise<Value> {
  const outcome = Promise.resolve(slots.__ravo_sharedTransportDisposal__).then(task);
  // The slot gets a promise that never rejects, so a failed task doesn't block those after it,
  // while the caller still sees the failure through outcome.
  const settled = outcome.then(
    () => {},
    () => {},
  );
  slots.__ravo_sharedTransportDisposal__ = settled;
  void settled.then(() => {
    // Only the last link may empty the slot: an earlier one would hide the tasks still queued
    // behind it from a new runtime.
    if (slots.__ravo_sharedTransportDisposal__ === settled) slots.__ravo_sharedTransportDisposal__ = null;
  });
  return outcome;
}
