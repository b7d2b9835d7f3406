/*
 * Small guards over unknown values, some passed on from the sound catalog, on which the evidence
 * validators build.
 */
import { isFiniteNumber } from "@corvane/sound-catalog";

export { isFiniteNumber, isNonEmptyText, isOneOf, isRecord } from "@corvane/sound-catalog";

/**
 * Fields may be missing; just unlisted ones are refused.
 */
export function hasOnlyFields(record: Record<string, unknown>, fields: readonly string[]): boolean {
  return Object.keys(record).every((field) => fields.includes(field));
}

export function isFiniteOrNull(value: unknown): value is number | null {
  return value === null || isFiniteNumber(value);
}

export function isWholeCount(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 0;
}
