/*
 * Answers an analysis request from its own members and a few constants, without looking at any
 * audio. The range and sample rate give the frame counts, the kind of target picks the shape of
 * the result, and a mix takes its list of tracks from the playback plan. LEVEL is also a part of
 * CONTENT, and results hold these same objects rather than copies, so a caller that changed one
 * would change later answers too.
 */
import type { SidecarAnalyzeOfflineRequest, SidecarOfflineAnalysisResult } from "@corvane/agent";
import { AUDIO_EVIDENCE_FREQUENCY_BANDS, type LevelEvidence, type SignalEvidence } from "@corvane/agent-contracts";

/** A well-formed analysis that finds the same in every sound. */
export function fixedAnalysis(request: SidecarAnalyzeOfflineRequest): SidecarOfflineAnalysisResult {
  const { config, target, playbackPlan, rangeStartSeconds: start, rangeEndSeconds: end } = request;
  // Seconds become whole frames at the configured rate: a range from 1 to 3 at 48000 gives 48000
  // frames of warm-up and 96000 measured ones.
  const measured = {
    warmupFrameCount: Math.round(start * config.sampleRate),
    measuredFrameCount: Math.round((end - start) * config.sampleRate),
    tailFrameCount: 0,
    warnings: [],
  };
  switch (target.kind) {
    case "clip":
      return { ...measured, ...target, content: CONTENT };
    case "track":
      return { ...measured, ...target, preFx: CONTENT, postFx: CONTENT, postFader: LEVEL };
    case "mix":
      return {
        ...measured,
        kind: "mix",
        master: CONTENT,
        tracks: playbackPlan.tracks.map(({ trackId }) => ({
          trackId,
          level: LEVEL,
          bands: [-40, -30, -24, -18, -20, -26, -34, null],
          stereo: { balance: 0, correlation: 1, width: 0 },
        })),
        buses: [],
        truncated: false,
      };
  }
}

/**
 * The type parameter keeps the unit as a literal such as "dBFS"; a plain string would not fit the
 * evidence types.
 */
const measure = <Unit extends string>(value: number, unit: Unit) => ({ value, unit });

/**
 * The figures agree with each other: a sample peak of -12 over an RMS of -18 makes the crest
 * factor 6.
 */
const LEVEL: LevelEvidence = {
  samplePeak: measure(-12, "dBFS"),
  truePeak: measure(-11.5, "dBTP"),
  rms: measure(-18, "dBFS"),
  crestFactor: measure(6, "dB"),
  integratedLoudness: { ...measure(-18, "LUFS"), method: "ITU-R BS.1770-4-style gated" },
  activityRatio: measure(1, "ratio"),
};

/**
 * Has to stand below LEVEL, which it reads while the module loads. The plr of 6.5 is the true peak
 * of -11.5 less the loudness of -18.
 */
const CONTENT: SignalEvidence = {
  level: LEVEL,
  momentaryMax: { ...measure(-17.5, "LUFS"), method: "ITU-R BS.1770-4 momentary" },
  shortTermMax: { ...measure(-17.8, "LUFS"), method: "ITU-R BS.1770-4 short-term" },
  loudnessRange: { ...measure(1, "LU"), method: "EBU Tech 3342" },
  plr: measure(6.5, "LU"),
  clippedSamples: measure(0, "samples"),
  dcOffset: { left: 0, right: 0, unit: "linear" },
  activity: {
    active: measure(1, "ratio"),
    silence: measure(0, "ratio"),
    tail: measure(0, "ratio"),
    tailWindowSeconds: 0.5,
  },
  frequencyBands: AUDIO_EVIDENCE_FREQUENCY_BANDS.map((band) => ({ ...band, energy: measure(-24, "dBFS") })),
  stereo: { balance: measure(0, "dB"), correlation: measure(1, "ratio"), width: measure(0, "ratio") },
  onsets: {
    label: "onset_density_estimate",
    count: 0,
    density: { ...measure(0, "events_per_second"), applicability: "transient", confidence: 0 },
  },
  tempo: { label: "tempo_estimate", status: "no_clear_tempo" },
  key: { label: "key_estimate", status: "no_clear_key" },
};
