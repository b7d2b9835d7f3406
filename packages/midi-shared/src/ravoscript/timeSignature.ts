/** One meter. A beat is a quarter note; a felt beat is what a musician counts: a dotted quarter in 6/8, 9/8 and 12/8. */
export interface MeterInfo {
  readonly timeSignature: string;
  /**
   * Times `absoluteUnitPerFeltBeat` this gives `absoluteUnitsPerBar`, and both builders below keep
   * to that: 2 × 1.5 = 3 in 6/8.
   */
  readonly feltBeatsPerBar: number;
  readonly absoluteUnitsPerBar: number;
  readonly absoluteUnitPerFeltBeat: number;
  readonly subdivisionsPerFeltBeat: number;
  readonly isCompound: boolean;
}

/** A meter, its time signature, or the number of quarter notes in a bar. */
export type MeterOrUnits = MeterInfo | string | number | null | undefined;

type CompoundSignature = "6/8" | "9/8" | "12/8";

export const DEFAULT_BEATS_PER_BAR = 4;
/** As in MIDI files. */
export const MAX_BEATS_PER_BAR = 255;

/**
 * The numbers decide, not the spelling: only 6, 9 or 12 over 8 is compound. Any other text becomes
 * a simple meter under its own trimmed name.
 */
export function parseMeterInfo(timeSignature?: string | null): MeterInfo {
  const text = normalizeTimeSignature(timeSignature);
  const numerator = parseNumerator(text);
  // Text without a slash counts as over 4. A denominator that isn't a number gives NaN, which
  // fails the test for 8 and so leads to a simple meter.
  const denominator = Number.parseInt(text.split("/")[1] ?? "4", 10);
  if (denominator === 8) {
    if (numerator === 6) return compoundEightMeter("6/8", 2);
    if (numerator === 9) return compoundEightMeter("9/8", 3);
    if (numerator === 12) return compoundEightMeter("12/8", 4);
  }
  // The denominator is no longer looked at here, so 3/8 has 3 units just as 3/4 has.
  return simpleMeter(text, numerator);
}

export function resolveMeter(meterOrUnits: MeterOrUnits): MeterInfo {
  // A ready meter is handed back as the same object. The null check is needed because `typeof
  // null` is "object" too; null goes on to the parser and becomes 4/4.
  if (typeof meterOrUnits === "object" && meterOrUnits !== null) return meterOrUnits;
  if (typeof meterOrUnits !== "number") return parseMeterInfo(meterOrUnits);
  // Positions are found by dividing by the bar's length, so zero, negative and non-finite numbers
  // fall back to 4/4.
  const usable = Number.isFinite(meterOrUnits) && meterOrUnits > 0;
  return usable ? simpleMeter(`${meterOrUnits}/4`, meterOrUnits) : parseMeterInfo();
}

export function normalizeTimeSignature(timeSignature?: string | null): string {
  // `||` rather than `??`, so that text of nothing but spaces also becomes 4/4.
  return timeSignature?.trim() || "4/4";
}

export function parseNumerator(timeSignature: string): number {
  // `parseInt` stops at the first character that isn't a digit, so "12/8" gives 12; "waltz" gives
  // NaN and "0/4" gives 0, and both end as 4.
  const numerator = Number.parseInt(timeSignature, 10);
  return Number.isFinite(numerator) && numerator > 0 ? numerator : DEFAULT_BEATS_PER_BAR;
}

export function simpleMeter(timeSignature: string, numerator: number): MeterInfo {
  return {
    timeSignature,
    feltBeatsPerBar: numerator,
    absoluteUnitsPerBar: numerator,
    absoluteUnitPerFeltBeat: 1,
    subdivisionsPerFeltBeat: 1,
    isCompound: false,
  };
}

export function compoundEightMeter(timeSignature: CompoundSignature, feltBeatsPerBar: number): MeterInfo {
  // All three lengths rest on the dotted quarter of 1.5 units: 9/8 has 3 felt beats and 3 × 1.5 =
  // 4.5 units.
  return {
    timeSignature,
    feltBeatsPerBar,
    absoluteUnitsPerBar: feltBeatsPerBar * 1.5,
    absoluteUnitPerFeltBeat: 1.5,
    subdivisionsPerFeltBeat: 3,
    isCompound: true,
  };
}

/** True when positions and bar lengths mean the same in both meters, as in 4/4 and 4/8. */
export function metersEquivalent(one: MeterInfo, other: MeterInfo): boolean {
  // The names are left out of the comparison, since 4/4 and 4/2 differ in nothing else.
  return (
    one.feltBeatsPerBar === other.feltBeatsPerBar &&
    one.absoluteUnitsPerBar === other.absoluteUnitsPerBar &&
    one.absoluteUnitPerFeltBeat === other.absoluteUnitPerFeltBeat &&
    one.isCompound === other.isCompound
  );
}

export function feltBeatToAbsoluteBeats(bar: number, feltBeat: number, meter: MeterInfo): number {
  // Bar and beat count from 1, so each loses one first: bar 2, beat 2 in 6/8 is 1 × 3 + 1 × 1.5 =
  // 4.5. Bar 0 gives a negative place, which is not cut off here.
  return (bar - 1) * meter.absoluteUnitsPerBar + (feltBeat - 1) * meter.absoluteUnitPerFeltBeat;
}

export function barsToBeats(bars: number, meterOrUnits: MeterOrUnits = DEFAULT_BEATS_PER_BAR): number {
  // A length, not a position, so nothing is subtracted: 2 bars of 6/8 are 6 beats.
  return bars * resolveMeter(meterOrUnits).absoluteUnitsPerBar;
}

export function meterInfoOfFileMeter(numerator: number, denominator: number): MeterInfo {
  // Goes through text so that 6 and 8 are recognised as compound; the bare number 6 would give
  // 6/4.
  return parseMeterInfo(`${numerator}/${denominator}`);
}

export function meterUnitsPerBar(timeSignature?: string | null): number {
  return parseMeterInfo(timeSignature).absoluteUnitsPerBar;
}

export function meterFeltBeatsPerBar(timeSignature?: string | null): number {
  return parseMeterInfo(timeSignature).feltBeatsPerBar;
}
