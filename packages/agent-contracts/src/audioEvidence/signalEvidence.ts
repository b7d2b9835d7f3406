/*
 * Defines what is measured of an audio signal and the guards that prove an unknown value has it.
 * The level guard serves alone for a track's post-fader signal and as the first part of the full
 * check, which goes on through loudness, activity, bands, stereo and onsets. Two content guards
 * add tempo and key to that shared check, one demanding them and the other letting them be absent.
 * Loudness under another method name is refused, so that figures gained differently aren't mixed.
 */
import {
  type Estimate,
  type FiniteMeasurement,
  isEstimate,
  isFiniteMeasurement,
  isLoudnessMeasurement,
  isMeasurement,
  isRatioMeasurement,
  type LoudnessMeasurement,
  type Measurement,
} from "./measurement.ts";
import {
  type AudioEvidenceKey,
  type AudioEvidenceTempo,
  isAudioEvidenceKey,
  isAudioEvidenceTempo,
} from "./musicalEstimates.ts";
import { isFiniteNumber, isRecord, isWholeCount } from "./records.ts";
import { AUDIO_EVIDENCE_FREQUENCY_BANDS, type AudioEvidenceBandId } from "./tables.ts";

/** What is measured at every point of the signal path. */
export interface LevelEvidence {
  /**
   * May hold null when there is no value, as rms and loudness may; activityRatio is a finite
   * measurement and has a number.
   */
  samplePeak: Measurement<"dBFS">;
  truePeak: Measurement<"dBTP">;
  rms: Measurement<"dBFS">;
  crestFactor: Measurement<"dB">;
  integratedLoudness: LoudnessMeasurement<"ITU-R BS.1770-4-style gated">;
  activityRatio: FiniteMeasurement<"ratio">;
}

export interface DcOffsetEvidence {
  left: number;
  right: number;
  unit: "linear";
}

export interface StereoEvidence {
  balance: Measurement<"dB">;
  correlation: Measurement<"ratio">;
  width: Measurement<"ratio">;
}

interface SignalMeasurements {
  level: LevelEvidence;
  momentaryMax: LoudnessMeasurement<"ITU-R BS.1770-4 momentary">;
  shortTermMax: LoudnessMeasurement<"ITU-R BS.1770-4 short-term">;
  loudnessRange: Measurement<"LU"> & { method: "EBU Tech 3342" };
  plr: Measurement<"LU">;
  clippedSamples: FiniteMeasurement<"samples">;
  dcOffset: DcOffsetEvidence;
  activity: {
    active: FiniteMeasurement<"ratio">;
    silence: FiniteMeasurement<"ratio">;
    tail: FiniteMeasurement<"ratio">;
    tailWindowSeconds: number;
  };
  /**
   * One entry for each band of the table, in its order. The limits are repeated here and must
   * equal the table's.
   */
  frequencyBands: { id: AudioEvidenceBandId; lowHz: number; highHz: number; energy: Measurement<"dBFS"> }[];
  stereo: StereoEvidence;
  onsets: { label: "onset_density_estimate"; count: number; density: Estimate<"events_per_second"> };
  /**
   * Left out when there is no estimate. Null is not the same: it reaches isEstimate and is
   * refused.
   */
  attack?: Estimate<"seconds">;
  transientToSustain?: Estimate<"dB">;
  dominantPitch?: { frequency: Estimate<"Hz">; salience: Estimate<"ratio"> };
}

export interface SignalEvidence extends SignalMeasurements {
  tempo: AudioEvidenceTempo;
  key: AudioEvidenceKey;
}

/** As an older analysis left it, which knew no tempo or key. */
export type SignalEvidenceWithOptionalEstimates = SignalMeasurements & Partial<Pick<SignalEvidence, "tempo" | "key">>;

export function isLevelEvidence(value: unknown): value is LevelEvidence {
  return (
    isRecord(value) &&
    isMeasurement(value.samplePeak, "dBFS") &&
    isMeasurement(value.truePeak, "dBTP") &&
    isMeasurement(value.rms, "dBFS") &&
    isMeasurement(value.crestFactor, "dB") &&
    isLoudnessMeasurement(value.integratedLoudness, "ITU-R BS.1770-4-style gated") &&
    isRatioMeasurement(value.activityRatio)
  );
}

export function isSignalEvidence(value: unknown): value is SignalEvidence {
  return (
    isRecord(value) &&
    isAudioEvidenceTempo(value.tempo) &&
    isAudioEvidenceKey(value.key) &&
    hasSignalMeasurements(value)
  );
}

/**
 * A field that is absent and one set to undefined count alike. A tempo or key with any other value
 * must be valid, so a broken estimate isn't excused as an older analysis.
 */
export function isSignalEvidenceWithOptionalEstimates(value: unknown): value is SignalEvidenceWithOptionalEstimates {
  if (!isRecord(value)) return false;
  const { tempo, key } = value;
  return (
    hasSignalMeasurements(value) &&
    (tempo === undefined || isAudioEvidenceTempo(tempo)) &&
    (key === undefined || isAudioEvidenceKey(key))
  );
}

/**
 * Ignores tempo and key, which the content guards add. Some fields take two steps in a fixed
 * order: loudnessRange is proved a record before its method is read, and clippedSamples a finite
 * measurement before its value must be a whole count. There 0 passes, while 1.5 is finite but
 * refused.
 */
export function hasSignalMeasurements(value: unknown): value is SignalMeasurements {
  return (
    isRecord(value) &&
    isLevelEvidence(value.level) &&
    isLoudnessMeasurement(value.momentaryMax, "ITU-R BS.1770-4 momentary") &&
    isLoudnessMeasurement(value.shortTermMax, "ITU-R BS.1770-4 short-term") &&
    isRecord(value.loudnessRange) &&
    isMeasurement(value.loudnessRange, "LU") &&
    value.loudnessRange.method === "EBU Tech 3342" &&
    isMeasurement(value.plr, "LU") &&
    isFiniteMeasurement(value.clippedSamples, "samples") &&
    isWholeCount(value.clippedSamples.value) &&
    isDcOffset(value.dcOffset) &&
    isActivity(value.activity) &&
    isFrequencyBands(value.frequencyBands) &&
    isStereo(value.stereo) &&
    isOnsets(value.onsets) &&
    (value.attack === undefined || isEstimate(value.attack, "seconds")) &&
    (value.transientToSustain === undefined || isEstimate(value.transientToSustain, "dB")) &&
    (value.dominantPitch === undefined || isDominantPitch(value.dominantPitch))
  );
}

/**
 * No limits are set, and either side may be negative. The offsets of a track delta go through this
 * check as well.
 */
export function isDcOffset(value: unknown): value is DcOffsetEvidence {
  return isRecord(value) && isFiniteNumber(value.left) && isFiniteNumber(value.right) && value.unit === "linear";
}

/**
 * Also used for a track delta, whose values are differences, so no limits such as -1 to 1 for the
 * correlation are set here.
 */
export function isStereo(value: unknown): value is StereoEvidence {
  return (
    isRecord(value) &&
    isMeasurement(value.balance, "dB") &&
    isMeasurement(value.correlation, "ratio") &&
    isMeasurement(value.width, "ratio")
  );
}

/** Whether a list has one entry for each frequency band, in the order of the bands. */
export function isBandList(
  value: unknown,
  isEntry: (entry: unknown, band: (typeof AUDIO_EVIDENCE_FREQUENCY_BANDS)[number]) => boolean,
): value is unknown[] {
  // Runs over the table and not over the list, because every skips holes in an array: a missing
  // entry has to reach isEntry as undefined. The length check refuses entries beyond the last
  // band.
  return (
    Array.isArray(value) &&
    value.length === AUDIO_EVIDENCE_FREQUENCY_BANDS.length &&
    AUDIO_EVIDENCE_FREQUENCY_BANDS.every((band, index) => isEntry(value[index], band))
  );
}

/**
 * The energy means nothing without its exact band: a sub band from 19 Hz instead of 20 is refused.
 */
function isFrequencyBands(value: unknown): boolean {
  return isBandList(
    value,
    (entry, { id, lowHz, highHz }) =>
      isRecord(entry) &&
      entry.id === id &&
      entry.lowHz === lowHz &&
      entry.highHz === highHz &&
      isMeasurement(entry.energy, "dBFS"),
  );
}

/**
 * Each ratio is checked by itself. The tail window may be 0 but not negative.
 */
function isActivity(value: unknown): boolean {
  return (
    isRecord(value) &&
    isRatioMeasurement(value.active) &&
    isRatioMeasurement(value.silence) &&
    isRatioMeasurement(value.tail) &&
    isFiniteNumber(value.tailWindowSeconds) &&
    value.tailWindowSeconds >= 0
  );
}

/**
 * The count must be whole and at least 0; the density is an estimate, with applicability and
 * confidence beside its value.
 */
function isOnsets(value: unknown): boolean {
  return (
    isRecord(value) &&
    value.label === "onset_density_estimate" &&
    isWholeCount(value.count) &&
    isEstimate(value.density, "events_per_second")
  );
}

/**
 * Both parts are needed: the pitch may be absent as a whole, but not with one of its estimates
 * alone.
 */
function isDominantPitch(value: unknown): boolean {
  return isRecord(value) && isEstimate(value.frequency, "Hz") && isEstimate(value.salience, "ratio");
}
