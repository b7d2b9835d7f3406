/*
 * Pins down, with worked numbers, the arithmetic and wording behind the piano roll and its
 * timeline: loop dragging, the velocity lane, the toolbar's texts and the scrolling that follows
 * playback. The functions are called directly and nothing is rendered, so a case is plain input
 * against an expected value. Helpers inside the tests hold the arguments that stay the same, which
 * leaves only the varied ones in view.
 */
import { expect, test } from "vitest";
import { dragLoop } from "../../timeline/ruler/loopDrag.ts";
import { followPlaybackScrollStart, playheadPixelX } from "../../timeline/scroll/followPlayback.ts";
import type { Notes } from "../model/gestures/rollView.ts";
import { placeVelocityHandles } from "./drawing/drawVelocityLane.ts";
import { fittingLaneHeight } from "./lane/useVelocityLaneHeight.ts";
import { describeQuantize } from "./toolbar/quantizeAction.ts";
import { formatSelectionSummary } from "./toolbar/selectionSummary.ts";

/**
 * Every note gets pitch 60 and beat 0, so several of them form a chord. Only the fields given here
 * exist, hence the cast.
 */
const notes = (...values: readonly (readonly [durationBeats: number, velocity?: number])[]) =>
  values.map(([durationBeats, velocity = 90], index) => ({
    id: `${index}`,
    pitch: 60,
    startBeats: 0,
    durationBeats,
    velocity,
  })) as unknown as Notes;

test("a loop is never shorter than a beat, and is pushed together at the song's beginning", () => {
  const initial = { start: 2, end: 6 };
  // Object.values drops the keys, so the expected pairs depend on start coming before end in the
  // result.
  const drag = (part: "move" | "start" | "end", grabbedBeat: number, beat: number) =>
    Object.values(dragLoop({ part, grabbedBeat, initial }, beat, initial, 1));
  expect(drag("start", 2, 9)).toEqual([5, 6]);
  expect(drag("end", 6, 0)).toEqual([2, 3]);
  // The pointer travels 2.2 beats but the loop moves 3: the whole beats nearest to 3.4 and 5.6 are
  // 3 and 6.
  expect(drag("move", 3.4, 5.6)).toEqual([5, 9]);
  // Four beats back would put the loop at -2 to 2. The start stops at 0 while the end still moves,
  // so the length shrinks.
  expect(drag("move", 4, 0)).toEqual([0, 2]);
  expect(drag("move", 6, -9)).toEqual([0, 1]);
});

test("the velocity lane gives way where there would be no room for notes", () => {
  const fit = (wanted: number) =>
    [Number.POSITIVE_INFINITY, 400, 180, 128].map((high) => fittingLaneHeight(wanted, high));
  expect(fit(80)).toEqual([80, 80, 64, 48]);
  // A lane of height 0 stays at 0 and isn't raised to the 48 seen above.
  expect(fit(0)).toEqual([0, 0, 0, 0]);
});

test("what is selected is told in steps of the grid", () => {
  const textOf = (selected: Notes, grid: number) => formatSelectionSummary(selected, grid)?.text;
  expect(textOf([], 0.25)).toBeUndefined();
  expect(textOf(notes([0.5]), 0.25)).toBe("C4 · L 1/8 · Vel 90");
  // Half a beat is no whole number of steps on a grid of 1, so the length is told in beats.
  expect(textOf(notes([0.5]), 1)).toBe("C4 · L 0.5 beats · Vel 90");
  expect(textOf(notes([0.75]), 0.25)).toBe("C4 · L 3 × 1/16 · Vel 90");
  // Of two eighths in 6/8 the first ends where the second is written, a hair early.
  expect(textOf(notes([0.4995]), 0.5)).toBe("C4 · L 1/8 · Vel 90");
  // Lengths that differ are left out, while a velocity that all share is told once.
  expect(textOf(notes([1], [2]), 0.25)).toBe("2 selected · Vel 90");
  expect(formatSelectionSummary(notes([1, 114], [2, 92]), 0)).toEqual({
    text: "2 selected · Vel 92–114",
    label: "2 notes selected, velocity 92 to 114. Open note inspector",
  });
});

test("quantizing says what it would do, or why it can't", () => {
  const ready = { notes: notes([1], [1]), selectedNotes: notes([1]), onQuantize() {}, onGridSizeChange() {} };
  const titleOf = (input: Partial<Parameters<typeof describeQuantize>[0]>) =>
    describeQuantize({ data: ready, quantization: 0.25, displayMode: "clip", ...input }).title;
  expect(titleOf({ targetName: "Verse" })).toBe("Quantize 1 selected note in Verse to 1/16");
  expect(titleOf({ data: { ...ready, selectedNotes: [] } })).toBe("Quantize all notes in the clip to 1/16");
  expect(titleOf({ data: null })).toBe("There are no notes to quantize");
  // Notes are missing here too, but the grid's reason comes first; below, Track mode comes before
  // the grid.
  expect(titleOf({ data: null, quantization: 0 })).toBe("Set Grid to a value other than Off");
  expect(titleOf({ quantization: 0, displayMode: "track" })).toBe("Notes are read-only in Track mode");
});

test("a view that follows keeps the playhead a quarter of the way in, except at either end", () => {
  const view = { timelineLength: 64, displayedLength: 16 };
  // A quarter of 16 is 4: 2 - 4 is held at 0, 30 - 4 gives 26, and 96 is held at 64 - 16 = 48.
  const starts = [2, 30, 100].map((playheadBeats) => followPlaybackScrollStart({ ...view, playheadBeats }));
  expect(starts).toEqual([0, 26, 48]);
  expect(followPlaybackScrollStart({ playheadBeats: 9, timelineLength: 8, displayedLength: 16 })).toBe(0);
  const shown = { ...view, playheadBeats: 30, scrollX: 20, pianoKeyWidth: 50, width: 850 };
  // 800 pixels beside the keys show 16 beats, 50 each. Following starts at beat 26: 50 + 4 × 50 =
  // 250. Otherwise scrollX counts: 50 + 10 × 50 = 550.
  expect([true, false].map((followPlayback) => playheadPixelX({ ...shown, followPlayback }))).toEqual([250, 550]);
});

test("velocities of a chord stand side by side", () => {
  const placesOf = (chord: Notes) =>
    placeVelocityHandles(chord, { width: 850, displayedLength: 16, scrollX: 0 }).map(({ x, shift }) => x + shift);
  // Three handles stand 2 pixels apart. At that step the hundredth would be at 248, but it is held
  // at 58.
  expect(placesOf(notes([1], [1], [1]))).toEqual([50, 52, 54]);
  // However many there are, they can be taken where they stand.
  expect(placesOf(notes(...Array.from({ length: 100 }, () => [1] as const))).at(-1)).toBe(58);
});
