/*
 * Checks whether a value of unknown shape is an audio evidence warning: a listed code, a message
 * of at most 256 UTF-16 code units and, where there is one, a measurement that passes a check of
 * its own.
 */
import { hasOnlyFields, isFiniteNumber, isOneOf, isRecord } from "./records.ts";
import { AUDIO_EVIDENCE_WARNING_CODES, type AudioEvidenceWarningCode } from "./tables.ts";

const MAX_MESSAGE_CHARS = 256;
const UNITS = ["samples", "linear", "ratio"] as const;

export interface AudioEvidenceWarning {
  code: AudioEvidenceWarningCode;
  message: string;
  measurement?: { value: number; unit: (typeof UNITS)[number]; threshold: number };
}

export function isAudioEvidenceWarning(value: unknown): value is AudioEvidenceWarning {
  return (
    isRecord(value) &&
    hasOnlyFields(value, ["code", "message", "measurement"]) &&
    isOneOf(AUDIO_EVIDENCE_WARNING_CODES, value.code) &&
    typeof value.message === "string" &&
    value.message.length <= MAX_MESSAGE_CHARS &&
    (value.measurement === undefined || isWarningMeasurement(value.measurement))
  );
}

/**
 * Judges the shape alone: `value` and `threshold` are never compared, so a measurement on either
 * side of its threshold passes.
 */
function isWarningMeasurement(value: unknown): boolean {
  return (
    isRecord(value) &&
    hasOnlyFields(value, ["value", "unit", "threshold"]) &&
    isFiniteNumber(value.value) &&
    isOneOf(UNITS, value.unit) &&
    isFiniteNumber(value.threshold)
  );
}
