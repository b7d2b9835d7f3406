/*
 * Checks how a track's effects become descriptors for the engine, how note values turn into
 * seconds, and how quicker tracks are held back for the slowest. The latency test feeds
 * descriptors from the real builder into the compensation, so a change in what the builder puts
 * out can fail it too.
 */
import { expect, test } from "vitest";
import { buildTrackEffectDescriptors, masterOutputLimiterDescriptor } from "./effectDescriptors.ts";
import { nearestNoteDivision, noteDivisionBeats, noteDivisionSeconds } from "./noteDivisions.ts";
import { compensateTrackLatency } from "./trackLatency.ts";

test("describes a track's effects in their order", () => {
  const effects = {
    insertOrder: ["spectrum", "delay", "compressor"] as const,
    compressor: { enabled: true, thresholdDb: -20, ratio: 4, autoMakeup: true, attackSeconds: 0.02 },
    delay: { enabled: true, wet: 0.3, syncDivision: "1/8." as const, timeSeconds: 1 },
  };
  const [delay, compressor, ...others] = buildTrackEffectDescriptors(effects, {
    sharedTimeEffects: true,
    tempoBpm: 120,
  });
  // A dotted eighth is 0.75 of a beat, so 0.375 s at 120 BPM, in place of the delay's own 1 s. The
  // send level is its wet value.
  expect(delay).toMatchObject({ kind: "delay", timeSeconds: 0.375, route: "send", sendLevel: 0.3, busId: 2 });
  // A ratio of 4 takes three quarters off 20 dB, and half of those 15 dB come back: 7.5.
  expect(compressor).toMatchObject({ kind: "compressor", makeupDb: 7.5, attackMs: 20, rampMs: 10 });
  expect(compressor).not.toHaveProperty("attackSeconds");
  expect(others).toEqual([]);
  expect(buildTrackEffectDescriptors(effects, { budgeted: true })).toEqual([compressor]);
  // Without a tempo the division has nothing to go by, so the delay keeps its own 1 s.
  expect(buildTrackEffectDescriptors(effects)[0]).toMatchObject({ timeSeconds: 1, route: "insert" });
  expect(buildTrackEffectDescriptors({ ...effects, insertOrder: undefined })).toEqual([]);
});

test("note values last as long as their tempo says", () => {
  const seconds = (
    [
      ["1/8.", 120],
      ["1/8.", 500],
      ["1/4T", 120],
      ["1/0", 120],
      ["often", 120],
    ] as const
  ).map(([division, tempo]) => noteDivisionSeconds(division, tempo));
  // The second value shows the upper tempo limit: 0.75 beats in 0.15 s are 300 BPM, not 500.
  expect(seconds).toEqual([0.375, expect.closeTo(0.15), expect.closeTo(1 / 3), 0.25, 0.25]);
  expect(noteDivisionBeats("1/2.", 97)).toBeCloseTo(3);
  expect(nearestNoteDivision(0.36, 120)).toBe("1/8.");
});

test("quick tracks wait for the slowest", () => {
  const distortion = { insertOrder: ["distortion"] as const, distortion: { enabled: true, quality: 1 as const } };
  const tracks = [{ effects: buildTrackEffectDescriptors(distortion) }, { effects: [null] }];
  expect(compensateTrackLatency(tracks, 48000)).toMatchObject([
    { latencySamples: 6 },
    { latencySamples: 0, pdcDelaySeconds: 0.000125 },
  ]);
  const limiter = { enabled: true, mode: 1 as const, lookaheadMs: 1 };
  const ahead = buildTrackEffectDescriptors({ insertOrder: ["limiter"], limiter });
  expect(compensateTrackLatency([{ effects: ahead }], 48000)).toMatchObject([{ latencySamples: 49 }]);
  const limited = { effects: [masterOutputLimiterDescriptor()] };
  const latencies = [48000, 44100].map((rate) => compensateTrackLatency([limited], rate)[0].latencySamples);
  // Two milliseconds are 96 and 88.2 frames; the expected latency is one more than the whole
  // frames.
  expect(latencies).toEqual([97, 89]);
});
