/*
 * Describes measured and estimated audio values and checks at run time that unknown data has these
 * shapes. The guards build on one another: the basic one checks the unit and allows null, and the
 * stricter ones add a finite value, a range, a method or a confidence.
 */
import { isFiniteNumber, isFiniteOrNull, isOneOf, isRecord } from "./records.ts";

/** A measured value with its unit; null where the signal gives none, as the level of silence. */
export interface Measurement<Unit extends string> {
  value: number | null;
  unit: Unit;
}

export interface FiniteMeasurement<Unit extends string> {
  value: number;
  unit: Unit;
}

export interface LoudnessMeasurement<Method extends string> extends Measurement<"LUFS"> {
  method: Method;
}

const APPLICABILITIES = ["general", "transient", "monophonic"] as const;

/** A value that is only likely, and only for signals of the stated kind. */
export interface Estimate<Unit extends string> extends FiniteMeasurement<Unit> {
  applicability: (typeof APPLICABILITIES)[number];
  confidence: number;
}

export function isMeasurement<Unit extends string>(value: unknown, unit: Unit): value is Measurement<Unit> {
  return isRecord(value) && value.unit === unit && isFiniteOrNull(value.value);
}

export function isFiniteMeasurement<Unit extends string>(value: unknown, unit: Unit): value is FiniteMeasurement<Unit> {
  // isMeasurement already refuses numbers that aren't finite, so ruling out null is all that is
  // left to do.
  return isMeasurement(value, unit) && value.value !== null;
}

/**
 * A ratio has to lie between 0 and 1, both included, the same range as a confidence.
 */
export function isRatioMeasurement(value: unknown): value is FiniteMeasurement<"ratio"> {
  return isFiniteMeasurement(value, "ratio") && isConfidence(value.value);
}

export function isLoudnessMeasurement<Method extends string>(
  value: unknown,
  method: Method,
): value is LoudnessMeasurement<Method> {
  // A Measurement has no method in its type, so the in test is needed before the field can be
  // read.
  return isMeasurement(value, "LUFS") && "method" in value && value.method === method;
}

export function isConfidence(value: unknown): value is number {
  return isFiniteNumber(value) && value >= 0 && value <= 1;
}

/**
 * The confidence is required beside the value and isn't itself a measurement with a unit. An
 * applicability outside the three listed kinds fails the whole estimate.
 */
export function isEstimate<Unit extends string>(value: unknown, unit: Unit): value is Estimate<Unit> {
  return (
    isRecord(value) &&
    isFiniteMeasurement(value, unit) &&
    isOneOf(APPLICABILITIES, value.applicability) &&
    isConfidence(value.confidence)
  );
}
