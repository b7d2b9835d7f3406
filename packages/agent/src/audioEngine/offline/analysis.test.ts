/*
 * Runs the analysis request validator over one valid base request with a few fields replaced at a
 * time. An accepted request must come back as the very same object, and a refused one must throw
 * the message listed beside it. The last case covers the one situation in which a changed copy is
 * returned.
 */
import { expect, it } from "vitest";
import { playbackPlanSimpleSynthClip } from "../plan/fixtures.ts";
import { type SidecarAnalyzeOfflineRequest, validateSidecarAnalyzeOfflineRequest } from "./analysis.ts";

/**
 * The base must pass by itself, which the empty case below proves. Overrides are spread over it
 * one level deep, so a case that gives a target or tailPolicy replaces the whole object.
 */
const request: SidecarAnalyzeOfflineRequest = {
  config: {
    version: 4,
    sampleRate: 48000,
    blockSize: 128,
    maxTracks: 0,
    maxBuses: 4,
    maxEffectsPerTrack: 8,
    maxVoices: 256,
  },
  setupBatch: { version: 4, sequence: 1, commands: [] },
  playbackPlan: playbackPlanSimpleSynthClip,
  target: { kind: "clip", trackId: "lead", clipId: "clip-lead" },
  rangeStartSeconds: 0,
  rangeEndSeconds: 4,
};

const range = (rangeStartSeconds: number, rangeEndSeconds: number) => ({ rangeStartSeconds, rangeEndSeconds });

// Ranges ending at 1199 and 1800 are both exactly 600 long, and the second also touches the limit
// on the end. A fixed tail of 60 beside a maximum of 0 passes because the two fields are bounded
// separately.
it.each<[Partial<SidecarAnalyzeOfflineRequest>]>([
  [{}],
  [{ target: { kind: "mix" }, tailPolicy: { fixedTailSeconds: 60, maxTailSeconds: 0 } }],
  [range(599, 1199)],
  [range(1200, 1800)],
  // (424.4 + 600) - 424.4 is more than 600.
  [range(424.4, 424.4 + 600)],
])("accepts an analysis with %j", (fields) => {
  const value = { ...request, ...fields };
  expect(validateSidecarAnalyzeOfflineRequest(value)).toBe(value);
});

// A case has to get past the earlier checks to reach its own message. The range from 1300 to 1801
// is just 501 long, so it is the end limit that refuses it, not the duration limit.
it.each<[object, string]>([
  [{ config: {} }, "analyze_offline requires a valid config"],
  [{ setupBatch: undefined }, "analyze_offline requires a valid setupBatch"],
  [{ playbackPlan: {} }, "analyze_offline requires a valid playbackPlan"],
  [{ target: { kind: "track", trackId: "a b" } }, "analyze_offline target is malformed"],
  [{ target: ["mix"] }, "analyze_offline target is malformed"],
  [range(5, 5), "analysis range must be finite, nonnegative, and increasing"],
  [range(-1, 5), "analysis range must be finite, nonnegative, and increasing"],
  [range(0, 600.001), "analysis measured duration must be <= 600"],
  [range(1300, 1801), "analysis range end must be <= 1800"],
  [{ tailPolicy: "long" }, "tailPolicy is malformed"],
  [{ tailPolicy: { fixedTailSeconds: 61 } }, "fixedTailSeconds must be between 0 and 60"],
  [{ tailPolicy: { maxTailSeconds: -1 } }, "maxTailSeconds must be between 0 and 60"],
  [{ target: { kind: "track", trackId: "gone" } }, 'analysis target trackId "gone" is not in playbackPlan'],
  [
    { target: { kind: "clip", trackId: "lead", clipId: "gone" } },
    'analysis target clipId "gone" is not on target track',
  ],
])("refuses an analysis with %j", (fields, message) => {
  expect(() => validateSidecarAnalyzeOfflineRequest({ ...request, ...fields })).toThrow(message);
});

it("sends no more than the longest range", () => {
  // The range is about half a microsecond over 600, which the slack lets through, and the end is
  // then pulled back to 10 + 600 = 610.
  const { rangeEndSeconds } = validateSidecarAnalyzeOfflineRequest({ ...request, ...range(10, 610.0000005) });
  expect(rangeEndSeconds).toBe(610);
});
