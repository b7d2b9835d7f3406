/*
 * Checks the way from a diagnostics record to what the user is told: the health state and its
 * wording, the count of recent dropouts, the device line, and whether an export is possible. The
 * export test takes most of its states from evaluateEngineHealth itself, so it also fails if a
 * title there stops matching the list of failures that concern live playing alone.
 */
import type { SidecarDiagnostics } from "@corvane/agent";
import { expect, test } from "vitest";
import { diagnosticsWith } from "../testing/diagnostics.ts";
import { formatDeviceStatusLine } from "./deviceStatus.ts";
import { DropoutWindow } from "./dropoutWindow.ts";
import {
  type EngineHealthContext,
  evaluateEngineHealth,
  PLAYBACK_START_FAILED_TITLE,
  shouldPublishEngineHealth,
} from "./engineHealth.ts";
import { exportEngineState } from "./exportEngineState.ts";

/**
 * Over budget by the 95th percentile alone, which makes a warning; the cases that add a high
 * p99ProcessMs turn it into an error.
 */
const overBudget = { playing: true, renderBudgetMs: 2, p95ProcessMs: 3 };
const renderCostNames = {
  trackName: (id: number) => (id === 1 ? "Pads" : undefined),
  effectLabel: () => "Reverb",
};
/**
 * Track 2 stays under the 0.1 ms that is worth naming, so the search goes on to track 1, whose
 * 1.44 ms is shown as 1.4.
 */
const costs = {
  renderCostTopTracks: [
    { trackId: 2, renderMs: 0.05, voiceRenderMs: 0, effectRenderMs: 0, spectrumRenderMs: 0 },
    { trackId: 1, renderMs: 1.44, voiceRenderMs: 0, effectRenderMs: 0, spectrumRenderMs: 0 },
  ],
  renderCostTopEffects: [{ trackId: 1, slot: 0, kind: "reverb" as const, renderMs: 0.9 }],
};
const error = (code: string, message: string) => ({ code, message, recoverable: true });

test("says first what is worst", () => {
  // A row holds the diagnostics fields, the context, then the expected tone, title and a part of
  // the detail. Several rows hold two troubles at once, so they pin the order of the checks as
  // well as the texts.
  const cases: [Partial<SidecarDiagnostics> | null, EngineHealthContext, string, string, string][] = [
    [
      { rmsOutput: 1 },
      { playbackPlanFailure: "No." },
      "error",
      "Playback could not start",
      "The audio engine could not load this song: No.",
    ],
    [
      null,
      { playbackPlanFailure: "ENOSPC: no space left on device, write" },
      "error",
      "Playback could not start",
      "The audio engine could not load this song: your disk is full.",
    ],
    [null, {}, "idle", "Native engine idle", "Native audio engine diagnostics are not available yet."],
    [
      { rmsOutput: 1, rejectedNoteOnCount: 1 },
      {},
      "error",
      "Native audio engine failure detected",
      "The native sidecar reported",
    ],
    [
      { rmsOutput: 1, playing: true, lastError: error("device_lost", '"Desk" takes no more sound.') },
      { recentUnderruns: 9 },
      "warn",
      "Audio output device unavailable",
      '"Desk" takes no more sound.',
    ],
    [
      { ...overBudget, ...costs },
      { recentUnderruns: 3, renderCostNames },
      "warn",
      "Audio is dropping out",
      "3 audio dropouts in the last second. Costliest: Pads (1.4 ms), Reverb on Pads (0.9 ms). Reduce effects, active voices, or track count.",
    ],
    [
      { ...overBudget, overloadCount: 1 },
      {},
      "warn",
      "Native audio engine is over budget",
      "1 render block exceeded the audio budget.",
    ],
    [{ ...overBudget, p99ProcessMs: 3 }, {}, "error", "Native audio engine is over budget", "0 render blocks exceeded"],
    [
      { retireDeferralCount: 1, lastError: error("x", "Full") },
      { planApplyLagMs: 1250 },
      "warn",
      "Audio engine is behind",
      "The latest playback change has waited 1.3 s to reach the audio engine (1 deferred retirement, 0 command backlog overflows). Last engine error (recoverable): Full. Reduce",
    ],
    [{ playing: true, rmsOutput: 0.1 }, {}, "ok", "Native engine output active", "Playing through Headphones."],
    [
      { playing: true, rmsOutput: 0.1 },
      { transportStopping: true },
      "idle",
      "Native engine ready",
      "No active overload",
    ],
    [{ configured: undefined }, {}, "idle", "Native engine idle", "Open the native audio device to activate playback."],
  ];
  for (const [fields, context, tone, title, detail] of cases) {
    const health = evaluateEngineHealth(fields && diagnosticsWith(fields), context);
    expect(health).toEqual({ tone, title, detail: expect.stringContaining(detail) });
  }
});

test("a failure to start stays until playback starts or something else fails", () => {
  const failed = evaluateEngineHealth(null, { playbackPlanFailure: "No." });
  const idle = evaluateEngineHealth(null);
  // An idle state isn't an error, so it can't displace the failure until something plays.
  expect(shouldPublishEngineHealth(idle, failed, false)).toBe(false);
  expect(shouldPublishEngineHealth(idle, failed, true)).toBe(true);
  expect(shouldPublishEngineHealth({ ...failed, title: "Other" }, failed, false)).toBe(true);
});

test("counts the dropouts of the last second", () => {
  const dropouts = new DropoutWindow();
  const record = (nowMs: number, underrunCount: number, playing = true) =>
    dropouts.record(diagnosticsWith({ playing, underrunCount }), nowMs);
  record(0, 10);
  record(400, 12);
  record(900, 15);
  // At 900 the window reaches back to -100, so all samples count: 15 - 10. At 1500 it begins at
  // 500, and the sample from 400 is kept as its base: 15 - 12.
  expect([dropouts.recentUnderruns(900), dropouts.recentUnderruns(1500)]).toEqual([5, 3]);
  // A count that falls from 15 to 3 means that the host counts anew, so the window begins again
  // with this one sample.
  record(1600, 3);
  expect(dropouts.recentUnderruns(1600)).toBe(0);
  record(1700, 9);
  // 1100 ms have passed since the last sample, more than the window, so the rise from 9 to 20
  // can't be placed within the last second and isn't counted.
  record(2800, 20);
  expect(dropouts.recentUnderruns(2800)).toBe(0);
  record(2900, 30);
  // A record that isn't playing empties the window, although 10 dropouts had just been counted.
  record(3000, 30, false);
  expect(dropouts.recentUnderruns(3000)).toBe(0);
});

test("names the device's rate, buffer and latency", () => {
  const device = { sampleRate: 44100, bufferFrames: 256, estimatedOutputLatencyMs: 5.805 };
  expect(formatDeviceStatusLine(device)).toBe("44.1 kHz · 256 · 5.8 ms");
  expect(formatDeviceStatusLine({ ...device, sampleRate: 0 })).toBe("— · 256 · 5.8 ms");
});

test("lets a song that is too large or too slow to be played be exported, but none without an engine", () => {
  const refused = { tone: "error", title: PLAYBACK_START_FAILED_TITLE, detail: "Too many notes." } as const;
  expect(exportEngineState("error", refused).engineReady).toBe(true);
  // An export stops the song first, and its refusal is no longer told.
  expect(exportEngineState("error", evaluateEngineHealth(diagnosticsWith({}))).engineReady).toBe(true);
  // Same tone and detail, other title: the title alone tells a failure of live playing from an
  // engine that can't export.
  expect(exportEngineState("error", { ...refused, title: "Audio engine unavailable" }).engineReady).toBe(false);
  const slow = diagnosticsWith({ ...overBudget, p99ProcessMs: 4 });
  // Three errors with different titles: over budget, dropping out and faults. The second needs 3
  // dropouts, as 2 don't raise the alert.
  for (const health of [
    evaluateEngineHealth(slow),
    evaluateEngineHealth(slow, { recentUnderruns: 3 }),
    // It stays counted after the song has stopped.
    evaluateEngineHealth(diagnosticsWith({ rejectedNoteOnCount: 1 })),
  ]) {
    expect([health.tone, exportEngineState("ready", health).engineReady]).toEqual(["error", true]);
  }
  const starting = { engineReady: false, engineDetail: "playbackReadiness=idle" };
  expect(exportEngineState("idle", null)).toEqual(starting);
  expect(exportEngineState("idle", evaluateEngineHealth(diagnosticsWith({})))).toEqual(starting);
});
