/*
 * Describes and checks how a track's signal differs after its effects. Shapes and guards of plain
 * signals are reused where a difference looks the same, as for DC offset, stereo and the order of
 * bands. Levels need their own, because the difference of two dBFS values is in dB and that of two
 * LUFS values in LU.
 */
import { type FiniteMeasurement, isFiniteMeasurement, isMeasurement, type Measurement } from "./measurement.ts";
import { isFiniteOrNull, isRecord } from "./records.ts";
import { type DcOffsetEvidence, isBandList, isDcOffset, isStereo, type StereoEvidence } from "./signalEvidence.ts";
import type { AudioEvidenceBandId } from "./tables.ts";

/** What a track's effects do to its signal: after them minus before them, or null where either side has no value. */
export interface TrackDeltaEvidence {
  level: {
    samplePeak: Measurement<"dB">;
    truePeak: Measurement<"dB">;
    rms: Measurement<"dB">;
    crestFactor: Measurement<"dB">;
    integratedLoudness: Measurement<"LU">;
    activityRatio: FiniteMeasurement<"ratio">;
  };
  /**
   * Negative when the effects remove clipping: -4 means four clipped samples fewer.
   */
  clippedSamples: FiniteMeasurement<"samples">;
  dcOffset: DcOffsetEvidence;
  frequencyBands: { id: AudioEvidenceBandId; value: number | null; unit: "dB" }[];
  stereo: StereoEvidence;
}

/**
 * Clipped samples must be whole, but isWholeCount would refuse a negative difference.
 */
export function isTrackDeltaEvidence(value: unknown): value is TrackDeltaEvidence {
  return (
    isRecord(value) &&
    isLevelDelta(value.level) &&
    isFiniteMeasurement(value.clippedSamples, "samples") &&
    Number.isInteger(value.clippedSamples.value) &&
    isDcOffset(value.dcOffset) &&
    isBandList(
      value.frequencyBands,
      (entry, { id }) => isRecord(entry) && entry.id === id && entry.unit === "dB" && isFiniteOrNull(entry.value),
    ) &&
    isStereo(value.stereo)
  );
}

/**
 * The activity isn't held to the limits of a ratio, since going from 0.9 to 0.8 gives -0.1.
 */
function isLevelDelta(value: unknown): boolean {
  return (
    isRecord(value) &&
    isMeasurement(value.samplePeak, "dB") &&
    isMeasurement(value.truePeak, "dB") &&
    isMeasurement(value.rms, "dB") &&
    isMeasurement(value.crestFactor, "dB") &&
    isMeasurement(value.integratedLoudness, "LU") &&
    isFiniteMeasurement(value.activityRatio, "ratio")
  );
}
