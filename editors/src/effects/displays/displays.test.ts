/*
 * Checks the calculations behind the effect displays without drawing anything. The analyzer, meter
 * and burst tests feed one state through many frames, and the others compare settings with the
 * numbers drawn from them. Where a test uses `toBe` on a state, it demands the very same object,
 * so a frame that changes nothing must not make a new record.
 */
import { expect, test } from "vitest";
import { compressorMakeupDb, compressorReductionDb } from "./dynamics/compressorCurve.ts";
import { advanceDynamicsMeter, INITIAL_METER_STATE } from "./dynamics/dynamicsMeter.ts";
import { advanceEffectAnalyzer, INITIAL_ANALYZER_STATE } from "./feed/effectAnalyzer.ts";
import { advanceBursts } from "./movement/bursts.ts";
import { chorusBars } from "./movement/chorusVoices.ts";
import { distortionY } from "./movement/DistortionDisplay.tsx";
import { delayEchoes, delayTaps } from "./movement/delayEchoes.ts";
import { reverbPicture, reverbStrength } from "./movement/reverbPicture.ts";
import { createEqResponse } from "./response/eqResponse.ts";
import { bandValueAt, handleY } from "./response/levelAxis.ts";

/**
 * One bin stands out from a floor of -50 dB, so the peak is `db` as long as that is above the
 * floor.
 */
const peakOf = (db: number) => Array.from({ length: 128 }, (_, bin) => (bin === 20 ? db : -50));
/** After each of these peaks has been held for as many frames. */
const listen = (...held: readonly (readonly [db: number, frames: number])[]) =>
  held
    .flatMap(([db, frames]) => Array<number>(frames).fill(db))
    .reduce((state, db) => advanceEffectAnalyzer(state, peakOf(db)), INITIAL_ANALYZER_STATE);

// The raw peak is there after one frame, while `peakDb` trails it and has only reached -22.4.
test("a sound makes a display live at once, and silence leaves it the same record", () => {
  expect(advanceEffectAnalyzer(INITIAL_ANALYZER_STATE, null)).toBe(INITIAL_ANALYZER_STATE);
  const loud = listen([-20, 1]);
  expect(loud).toMatchObject({ live: true, onsetId: 1, rawPeakDb: -20 });
  expect(loud.peakDb).toBeCloseTo(-22.4);
  // Twenty equal frames are enough for the trailing values to settle, after which another one
  // returns the same record.
  const steady = listen([-20, 20]);
  expect(advanceEffectAnalyzer(steady, peakOf(-20))).toBe(steady);
  let state = steady;
  // A null frame means no data. Sixty of them end the live state, and from then on more silence
  // changes nothing.
  for (let frame = 0; frame < 60; frame += 1) state = advanceEffectAnalyzer(state, null);
  expect(state.live).toBe(false);
  expect(advanceEffectAnalyzer(state, null)).toBe(state);
});

// Starting takes more level than staying: -47 dB never begins a sound, but keeps one alive that
// began at -30. A new onset needs a fall first, and between 2 and 3 dB of it is where a dip starts
// to count.
test.each([
  ["-47 dB is too soft to begin", [[-47, 20]], false, 0],
  [
    "and loud enough to stay",
    [
      [-30, 5],
      [-47, 60],
    ],
    true,
    1,
  ],
  ["a steady tone is one onset", [[-44, 60]], true, 1],
  [
    "a rise without a fall before it is none",
    [
      [-30, 5],
      [-25, 5],
    ],
    true,
    1,
  ],
  [
    "a fall and a rise of 2 dB is none",
    [
      [-30, 5],
      [-32, 5],
      [-30, 5],
    ],
    true,
    1,
  ],
  [
    "a fall and a rise of 3 dB is the next",
    [
      [-30, 5],
      [-33, 5],
      [-30, 5],
    ],
    true,
    2,
  ],
] as const)("%s", (_, held, live, onsetId) => {
  expect(listen(...held)).toMatchObject({ live, onsetId });
});

test("a dynamics meter keeps its last 96 frames, and none of them through silence", () => {
  let state = INITIAL_METER_STATE;
  // Of 100 frames the first four drop out, so the oldest reduction left is 4. The last input is
  // NaN and repeats the -98 before it instead of entering the history.
  for (let db = 0; db < 100; db += 1) {
    state = advanceDynamicsMeter(state, { inputDb: db === 99 ? Number.NaN : -db, gainReductionDb: db }, true, true);
  }
  expect(state.grHistory).toHaveLength(96);
  expect([state.grHistory[0], ...state.inputHistory.slice(-2)]).toEqual([4, -98, -98]);
  const silent = { inputDb: -120, gainReductionDb: 0 };
  const idle = advanceDynamicsMeter(state, silent, false, true);
  expect(idle).toEqual(INITIAL_METER_STATE);
  expect(advanceDynamicsMeter(idle, silent, false, true)).toBe(idle);
});

test("a compressor's curve bends at its threshold", () => {
  const shape = { thresholdDb: -20, ratio: 4, kneeDb: 0, makeupDb: 1, autoMakeup: false };
  // The input is 10 dB over the threshold, and a ratio of 4 lets a quarter through: 10 * (1 - 1/4)
  // = 7.5.
  expect(compressorReductionDb(-10, shape)).toBe(7.5);
  // A soft knee already works at the threshold: 5² / (2 * 10) * 0.75 = 0.9375.
  expect(compressorReductionDb(-20, { ...shape, kneeDb: 10 })).toBe(0.9375);
  expect(compressorReductionDb(0, { ...shape, ratio: 1 })).toBe(0);
  const automatic = { ...shape, autoMakeup: true, thresholdDb: -24 };
  // Without automatic makeup the set 1 dB is used. With it, 6 is half of the 12 dB that an input
  // of 0 dB would lose at ratio 2, and ratio 1 loses nothing.
  const makeups = [shape, { ...automatic, ratio: 2 }, { ...automatic, ratio: 1 }].map(compressorMakeupDb);
  expect(makeups).toEqual([1, 6, 0]);
});

test("an EQ's bands lift what lies in them, and a handle gives the gain at its height", () => {
  const flat = { low: 0.04, mid: -0.04, high: 0 };
  // Gains as small as 0.04 dB count as flat, and give exactly 0.
  expect(createEqResponse(flat)(1000)).toBe(0);
  expect(createEqResponse({ ...flat, mid: 12 })(1000)).toBeCloseTo(12);
  const low = createEqResponse({ ...flat, low: 12 });
  const high = createEqResponse({ ...flat, high: -12 });
  // Adding 0 turns the -0 that rounding can give into 0, which `toEqual` tells apart.
  expect([low(1), low(23_999), high(1), high(23_999)].map((db) => Math.round(db) + 0)).toEqual([12, 0, 0, -12]);
  expect(handleY(24)).toBeCloseTo(8.54);
  const box = { top: 100, height: 200 };
  // The scale leaves a tenth of the height free at each end: 120 is already 1 and 280 already 0,
  // and positions outside the box are clamped.
  expect([100, 120, 200, 280, 400].map((y) => bandValueAt(box, y))).toEqual([1, 1, 0.5, 0, 0]);
  // A box without height gives the middle instead of a division by zero.
  expect(bandValueAt({ top: 0, height: 0 }, 10)).toBe(0.5);
});

const DELAY = {
  feedback: 0.5,
  wet: 1,
  timeSeconds: 0.25,
  tempoBpm: 120,
  dampingHz: 10_000,
  stereoOffsetMs: 0,
  ...({ mode: "pingPong", timeMode: "digital" } as const),
};

test("echoes follow the delay's own settings", () => {
  // Ping-pong alternates between two heights, and a feedback of 0.5 halves each echo.
  expect(delayEchoes(DELAY, 0.6).map(({ y, opacity }) => [y, opacity])).toEqual([
    [28, 1],
    [54, 0.5],
    [28, 0.25],
  ]);
  expect(delayEchoes({ ...DELAY, mode: "stereo", feedback: 0 }, 0.6)).toHaveLength(2);
  expect(delayEchoes({ ...DELAY, wet: 0.02 }, 0.6)).toEqual([]);
  expect(delayEchoes(DELAY, -1)).toEqual([]);
  // At full feedback the echoes never fade, so the count has to be bounded by something else; here
  // it is 8.
  expect(delayTaps({ ...DELAY, timeSeconds: 2, feedback: 1 })).toHaveLength(8);
});

test("a burst begins with each onset while there is signal, and the oldest makes room", () => {
  let state = advanceBursts({ isLive: false, onsetId: 0, lastId: 0, bursts: [] }, { live: true, onsetId: 1 }, 0, 4);
  // Five onsets with room for four leave 2 to 5. A repeated id below starts nothing, and losing
  // the signal clears all bursts even if the id has moved on.
  for (let onsetId = 2; onsetId < 6; onsetId += 1) state = advanceBursts(state, { live: true, onsetId }, onsetId, 4);
  expect(state.bursts.map(({ id }) => id)).toEqual([2, 3, 4, 5]);
  expect(advanceBursts(state, { live: true, onsetId: 5 }, 9, 4)).toBe(state);
  expect(advanceBursts(state, { live: false, onsetId: 6 }, 9, 4).bursts).toEqual([]);
});

test("chorus, reverb and distortion are drawn from their settings", () => {
  const chorus = { depth: 0.5, rateHz: 4, delayMs: 10, wet: 0, voices: 2, stereoPhaseDeg: 0, feedback: -0.5 };
  const [near, far, voice] = chorusBars(chorus, null);
  // The two echoes come first in the list, at one and two steps of 6 to the left of the voice.
  expect([near!.x - voice!.x, far!.x - voice!.x, voice!.width]).toEqual([-6, -12, 2.4]);
  expect([near!.opacity, far!.opacity].map((each) => each / 0.28)).toEqual([
    expect.closeTo((0.5 * 0.7 * 2) / 3),
    expect.closeTo((0.5 * 0.7) / 3),
  ]);
  // At 4 Hz a moving voice widens to 48, while at 3.9 Hz it stays as narrow as at rest, where null
  // is passed.
  expect(chorusBars(chorus, 0)[2]!.width).toBe(48);
  expect(chorusBars({ ...chorus, rateHz: 3.9 }, 0)[2]!.width).toBe(2.4);

  const reverb = { decay: 2, wet: 1, preDelayMs: 0, size: 0.5, dampingHz: 6000, lowCutHz: 20, width: 1 };
  expect([0.5, 1.5].map((size) => reverbPicture({ ...reverb, size }).reflections.length)).toEqual([5, 9]);
  // Nothing sounds before the onset, the start is full strength, and after one whole decay 0.04 is
  // left.
  expect([-1, 0, 2].map((age) => reverbStrength(age, 2))).toEqual([0, 1, expect.closeTo(0.04)]);
  expect([0, 0.5, 1].map((x) => distortionY(x, 1, 2))).toEqual([55, 37, 19]);
});
