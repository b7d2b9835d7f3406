/*
 * Checks how text or a plain number becomes a meter, and when two meters count as the same. Text
 * with an eighth-note denominator may give a compound meter, a number can't, and unusable input of
 * either kind ends in 4/4. The expected values pin both the felt beats and the quarter-note units
 * of a bar.
 */
import { expect, test } from "vitest";
import { metersEquivalent, parseMeterInfo, resolveMeter } from "./timeSignature.ts";

test("derives the meter from any time signature", () => {
  // " 06 / 8" is recognised by its parsed numbers and gets the plain name "6/8"; other texts keep
  // their trimmed spelling, even "waltz", which counts as four beats.
  const cases: [text: string | undefined, signature: string, feltBeats: number, units: number][] = [
    [undefined, "4/4", 4, 4],
    ["  ", "4/4", 4, 4],
    [" 3/4 ", "3/4", 3, 3],
    [" 06 / 8", "6/8", 2, 3],
    ["9/8", "9/8", 3, 4.5],
    ["12/8", "12/8", 4, 6],
    ["3/8", "3/8", 3, 3],
    ["6/4", "6/4", 6, 6],
    ["+6abc", "+6abc", 6, 6],
    ["0/4", "0/4", 4, 4],
    ["waltz", "waltz", 4, 4],
  ];
  for (const [text, timeSignature, feltBeatsPerBar, absoluteUnitsPerBar] of cases) {
    const isCompound = ["6/8", "9/8", "12/8"].includes(timeSignature);
    expect(parseMeterInfo(text), text).toEqual({
      timeSignature,
      feltBeatsPerBar,
      absoluteUnitsPerBar,
      absoluteUnitPerFeltBeat: isCompound ? 1.5 : 1,
      subdivisionsPerFeltBeat: isCompound ? 3 : 1,
      isCompound,
    });
  }
});

test("a number of beats is never a compound meter", () => {
  // Zero, negative numbers and NaN can't be a bar's length, so they give the default meter.
  const signatures = [3, 6, 0, -2, Number.NaN].map((beats) => resolveMeter(beats).timeSignature);
  expect(signatures).toEqual(["3/4", "6/4", "4/4", "4/4", "4/4"]);
  expect(resolveMeter(6).isCompound).toBe(false);
});

test("meters are equivalent when positions mean the same", () => {
  const equivalent = (one: string, other: string) => metersEquivalent(parseMeterInfo(one), parseMeterInfo(other));
  expect([equivalent("4/4", "4/2"), equivalent("3/4", "3/8")]).toEqual([true, true]);
  // 12/8 and 6/4 both last 6 units, but 12/8 has 4 felt beats and 6/4 has 6, so beat 2 lies at
  // different places.
  expect([equivalent("6/8", "6/4"), equivalent("12/8", "6/4")]).toEqual([false, false]);
});
