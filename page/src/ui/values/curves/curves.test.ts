/*
 * Checks with fixed numbers the arithmetic behind the controls: scales, filter curve, wave shapes,
 * value texts and the modulation matrix. Scales are taken there and back, and many cases sit at an
 * end, beyond it or in a range without extent. The tests share no changing state, so their order
 * doesn't matter, but two of them read `DEFAULT_SYNTH_PATCH` and depend on its values.
 */
import { DEFAULT_SYNTH_PATCH, type SynthModRoute } from "@corvane/sound-catalog";
import { expect, test } from "vitest";
import {
  cutoffFromPosition,
  cutoffToPosition,
  displayFrequencyFromPosition,
  type EnvelopeStage,
  envelopeTimeFromPosition,
  envelopeTimeToPosition,
  filterPadPoint,
  rangeMarkGeometry,
  resolveControlScale,
} from "./controlScale.ts";
import { filterResponseCurvePoints, filterResponseDb } from "./filterResponse.ts";
import { formatEnvelopeTime, formatFrequency, formatMilliseconds } from "./formatValue.ts";
import {
  dragModDepth,
  formatModDepth,
  hasActiveModRoutes,
  isModulationActive,
  modMatrixRows,
  removeModRoute,
  revealRowOffset,
  setModRouteDepth,
  touchedModTarget,
} from "./modMatrixModel.ts";
import { morphWaveSample } from "./waveShape.ts";

test("envelope times have their places, and the ends are exact", () => {
  // Stage, position and milliseconds. Halfway along the attack, 1.1 · √(5001 / 1.1) − 1.1 gives
  // 73.07 ms.
  const cases: [EnvelopeStage, number, number][] = [
    ["attack", 0.25, 7.93],
    ["attack", 0.5, 73.07],
    ["attack", 0.75, 607.93],
    ["attack", 0.9, 2153.12],
    ["decay", 0.25, 9.64],
    ["release", 0.5, 103.79],
    ["release", 0.75, 1023.09],
  ];
  for (const [stage, position, ms] of cases) {
    expect(envelopeTimeFromPosition(stage, position)).toBeCloseTo(ms, 2);
    expect(envelopeTimeToPosition(stage, ms)).toBeCloseTo(position, 4);
  }
  // `toBe` can ask for equality because positions 0 and 1 skip the exponential, whose rounding
  // would miss the ends slightly.
  for (const ms of [0, 5000]) expect(envelopeTimeFromPosition("attack", envelopeTimeToPosition("attack", ms))).toBe(ms);
  expect(envelopeTimeToPosition("attack", 1000)).toBeCloseTo(0.809, 3);
  expect(envelopeTimeToPosition("decay", 100)).toBeCloseTo(0.496, 3);
});

test("a cutoff has one place for automation and another in a display", () => {
  // Halfway is the geometric mean of the ends: 20 · √900 = 600 for the cutoff's own range, 20 ·
  // √1000 = 632.46 for the display.
  expect([cutoffFromPosition(0.5), displayFrequencyFromPosition(0.5)].map((hz) => hz.toFixed(2))).toEqual([
    "600.00",
    "632.46",
  ]);
  for (const hz of [20, 440, 18_000]) expect(cutoffFromPosition(cutoffToPosition(hz))).toBeCloseTo(hz, 6);
  // The logarithm of 0 Hz is minus infinity, which `clamp01` turns into 0.
  expect([cutoffToPosition(0), cutoffToPosition(20_000)]).toEqual([0, 1]);

  const pad = { left: 100, top: 100, width: 200, height: 50 };
  // The right edge stands for 20 kHz on the display, so the cutoff is capped at 18 kHz.
  expect(filterPadPoint(pad, { clientX: 300, clientY: 100 })).toEqual({ cutoffHz: 18_000, q: 12 });
  expect(filterPadPoint(pad, { clientX: 0, clientY: 900 })).toEqual({ cutoffHz: 20, q: 0.5 });
  // A pad without size falls back to the left edge and the middle height: 0.5 + 0.5 · 11.5 = 6.25.
  expect(filterPadPoint({ ...pad, width: 0, height: 0 }, { clientX: 300, clientY: 100 })).toEqual({
    cutoffHz: 20,
    q: 6.25,
  });
});

test("scales go there and back, and a range without extent has no place", () => {
  const log = resolveControlScale("log", 0.01, 40);
  expect([log.toPosition(0.01), log.toPosition(40), log.toPosition(-1)]).toEqual([0, 1, 0]);
  expect(log.fromPosition(log.toPosition(5))).toBeCloseTo(5);
  // A logarithm can't start at 0, so this range falls back to the linear scale.
  expect(resolveControlScale("log", 0, 10).fromPosition(0.5)).toBe(5);
  expect(resolveControlScale("linear", 3, 3).toPosition(3)).toBe(0);
  // In −12 to 12, zero lies at 0.5 and −6 at 0.25, so the mark runs from 0.25 over a width of
  // 0.25.
  expect([rangeMarkGeometry(-6, -12, 12), rangeMarkGeometry(30, 0, 20), rangeMarkGeometry(1, 5, 5)]).toEqual([
    { left: 0.25, width: 0.25 },
    { left: 0, width: 1 },
    undefined,
  ]);
});

test("a filter answers as its mathematics say", () => {
  const lowpass = { cutoffHz: 100, q: Math.SQRT1_2, mode: "lowpass", sampleRate: 48_000 } as const;
  const db = (hz: number, changes = {}) => filterResponseDb(hz, { ...lowpass, ...changes });
  // At the cutoff a single lowpass section has the magnitude q, here 0.7071, or −3.01 dB; a q of
  // 12 gives 21.58 dB in the same way.
  expect(db(100)).toBeCloseTo(-3.01, 2);
  expect(db(200)).toBeCloseTo(-12.31, 2);
  // The two sections' qualities multiply to 0.7071 as well, so the steep filter has the same level
  // at its cutoff.
  expect(db(100, { isSteep: true })).toBeCloseTo(-3.01, 2);
  expect(db(200, { isSteep: true })).toBeCloseTo(-24.1, 1);
  expect(db(100, { q: 12 })).toBeCloseTo(21.58, 2);
  // The notch's magnitude is 0 here, and the floor of 0.0001 keeps the logarithm finite at −80 dB.
  expect(db(100, { mode: "notch" })).toBeCloseTo(-80, 5);
  const points = filterResponseCurvePoints({ ...lowpass, cutoffHz: 10_000 });
  // 160 steps have 161 points. The first lies at nearly 0 dB, 48 / 78 of the way up from −48 dB,
  // hence 220 · (1 − 0.615) = 84.6.
  expect([points.length, points[0], points[160]]).toEqual([161, "0.0,84.6", expect.stringMatching(/^1000\.0,/)]);
});

test("an oscillator's shape passes from one plain wave to the next without a jump", () => {
  expect(morphWaveSample(0, 0.25)).toBeCloseTo(1);
  expect([morphWaveSample(3, 0.25), morphWaveSample(3, 0.75), morphWaveSample(2, 0.5)]).toEqual([1, -1, 0]);
  expect(morphWaveSample(1, 0.5)).toBeCloseTo(-1, 1);
  // Halfway between positions 2 and 3, the mean of 0.5 and −1 is expected: −0.25.
  expect(morphWaveSample(2.5, 0.75)).toBeCloseTo((0.5 - 1) / 2);
  for (let position = 0; position <= 3; position += 0.1) {
    for (let phase = 0; phase < 1; phase += 0.01) expect(Math.abs(morphWaveSample(position, phase))).toBeLessThan(1.02);
  }
});

test("values are written as on an instrument", () => {
  // `map` also passes the index, so a second parameter added to one of these formatters would
  // receive it here.
  expect([4.5, 250, 2500, 12_000].map(formatEnvelopeTime)).toEqual(["4.5 ms", "250 ms", "2.5 s", "12 s"]);
  expect([440, 1000, 2500].map(formatFrequency)).toEqual(["440 Hz", "1 kHz", "2.5 kHz"]);
  expect([formatMilliseconds(120.4), formatMilliseconds(undefined, 20)]).toEqual(["120ms", "20ms"]);
  // −0.4 % rounds to a zero that must lose its minus sign.
  expect([-0.004, 0.255, -0.6].map(formatModDepth)).toEqual(["0%", "+26%", "-60%"]);
});

test("routes are set in place, and none begins that can't be heard", () => {
  const route: SynthModRoute = { source: "lfo1", target: "filterCutoff", depth: 0.5 };
  const routes = [route];
  // `toBe` demands the very same array when a depth this small would begin a new route.
  expect(setModRouteDepth(routes, "env2", "pan", 0.0005)).toBe(routes);
  expect(setModRouteDepth(routes, "env2", "pan", 7)).toEqual([route, { source: "env2", target: "pan", depth: 1 }]);
  // A route that exists keeps its place at depth 0; only `removeModRoute` takes it out.
  const silent = setModRouteDepth(routes, "lfo1", "filterCutoff", 0);
  expect([silent, hasActiveModRoutes(silent)]).toEqual([[{ ...route, depth: 0 }], false]);
  expect(removeModRoute(routes, "lfo1", "filterCutoff")).toEqual([]);
  expect(dragModDepth(0.9, 40, false)).toBe(1);
  expect(dragModDepth(0, 4, true)).toBeCloseTo(0.01);
  const { envelope } = DEFAULT_SYNTH_PATCH.env2;
  expect(isModulationActive(false, false, envelope, envelope)).toBe(false);
  // Both flags are false, so the changed envelope alone makes the difference; 6 must differ from
  // the default attack.
  expect(isModulationActive(false, false, envelope, { ...envelope, attackMs: 6 })).toBe(true);
});

test("the matrix shows what is fixed, what is routed and what was touched", () => {
  const routes: SynthModRoute[] = [
    { source: "lfo1", target: "lfo1Fade", depth: 0 },
    { source: "lfo1", target: "lfo2Fade", depth: 0.2 },
    { source: "lfo1", target: "filterCutoff", depth: 0.2 },
  ];
  const targets = (touched: "lfo1Fade" | null) => modMatrixRows(routes, touched).map(({ target }) => target);
  // The first twelve rows are fixed. After them come routed targets, even at depth 0, and last the
  // row for a touched target, null while there is none.
  expect(targets(null).slice(12)).toEqual(["lfo1Fade", "lfo2Fade", null]);
  // The touched target moves to the last row and isn't listed twice.
  expect(targets("lfo1Fade").slice(12)).toEqual(["lfo2Fade", "lfo1Fade"]);
  expect(modMatrixRows([], null).at(-1)!.label).toBe("Touched");

  const patch = DEFAULT_SYNTH_PATCH;
  expect(touchedModTarget(patch, { lfo1: { fadeInMs: 40 } })).toBe("lfo1Fade");
  // Setting the value that the patch already has doesn't count as a touch.
  expect(touchedModTarget(patch, { lfo1: { fadeInMs: patch.lfo1.fadeInMs } })).toBeNull();
  expect(touchedModTarget(patch, { oscA: { octave: 1 } })).toBeNull();
  const sample = { mode: "sample", startMs: 100 } as const;
  expect(touchedModTarget(patch, { oscA: { source: sample } })).toBeNull();

  const list = { top: 100, bottom: 300 };
  const offset = (top: number) => revealRowOffset(list, { top, bottom: top + 20 });
  // The row from 295 to 315 ends 15 px below the list. The one at 110 gives −11, so a row must
  // start at least 21 px below the list's top.
  expect([offset(110), offset(150), offset(295)]).toEqual([-11, 0, 15]);
});
