import { parameterInteractionSlice } from "@corvane/page/project/read";
import { composeStoreSlices } from "@corvane/page/store";
import { testClip, testTrack } from "@corvane/project-ops/testing/project.ts";
import { expect, it, onTestFinished, vi } from "vitest";
import { SidecarClient } from "../../host/client/sidecarClient.ts";
import { CommandBatchQueue } from "../../host/commands/commandBatchQueue.ts";
import { buildAudioEngineConfig } from "../../host/commands/engineConfig.ts";
import { NativeHostTransport } from "../../host/testing/nativeHostTransport.ts";
import { transportSlice } from "../../host/transport/transportSlice.ts";
import { ExportRoutingBuilder } from "../../plans/offline/exportRoutingBuilder.ts";
import { projectState } from "../../plans/testing/projectState.ts";
import { UtilityTonePlayer } from "../clicks/utilityTonePlayer.ts";
import { MultiTrackPlayer } from "../player/multiTrackPlayer.ts";
import { PlaybackStopController } from "../stop/playbackStopController.ts";
import { PlaybackPlanInstaller } from "./playbackPlanInstaller.ts";

it("plays the project's plan, clicks when it stands, and leaves nothing that sounds", async () => {
  onTestFinished(composeStoreSlices(transportSlice, parameterInteractionSlice).bind());
  vi.stubGlobal(
    "AudioContext",
    class {
      state = "running";
      get currentTime() {
        return performance.now() / 1000;
      }
    },
  );
  onTestFinished(() => void vi.unstubAllGlobals());

  const client = new SidecarClient({
    transport: new NativeHostTransport(),
    onDiagnostics: (diagnostics) => clicks.observeDiagnostics(diagnostics),
  });
  const onBatchFailure = vi.fn();
  const commandBatch = new CommandBatchQueue({
    client,
    onBatchFailure,
    isDisposed: () => false,
    isSampleSessionCurrent: () => true,
    getScheduleTimes: () => ({ productPlaybackAudioStartTime: null, sidecarPlaybackScheduleStartTime: null }),
  });
  const store = projectState([testTrack(1)], [testClip(1, { ravoscript: "N: C4 @1:1 → 16" })]);
  const player = new MultiTrackPlayer();
  const installer = new PlaybackPlanInstaller({
    client,
    commandBatch,
    isDisposed: () => false,
    getPlayer: () => player,
    readProjectState: () => store,
    getSampleRate: () => 48_000,
    routingBuilder: new ExportRoutingBuilder(),
    routeSamplerTracks: () => {},
    createRegisterSampleAssetHandler: () => async () => ({ ok: true }),
    resolveSynthSampleBufferIds: async () => new Map(),
    onInstalled: () => {},
    onFailureChanged: () => {},
    onAttemptSettled: () => {},
  });
  const playbackStop = new PlaybackStopController({
    client,
    commandBatch,
    isDisposed: () => false,
    getCurrentMasterGain: () => 0.9,
    clearScheduleAnchors: () => {},
    hasLiveMonitorInput: () => false,
    isPlayerCurrentlyPlaying: () => false,
    hasInstalledPlaybackPlan: () => installer.hasInstalledPlan(),
    buildSilenceSyntheticSourceCommands: () => clicks.buildSilenceSyntheticSourceCommands(),
    releasePlaybackSynthVoices: () => {},
    clearPlaybackSynthVoiceTracking: () => {},
  });
  const clicks = new UtilityTonePlayer({
    client,
    commandBatch,
    playbackStop,
    isDisposed: () => false,
    getRoutings: () => [],
    isProcessorRecentlyVerified: () => true,
    markProcessingVerified: () => {},
    ensureDeviceReady: async () => true,
    getCurrentMasterGain: () => 0.9,
  });

  await client.openDevice({ sampleRate: 48_000 });
  await client.configure(buildAudioEngineConfig(48_000, { maxTracks: 256 }));
  const refresh = { store, player, notesByTrack: {}, playbackPlanNotesMode: "full-project" } as const;
  expect(await installer.refreshFromProject(refresh)).toEqual({ ok: true });

  const isLoud = async (expected: boolean) => {
    await vi.waitFor(async () => {
      const answer = await client.requestDiagnostics();
      expect(answer.ok && answer.payload.rmsOutput > 0.001).toBe(expected);
    });
  };
  const planFence = installer.playFence()!;
  await commandBatch.sendAndAwait([{ type: "set_transport", playing: true, positionBeats: 0, planFence }], "start");
  await isLoud(true);
  const stopped = await new Promise((resolve) => playbackStop.onPlaybackStop(resolve));
  expect([stopped, await playbackStop.waitForPlaybackResidueCleared(30_000)]).toEqual([true, true]);
  await isLoud(false);

  // Long enough to be noticed on a busy machine too.
  const click = { frequencyHz: 784, gain: 0.2, durationSeconds: 4, scheduleGroupId: "metronome" };
  expect(
    await clicks.scheduleUtilitySyntheticTone({ ...click, startTimeSeconds: performance.now() / 1000 + 0.1 }),
  ).toBe(true);
  await isLoud(true);
  await isLoud(false);

  await installer.clearHostPlan();
  expect(await new Promise((resolve) => playbackStop.onPlaybackStop(resolve))).toBe(true);
  expect(onBatchFailure).not.toHaveBeenCalled();
});
