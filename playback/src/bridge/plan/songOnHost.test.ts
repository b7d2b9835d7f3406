/*
 * Plays a one-clip project through the bridge's parts on a native host transport and judges the
 * result by the output level in the host's diagnostics. The plan has to be installed first, since
 * the transport's start command carries that plan's fence. The song then ends and its residue
 * clears, a click sounds while the plan still stands, and clearing the plan must again end in a
 * clean stop. Any fatal error reported on the way fails the test.
 */
import { parameterInteractionSlice } from "@corvane/page/project/read";
import { sessionSlice } from "@corvane/page/session";
import { composeStoreSlices } from "@corvane/page/store";
import { testClip, testTrack } from "@corvane/project-ops/testing/project.ts";
import { expect, it, onTestFinished, vi } from "vitest";
import { NativeHostTransport } from "../../host/testing/nativeHostTransport.ts";
import { transportSlice } from "../../host/transport/transportSlice.ts";
import { ExportRoutingBuilder } from "../../plans/offline/exportRoutingBuilder.ts";
import { projectState } from "../../plans/testing/projectState.ts";
import { BridgeParts } from "../bridgeParts.ts";
import { MultiTrackPlayer } from "../player/multiTrackPlayer.ts";

it("plays the project's plan, clicks when it stands, and leaves nothing that sounds", async () => {
  onTestFinished(composeStoreSlices(sessionSlice, transportSlice, parameterInteractionSlice).bind());
  // The page's audio clock reads performance.now() in seconds here, so the click's start, computed
  // from the same source plus 0.1, lies 100 ms ahead on that clock.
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

  const store = projectState([testTrack(1)], [testClip(1, { ravoscript: "N: C4 @1:1 → 16" })]);
  const onFatalError = vi.fn();
  const { client, commandBatch, ...parts } = new BridgeParts(
    {
      transport: new NativeHostTransport(),
      resolveSamplePath: async () => null,
      readDesiredRuntime: () => ({ projectId: null, trackParams: () => null, masterVolumeDb: 0, tempoBpm: null }),
      readProjectState: () => store,
      onFatalError,
    },
    new ExportRoutingBuilder(),
  );
  const { planInstaller: installer, playbackStop, utilityTone: clicks } = parts;
  const player = new MultiTrackPlayer();
  expect(await parts.readiness.waitForProcessorRunning()).toBe(true);
  const refresh = { store, player, notesByTrack: {}, playbackPlanNotesMode: "full-project" } as const;
  expect(await installer.refreshFromProject(refresh)).toEqual({ ok: true });

  // Asks again until the level fits, since a start or stop takes a while to show in the output. An
  // RMS above 0.001 counts as loud.
  const isLoud = async (expected: boolean) => {
    await vi.waitFor(async () => {
      const answer = await client.requestDiagnostics();
      expect(answer.ok && answer.payload.rmsOutput > 0.001).toBe(expected);
    });
  };
  const planFence = installer.playFence()!;
  await commandBatch.sendAndAwait([{ type: "set_transport", playing: true, positionBeats: 0, planFence }], "start");
  await isLoud(true);
  // Registered while the song is loud; the promise takes the callback's boolean, which has to be
  // true as well.
  const stopped = await new Promise((resolve) => playbackStop.onPlaybackStop(resolve));
  expect([stopped, await playbackStop.waitForPlaybackResidueCleared(30_000)]).toEqual([true, true]);
  await isLoud(false);

  // Long enough to be noticed on a busy machine too.
  const click = { frequencyHz: 784, gain: 0.2, durationSeconds: 4, scheduleGroupId: "metronome" };
  expect(
    await clicks.scheduleUtilitySyntheticTone({ ...click, startTimeSeconds: performance.now() / 1000 + 0.1 }),
  ).toBe(true);
  await isLoud(true);
  // Nothing stops the click: it has to fall silent by itself once its 4 seconds are over.
  await isLoud(false);

  await installer.clearHostPlan();
  expect(await new Promise((resolve) => playbackStop.onPlaybackStop(resolve))).toBe(true);
  expect(onFatalError).not.toHaveBeenCalled();
});
