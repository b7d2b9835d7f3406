/** Names the evidence format in the keys of cached analyses, so that evidence of another format is never reused. */
export const AUDIO_EVIDENCE_SCHEMA_ID = "ravo-audio-evidence-v3";

export const AUDIO_EVIDENCE_MAX_RANGE_SECONDS = 600;

/** Counted from the start of the project; a range of an attached file may lie later. */
export const AUDIO_EVIDENCE_MAX_ABSOLUTE_END_SECONDS = 1800;

export const AUDIO_EVIDENCE_MAX_RESULT_BYTES = 64 * 1024;

const band = <Id extends string>(id: Id, lowHz: number, highHz: number) => Object.freeze({ id, lowHz, highHz });

/** Every list of band energies keeps this order. */
export const AUDIO_EVIDENCE_FREQUENCY_BANDS = Object.freeze([
  band("sub", 20, 60),
  band("bass", 60, 250),
  band("low_mid", 250, 500),
  band("mid", 500, 2000),
  band("upper_mid", 2000, 4000),
  band("presence", 4000, 8000),
  band("high", 8000, 16000),
  band("air", 16000, 24000),
] as const);

export type AudioEvidenceBandId = (typeof AUDIO_EVIDENCE_FREQUENCY_BANDS)[number]["id"];

export const AUDIO_EVIDENCE_PITCH_CLASSES = Object.freeze([
  "C",
  "C#",
  "D",
  "D#",
  "E",
  "F",
  "F#",
  "G",
  "G#",
  "A",
  "A#",
  "B",
] as const);

export type AudioEvidencePitchClass = (typeof AUDIO_EVIDENCE_PITCH_CLASSES)[number];

export const AUDIO_EVIDENCE_THRESHOLDS = Object.freeze({
  clippedSampleAbsolute: 1,
  activityDbfs: -60,
  silenceActivityRatio: 0.01,
  dcOffsetAbsolute: 0.01,
  negativeCorrelation: -0.25,
  tailActivityRatio: 0.05,
  tailWindowSeconds: 0.5,
  monophonicSalience: 0.8,
  transientToSustainDb: 3,
  loudnessToleranceLu: 0.3,
});

export const AUDIO_EVIDENCE_WARNING_CODES = Object.freeze([
  "CLIPPING_DETECTED",
  "DC_OFFSET_DETECTED",
  "SILENCE_DETECTED",
  "NEGATIVE_CORRELATION_DETECTED",
  "TAIL_CUT_AT_CEILING",
  "TRACK_SILENT",
  "MIX_SOLO_IGNORED",
  "RANGE_LIMITED",
] as const);

export type AudioEvidenceWarningCode = (typeof AUDIO_EVIDENCE_WARNING_CODES)[number];

export const AUDIO_EVIDENCE_ERROR_CODES = Object.freeze([
  "AUDIO_RANGE_REQUIRED",
  "AUDIO_RANGE_INVALID",
  "AUDIO_RANGE_TOO_LONG",
  "AUDIO_RESULT_INVALID",
  "AUDIO_RESULT_TOO_LARGE",
  "AUDIO_ENGINE_BUSY",
  "AUDIO_ANALYSIS_CANCELED",
  "AUDIO_TARGET_NOT_FOUND",
  "AUDIO_ANALYSIS_FAILED",
] as const);

export type AudioEvidenceErrorCode = (typeof AUDIO_EVIDENCE_ERROR_CODES)[number];
