/*
 * Pins down the arithmetic that places pitches, beats, bars, loops and colours, by calling
 * functions with plain values and comparing the answers. The row, pitch and clip functions come
 * from this folder. The grid, ruler, scrollbar, zoom, loop drag and colour functions come from the
 * timeline, which the piano roll shares. No test leaves state for another, so they can run in any
 * order. Many expected values lie just on either side of a limit, so a changed threshold or
 * rounding shows up here.
 */
import { expect, test } from "vitest";
import { parseColorText, withAlpha } from "../../../timeline/colors/colorText.ts";
import { arrangementGridBeats, arrangementSnapBeats, buildGridLines } from "../../../timeline/grid/gridLines.ts";
import { rulerLabels } from "../../../timeline/ruler/drawTimeRuler.ts";
import { dragLoop } from "../../../timeline/ruler/loopDrag.ts";
import {
  scrollbarThumbGeometry,
  scrollbarThumbState,
  scrollOffsetAtTrack,
} from "../../../timeline/scroll/scrollbar.ts";
import {
  displayedBarsFromSlider,
  displayedBarsSliderPosition,
  gridDensityForBars,
  noteZoomFromSlider,
} from "../../../timeline/scroll/zoom.ts";
import { loopInClip, moveLoopInClip, notesInClipWindow, playheadInClip, pullLoopInClip } from "./clipBeats.ts";
import { isPitchInScale, isScaleHighlightActive, pitchLabel, snapPitchToScale } from "./pitches.ts";
import {
  buildRowLayout,
  hasOctaveBelow,
  nearestPitchAtY,
  pitchAtY,
  rowPositionOfPitch,
  visibleRowTop,
} from "./rowLayout.ts";

test("rows hold all pitches, or only those that are used", () => {
  // The header takes 36 px, which leaves 160 px for ten rows of 16 px. Two spare rows are added to
  // the span, so the last visible row is 12 and not 10.
  const layout = { viewportHeight: 36 + 160, scrollY: 0, noteZoom: 1 };
  const all = buildRowLayout(layout);
  expect([all.rowPitches.length, all.rowPitches[0], all.firstVisibleRow, all.lastVisibleRow]).toEqual([85, 96, 0, 12]);
  expect([pitchAtY(all, 35), pitchAtY(all, 36), pitchAtY(all, 52), nearestPitchAtY(all, 9999)]).toEqual([
    undefined,
    96,
    95,
    12,
  ]);
  // C6 stands over B5, and so begins its octave.
  expect([hasOctaveBelow(all, 0), hasOctaveBelow(all, 1)]).toEqual([true, false]);

  // 40 px are two and a half rows: row 2 (pitch 94) is the first visible one and begins 8 px above
  // the grid's top, while 96 is scrolled away.
  const scrolled = buildRowLayout({ ...layout, scrollY: 40 });
  expect([visibleRowTop(scrolled, 96), visibleRowTop(scrolled, 94)]).toEqual([undefined, 36 - 8]);

  // 60.4 is rounded to 60 and merges with the other 60. For 62, as near to 64 as to 60, the upper
  // row wins, since a later row must be strictly nearer.
  const folded = buildRowLayout({ ...layout, foldedPitches: [60.4, 64, 60] });
  expect([folded.key, folded.rowPitches]).toEqual(["fold:64,60", [64, 60]]);
  expect([63, 62, 61].map((pitch) => rowPositionOfPitch(folded, pitch))).toEqual([0.5, 0.5, 1.5]);
  expect(buildRowLayout({ ...layout, foldedPitches: [Number.NaN] }).folded).toBe(false);
});

// Only pitches with a row are candidates for snapping, so 5 goes up to 12, the lowest row. With
// "Any" there is nothing to snap to and 61 stays.
test("a scale is looked up by the key as a project stores it", () => {
  expect([pitchLabel(60), pitchLabel(12)]).toEqual(["C4", "C0"]);
  // The part before the slash makes the root 1. 61 is then the root itself, and 62 lies one
  // semitone above it, which Major lacks.
  expect([61, 62].map((pitch) => isPitchInScale(pitch, "C#/D♭", "Major"))).toEqual([true, false]);
  expect(isPitchInScale(61, "C", "Major")).toBe(false);
  expect(["Any", "Chromatic", "", "Blues"].map((scale) => isScaleHighlightActive(true, scale))).toEqual([
    false,
    false,
    false,
    true,
  ]);
  // 60 and 62 are equally near.
  expect([
    snapPitchToScale(61, "C", "Major"),
    snapPitchToScale(61, "C", "Any"),
    snapPitchToScale(5, "C", "Major"),
  ]).toEqual([60, 61, 12]);
});

test("grid lines thin out before they run together", () => {
  // Bars and beats both shorten to "b", so the full kinds are compared separately below.
  const lines = (options: object) =>
    buildGridLines({ scrollX: 0, displayedLength: 4, pixelsPerBeat: 100, ...options }).map(
      ({ beat, kind }) => `${kind[0]}${beat}`,
    );
  expect(lines({ quantization: 0.5 })).toEqual(["b0", "s0.5", "b1", "s1.5", "b2", "s2.5", "b3", "s3.5", "b4"]);
  const kinds = buildGridLines({ scrollX: 0, displayedLength: 4, pixelsPerBeat: 100, quantization: 1 });
  expect(kinds.map(({ kind }) => kind)).toEqual(["bar", "beat", "beat", "beat", "bar"]);
  // The steps of 1/16 would stand 7 px apart, halves of it do; in 6/8 they fall beside the eighths.
  expect(lines({ quantization: 0.125, pixelsPerBeat: 40, meter: "6/8" })).toEqual(["b0", "s1", "s2", "b3", "s4"]);
  expect(lines({ quantization: 0.25, pixelsPerBeat: 6 })).toEqual([]);
  // Bars are drawn also where the grid's steps pass them by.
  expect(lines({ quantization: 2, displayedLength: 6, meter: "3/4" })).toEqual(["b0", "b2", "b4", "b6", "b3"]);
  expect(lines({ quantization: 0 })).toEqual(["b0", "b4"]);
  // As the arrangement asks: felt beats, where there is room.
  expect(lines({ pixelsPerBeat: 25, displayedLength: 3, meter: "6/8" })).toEqual(["b0", "b3", "b1.5"]);
  // In 6/8 a felt beat lasts 1.5 beats. At 25 px a beat that is 37.5 px and gets a line; at 24 px
  // it is 36 px, and only whole bars of 3 beats remain.
  expect([25, 24].map((pixels) => arrangementGridBeats(pixels, "6/8"))).toEqual([1.5, 3]);
  // 80 beats are 20 bars, for which the density is one line every four bars, or 16 beats.
  expect(lines({ displayedLength: 80, pixelsPerBeat: 10 })).toEqual(["b0", "b16", "b32", "b48", "b64", "b80"]);
  // The number of lines must follow the 1000 px on screen and not the length in beats, or a huge
  // length would stall the drawing.
  expect(lines({ displayedLength: 2 ** 34, pixelsPerBeat: 1000 / 2 ** 34 }).length).toBeLessThan(1100);
  expect([8, 16, 17, 20, 33, 128].map((bars) => gridDensityForBars(bars).barsPerStep)).toEqual([1, 1, 4, 4, 8, 16]);
});

test("in the arrangement, a pointer keeps to steps that can be told apart", () => {
  const steps = (quantization: number, meter = "4/4") =>
    [40, 12.5, 3, 1, 0].map((pixels) => arrangementSnapBeats(quantization, pixels, meter));
  // At 12.5 px a beat, a step of 0.25 would be about 3 px, so a whole beat is taken. At 3 px it is
  // a bar (12 px), at 1 px two bars (8 px). With no width known, the chosen grid stays.
  expect(steps(0.25)).toEqual([0.25, 1, 4, 8, 0.25]);
  expect(steps(1)).toEqual([1, 1, 4, 8, 1]);
  expect(steps(4)).toEqual([4, 4, 4, 8, 4]);
  expect(steps(0.5, "6/8")).toEqual([0.5, 1.5, 3, 12, 0.5]);
  expect(steps(0)).toEqual([0, 0, 0, 0, 0]);
});

test("the ruler counts bars, and beats where there is room", () => {
  // What counts is the room for a beat: 720 px for 24 beats give 30 px each and beats are
  // labelled, 240 px give 10 px and only bars are.
  const labels = (displayedLength: number, width: number) =>
    rulerLabels({ width, keysWidth: 0, displayedLength, scrollX: 0, meter: "4/4" }).map(({ text }) => text);
  expect(labels(24, 720).slice(0, 6)).toEqual(["1", "1.2", "1.3", "1.4", "2", "2.2"]);
  expect(labels(24, 240)).toEqual(["1", "2", "3", "4", "5", "6", "7"]);
  expect(labels(80, 800)).toEqual(["1", "5", "9", "13", "17", "21"]);
});

test("sliders and scrollbars give back what they are set to", () => {
  for (const bars of [1, 4, 16.25, 128]) expect(displayedBarsFromSlider(displayedBarsSliderPosition(bars))).toBe(bars);
  expect([noteZoomFromSlider(0), noteZoomFromSlider(1)]).toEqual([0.5, 4]);
  // In proportion the thumb would be 2 px long; it is kept at 18 px so that it can be grabbed,
  // which leaves 182 px of the track to travel.
  const thumb = scrollbarThumbGeometry(100, 10_000, 200);
  expect(thumb).toMatchObject({ thumbLength: 18, maxOffset: 9900, maxThumbOffset: 182 });
  expect(scrollbarThumbState(thumb, Number.NaN)).toMatchObject({ clampedOffset: 0, thumbOffset: 0 });
  expect([scrollOffsetAtTrack(thumb, 0), scrollOffsetAtTrack(thumb, 100), scrollOffsetAtTrack(thumb, 200)]).toEqual([
    0, 4950, 9900,
  ]);
  expect(scrollbarThumbGeometry(100, 50, 200)).toMatchObject({
    hasOverflow: false,
    thumbLength: 200,
    maxThumbOffset: 0,
  });
});

test("a clip's piano roll sees the timeline in the clip's beats", () => {
  // The clip plays from 8 to 12 on the timeline and shows its own beats 2 to 6, so a clip beat is
  // the timeline's minus 6.
  const window = { kind: "midi", startBeat: 8, lengthBeats: 4, contentOffsetBeats: 2 } as const;
  expect([7, 8, 10, 13].map((beat) => playheadInClip(beat, window))).toEqual([null, 2, 4, null]);
  expect(loopInClip({ start: 0, end: 10, enabled: true }, window)).toEqual({ start: 2, end: 4, enabled: true });
  // A loop that begins exactly where the clip ends only touches it, and counts as off.
  expect(loopInClip({ start: 12, end: 16, enabled: true }, window).enabled).toBe(false);
  // Whoever pulls one end within the clip leaves the other where it is, outside.
  const loop = { start: 0, end: 10, enabled: true };
  expect(pullLoopInClip(loop, { start: 2, end: 5 }, window)).toEqual({ ...loop, end: 11 });
  expect(pullLoopInClip({ ...loop, end: 20 }, { start: 3, end: 6 }, window)).toEqual({ ...loop, start: 9, end: 20 });
  // The note at 7.5 still sounds when the clip begins and is kept, at 1.5, before the first beat
  // shown. Those at 6 and 12 don't overlap the clip.
  const note = (startBeats: number) => ({ pitch: 60, startBeats, durationBeats: 1, velocity: 100 });
  expect(notesInClipWindow([note(6), note(7.5), note(11), note(12)], window).map((each) => each.startBeats)).toEqual([
    1.5, 5,
  ]);
});

test.each([
  // The clip lasts from 8 to 16.
  ["stops at the clip's end", [10, 14], 5, [12, 16]],
  ["brings along what lies behind the clip", [12, 20], -3, [9, 17]],
  ["goes no further out of the clip", [12, 20], 2, [12, 20]],
  ["brings along what lies before the clip", [2, 10], 4, [6, 14]],
  ["stays where it covers the clip", [0, 24], -1, [0, 24]],
  ["is pushed together at the clip's beginning", [10, 14], -4, [8, 10]],
] as const)("a loop that is moved in a clip %s", (_, [start, end], by, expected) => {
  const window = { kind: "midi", startBeat: 8, lengthBeats: 8, contentOffsetBeats: 0 } as const;
  const loop = { start, end, enabled: true };
  // The drag starts from the part of the loop that the clip shows; `moveLoopInClip` then carries
  // the shift over to the whole loop. For 12 to 20, the shown end goes from 8 to 5, so both ends
  // on the timeline move by -3.
  const initial = loopInClip(loop, window);
  const moved = dragLoop({ part: "move", grabbedBeat: 0, initial }, by, initial, 0);
  expect(moveLoopInClip(loop, moved, window)).toEqual({ start: expected[0], end: expected[1], enabled: true });
});

test("colours are read as sheets write them and as browsers answer", () => {
  const color = (text: string) => {
    const found = parseColorText(text);
    return found && [found.r, found.g, found.b, found.a];
  };
  // A short hex digit is doubled: 8 becomes 88, which is 136.
  expect(color("#0008")).toEqual([0, 0, 0, 136 / 255]);
  // Channels are rounded to whole numbers: 10% of 255 is 25.5 and gives 26.
  expect(color(" rgb(10% 20% 30% / 50%) ")).toEqual([26, 51, 77, 0.5]);
  expect(color("RGBA(300, -5, 0, 0.25)")).toEqual([255, 0, 0, 0.25]);
  expect(color("color(srgb 1 0.5 0 / 0.2)")).toEqual([255, 128, 0, 0.2]);
  for (const text of ["#12345", "rgb(1 2)", "rgb(a b c)", "red", "color(display-p3 1 0 0)"])
    expect(color(text)).toBeNull();
  // The new alpha multiplies the colour's own: 128 / 255 * 0.5 is 0.251. Text that can't be read
  // comes back unchanged.
  expect([withAlpha("#ffffff80", 0.5), withAlpha("red", 0.5)]).toEqual(["rgba(255, 255, 255, 0.251)", "red"]);
});
