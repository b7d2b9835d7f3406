/*
 * Feeds hand-built host results to the result guard and compares its verdict with the expected
 * one. One level and one signal are built first and reused in a valid clip, track and mix, and the
 * refused cases each spoil one detail of those. A refusal can thus be traced to the detail that
 * was changed.
 */
import { AUDIO_EVIDENCE_FREQUENCY_BANDS } from "@corvane/agent-contracts";
import { expect, it } from "vitest";
import { isSidecarOfflineAnalysisResult } from "./analysisResult.ts";

/**
 * The type parameter keeps the unit as a literal type instead of widening it to string.
 */
const measured = <Unit extends string>(value: number, unit: Unit) => ({ value, unit });

/**
 * The figures agree with each other: the crest factor of 12 is the peak of -6 less the RMS of -18.
 */
const level = {
  samplePeak: measured(-6, "dBFS"),
  truePeak: measured(-5.9, "dBTP"),
  rms: measured(-18, "dBFS"),
  crestFactor: measured(12, "dB"),
  integratedLoudness: { ...measured(-16, "LUFS"), method: "ITU-R BS.1770-4-style gated" },
  activityRatio: measured(1, "ratio"),
};

/**
 * Holds the level as a nested field, so a bare level does not pass where a signal is required. The
 * bands are mapped from the shared list and stay in step with it. The plr of 10.1 is the true peak
 * of -5.9 less the loudness of -16.
 */
const signal = {
  level,
  momentaryMax: { ...measured(-14, "LUFS"), method: "ITU-R BS.1770-4 momentary" },
  shortTermMax: { ...measured(-15, "LUFS"), method: "ITU-R BS.1770-4 short-term" },
  loudnessRange: { ...measured(3, "LU"), method: "EBU Tech 3342" },
  plr: measured(10.1, "LU"),
  clippedSamples: measured(0, "samples"),
  dcOffset: { left: 0, right: 0, unit: "linear" },
  activity: {
    active: measured(1, "ratio"),
    silence: measured(0, "ratio"),
    tail: measured(0, "ratio"),
    tailWindowSeconds: 0.5,
  },
  frequencyBands: AUDIO_EVIDENCE_FREQUENCY_BANDS.map((band) => ({ ...band, energy: measured(-30, "dBFS") })),
  stereo: { balance: measured(0, "dB"), correlation: measured(1, "ratio"), width: measured(0, "ratio") },
  onsets: {
    label: "onset_density_estimate",
    count: 0,
    density: { ...measured(0, "events_per_second"), applicability: "transient", confidence: 0 },
  },
  tempo: { label: "tempo_estimate", status: "no_clear_tempo" },
  key: { label: "key_estimate", status: "no_clear_key" },
};

/**
 * The same finding sits in the clip, track and mix results, which works because the guard does not
 * tie the tap to the kind of result.
 */
const finding = { tap: "master", code: "CLIPPING_DETECTED", measuredValue: 3, threshold: 1 };
const frames = { warmupFrameCount: 0, measuredFrameCount: 48000, tailFrameCount: 0, warnings: [finding] };
const clip = { ...frames, kind: "clip", trackId: "t1", clipId: "c1", content: signal };
const track = { ...frames, kind: "track", trackId: "t1", preFx: signal, postFx: signal, postFader: level };
/**
 * Stereo values are plain numbers here, not values with units as in a signal. The null correlation
 * and the null last band belong to a valid entry, so they show that null is accepted in both
 * places.
 */
const mixTrack = {
  trackId: "t1",
  level,
  stereo: { balance: 0, correlation: null, width: 0 },
  bands: [-40, -30, -24, -18, -20, -26, -34, null],
};
const mix = {
  ...frames,
  kind: "mix",
  master: signal,
  tracks: [mixTrack],
  buses: [{ busId: 0, level }],
  truncated: false,
};
/**
 * Drops the key altogether, to imitate an entry whose bands were left out.
 */
const { bands: _, ...withoutBands } = mixTrack;

// The entry without bands appears twice, and only the truncated flag turns its verdict from false
// to true. Removing the first band leaves seven, one fewer than the list requires, and bus 3 lies
// just past the allowed ids 0 to 2.
it.each<[string, object, boolean]>([
  ["a clip", clip, true],
  ["a clip with the level alone", { ...clip, content: level }, false],
  ["half a frame", { ...clip, measuredFrameCount: 0.5 }, false],
  ["no warnings list", { ...clip, warnings: undefined }, false],
  ["an unknown finding", { ...clip, warnings: [{ ...finding, code: "LOUD" }] }, false],
  ["an unknown tap", { ...clip, warnings: [{ ...finding, tap: "postFader" }] }, false],
  ["a track", track, true],
  ["a track without its fader", { ...track, postFader: undefined }, false],
  ["a mix", { ...mix, silentTrackIds: ["t2"] }, true],
  ["a mix track without bands", { ...mix, tracks: [withoutBands] }, false],
  ["a truncated mix without bands", { ...mix, truncated: true, tracks: [withoutBands] }, true],
  ["seven bands", { ...mix, tracks: [{ ...mixTrack, bands: mixTrack.bands.slice(1) }] }, false],
  ["a fourth bus", { ...mix, buses: [{ busId: 3, level }] }, false],
  ["an attachment", { ...clip, kind: "attachment" }, false],
])("judges %s", (_name, result, valid) => {
  expect(isSidecarOfflineAnalysisResult(result)).toBe(valid);
});
