import { type KeyboardEvent, useRef } from "react";
import { splitTrailingUnit } from "./ValueWithUnit.tsx";

const UNITS: readonly Readonly<Record<string, number>>[] = [
  { "%": 0.01 },
  { ms: 0.001, s: 1 },
  { hz: 1, khz: 1000, k: 1000 },
];

interface ShownValue {
  readonly value: number;
  /** `"10 ms"` for 0.01, `"5 kHz"` for 5000 */
  readonly text: string;
  readonly min: number;
  readonly max: number;
}

/**
 * What a typed number means for a value. Without a unit it counts as the value is kept, or as it is shown where it would
 * lie outside of the range: who sees 33% types 40 for more of it, and not 0.4, and all there is would be a loud surprise.
 * Not a number when the unit is one of something else.
 */
export function readTypedNumber(typed: number, typedUnit: string, { value, text, min, max }: ShownValue): number {
  const [shown, unit] = splitTrailingUnit(text);
  const shownUnit = unit.trim().toLowerCase();
  const units = UNITS.find((one) => shownUnit in one);
  const typedUnits = UNITS.find((one) => typedUnit.toLowerCase() in one);
  // Nobody can tell how many decibels 50% are: all there is would be as loud as it gets.
  if (typedUnits && typedUnits !== units) return Number.NaN;
  if (!units) return typed;
  const power = Math.round(Math.log10(value / Number(shown)));
  // Nothing tells of a zero how it is kept.
  const shownAsKept = Number.isFinite(power) ? 10 ** power : shownUnit === "%" && max <= 2 ? 0.01 : 1;
  const factor = units[typedUnit.toLowerCase()];
  if (factor) return (typed * factor * shownAsKept) / units[shownUnit];
  return typed < min || typed > max ? typed * shownAsKept : typed;
}

/** A number field leaves out the letters after its number: they are known by their keys. */
export function useTypedUnit() {
  const unit = useRef("");
  const followUnit = ({ key, ctrlKey, metaKey }: KeyboardEvent) => {
    if (ctrlKey || metaKey) return;
    if (/^[a-z%]$/i.test(key)) unit.current += key;
    else if (key.length === 1 || key === "Backspace") unit.current = "";
  };
  return { unit, followUnit };
}
