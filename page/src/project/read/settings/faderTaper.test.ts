/*
 * Runs a table of fader positions through decibels, gain and label, then goes the other way and
 * checks that both directions agree.
 */
import { expect, it } from "vitest";
import {
  clampPan,
  dbToFaderPosition,
  faderPositionToDb,
  faderPositionToDbRaw,
  faderPositionToDisplayDb,
  faderPositionToGain,
  formatDbLabel,
  formatPanLabel,
} from "./faderTaper.ts";

it("brings a fader's position to decibels, gain and a label, and back", () => {
  // At 0.0002 the fader is just past silence: −70 + 0.0002 / 0.25 × 46 is about −69.963, which
  // still has a gain but is labelled as silent.
  const rows = [
    [0, -Infinity, 0, "−∞"],
    [0.0001, -Infinity, 0, "−∞"],
    [0.0002, -69.963, 0.000318, "−∞"],
    [0.25, -24, 0.0631, "−24.0"],
    [0.5, -14, 0.1995, "−14.0"],
    [0.7, -6, 0.5012, "−6.0"],
    [0.85, 0, 1, "0"],
    [0.9, 2, 1.2589, "+2.0"],
    [1, 6, 1.9953, "+6.0"],
  ] as const;
  for (const [position, db, gain, label] of rows) {
    if (db === -Infinity) expect(faderPositionToDbRaw(position)).toBe(db);
    else expect(faderPositionToDbRaw(position)).toBeCloseTo(db, 3);
    expect(faderPositionToGain(position)).toBeCloseTo(gain, 4);
    expect(formatDbLabel(faderPositionToDbRaw(position))).toBe(label);
  }
  // 0.8499 is −0.004 dB, which rounds to a negative zero; the result must be plain 0.
  expect([faderPositionToDb(0), faderPositionToDisplayDb(0), faderPositionToDisplayDb(0.8499)]).toEqual([-70, null, 0]);
  expect([-80, -48, -12, 10, Number.NaN].map((db) => Number(dbToFaderPosition(db).toFixed(4)))).toEqual([
    0, 0.1196, 0.55, 1, 0,
  ]);
  // The steps run on both sides of the knee at −24 and end exactly at 6.
  for (let db = -69; db <= 6; db += 2.5) expect(faderPositionToDbRaw(dbToFaderPosition(db))).toBeCloseTo(db);
});

it("labels a pan by its side", () => {
  // A quarter to the left is 12.5 of 50 steps, rounded to 13.
  expect([-0.25, 0.004, 1.5, -1, Number.NaN].map(formatPanLabel)).toEqual(["13L", "C", "50R", "50L", "C"]);
  expect(clampPan(-3)).toBe(-1);
});
