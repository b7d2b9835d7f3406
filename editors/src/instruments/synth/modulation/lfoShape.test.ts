/*
 * Pins the drawn waves, the number of cycles and the place of the live dot to worked values.
 */
import { expect, it } from "vitest";
import { lfoCycles, lfoLivePoint, lfoValueAt, lfoWave } from "./lfoShape.ts";

it("draws each wave as it sounds", () => {
  // Rounding hides the tiny errors of `Math.sin`, and adding 0 turns -0 into 0, which `toEqual`
  // tells apart.
  const quarters = (waveform: Parameters<typeof lfoWave>[0]) =>
    [0, 0.25, 0.5, 0.75, 1].map((phase) => Math.round(lfoWave(waveform, phase) * 1000) / 1000 + 0);
  expect(quarters("sine")).toEqual([0, 1, 0, -1, 0]);
  expect(quarters("triangle")).toEqual(quarters("sine"));
  expect(quarters("saw")).toEqual([-1, -0.5, 0, 0.5, -1]);
  expect(quarters("square")).toEqual([1, 1, -1, -1, 1]);
  expect([0, 1, 6].map((phase) => lfoWave("sampleHold", phase))).toEqual([-0.6, 0.6000000000000001, -0.6]);
});

it("shows more cycles of a faster LFO, and its fade", () => {
  expect([0.001, 0.01, 40, 99].map(lfoCycles)).toEqual([0.75, 0.75, 6, 6]);
  const faded = { waveform: "square", rateHz: 0.01, phaseDeg: 0, fadeInMs: 5000 } as const;
  // The fade takes 0.9 of the width, so at 0.45 the gain is half.
  expect(lfoValueAt(faded, 0.45)).toBeCloseTo(0.5);
  // A quarter of the cycle after its start, which the graph shows at its left end.
  const sine = { waveform: "sine", rateHz: 40, phaseDeg: 90, fadeInMs: 0 } as const;
  // 0 less 0.25 wraps to 0.75, and over 6 cycles that is 12.5%.
  expect(lfoLivePoint(sine, 0, 1)).toEqual({ left: 12.5, top: 15 });
});
