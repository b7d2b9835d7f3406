/*
 * Checks the bar's logic without rendering it: which command a press leads to, the texts for
 * positions, ranges and the play button, and the engine's figures. The functions under test get
 * plain values. Only the play command reaches for shared state, the bound playback controls, which
 * the first test replaces with a mock.
 */
import type { SidecarDiagnostics } from "@corvane/agent";
import { bindPlaybackControls, type PlaybackControls } from "@corvane/playback/host";
import { afterEach, expect, it, vi } from "vitest";
import { describeDevice, describeEngineHealth, formatPlanStatus, holdCpuReading } from "./engineActivity.ts";
import { togglePlayOrStopRecording } from "./transportCommands.ts";
import { formatBeatRangeLabel, formatPosition, playLabel } from "./transportTexts.ts";

// The binding outlives a test, so it is taken away after each one.
afterEach(() => bindPlaybackControls(null));

it("ends a take with its transport, and otherwise plays or stops", () => {
  const togglePlay = vi.fn();
  const recording = { stopRecording: vi.fn() };
  bindPlaybackControls({ togglePlay } as Partial<PlaybackControls> as PlaybackControls);
  for (const recordingStatus of ["count-in", "starting", "recording"] as const) {
    togglePlayOrStopRecording({ recording, recordingStatus });
  }
  // One call for each of the three running states, each asking for the transport to stop too.
  expect(recording.stopRecording.mock.calls).toEqual(Array(3).fill([{ stopTransport: true }]));
  expect(togglePlay).not.toHaveBeenCalled();
  togglePlayOrStopRecording({ recording, recordingStatus: "idle" });
  // A long sound takes seconds to be saved, and can't be stopped any more.
  togglePlayOrStopRecording({ recording, recordingStatus: "committing" });
  // One call for "idle" and one for "committing", which no longer counts as a running take.
  expect(togglePlay).toHaveBeenCalledTimes(2);
});

it("tells positions and ranges in the beats of the meter", () => {
  expect(formatPosition(0)).toBe("1.1");
  expect(formatPosition(5.5, "4/4")).toBe("2.2");
  // Beats are given in quarters, but 6/8 is felt in dotted ones of 1.5, so 1.5 is the start of the
  // second.
  expect(formatPosition(1.5, "6/8")).toBe("1.2");
  // 3.98 plus the tolerance of 0.01 is still below 4, so the fourth beat stays.
  expect(formatPosition(3.98, "4/4")).toBe("1.4");
  // The playhead at the ninth copy of a loop.
  expect(formatPosition(127.9999698, "4/4")).toBe("33.1");
  // 2.97 / 1.5 is 1.98, and 1.99 with the tolerance: still one whole felt beat, hence beat 2.
  expect(formatPosition(2.97, "6/8")).toBe("1.2");
  expect(formatBeatRangeLabel(4, 8, "4/4")).toBe("Bars 2:1 – 3:1");
  // A bar of 3/4 holds three beats, so beat 6 opens the third bar.
  expect(formatBeatRangeLabel(0, 6, "3/4")).toBe("Bars 1:1 – 3:1");
  expect(formatBeatRangeLabel(0, 2)).toBe("Bar 1, Beats 1-3");
});

it("says on the play button what happens, or why nothing does", () => {
  const still = {
    isPlaying: false,
    returnPlayheadOnStop: true,
    playbackStartWait: null,
    playbackReadiness: "ready",
  } as const;
  expect(playLabel(still)).toBe("Play");
  expect(playLabel({ ...still, isPlaying: true })).toBe("Stop");
  expect(playLabel({ ...still, isPlaying: true, returnPlayheadOnStop: false })).toBe("Pause");
  expect(playLabel({ ...still, playbackStartWait: "building-plan" })).toBe("Building playback plan…");
  expect(playLabel({ ...still, playbackReadiness: "warming" })).toBe("Preparing audio…");
  expect(playLabel({ ...still, playbackReadiness: "error" })).toBe("Audio engine unavailable");
});

it("holds the CPU figure long enough to be read, and drops it at once", () => {
  // Carries the result of each sample into the next, as the engine's loop does with its held
  // reading.
  let shown = { cpuPercent: null as number | null, lastDisplayAtMs: 0 };
  const sample = (nowMs: number, sampledCpuPercent: number | null) => {
    const { cpuPercent: displayedCpuPercent, lastDisplayAtMs } = shown;
    shown = holdCpuReading({ sampledCpuPercent, displayedCpuPercent, lastDisplayAtMs, nowMs });
    return shown.cpuPercent;
  };
  // At 300 only 200 ms have passed since 73 came, so 90 has to wait. At 600 the 500 ms are full
  // and it is shown. The null at 610 and the 12 at 620 skip the hold, since a figure goes and
  // comes.
  expect([sample(100, 73), sample(300, 90), sample(600, 90), sample(610, null), sample(620, 12)]).toEqual([
    73,
    73,
    90,
    null,
    12,
  ]);
});

it("tells how far the engine is", () => {
  const plan = { playbackPlanPreparedGeneration: 12, playbackPlanAppliedGeneration: 11 };
  expect(formatPlanStatus(plan)).toBe("Playback plan: prepared 12, applied 11");
  expect(formatPlanStatus({ ...plan, fencedPlayDeferrals: 1 })).toBe(
    "Playback plan: prepared 12, applied 11 (Play waited 1, superseded 0)",
  );
  // A prepared generation of 0 gives no status, even with an applied one beside it.
  expect(formatPlanStatus({ ...plan, playbackPlanPreparedGeneration: 0 })).toBeNull();
  expect(describeEngineHealth(null)).toMatchObject({ label: "Idle", heading: "Audio engine idle" });
});

it("names the device only while it plays, with the shortest latency that it can have when it tells none", () => {
  const device = { deviceOpen: true, sampleRate: 48_000, bufferFrames: 256 };
  const describe = (fields: object) => describeDevice({ ...device, ...fields } as SidecarDiagnostics);
  expect(describe({ estimatedOutputLatencyMs: 17.25 })).toBe("48 kHz · 256 · 17.3 ms");
  // With no estimate the buffer decides: 256 / 48,000 s is about 5.3 ms.
  expect(describe({})).toBe("48 kHz · 256 · 5.3 ms");
  expect([describe({ deviceOpen: false }), describe({ bufferFrames: 0 }), describeDevice(null)]).toEqual([
    null,
    null,
    null,
  ]);
});
