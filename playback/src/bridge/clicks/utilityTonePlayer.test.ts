/*
 * Checks how `UtilityTonePlayer` turns page times into engine commands, which tracks it takes for
 * its clicks, and how it stops one group of them. `startClicks` builds the player on stubbed parts
 * that collect the commands in `sent`, and `heard` empties that list into short strings such as
 * "225 on 12.1". The page clock is a shared object that the tests move by hand. It starts at 5
 * while the host answers 12, so host times are 7 seconds ahead.
 */
import type { AudioEngineCommand } from "@corvane/agent";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { diagnosticsWith } from "../../host/testing/diagnostics.ts";
import type { EngineTrackRouting } from "../../plans/build/planRouting.ts";
import { BridgeState } from "../bridgeState.ts";
import { partsWith } from "../testing/partsWith.ts";
import { UtilityTonePlayer } from "./utilityTonePlayer.ts";

const pageClock = { state: "running", currentTime: 0 };
beforeEach(() => {
  pageClock.state = "running";
  pageClock.currentTime = 5;
  // An ordinary function, since an arrow function can't be called with `new`. The object that it
  // returns becomes the instance, so the player reads `pageClock` itself.
  vi.stubGlobal("AudioContext", function AudioContext() {
    return pageClock;
  });
});
afterEach(() => {
  // The page makes itself a new clock when it finds this one closed.
  pageClock.state = "closed";
  vi.unstubAllGlobals();
});

function startClicks() {
  const studio = { isVerified: true, ready: Promise.resolve(true) };
  const state = new BridgeState();
  const sent: AudioEngineCommand[] = [];
  // `push` returns the new length, so this reports success once anything has been sent.
  const sendAndAwait = async (commands: readonly AudioEngineCommand[]) => sent.push(...commands) > 0;
  const requestDiagnostics = vi.fn(async () => ({ ok: true, payload: diagnosticsWith({ scheduleClockSeconds: 12 }) }));
  const clicks = new UtilityTonePlayer(
    partsWith({
      state,
      client: { getLatestDiagnostics: () => diagnosticsWith(), requestDiagnostics: requestDiagnostics as never },
      commandBatch: { send: (commands) => void sent.push(...commands), sendAndAwait, sendNativeAndAwait: sendAndAwait },
      playbackStop: {
        hasPendingStop: () => false,
        stopCleanupInFlight: null,
        awaitPlaybackStopCleanupForMonitor: async () => true,
      },
      readiness: {
        // Both read `studio` at the time of the call, so a test can change the engine's readiness
        // between clicks.
        isProcessorRecentlyVerified: () => studio.isVerified,
        waitForProcessorRunning: () => studio.ready,
      },
    }),
  );
  const click = (startTimeSeconds: number, scheduleGroupId = "metronome", durationSeconds = 0.05) =>
    clicks.scheduleUtilitySyntheticTone({
      frequencyHz: 784,
      gain: 0.1,
      durationSeconds,
      startTimeSeconds,
      scheduleGroupId,
    });
  /** Since the last look: on which track, and when. */
  const heard = () =>
    sent.splice(0).flatMap((command) => {
      if (command.type !== "set_synthetic_source") return command.type;
      const { timeSeconds = "now" } = command;
      // Rounded so that sums such as 5.1 + 7 compare cleanly in spite of floating point.
      const time = typeof timeSeconds === "number" ? Number(timeSeconds.toFixed(4)) : timeSeconds;
      return `${command.trackId} ${command.enabled ? "on" : "off"} ${time}`;
    });
  return { clicks, studio, state, click, heard, requestDiagnostics };
}

it("clicks at the host's time, however long ago the host told it", async () => {
  const { clicks, click, heard, requestDiagnostics } = startClicks();
  expect(await click(5.1)).toBe(true);
  await click(4, "metronome", 0.001);
  // 5.1 becomes 12.1, and the click ends 0.05 s later. The second click's time, 4, is already
  // past, so it starts now, and its 1 ms is stretched to 5 ms from the host's 12.
  expect(heard()).toEqual(["225 on 12.1", "225 off 12.15", "226 on now", "226 off 12.005"]);

  // Records that are late by up to a few milliseconds, for a beat that stays where it is.
  for (const [after, late] of [
    [0.066, 0.004],
    [0.132, 0],
    [0.198, 0.007],
    [0.264, 0.002],
  ] as const) {
    // In the first round the host says 12.062 at page time 5.066, an offset of 6.996. The least
    // late reading counts, so the offset remains 7 and a click at 6 remains at 13.
    pageClock.currentTime = 5 + after;
    clicks.observeDiagnostics(diagnosticsWith({ scheduleClockSeconds: 12 + after - late }));
    pageClock.currentTime += 0.05;
    await click(6);
    expect(heard()[0]).toMatch(/on 13$/);
  }
  // The host was asked once, for the first click; the later ones manage with what has been
  // observed.
  expect(requestDiagnostics).toHaveBeenCalledTimes(1);
  // Later clicks of a bar stay with the first although the host renders further ahead from now on.
  clicks.observeDiagnostics(diagnosticsWith({ scheduleClockSeconds: pageClock.currentTime + 7.03 }));
  // By the newest record alone, this click would move to 13.03.
  await click(6);
  expect(heard()[0]).toMatch(/on 13$/);
  expect(clicks.getNativeScheduleClockSeconds(7)).toBeCloseTo(14);

  // The host has begun anew.
  clicks.observeDiagnostics(diagnosticsWith({ scheduleClockSeconds: 0.5 }));
  // A host time of 0.5 lies below all earlier ones, so the old offset is given up: a tenth of a
  // second from now is 0.6.
  await click(pageClock.currentTime + 0.1);
  expect(heard()[0]).toMatch(/on 0.6$/);
});

it("takes turns on the tracks that the project leaves free", async () => {
  const { clicks, state } = startClicks();
  const routing = (engineTrackId: number) => ({ engineTrackId, isSynthetic: true }) as EngineTrackRouting;
  // Track 226 lies among those that the clicks use, so they have to pass over it; track 3 doesn't.
  state.wiredTracks.routings = [routing(3), routing(226)];
  // From 225 to 256 without 226 there are 31 free tracks, so the 32nd call comes round to 225.
  const ids = Array.from({ length: 32 }, () => clicks.nextUtilityTrackId());
  expect([ids.slice(0, 3), ids.slice(-2)]).toEqual([
    [225, 227, 228],
    [256, 225],
  ]);
  const silenced = (options?: { includeUtilityTracks: boolean }) =>
    clicks.buildSilenceSyntheticSourceCommands(options).length;
  // All 32 utility tracks and the project's track 3 make 33, as 226 is counted once. Without the
  // utility tracks, the project's own two are left.
  expect([silenced(), silenced({ includeUtilityTracks: false })]).toEqual([33, 2]);
  // With every track up to 256 taken, there is no id to give, and none is shared.
  state.wiredTracks.routings = Array.from({ length: 256 }, (_, index) => routing(index + 1));
  expect(clicks.nextUtilityTrackId()).toBeNull();
});

it("takes back one group, also what is still on its way", async () => {
  const { clicks, studio, click, heard } = startClicks();
  await click(5.1);
  await click(5.1, "count-in");
  // From here on, clicks wait for `ready`, which stays open until `answer` is called.
  studio.isVerified = false;
  let answer = (_: boolean) => {};
  // The promise runs its function at once, so `answer` is the real one before the next line.
  studio.ready = new Promise((resolve) => (answer = resolve));
  const late = [click(5.2), click(5.2, "count-in")];
  // Drops the commands of the first two clicks, so that the next look shows only what the stop
  // sends.
  heard();
  clicks.stopUtilitySyntheticTones("metronome");
  // The count-in's click on 226 isn't silenced.
  expect(heard()).toEqual(["clear_scheduled_commands", "225 off now"]);
  answer(true);
  // The metronome's waiting click was taken back by the stop and reports false, although the
  // engine became ready. The count-in's goes ahead on the next track, 227.
  expect(await Promise.all(late)).toEqual([false, true]);
  expect(heard()).toEqual(["set_master", "227 on 12.2", "227 off 12.25"]);
});
