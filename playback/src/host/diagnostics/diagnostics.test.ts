/*
 * Checks two things that are done with the engine's diagnostics: whether an incoming record is
 * accepted, and how long a prepared plan has gone without being applied. Both start from a valid
 * record and override a few fields.
 */
import { buildEffectLayoutTable, type SidecarDiagnostics } from "@corvane/agent";
import { expect, test } from "vitest";
import { diagnosticsWith } from "../testing/diagnostics.ts";
import { isSidecarDiagnosticsPayload } from "./diagnosticsCheck.ts";
import { PlanApplyLagTracker } from "./planApplyLag.ts";

// Each case gives a name, the expected verdict and the fields laid over the valid record. An
// override of undefined counts as a missing field, which lastError may not be, although it may be
// null.
test("a record with one wrong field is no record", () => {
  const track = { trackId: 1, peak: 0, rms: 0, active: false, enabledEffectCount: 0, effectiveRenderCost: 0 };
  // One entry per effect kind, nine in all. The leading null shows that a kind may be without a
  // spectrum.
  const spectra = (bins: number) => [null, ...Array(8).fill(Array(bins).fill(-60))];
  const { stateSizes } = buildEffectLayoutTable();
  const layout = (sizes: number[]) => ({ sampleRate: 48000, stateSizes: sizes, delayFrames: stateSizes });
  const { negotiation } = diagnosticsWith();
  const cases: [string, boolean, object][] = [
    ["the least", true, {}],
    ["a latency", true, { estimatedOutputLatencyMs: 5 }],
    ["no latency", false, { estimatedOutputLatencyMs: null }],
    ["no last error's key", false, { lastError: undefined }],
    ["another engine", false, { negotiation: { ...negotiation, maximumSupportedVersion: 5 } }],
    ["seven effect kinds", false, { effectLayout: layout(stateSizes.slice(1)) }],
    ["nine effect kinds", true, { effectLayout: layout([...stateSizes, 16]) }],
    ["spectra", true, { tracks: [{ ...track, effectSpectrumDb: spectra(128) }] }],
    ["a short spectrum", false, { tracks: [{ ...track, effectSpectrumDb: spectra(127) }] }],
    ["half a modulation", false, { synthModulation: { trackId: 1, voiceId: 1, filterEnabled: true } }],
  ];
  for (const [name, expected, fields] of cases) {
    expect(isSidecarDiagnosticsPayload({ ...diagnosticsWith(), ...fields }), name).toBe(expected);
  }
  expect(isSidecarDiagnosticsPayload([])).toBe(false);
});

test("a plan lags while it waits and the host goes on", () => {
  const lag = new PlanApplyLagTracker();
  let processCount = 0;
  // Blocks add up over the calls, so passing 0 stands for a host that has processed nothing since
  // the last record.
  const record = (nowMs: number, prepared: number, applied: number, blocks = 10) => {
    processCount += blocks;
    const stamps: Partial<SidecarDiagnostics> = {
      playbackPlanPreparedEpochSerial: 1,
      playbackPlanPreparedGeneration: prepared,
      playbackPlanAppliedEpochSerial: 1,
      playbackPlanAppliedGeneration: applied,
    };
    lag.record(diagnosticsWith({ processCount, ...stamps }), nowMs);
  };
  record(0, 5, 4);
  record(100, 5, 4);
  // The wait counts from the record at 0. At 500 ms it is not yet told.
  expect([lag.behindMs(500), lag.behindMs(700)]).toEqual([null, 700]);
  record(800, 6, 4);
  // A newer plan does not restart the wait as long as the applied one stays at 4.
  expect(lag.behindMs(900)).toBe(900);
  record(1000, 6, 4, 0);
  expect(lag.behindMs(2000)).toBeNull();
  record(1100, 6, 5);
  // Applying 5 while 6 is prepared starts the count anew at 1100, so 1700 gives 600.
  expect([lag.behindMs(1600), lag.behindMs(1700)]).toEqual([null, 600]);
  record(1800, 6, 6);
  expect(lag.behindMs(9000)).toBeNull();
});
