/*
 * Checks what a stop sends to the engine, and when, by running the real PlaybackStopController
 * against faked parts and fake timers. Each command becomes a short phrase in sent, so that an
 * expectation reads as a list of labelled batches followed by what the callback heard. The studio
 * object is the knob for each case: the fakes read it at the time of the call, so a test can
 * change it between two stops.
 */
import type { AudioEngineCommand, SidecarDiagnostics } from "@corvane/agent";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { diagnosticsWith } from "../../host/testing/diagnostics.ts";
import { BridgeState } from "../bridgeState.ts";
import { partsWith } from "../testing/partsWith.ts";
import { PlaybackStopController } from "./playbackStopController.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Keeps only what the tests compare. Sampler and synth kills read alike, so an expected batch
 * shows two equal phrases in a row.
 */
const words = (command: AudioEngineCommand): string => {
  switch (command.type) {
    case "set_master":
      return `master ${command.gain} in ${command.rampMs}`;
    case "set_transport":
      return command.resetTails ? "stop, tails too" : "stop";
    case "kill_sampler_voices":
    case "kill_synth_voices":
      return command.resetTails ? "kill, tails too" : "kill";
    default:
      return command.type;
  }
};

function startController() {
  const studio = { isStarted: true, hasPlan: false, isHolding: false, refuses: "", voices: 0, isReachable: true };
  const sent: string[] = [];
  const read = (): SidecarDiagnostics => diagnosticsWith({ activePlaybackSynthVoiceCount: studio.voices });
  const released: string[] = [];
  const state = new BridgeState();
  state.masterGain = 0.7;
  const parts = partsWith({
    state,
    client: {
      isStarted: () => studio.isStarted,
      requestDiagnostics: async () => {
        if (!studio.isReachable) throw new Error("no host");
        return { ok: true, payload: read() };
      },
      // Nothing is cached, so the voice count reaches the controller only through
      // requestDiagnostics.
      getLatestDiagnostics: () => null,
    },
    commandBatch: {
      async sendAndAwait(commands, label) {
        // A refused batch is recorded before it is answered with false, and so it still appears in
        // the expected list.
        sent.push(`${label}: ${commands.map(words).join(", ")}`);
        return !studio.refuses || !label.includes(studio.refuses);
      },
    },
    anchors: { clear: () => {} },
    monitorInput: { hasLiveMonitorInput: () => studio.isHolding },
    planInstaller: { hasInstalledPlan: () => studio.hasPlan },
    utilityTone: { buildSilenceSyntheticSourceCommands: () => [] },
    voices: { releasePlaybackVoices: () => void released.push("synths"), clearPlaybackScope: () => {} },
  });
  const controller = new PlaybackStopController(parts);
  const onSettled = vi.fn();
  /** All that a stop sends until it is over, and what its callback hears. */
  const stop = async () => {
    sent.length = 0;
    onSettled.mockClear();
    controller.onPlaybackStop(onSettled);
    // A second of fake time outlasts the fade, the waits and the forced silence.
    await vi.advanceTimersByTimeAsync(1000);
    return [...sent, ...onSettled.mock.calls.flat()];
  };
  return { controller, studio, sent, released, onSettled, stop };
}

/**
 * Three commands, though the commas suggest six: two kills and a stop, each with its tails.
 */
const KILL_ALL = "kill, tails too, kill, tails too, stop, tails too";

it("fades out, silences what is left, and brings the master back", async () => {
  const { studio, stop, released } = startController();
  const clean = ["onPlaybackStop:fade-master: master 0 in 80", `onPlaybackStop: ${KILL_ALL}`];
  const restored = ["onPlaybackStop:restore-master: master 0.7 in 0", true];
  expect(await stop()).toEqual([...clean, ...restored]);
  expect(released).toEqual(["synths"]);
  // The count stays at 1 however much is killed, which drives the controller to its forced
  // silence.
  studio.voices = 1;
  expect(await stop()).toEqual([...clean, `onPlaybackStop:force-silence: ${KILL_ALL}`, ...restored]);
  // This matches the label of the recovery batch as well, so both are refused. The master is still
  // sent back to 0.7, and the callback hears false.
  studio.refuses = "fade";
  expect(await stop()).toEqual([clean[0], "onPlaybackStop:restore-master-after-fade-error: master 0.7 in 0", false]);
});

it("leaves alone what a hand holds, and what the host ends by itself", async () => {
  const { studio, stop } = startController();
  // With a key held there is no fade to 0, since that would mute the held note, too.
  studio.isHolding = true;
  expect(await stop()).toEqual([
    "onPlaybackStop:fade-master: master 0.7 in 0",
    "onPlaybackStop: kill, kill, stop",
    true,
  ]);
  // The hand is still holding here; an installed plan takes precedence and needs the transport
  // command alone.
  studio.hasPlan = true;
  expect(await stop()).toEqual(["onPlaybackStop:transport: stop", true]);
  studio.isStarted = false;
  expect(await stop()).toEqual([true]);
});

it("gives way to a start and to another stop, whatever it is waiting for", async () => {
  // In the fade, in the wait after it, and while voices end.
  for (const afterMs of [0, 50, 200]) {
    // Each round gets a fresh controller, so no timers or callbacks carry over from the one
    // before.
    const { controller, studio, sent, onSettled, stop } = startController();
    studio.voices = 1;
    controller.onPlaybackStop(onSettled);
    await vi.advanceTimersByTimeAsync(afterMs);
    const monitor = controller.awaitPlaybackStopCleanupForMonitor();
    // At 0 and 50 ms the stop is still pending; at 200 ms it has moved on to its cleanup.
    expect([controller.hasPendingStop(), controller.stopCleanupInFlight !== null]).toEqual(
      afterMs < 100 ? [true, false] : [false, true],
    );
    controller.cancelPendingStopForPlaybackStart();
    // Emptied after the cancel, so the empty list below proves that the cancelled stop sends
    // nothing more.
    sent.length = 0;
    await vi.advanceTimersByTimeAsync(1000);
    expect([sent, await monitor]).toEqual([[], true]);
    // A stop cancelled while pending never calls back; one cancelled in its cleanup reports false,
    // once.
    expect(onSettled.mock.calls.flat()).toEqual(afterMs < 100 ? [] : [false]);

    studio.voices = 0;
    // The second stop replaces the first, whose callback must stay silent while the second settles
    // with true.
    const first = vi.fn();
    controller.onPlaybackStop(first);
    expect((await stop()).at(-1)).toBe(true);
    expect(first).not.toHaveBeenCalled();
  }
});

it("lets live notes wait until the stop is over", async () => {
  const { controller, studio, onSettled } = startController();
  controller.onPlaybackStop(onSettled);
  const ready = vi.fn();
  void controller.awaitPlaybackStopCleanupForMonitor().then(ready);
  // At 90 ms the 80 ms fade is over but the stop isn't, so live notes still wait. By 200 ms both
  // callbacks have heard true exactly once.
  await vi.advanceTimersByTimeAsync(90);
  expect(ready).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(110);
  expect([ready.mock.calls, onSettled.mock.calls]).toEqual([[[true]], [[true]]]);

  expect(await controller.hasPlaybackResidue()).toBe(false);
  // When the host can't be asked, voices are assumed to be left over.
  studio.isReachable = false;
  expect(await controller.hasAnyVoiceResidue()).toBe(true);
});
