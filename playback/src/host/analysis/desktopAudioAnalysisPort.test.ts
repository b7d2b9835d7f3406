/*
 * Runs the desktop port against a stubbed bridge, whose mocks give the raw answers that the host
 * would give. Fake timers stand in for the clock, so the retries and the checks on the caller's
 * interest pass without real waiting. The tests follow an analysis through waiting, cancellation
 * and failure, then turn to the cache, where reads and writes treat a failure differently.
 */
import { playbackPlanSimpleSynthClip, type SidecarAnalyzeOfflineRequest } from "@corvane/agent";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { buildAudioEngineConfig } from "../commands/engineConfig.ts";
import { fixedAnalysis } from "../inPageHost/fixedAnalysis.ts";
import { desktopAudioAnalysisPort as port } from "./desktopAudioAnalysisPort.ts";

const request: SidecarAnalyzeOfflineRequest = {
  config: buildAudioEngineConfig(48000),
  setupBatch: { version: 4, sequence: 1, commands: [] },
  playbackPlan: playbackPlanSimpleSynthClip,
  target: { kind: "track", trackId: "lead" },
  rangeStartSeconds: 0,
  rangeEndSeconds: 1,
};
const found = { ok: true, data: fixedAnalysis(request) };
/**
 * The message looks like a private path, so a test that expects the fixed wording also shows that
 * the host's text was dropped.
 */
const refusal = (code: string, recoverable = true) => ({
  ok: false,
  error: { code, message: "/home/somebody", recoverable },
});

const host = {
  analyzeOffline: vi.fn(),
  cancelAnalyzeOffline: vi.fn(async () => ({ ok: true })),
  readAnalysisCache: vi.fn(),
  writeAnalysisCache: vi.fn(),
};
beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("corvaneDesktop", { audioSidecar: host });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.resetAllMocks();
});

test("waits for a busy host, but not for ever", async () => {
  host.analyzeOffline.mockResolvedValue(refusal("AUDIO_ENGINE_BUSY"));
  const inVain = port.analyze(request);
  // The expectation is attached before the clock moves. Otherwise the promise would reject while
  // nothing handles it.
  const outcome = expect(inVain).rejects.toMatchObject({ message: "Audio analysis is busy.", retryable: true });
  await vi.advanceTimersByTimeAsync(15_000);
  await outcome;
  // One call at the start and one after each of thirty pauses of 500 ms make 31. The last refusal
  // would bring the wait to 15,500 ms, past the limit of 15,000.
  expect(host.analyzeOffline).toHaveBeenCalledTimes(31);
  // Every attempt has an id of its own.
  expect(new Set(host.analyzeOffline.mock.calls.map(([id]) => id)).size).toBe(31);

  host.analyzeOffline.mockResolvedValueOnce(refusal("AUDIO_ENGINE_BUSY")).mockResolvedValue(found);
  const waiting = port.analyze(request);
  await vi.advanceTimersByTimeAsync(500);
  expect(await waiting).toBe(found.data);
});

test("a caller that has lost interest hears nothing but that", async () => {
  let isWanted = true;
  const isCurrent = () => isWanted;
  const canceled = { code: "AUDIO_ANALYSIS_CANCELED", message: "Audio analysis was canceled.", retryable: false };

  host.analyzeOffline.mockImplementation(() => new Promise((resolve) => setTimeout(resolve, 1000, found)));
  const running = expect(port.analyze(request, { isCurrent })).rejects.toMatchObject(canceled);
  // The request has already gone out, since the port runs up to the host's call without a pause.
  // So it is the interval that notices the change, after 25 ms.
  isWanted = false;
  await vi.advanceTimersByTimeAsync(1000);
  await running;
  // The host is told once, with the id of the analysis, though 39 more checks would fit into the
  // second. Its successful answer still ends as a cancellation.
  expect(host.cancelAnalyzeOffline.mock.calls).toEqual([[host.analyzeOffline.mock.calls[0][0]]]);

  isWanted = true;
  host.analyzeOffline.mockResolvedValue(refusal("AUDIO_ENGINE_BUSY"));
  const waiting = expect(port.analyze(request, { isCurrent })).rejects.toMatchObject(canceled);
  await vi.advanceTimersByTimeAsync(100);
  isWanted = false;
  // One more step of the pause is enough to notice; the remaining 375 ms aren't waited out.
  await vi.advanceTimersByTimeAsync(25);
  await waiting;
  // One call for each of the two analyses: the second was given up before its retry.
  expect(host.analyzeOffline).toHaveBeenCalledTimes(2);
});

test("every failure is one that the caller knows", async () => {
  const otherTrack = { ...found.data, trackId: "bass" };
  const cases: [unknown, object][] = [
    [refusal("timeout"), { message: "Audio analysis failed.", retryable: true }],
    [refusal("runtime_error", false), { message: "Audio analysis failed.", retryable: false }],
    [{ ok: true, data: otherTrack }, { code: "AUDIO_RESULT_INVALID" }],
    [Promise.reject(new Error("gone")), { code: "AUDIO_ANALYSIS_FAILED" }],
  ];
  for (const [answer, expected] of cases) {
    // Promise.resolve hands back a promise as it is, so the last case stays a rejection.
    host.analyzeOffline.mockReturnValueOnce(Promise.resolve(answer));
    await expect(port.analyze(request)).rejects.toMatchObject({ name: "AudioAnalysisPortError", ...expected });
  }
  vi.unstubAllGlobals();
  await expect(port.analyze(request)).rejects.toThrow("Desktop audio analysis is unavailable.");
});

test("takes from the cache only what is whole", async () => {
  const key = {
    contentHash: "a",
    sourceStartFrame: 0,
    sourceEndFrame: 9,
    evidenceProfile: "content" as const,
    analyzerVersion: "1",
  };
  // The check on the kind is there for the type: the request's target is a track.
  const evidence = found.data.kind === "track" ? found.data.preFx : undefined;
  const whole = { evidence, warnings: [] };
  for (const [answer, expected] of [
    [{ ok: true, data: whole }, whole],
    [{ ok: true, data: { evidence, warnings: [{ code: "LOUD" }] } }, null],
    [{ ok: true, data: null }, null],
    [refusal("runtime_error"), null],
  ]) {
    // One faulty warning, a miss and a refusal all read as null, so the caller can't tell them
    // apart.
    host.readAnalysisCache.mockResolvedValueOnce(answer);
    expect(await port.readAssetCache(key)).toEqual(expected);
  }
  // A refused write, unlike a refused read, reaches the caller as an error.
  host.writeAnalysisCache.mockResolvedValueOnce(refusal("runtime_error"));
  await expect(port.writeAssetCache(key, whole as never)).rejects.toThrow("Audio analysis failed.");
});
