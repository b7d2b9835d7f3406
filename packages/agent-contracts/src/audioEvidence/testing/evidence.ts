/*
 * Builds complete results for the tests, with a builder for each kind of target. The clip result
 * is the base: the others spread one and replace target and evidence, and the attachment its range
 * too. Signal content is made anew on each call, while the envelope's cache object and project
 * range are shared between results, so a test that changes those needs a copy first.
 */
import type { MixTrackEvidence } from "../mixEntries.ts";
import type { AudioEvidenceResult } from "../result.ts";
import type { LevelEvidence, SignalEvidence } from "../signalEvidence.ts";
import { AUDIO_EVIDENCE_FREQUENCY_BANDS } from "../tables.ts";
import type { TrackDeltaEvidence } from "../trackDelta.ts";

/**
 * Loudness and activity are open because trimming ranks tracks by the one and drops them by the
 * other. Null has to be passed for a level without loudness, since undefined brings back -18. The
 * fixed values agree with each other: a peak of -6 less an rms of -20 gives the crest factor of
 * 14.
 */
export function levelEvidence(loudness: number | null = -18, activity = 0.9): LevelEvidence {
  return {
    samplePeak: { value: -6, unit: "dBFS" },
    truePeak: { value: -5.8, unit: "dBTP" },
    rms: { value: -20, unit: "dBFS" },
    crestFactor: { value: 14, unit: "dB" },
    integratedLoudness: { value: loudness, unit: "LUFS", method: "ITU-R BS.1770-4-style gated" },
    activityRatio: { value: activity, unit: "ratio" },
  };
}

/**
 * Has no attack, transientToSustain or dominantPitch and a null shortTermMax, so the tests also
 * show that the guards accept such gaps.
 */
function signalEvidence(): SignalEvidence {
  return {
    level: levelEvidence(),
    momentaryMax: { value: -14, unit: "LUFS", method: "ITU-R BS.1770-4 momentary" },
    shortTermMax: { value: null, unit: "LUFS", method: "ITU-R BS.1770-4 short-term" },
    loudnessRange: { value: 4, unit: "LU", method: "EBU Tech 3342" },
    plr: { value: 12, unit: "LU" },
    clippedSamples: { value: 0, unit: "samples" },
    dcOffset: { left: 0.001, right: -0.001, unit: "linear" },
    activity: {
      active: { value: 0.9, unit: "ratio" },
      silence: { value: 0.1, unit: "ratio" },
      tail: { value: 0, unit: "ratio" },
      tailWindowSeconds: 0.5,
    },
    frequencyBands: AUDIO_EVIDENCE_FREQUENCY_BANDS.map((band) => ({ ...band, energy: { value: -30, unit: "dBFS" } })),
    stereo: {
      balance: { value: 0, unit: "dB" },
      correlation: { value: -0.8, unit: "ratio" },
      width: { value: 1.2, unit: "ratio" },
    },
    onsets: {
      label: "onset_density_estimate",
      count: 16,
      density: { value: 2, unit: "events_per_second", applicability: "transient", confidence: 0.7 },
    },
    tempo: {
      label: "tempo_estimate",
      status: "detected",
      bpm: { value: 120, unit: "BPM", applicability: "general", confidence: 0.9 },
    },
    key: { label: "key_estimate", status: "detected", tonic: "C#", mode: "minor", confidence: 1 },
  };
}

/**
 * The -4 clipped samples would be refused in a plain signal, and the true peak is null; the delta
 * guard has to take both.
 */
function trackDelta(): TrackDeltaEvidence {
  return {
    level: {
      samplePeak: { value: -1, unit: "dB" },
      truePeak: { value: null, unit: "dB" },
      rms: { value: 2, unit: "dB" },
      crestFactor: { value: -3, unit: "dB" },
      integratedLoudness: { value: 1, unit: "LU" },
      activityRatio: { value: -0.1, unit: "ratio" },
    },
    clippedSamples: { value: -4, unit: "samples" },
    dcOffset: { left: 0, right: 0, unit: "linear" },
    frequencyBands: AUDIO_EVIDENCE_FREQUENCY_BANDS.map(({ id }) => ({ id, value: 1, unit: "dB" })),
    stereo: signalEvidence().stereo,
  };
}

/**
 * The eight numbers belong to the bands from sub to air by position alone, without ids. The last
 * one is null, for a band with no value.
 */
export function mixTrack(name: string, level = levelEvidence()): MixTrackEvidence {
  return {
    name,
    level,
    stereo: { balance: 0, correlation: 1, width: null },
    bands: [-30, -20, -20, -25, -30, -35, -40, null],
  };
}

/**
 * The const assertion keeps literals such as true and miss as their own types, and satisfies
 * refuses keys that a result doesn't have. The range puts 4 beats into 2 seconds, which is the 120
 * BPM of the signal's tempo.
 */
const envelope = {
  analyzedAudio: true,
  heardAudio: false,
  cache: { status: "miss" },
  warnings: [{ code: "TRACK_SILENT", message: "" }],
  resolvedRange: { startSeconds: 0, endSeconds: 2, startBeat: 0, endBeat: 4 },
} as const satisfies Partial<Record<keyof AudioEvidenceResult, unknown>>;

/**
 * The warnings go into a new array because the const assertion made the envelope's own readonly,
 * which the result type doesn't take.
 */
export function clipResult(): AudioEvidenceResult {
  return {
    ...envelope,
    warnings: [...envelope.warnings],
    target: { kind: "clip", trackName: "Drums", clipName: "Loop" },
    evidence: { kind: "clip", content: signalEvidence() },
  };
}

/**
 * The new range replaces the shared one whole, so no beats are left. It is exactly 600 seconds
 * long and ends past 1800, which a project range may not.
 */
export function attachmentResult(): AudioEvidenceResult {
  return {
    ...clipResult(),
    resolvedRange: { startSeconds: 2000, endSeconds: 2600 },
    target: { kind: "attachment", attachmentId: "a", fileName: "song.wav", fileDurationSeconds: 3000 },
    evidence: { kind: "attachment", content: signalEvidence() },
  };
}

/**
 * Both signals are equal although the delta isn't zero; the guards check each part by itself and
 * don't compare them.
 */
export function trackResult(): AudioEvidenceResult {
  return {
    ...clipResult(),
    target: { kind: "track", trackName: "Drums" },
    evidence: {
      kind: "track",
      preFx: signalEvidence(),
      postFx: signalEvidence(),
      postFader: levelEvidence(),
      delta: trackDelta(),
    },
  };
}

/**
 * The given tracks are used without a copy. The list of buses is new on each call, so a test may
 * push to it.
 */
export function mixResult(tracks: MixTrackEvidence[] = [mixTrack("Drums")]): AudioEvidenceResult {
  return {
    ...clipResult(),
    target: { kind: "mix" },
    evidence: {
      kind: "mix",
      master: signalEvidence(),
      tracks,
      buses: [{ name: "Reverb Return", level: levelEvidence() }],
      truncated: false,
    },
  };
}
