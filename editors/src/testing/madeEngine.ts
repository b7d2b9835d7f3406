/*
 * Binds a made-up bridge and then starts the sidecar engine on it, so that a test supplies the
 * diagnostics and hears of the commands sent.
 */
import type { MultiTrackPlayer, PlaybackBridge } from "@corvane/playback/bridge";
import { ensureSidecarAudioEngine, playbackBridgeFactory } from "@corvane/playback/player";

/** Starts an engine that plays nothing. Of its track 7, which is every track's, it tells what the test makes up. */
export async function startMadeEngine(
  readDiagnostics: () => object,
  onCommand: (command: unknown) => void = () => {},
): Promise<void> {
  const bridge = {
    isDisposed: () => false,
    initialize: async () => true,
    waitForProcessorRunning: async () => true,
    isLivePlaybackEngineReady: () => true,
    attachToPlayer: () => {},
    getRoutingForTrack: () => ({ engineTrackId: 7 }),
    getDiagnostics: readDiagnostics,
    // A batch is unpacked: `onCommand` runs once for each command, in order.
    sendCommands: (commands: readonly unknown[]) => commands.forEach(onCommand),
  } as unknown as PlaybackBridge;
  // The bridge and the desktop's sidecar are in place before the engine is asked for, and remain
  // after this function returns.
  playbackBridgeFactory.bind(() => bridge);
  globalThis.corvaneDesktop = { ...globalThis.corvaneDesktop, audioSidecar: { onEvent: () => () => {} } } as never;
  await ensureSidecarAudioEngine({ isPlaying: false, attachBridge: () => {} } as unknown as MultiTrackPlayer);
}
