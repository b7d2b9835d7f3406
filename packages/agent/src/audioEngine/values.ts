/*
 * Guards for numbers of unknown origin, and the count of a text's bytes in UTF-8. The guards
 * convert nothing, so the text "5" is not a number to them.
 */
import { isFiniteNumber } from "@corvane/sound-catalog";

export { isFiniteNumber, isNonEmptyText, isOneOf } from "@corvane/sound-catalog";

export const U32_MAX = 0xffff_ffff;

export type Fields = Readonly<Record<string, unknown>>;

export function isWithin(value: unknown, min: number, max: number): value is number {
  return isFiniteNumber(value) && value >= min && value <= max;
}

export function isIntegerWithin(value: unknown, min: number, max: number): value is number {
  return Number.isInteger(value) && isWithin(value, min, max);
}

export function isNonNegativeInteger(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 0;
}

export function isPositiveInteger(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) > 0;
}

export function isU32(value: unknown): value is number {
  return isIntegerWithin(value, 0, U32_MAX);
}

/** A safe integer of at least 0. */
export function isCount(value: unknown): value is number {
  // Stricter than `isNonNegativeInteger`, which also takes 2 ** 53.
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

const encoder = new TextEncoder();

/** Written over again and again: new memory for a long text takes a browser far longer than counting its bytes. */
const room = new Uint8Array(1024 * 1024);

export function utf8ByteLength(text: string): number {
  const { read, written } = encoder.encodeInto(text, room);
  // `encodeInto` stops when `room` is full. If it read the whole text, `written` is the answer;
  // otherwise it covers only a part, and the text is encoded anew in full.
  return read === text.length ? written : encoder.encode(text).length;
}
