/*
 * Leads a recorder through touches, latches, write passes and loop jumps, and checks what the lane
 * then plays. Beats are passed in by hand: gestures begin, move and end, continueAt jumps back in
 * the loop, and the take is collected at the beat where the song stops. The first test compares
 * the recorder's own points; the others lay the take over a lane with layRecordedPoints or
 * fitRecordedPoints. Since that may thin the points, they mainly compare sampled values.
 */
import { AUTOMATION_MAX_POINTS_PER_LANE } from "@corvane/sound-catalog";
import { expect, test } from "vitest";
import { sampleAutomationValue } from "../sampleAutomationValue.ts";
import { AutomationRecorder } from "./AutomationRecorder.ts";
import { fitRecordedPoints, layRecordedPoints } from "./recordedSpans.ts";

const KEY = "track:t1:pan";
const target = { targetKey: KEY, laneId: "l1", trackId: "t1", projectId: "p1" };
const lane = (...points: readonly (readonly [number, number])[]) => ({
  target: { kind: "track", trackId: "t1", param: "pan" } as const,
  points: points.map(([timeBeats, value]) => ({ timeBeats, value })),
});
/**
 * Its value is the beat divided by 16, so 0.25 at beat 4 and 0.5 at beat 8.
 */
const rising = lane([0, 0], [16, 1]);

/**
 * The session has to exist before the first gesture, and it starts from the lane as it is then.
 */
function recording(mode: "touch" | "latch" | "write", from = rising) {
  const recorder = new AutomationRecorder();
  recorder.ensureSession({ ...target, mode }, from);
  return recorder;
}
const pairs = (points: readonly { timeBeats: number; value: number }[] | null | undefined) =>
  points?.map(({ timeBeats, value }) => [timeBeats, Number(value.toFixed(6))]);

test("a touch returns to the old curve, a latch holds until the stop, a write pass ends the lane", () => {
  const touch = recording("touch");
  touch.beginGesture(KEY, 4, 0.2);
  for (const beat of [5, 6, 7.5]) touch.recordGesturePoint(KEY, beat, 0.2);
  touch.endGesture(KEY, 8, 0.9, "touch");
  // The hand's 0.9 at beat 8 gives way to the old curve, 8 / 16 = 0.5. The moves at 5 and 6 lie on
  // the straight line from 4 to 7.5 and are dropped.
  expect(pairs(touch.finalizeLanePoints(KEY, 12))).toEqual([
    ...[
      [0, 0],
      [4, 0.2],
      [7.5, 0.2],
      [8, 0.5],
      [16, 1],
    ],
  ]);

  const latch = recording("latch");
  latch.beginGesture(KEY, 6, 0.3);
  latch.endGesture(KEY, 8, 0.3, "latch");
  // The hand lets go at 8, but 0.3 lasts until the stop at 12. From there the line runs to the old
  // point at 16.
  expect(pairs(latch.finalizeLanePoints(KEY, 12))).toEqual([
    [0, 0],
    [6, 0.3],
    [12, 0.3],
    [16, 1],
  ]);

  const write = recording("write");
  // A write pass without a single point is no take.
  expect(write.finalizeLanePoints(KEY, 9)).toBeNull();
  write.recordWritePoint(KEY, 8, 0.5);
  write.recordWritePoint(KEY, 9, 0.1);
  // The song stops at 10, yet the old point at 16 is gone: a write pass has no end.
  expect(pairs(write.finalizeLanePoints(KEY, 10))).toEqual([
    [0, 0],
    [8, 0.5],
    [9, 0.1],
  ]);
});

test("a write pass that comes round the loop replaces only what it plays over again", () => {
  const recorder = recording("write");
  recorder.recordWritePoint(KEY, 8, 0.5);
  recorder.holdValue(KEY, 12);
  recorder.recordWritePoint(KEY, 12, -0.5);
  // The song goes from 16 back to 4, and the -0.5 from beat 12 sounds on there until the stop at
  // 6.
  recorder.continueAt(4, 16);
  recorder.closeGestures(6);
  const [taken] = recorder.collectFinalizedLanes(6);
  const points = layRecordedPoints(rising, taken!);
  const valueAt = (beat: number) => sampleAutomationValue({ ...rising, points }, beat);
  // Beat 3.9 is before the loop and keeps 3.9 / 16 = 0.24. Beats 5 and 5.9 are the second round.
  // Beat 7 lies between the stop and the first round's point at 8, where any number will do. From
  // 10 on, the first round stands.
  expect([3.9, 5, 5.9, 7, 10, 11.9, 12, 20].map((beat) => Number(valueAt(beat).toFixed(2)))).toEqual([
    ...[0.24, -0.5, -0.5, expect.any(Number), 0.5, 0.5, -0.5, -0.5],
  ]);
});

test("what a latch holds is no slide to the next move, also where the lane has the same value later", () => {
  const centred = lane([0, -1], [32, 0]);
  const recorder = recording("latch", centred);
  const move = (beat: number, value: number) => {
    // Comes before the new value. On a straight line from 0 at beat 4 to 0.8 at beat 8, beat 7.9
    // would have 0.78, but the held 0 is expected.
    recorder.holdValue(KEY, beat);
    recorder.beginGesture(KEY, beat, value);
    recorder.endGesture(KEY, beat, value, "latch");
  };
  move(4, 0);
  move(8, 0.8);
  move(12, 0);
  recorder.closeGestures(16);
  const [taken] = recorder.collectFinalizedLanes(16);
  const played = { ...centred, points: layRecordedPoints(centred, taken!) };
  const valueAt = (beat: number) => Number(sampleAutomationValue(played, beat).toFixed(2));
  // Beat 24 tells whether the lane is back after the stop at 16: its line has -1 + 24 / 32 = -0.25
  // there, while a line from the recorded 0 to the lane's 0 at 32 would have 0.
  expect([5, 7.9, 9, 11.9, 13, 15.9, 24, 40].map(valueAt)).toEqual([0, 0, 0.8, 0.8, 0, 0, -0.25, 0]);
});

test("a latch that stops within the loop leaves the rest of the round before as it was recorded", () => {
  const recorder = recording("latch", lane([0, 0]));
  recorder.beginGesture(KEY, 0, 0.5);
  recorder.endGesture(KEY, 1, 0.5, "latch");
  recorder.continueAt(0, 16);
  recorder.holdValue(KEY, 2);
  recorder.beginGesture(KEY, 2, -0.5);
  recorder.endGesture(KEY, 3, -0.5, "latch");
  recorder.closeGestures(6);
  const [taken] = recorder.collectFinalizedLanes(6);
  const points = layRecordedPoints(lane([0, 0]), taken!);
  // Of the rising lane, just the target is used here; its points are replaced.
  const valueAt = (beat: number) => Number(sampleAutomationValue({ ...rising, points }, beat).toFixed(2));
  // The second round has -0.5 from 2 until the stop at 6. After that comes the 0.5 of the first
  // round, not the lane's 0.
  expect([1, 5.9, 6.1, 10, 15.9].map(valueAt)).toEqual([0.5, -0.5, 0.5, 0.5, 0.5]);
});

test("a latch that stops in the loop before its first move is no slide to that", () => {
  const drawn = lane([0, -1]);
  const recorder = recording("latch", drawn);
  recorder.holdValue(KEY, 8);
  recorder.beginGesture(KEY, 8, 0.5);
  recorder.endGesture(KEY, 12, 0.5, "latch");
  recorder.continueAt(0, 16);
  const [taken] = recorder.collectFinalizedLanes(2);
  const played = { ...drawn, points: layRecordedPoints(drawn, taken!) };
  // The lane's one point, at 0, is recorded over. The -1 at 2.1 comes from the point that
  // layRecordedPoints adds behind a span when another span follows; without it, 0.5 would run on
  // towards beat 8.
  expect([1, 2.1, 7.9, 9, 15.9].map((beat) => sampleAutomationValue(played, beat))).toEqual([0.5, -1, -1, 0.5, 0.5]);
});

test("after a take, the lane goes on as it was drawn", () => {
  const { target: moved, points } = lane([0, 0.2], [16, 0.8], [32, 0]);
  // At beat 9 the stepped lane still has 0.2, the other one 0.2 + 0.6 * 9 / 16 = 0.5375.
  const stepped = { target: moved, points: points.map((point) => ({ ...point, curveToNext: "step" as const })) };
  for (const drawn of [{ target: moved, points }, stepped]) {
    for (const mode of ["touch", "latch"] as const) {
      const recorder = recording(mode, drawn);
      // Keeps the drawn curve up to beat 4. Without it, as in the first test, the line before the
      // take would bend towards the first recorded value.
      recorder.holdValue(KEY, 4);
      recorder.beginGesture(KEY, 4, -0.5);
      recorder.endGesture(KEY, 8, -0.5, mode);
      const [taken] = recorder.collectFinalizedLanes(8);
      const played = { ...drawn, points: layRecordedPoints(drawn, taken!) };
      const isAsDrawn = (beat: number) =>
        Math.abs(sampleAutomationValue(played, beat) - sampleAutomationValue(drawn, beat)) < 1e-6;
      // Beat 5 alone is in the take. The point that leads back to the lane takes over curveToNext
      // from the drawn one before it, so a step stays a step until 16.
      expect([3, 5, 9, 12, 15.9, 20].map(isAsDrawn)).toEqual([true, false, true, true, true, true]);
    }
  }
});

test("a long take is thinned so that the lane has room for another, and the lane around it is not touched", () => {
  const around = lane(...Array.from({ length: 100 }, (_, index) => [index, (index % 2) / 2] as const));
  const recorder = recording("touch", around);
  const moveAt = (beat: number) => Math.sin(beat * 3) * 0.9;
  recorder.beginGesture(KEY, 20.5, moveAt(20.5));
  // About 1975 moves, 0.02 beats apart.
  for (let beat = 20.5; beat < 60; beat += 0.02) recorder.recordGesturePoint(KEY, beat, moveAt(beat));
  recorder.endGesture(KEY, 60.5, 0, "touch");
  const [taken] = recorder.collectFinalizedLanes(70);
  const points = layRecordedPoints(around, taken!);
  expect(points.filter(({ timeBeats }) => timeBeats < 20.5 || timeBeats > 60.5)).toEqual(
    around.points.filter(({ timeBeats }) => timeBeats < 20.5 || timeBeats > 60.5),
  );
  // The samples end at 59.4, before the last move, so the way back to the lane isn't measured.
  const errors = Array.from({ length: 390 }, (_, index) => 20.5 + index / 10).map((beat) =>
    Math.abs(sampleAutomationValue({ ...around, points }, beat) - moveAt(beat)),
  );
  expect(Math.max(...errors)).toBeLessThan(0.05);
  // Outside the take, 21 points up to beat 20 and 39 from 61 on are kept. The take may use half of
  // what these 60 leave free.
  expect(AUTOMATION_MAX_POINTS_PER_LANE - points.length).toBeGreaterThan(100);
});

test("a song can be ridden part by part, and the fifth part sounds as it was played, too", () => {
  const moveAt = (beat: number) => 0.6 * Math.sin(beat * 0.7) + 0.3 * Math.sin(beat * 2.3);
  let played = lane([0, 0]);
  const parts = [1, 33, 65, 97, 129];
  for (const start of parts) {
    const recorder = recording("touch", played);
    recorder.beginGesture(KEY, start, moveAt(start));
    for (let beat = start; beat < start + 30; beat += 1 / 30) recorder.recordGesturePoint(KEY, beat, moveAt(beat));
    recorder.endGesture(KEY, start + 30, 0, "touch");
    const [taken] = recorder.collectFinalizedLanes(start + 31);
    // The next take is recorded over this result. If each one fills its half of the free room, the
    // fifth gets about 1/32 of what was free at first.
    played = { ...played, points: [...layRecordedPoints(played, taken!)] };
  }
  // Measured after the last take, so the earlier parts must also have outlived the later ones.
  const beats = parts.flatMap((start) => Array.from({ length: 290 }, (_, index) => start + index / 10));
  const errors = beats.map((beat) => Math.abs(sampleAutomationValue(played, beat) - moveAt(beat)));
  expect(Math.max(...errors)).toBeLessThan(0.04);
});

test("of five minutes with a move on every beat, the lane gets as much as it holds", () => {
  const drawn = lane([0, 0], [590, 0.5], [700, 1]);
  const recorder = recording("touch", drawn);
  const moveAt = (beat: number) => Math.sin(beat * Math.PI);
  recorder.beginGesture(KEY, 0, 0);
  for (let beat = 0; beat < 600; beat += 0.25) recorder.recordGesturePoint(KEY, beat, moveAt(beat));
  recorder.endGesture(KEY, 600, 0, "touch");
  const [taken] = recorder.collectFinalizedLanes(610);
  const { points, spans, cutAt } = fitRecordedPoints(drawn, taken!)!;
  expect(points.length).toBeLessThanOrEqual(AUTOMATION_MAX_POINTS_PER_LANE);
  // Still one span from 0, but it now ends at the cut instead of at 600.
  expect(spans).toMatchObject([{ from: 0, to: cutAt }]);
  expect(cutAt).toBeGreaterThan(500);
  // Peaks of the sine: 1, -1 and 1. With 0 digits, toBeCloseTo allows a difference of less than
  // 0.5, so a peak may be flattened a little but not lost.
  for (const beat of [0.5, 301.5, 500.5]) {
    expect(sampleAutomationValue({ ...drawn, points }, beat)).toBeCloseTo(moveAt(beat), 0);
  }
  // The cut is before 590, so the point drawn there still plays.
  expect(sampleAutomationValue({ ...drawn, points }, 590)).toBeCloseTo(0.5);
});

test("a take that a full lane has no room for is too long to be saved, and not cut down to nothing", () => {
  const full = lane(...Array.from({ length: AUTOMATION_MAX_POINTS_PER_LANE }, (_, index) => [index, 0] as const));
  const write = recording("write", full);
  write.recordWritePoint(KEY, 600, 0);
  const touch = recording("touch", full);
  touch.holdValue(KEY, 600);
  touch.beginGesture(KEY, 600, 0.5);
  touch.endGesture(KEY, 608, 0.5, "touch");
  for (const recorder of [write, touch]) {
    const [taken] = recorder.collectFinalizedLanes(610);
    // A cut before the take begins would fit, but leaves no span, and fitRecordedPoints doesn't
    // count that as a result.
    expect(fitRecordedPoints(full, taken!)).toBeNull();
  }
});

// Each try lays and thins the take anew, so fitRecordedPoints halves the range of possible cuts
// instead of trying them one by one.
test("a take at the beginning of a nearly full lane is cut at once", { timeout: 5000 }, () => {
  const drawn = lane(...Array.from({ length: 500 }, (_, index) => [1000 + index, 0] as const));
  const recorder = recording("touch", drawn);
  recorder.beginGesture(KEY, 0, -1);
  // Each move goes to the other extreme, so none lies on a line between its neighbours.
  for (let step = 1; step < 300; step++) recorder.recordGesturePoint(KEY, step / 8, step % 2 ? 1 : -1);
  recorder.endGesture(KEY, 37.5, 0, "touch");
  const [taken] = recorder.collectFinalizedLanes(38);
  const { points, cutAt } = fitRecordedPoints(drawn, taken!)!;
  expect(points).toHaveLength(AUTOMATION_MAX_POINTS_PER_LANE);
  // The 500 drawn points are all there, and nothing of the take is left behind the cut.
  expect(points.filter(({ timeBeats }) => timeBeats > cutAt!)).toEqual(drawn.points);
});
