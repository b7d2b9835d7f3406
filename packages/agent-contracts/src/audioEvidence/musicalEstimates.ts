/*
 * Describes the tempo and key found in a piece of audio, and checks unknown data against these
 * shapes. Each result is either a plain statement that nothing clear was found or a detected value
 * with its details, told apart by status. The guards test the label first, then the fields that
 * belong to the status.
 */
import { type Estimate, isConfidence, isEstimate } from "./measurement.ts";
import { hasOnlyFields, isFiniteNumber, isOneOf, isRecord } from "./records.ts";
import { AUDIO_EVIDENCE_PITCH_CLASSES, type AudioEvidencePitchClass } from "./tables.ts";

export type AudioEvidenceTempo =
  | { label: "tempo_estimate"; status: "no_clear_tempo" }
  | {
      label: "tempo_estimate";
      status: "detected";
      bpm: Estimate<"BPM">;
      /** A plausible half or double time, or a 3:2 grouping. */
      alternateBpm?: number;
    };

export type AudioEvidenceKey =
  | { label: "key_estimate"; status: "no_clear_key" }
  | {
      label: "key_estimate";
      status: "detected";
      tonic: AudioEvidencePitchClass;
      mode: "major" | "minor";
      confidence: number;
    };

export function isAudioEvidenceTempo(value: unknown): value is AudioEvidenceTempo {
  if (!isRecord(value) || value.label !== "tempo_estimate") return false;
  // Without a clear tempo there must be no further fields, so a result that still carries a bpm is
  // refused.
  if (value.status === "no_clear_tempo") return hasOnlyFields(value, ["label", "status"]);
  const { bpm, alternateBpm } = value;
  // isEstimate accepts any finite value, so the test for a tempo above 0 has to be made here.
  // alternateBpm may be missing, but when given it must be finite and above 0 as well.
  return (
    value.status === "detected" &&
    hasOnlyFields(value, ["label", "status", "bpm", "alternateBpm"]) &&
    isEstimate(bpm, "BPM") &&
    bpm.value > 0 &&
    (alternateBpm === undefined || (isFiniteNumber(alternateBpm) && alternateBpm > 0))
  );
}

export function isAudioEvidenceKey(value: unknown): value is AudioEvidenceKey {
  if (!isRecord(value) || value.label !== "key_estimate") return false;
  if (value.status === "no_clear_key") return hasOnlyFields(value, ["label", "status"]);
  // Unlike a tempo, a key has no number with a unit, so its confidence stands directly on the
  // result and is checked by itself.
  return (
    value.status === "detected" &&
    hasOnlyFields(value, ["label", "status", "tonic", "mode", "confidence"]) &&
    isOneOf(AUDIO_EVIDENCE_PITCH_CLASSES, value.tonic) &&
    (value.mode === "major" || value.mode === "minor") &&
    isConfidence(value.confidence)
  );
}
