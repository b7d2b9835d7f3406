/*
 * Checks the functions behind the value controls with plain numbers and hand-made events, apart
 * from any page. One helper makes a pointer position, another a range from 0 to 100, on which the
 * 200 px of a full drag give half a unit for each pixel. Some of what is tested remembers earlier
 * calls, such as a followed drag, a wheel or a throttle, so the order of the calls within a test
 * matters. Timers are faked around each test and run only when the test moves the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { computeAnchoredPopupPosition } from "../menu/popupPlacement.ts";
import { anchoredPopupWidth } from "./anchoredPopup.ts";
import { CUTOFF_SCALE, resolveControlScale } from "./curves/controlScale.ts";
import { knobToLevelDb, levelDbToKnob } from "./deviceCard.ts";
import { createFrameCoalescer } from "./frameCoalescer.ts";
import { describeAction } from "./inspector.tsx";
import { createParamWheel, followParam, type ParamRange, paramAfterKey } from "./paramValue.ts";
import { followScrub } from "./ScrubValueField.tsx";
import { createTimeThrottle } from "./timeThrottle.ts";
import { readTypedNumber } from "./typedNumber.ts";
import { splitTrailingUnit, splitValueUnit } from "./ValueWithUnit.tsx";
import { morphAfterKey, morphPositionAt } from "./waveform/morphSlider.ts";
import { morphWavePath, waveformIconPath } from "./waveform/waveformPath.ts";

const at = (clientY: number, shiftKey = false) =>
  ({ clientX: 0, clientY, shiftKey, altKey: false, ctrlKey: false, metaKey: false }) as const;

const range = (changes: Partial<ParamRange> = {}): ParamRange => ({
  min: 0,
  max: 100,
  scale: resolveControlScale("linear", 0, 100),
  fineStep: 1,
  coarseStep: 5,
  ...changes,
});

// The faked time covers performance.now() as well, which the throttle test reads to tell when
// something was written.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a scrubbed value counts from the press, and a quarter as fast with Shift", () => {
  // 100 px up are 100 / 200 of the range, from 0.2 to 0.7, and with Shift 100 / 800, to 0.325. The
  // dead zone is counted in once it is left. Points far outside end at 1 and 0.
  const follow = followScrub(at(500), 0.2);
  expect(follow(at(497))).toBeUndefined();
  expect(follow(at(400))).toBeCloseTo(0.7);
  expect(follow(at(400, true))).toBeCloseTo(0.325);
  expect([follow(at(0)), follow(at(900))]).toEqual([1, 0]);
});

test("a dragged parameter doesn't count the dead zone, and doesn't jump when Shift is pressed", () => {
  // Of the 4 px to 496 only one counts, which is 0.5. At 457 it is 40 px and 70. Shift at the same
  // point changes nothing, and the next 40 px then add 5 instead of 20. The calls build on one
  // another, so they can't be put in another order.
  const follow = followParam(at(500), 50, range());
  expect(follow(at(503))).toBeUndefined();
  expect(follow(at(496))).toBeCloseTo(50.5);
  expect(follow(at(457))).toBeCloseTo(70);
  expect(follow(at(457, true))).toBeCloseTo(70);
  expect(follow(at(417, true))).toBeCloseTo(75);
  expect(follow(at(417))).toBeCloseTo(75);
  expect(follow(at(-900))).toBe(100);

  const snapping = followParam(
    at(500),
    0,
    range({ min: -2, max: 2, scale: resolveControlScale("linear", -2, 2), snapStep: 1 }),
  );
  // A range of 4 gives 0.02 a pixel. The 17, 37 and 57 px that count make 0.34, 0.74 and 1.14,
  // rounded to 0, 1 and 1. The drag has to add up the unrounded value, or small moves would never
  // reach a step.
  expect([480, 460, 440].map((y) => snapping(at(y)))).toEqual([0, 1, 1]);
  const cutoff = range({ min: 20, max: 18_000, scale: CUTOFF_SCALE });
  // 497 px are more than two full ranges, so the value has to stop exactly at the maximum,
  // whatever curve the scale follows.
  expect(followParam(at(500), 632.4555, cutoff)(at(0))).toBe(18_000);
});

test("keys step a parameter, in leaps where it is continuous", () => {
  const press = (key: string, shiftKey = false, snapStep?: number) =>
    paramAfterKey({ key, shiftKey }, 50, range({ snapStep }));
  // Shift means the opposite in the two cases. A continuous value goes by 5 and with Shift by 1,
  // while one with steps goes by 1 and with Shift by 5.
  expect([press("ArrowUp"), press("ArrowUp", true), press("ArrowLeft", false, 1), press("ArrowLeft", true, 1)]).toEqual(
    [55, 51, 49, 45],
  );
  // A key that means nothing here gives undefined, not the old value: the control then leaves the
  // key to the browser and logs no change.
  expect([press("PageUp"), press("PageDown"), press("Home"), press("End"), press("a")]).toEqual([
    60,
    40,
    0,
    100,
    undefined,
  ]);
});

test("small turns of the wheel add up to a step, unless there is a pause between them", () => {
  const turn = (timeStamp: number, deltaY: number, shiftKey = false) =>
    ({ timeStamp, deltaX: 0, deltaY, shiftKey }) as WheelEvent;
  const steps = range({ snapStep: 1 });
  const quick = createParamWheel();
  // Two turns of 40 aren't enough for a step, the third is, and it gives one step down from 50.
  // With 300 ms between them, as below, what has gathered is forgotten each time.
  expect([0, 100, 200].map((time) => quick(turn(time, 40), 50, steps))).toEqual([undefined, undefined, 49]);
  const slow = createParamWheel();
  expect([0, 300, 600].map((time) => slow(turn(time, 40), 50, steps))).toEqual([undefined, undefined, undefined]);
  expect(createParamWheel()(turn(0, -100), 50, range())).toBeCloseTo(60);
  // Whoever keeps whole tens only gets there as well.
  const rounded = createParamWheel();
  // Each turn adds 2, though the caller goes on passing 50 because its own rounding swallows the
  // change. The wheel remembers 52, 54 and 56 itself, and only the last rounds to 60.
  expect([0, 10, 20].map((time) => Math.round(rounded(turn(time, -20), 50, range())! / 10) * 10)).toEqual([50, 50, 60]);
  // The browser turns the wheel sideways while Shift is held.
  const sideways = { timeStamp: 0, deltaX: -100, deltaY: 0, shiftKey: true } as WheelEvent;
  expect(createParamWheel()(sideways, 50, range())).toBeCloseTo(52);
});

test("a frame writes the newest value once, and the last one can be had at once", () => {
  const written: number[] = [];
  const frames: (() => void)[] = [];
  const cancelFrame = vi.fn();
  const changes = createFrameCoalescer(
    (value: number) => written.push(value),
    (frame) => frames.push(frame),
    cancelFrame,
  );
  changes.queue(1);
  changes.queue(2);
  // Two values in the queue ask for one frame, and nothing is written before it runs.
  expect([written, frames.length]).toEqual([[], 1]);
  frames[0]!();
  changes.queue(3);
  // The first flush writes the 3 and calls off its frame, the second finds nothing left. The 4 is
  // dropped by cancel, which calls off the other frame, so the flush after it writes nothing
  // either.
  changes.flush();
  changes.flush();
  changes.queue(4);
  changes.cancel();
  changes.flush();
  expect(written).toEqual([2, 3]);
  expect(cancelFrame).toHaveBeenCalledTimes(2);
});

test("a throttle writes at once and then the newest value when the interval is over", () => {
  const written: string[] = [];
  const changes = createTimeThrottle((value: string) => written.push(`${value} ${performance.now() - start}`));
  // Read by the callback above only when it writes, so it has to be set before the first value is
  // scheduled.
  const start = performance.now();
  changes.schedule("a");
  vi.advanceTimersByTime(5);
  changes.schedule("b");
  changes.schedule("c");
  vi.advanceTimersByTime(50);
  changes.schedule("d");
  changes.schedule("e");
  changes.cancel();
  vi.advanceTimersByTime(50);
  // a goes out at once. b gives way to c, which waits until 16 ms after a. At 55 ms the interval
  // is long over, so d goes out at once too, and e is cancelled while it waits.
  expect(written).toEqual(["a 0", "c 16", "d 55"]);
});

test("labels fall into number and unit", () => {
  // After the label come the parts from splitValueUnit and then those from splitTrailingUnit. They
  // differ at 6k, where only the second parts the k from the number. A space stays with the unit,
  // so the two parts joined give the label again.
  const cases: [string, string[], string[]][] = [
    ["12.5 kHz", ["12.5", " kHz"], ["12.5", " kHz"]],
    ["+5 ct", ["+5", " ct"], ["+5", " ct"]],
    ["120ms", ["120", "ms"], ["120", "ms"]],
    ["6k", ["6k", ""], ["6", "k"]],
    ["3.0:1", ["3.0:1", ""], ["3.0:1", ""]],
    ["Full", ["Full", ""], ["Full", ""]],
  ];
  for (const [text, known, any] of cases) expect([splitValueUnit(text), splitTrailingUnit(text)]).toEqual([known, any]);
  expect([knobToLevelDb(0.5), levelDbToKnob(-30), levelDbToKnob(Number.NaN)]).toEqual([0, 0, 0]);
});

test("a popup opens where it has room and stays inside the window", () => {
  const place = (top: number, left = 100, width = 400) =>
    computeAnchoredPopupPosition({
      button: { top, bottom: top + 20, left, width: 80 },
      popup: { width, height: 520 },
      viewport: { width: 1000, height: 800 },
    });
  // The popup keeps 4 px from the button and 8 px from the window's edge: 120 + 4 is 124, and 800
  // - 124 - 8 leaves 668. For the button at 700 there is more room above, and 700 - 4 - 520 is
  // 176.
  expect(place(100)).toEqual({ top: 124, left: 100, maxHeight: 668 });
  expect(place(700)).toEqual({ top: 176, left: 100, maxHeight: 688 });
  // As much room above as below.
  expect(place(390)).toEqual({ top: 414, left: 100, maxHeight: 378 });
  // 1000 - 400 - 8 is 592. A popup wider than the window starts at the left margin instead of at a
  // negative place.
  expect([place(100, 900).left, place(100, 900, 2000).left]).toEqual([592, 8]);
  expect([anchoredPopupWidth(80, 0), anchoredPopupWidth(300, 0), anchoredPopupWidth(80, 424)]).toEqual([320, 500, 424]);
});

test("the morph slider finds its position between the middles of its segments", () => {
  const centers = [50, 150, 250, 350];
  // 265 is 15 of the 100 px past the third middle, which gives 2.15. Before the first middle and
  // after the last the position stays at 0 and 3.
  expect([0, 50, 100, 150, 265, 900].map((x) => morphPositionAt(x, centers))).toEqual([0, 0, 0.5, 1, 2.15, 3]);
  // Middles that all lie in one place leave no distance to divide by, and the result must still be
  // a number.
  expect(morphPositionAt(10, [5, 5, 5, 5])).toBe(0);
  expect([
    morphAfterKey("ArrowRight", false, 2.9),
    morphAfterKey("ArrowLeft", true, 0),
    morphAfterKey("End", false, 1),
  ]).toEqual([3, 0, 3]);
});

test("waves are drawn inside their box", () => {
  expect(waveformIconPath("saw", 26, 16)).toBe("M0 14.4L26 1.6L26 14.4");
  const path = morphWavePath({ position: 0, width: 220, height: 84, inset: 9, heightFraction: 0.7 });
  const points = path.slice(1).split("L");
  // 97 points make 96 equal parts from 9 to 211. Point 24 is a quarter of the way, at 59.5, where
  // the wave is highest: 42 - 42 * 0.7 is 12.6.
  expect([points.length, points[0], points[24], points[96]]).toEqual([97, "9 42", "59.5 12.6", "211 42"]);
});

test("an action that can't be used says why", () => {
  const title = "Double note length";
  expect(describeAction({ title, disabled: true, disabledReason: "Select notes first" })).toEqual({
    title: "Select notes first",
    "aria-label": "Double note length. Select notes first",
  });
  expect(describeAction({ title, disabled: true })).toEqual({ title, "aria-label": title });
  // The pattern leaves open which keys are shown, since only the brackets after the title matter
  // here.
  expect(describeAction({ title: "Settings", command: "app.settings" }).title).toMatch(/^Settings \(.+\)$/);
  expect(describeAction({ title: "Export", command: "export.midi" }).title).toBe("Export");
});

test("a typed number counts in the unit that is typed with it, and in the shown one where the value's own can't be meant", () => {
  const cutoff = { value: 440, text: "440 Hz", min: 20, max: 20_000 };
  const open = { ...cutoff, value: 5000, text: "5.0 kHz" };
  const damping = { value: 6000, text: "6k", min: 500, max: 16_000 };
  const attack = { value: 0.0104, text: "10 ms", min: 0.0001, max: 1 };
  const decay = { value: 2500, text: "2.5 s", min: 0, max: 20_000 };
  const feedback = { value: -0.333, text: "-33%", min: -0.95, max: 0.95 };
  const gain = { value: 3, text: "3.0 dB", min: -24, max: 24 };
  // A bare 8 beside 5.0 kHz would be 8 Hz, below the minimum of 20, so it counts in kHz, while 800
  // is possible as it stands. Likewise 20 beside 10 ms can't be seconds with a maximum of 1 and
  // becomes 0.02.
  const cases: [string, typeof cutoff, number][] = [
    ["5k", cutoff, 5000],
    ["5kHz", open, 5000],
    ["800", open, 800],
    ["8", open, 8000],
    ["8", damping, 8000],
    ["8k", damping, 8000],
    ["20 ms", attack, 0.02],
    ["20", attack, 0.02],
    ["0.5s", attack, 0.5],
    ["3s", decay, 3000],
    ["300 ms", decay, 300],
    ["-40", feedback, -0.4],
    ["0.5%", feedback, 0.005],
    ["40", { value: 0, text: "0%", min: 0, max: 2 }, 0.4],
    ["5 dB", gain, 5],
    ["−2,5 dB", gain, -2.5],
  ];
  for (const [typed, shown, meant] of cases) {
    expect(readTypedNumber(typed, shown), `${typed} for ${shown.text}`).toBeCloseTo(meant, 6);
  }
  const unreadable = ["", "50%", "5 k", "1/4", "1:30", "2 + 3", "-", "loud"];
  // NaN stands for what can't be read. Filtering for the others makes a failure name the texts
  // that were wrongly accepted. 50% is among them because the value is shown in dB.
  expect(unreadable.filter((typed) => !Number.isNaN(readTypedNumber(typed, gain)))).toEqual([]);
});
