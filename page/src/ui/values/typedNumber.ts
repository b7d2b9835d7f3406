import type { KeyboardEvent } from "react";
import { splitTrailingUnit } from "./ValueWithUnit.tsx";

const UNITS: readonly Readonly<Record<string, number>>[] = [
  { "%": 0.01 },
  { ms: 0.001, s: 1 },
  { hz: 1, khz: 1000, k: 1000 },
];

/**
 * A field for a number that keeps what is typed or pasted. The browser's own leaves out what it doesn't know, and takes 1/4
 * for 14, and 20 ms for 20.
 */
export const NUMBER_FIELD = { type: "text", inputMode: "decimal", role: "spinbutton" } as const;

const NUMBER_WITH_UNIT = /^([+-]?(?:\d+\.?\d*|\.\d+))\s*([a-z%]*)$/i;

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
 * Not a number when it can't be read, or the unit is one of something else.
 */
export function readTypedNumber(typedText: string, { value, text, min, max }: ShownValue): number {
  const [, number, typedUnit = ""] = NUMBER_WITH_UNIT.exec(typedText.trim().replace(",", ".").replace("−", "-")) ?? [];
  const typed = Number(number);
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

/** For the arrow keys, as in the browser's own field. True when the key was one, and is done with. */
export function stepsNumber(event: KeyboardEvent<HTMLInputElement>, { min, max, step }: NumberRange): boolean {
  const { key, currentTarget } = event;
  if (key !== "ArrowUp" && key !== "ArrowDown") return false;
  event.preventDefault();
  const stepped = Number(currentTarget.value) + (key === "ArrowUp" ? step : -step);
  if (Number.isNaN(stepped)) return true;
  currentTarget.select();
  document.execCommand("insertText", false, String(Number(Math.min(max, Math.max(min, stepped)).toPrecision(6))));
  // What is typed next is another number, and no further digits of this one.
  currentTarget.select();
  return true;
}

interface NumberRange {
  readonly min: number;
  readonly max: number;
  readonly step: number;
}
