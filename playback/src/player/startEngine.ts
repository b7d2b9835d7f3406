/*
 * Starts the one engine that the session holds, keeps it attached to the player and takes it down
 * again. Start-up waits for earlier disposals, reuses or creates the bridge, initializes it,
 * attaches the player and then makes sure that audio is being processed. A new bridge is put into
 * `session` together with its bindings, and releasing it undoes both. Reports from the bridge flow
 * back through `publishHealth` into the session and the transport store, and requests for new
 * audio mark tracks for the next wiring.
 */
import { getAppView } from "@corvane/page/appState";
import { getWorkingAppView } from "@corvane/page/project/core";
import type { MultiTrackPlayer, PlaybackBridge } from "../bridge/index.ts";
import {
  bindEngineDiagnostics,
  createBridgeSidecarTransport,
  type EngineHealth,
  isSameEngineHealth,
  type PlaybackAudioRequest,
  readOutputIoPreferences,
  type SidecarTransport,
  shouldPublishEngineHealth,
  transportStore,
} from "../host/index.ts";
import { createSamplePathResolver, readDesiredPlaybackRuntime } from "../plans/index.ts";
import { adoptWhilePlaying, bindPlaybackAudioRefresh, type PlaybackRefreshResult } from "../sampler/index.ts";
import { playbackBridgeFactory, tellOfBlockedNote } from "./bridgeFactory.ts";
import { session } from "./engineSession.ts";
import { serializePlaybackWork } from "./serialWork.ts";

/**
 * "unsupported" when there is no transport or no factory to build a bridge with; "init-failed"
 * when a bridge exists but doesn't initialize, or its processor isn't running in time.
 */
type UnavailableReason = "unsupported" | "init-failed";

/** There is no engine to play with; the message is for the user. */
export class SidecarAudioEngineUnavailableError extends Error {
  override readonly name = "SidecarAudioEngineUnavailableError";
  readonly reason: UnavailableReason;

  constructor(reason: UnavailableReason, message: string) {
    super(message);
    this.reason = reason;
  }
}

export const isSidecarAudioEngineUnavailableError = (error: unknown): error is SidecarAudioEngineUnavailableError =>
  error instanceof SidecarAudioEngineUnavailableError;

const READY_TIMEOUT_MS = 8000;

/**
 * Each disposal is chained to the one before through `Promise.allSettled`, so this never rejects,
 * and a failed shutdown doesn't keep the next engine from starting.
 */
let disposal: Promise<unknown> = Promise.resolve();
/** Two who start the engine at once must not open its device twice. */
let initializing: { readonly bridge: PlaybackBridge; readonly done: Promise<boolean> } | null = null;
let unbindBridge: readonly (() => void)[] = [];

/** The live engine, attached to the player. Fails with a `SidecarAudioEngineUnavailableError`. */
export async function ensureSidecarAudioEngine(player: MultiTrackPlayer): Promise<PlaybackBridge> {
  await disposal;
  // A bridge can be disposed without `disposeEngine` having been called. Its bindings have to go
  // before another one takes its place.
  if (session.bridge?.isDisposed()) releaseBridge();
  // No await lies between this check and the assignment in `createBridge`, so two callers at once
  // end up with the same bridge.
  const bridge = session.bridge ?? createBridge();
  if (!(await initialize(bridge))) {
    const message = "Native audio sidecar is enabled but failed to initialize.";
    throw new SidecarAudioEngineUnavailableError("init-failed", message);
  }
  attachPlayer(bridge, player);
  // Asked each time, so that a sound card that has come, or come back, is found. Opening it would break off the song.
  const isReady = player.isPlaying && bridge.isLivePlaybackEngineReady();
  if (!isReady && !(await bridge.waitForProcessorRunning(READY_TIMEOUT_MS))) {
    const message = "Native audio sidecar is enabled but the audio processor is not running.";
    throw new SidecarAudioEngineUnavailableError("init-failed", message);
  }
  return bridge;
}

export function attachPlayer(bridge: PlaybackBridge, player: MultiTrackPlayer): void {
  player.attachBridge(bridge);
  bridge.attachToPlayer(player);
}

/** Answers false where nothing can play. */
export async function ensurePlaybackEngine(player: MultiTrackPlayer): Promise<boolean> {
  try {
    await ensureSidecarAudioEngine(player);
    return true;
  } catch (error) {
    // Other errors are passed on, so that an unexpected failure isn't mistaken for a machine that
    // can't play.
    if (isSidecarAudioEngineUnavailableError(error)) return false;
    throw error;
  }
}

/** The next start-up waits for it, and makes a new engine. */
export function disposeEngine(): Promise<unknown> {
  // Taken before the release, which sets `session.bridge` to null. From then on, work still
  // running for this bridge can tell that it has been replaced.
  const { bridge } = session;
  releaseBridge();
  // This mustn't wait for queued work: that may itself be about to start the engine, and wait for this (a deadlock).
  disposal = Promise.allSettled([disposal, bridge?.disposeAsync()]);
  return disposal;
}

function initialize(bridge: PlaybackBridge): Promise<boolean> {
  if (initializing?.bridge !== bridge) {
    const done = bridge.initialize().finally(() => {
      // Forgotten once settled, so a later call asks the bridge again. The comparison keeps an old
      // bridge that finishes late from wiping the entry of its successor.
      if (initializing?.bridge === bridge) initializing = null;
    });
    initializing = { bridge, done };
  }
  return initializing.done;
}

function createBridge(): PlaybackBridge {
  const transport: SidecarTransport | null = createBridgeSidecarTransport();
  const create = playbackBridgeFactory.current();
  if (!transport || !create) {
    const message = "Native audio sidecar is enabled but the desktop transport is not available.";
    throw new SidecarAudioEngineUnavailableError("unsupported", message);
  }
  const bridge = create({
    transport,
    serializePlanBuilds: serializePlaybackWork,
    adoptWhilePlaying,
    readDesiredRuntime: readDesiredPlaybackRuntime,
    isAheadOfStore: () => getAppView() !== getWorkingAppView(),
    resolveSamplePath: createSamplePathResolver(),
    resolveOutputIo: readOutputIoPreferences,
    onSynthSampleNoteOnBlocked: tellOfBlockedNote,
    onDiagnostics: publishHealth,
    onFatalError: ({ message }) => setHealth({ tone: "error", title: "Native audio command failed", detail: message }),
  });
  session.bridge = bridge;
  unbindBridge = [
    bindEngineDiagnostics(() => bridge.getDiagnostics()),
    bindPlaybackAudioRefresh((request) => refreshPlaybackAudio(bridge, request)),
  ];
  return bridge;
}

function releaseBridge(): void {
  for (const unbind of unbindBridge) unbind();
  unbindBridge = [];
  session.bridge = null;
}

async function refreshPlaybackAudio(
  bridge: PlaybackBridge,
  request: PlaybackAudioRequest,
): Promise<PlaybackRefreshResult> {
  // Raised and noted before the await, so that a wiring already under way, which holds the older
  // generation, won't take these tracks for done. Without instrument tracks the generation stays
  // as it is.
  if (request.instrumentTrackIds.length > 0) session.monitorGeneration += 1;
  for (const trackId of request.instrumentTrackIds) session.reassignedTracks.set(trackId, session.monitorGeneration);
  const { ok, reason: message } = await bridge.requestPlaybackAudio(request);
  return { ok, message };
}

function publishHealth(): void {
  const current = session.bridge?.getHealth() ?? null;
  // An error from the engine comes first, then a refusal, then any milder report. A pending "warn"
  // refusal thus hides a report without error, but never an engine error.
  const health = current?.tone === "error" ? current : (session.refusal ?? current);
  const { audioEngineHealth, isPlaying } = transportStore.getState();
  // Null skips this filter and clears what is shown.
  if (health && !shouldPublishEngineHealth(health, audioEngineHealth, isPlaying)) return;
  setHealth(health);
}

function setHealth(health: EngineHealth | null): void {
  session.health = health;
  const { audioEngineHealth, setAudioEngineHealth } = transportStore.getState();
  // The session takes the value in any case; the store is written only on a real difference, which
  // spares its subscribers needless updates.
  if (!isSameEngineHealth(health, audioEngineHealth)) setAudioEngineHealth(health);
}
