/*
 * Follows the pointer's gestures in the piano roll from a point on screen to the edit that
 * results. Notes are written as script lines and hit by pixel positions in one shared view; moves
 * and resizes then go through two steps, first taking down how the notes were and then building
 * operations from the pointer's new place. Operations are only compared, not applied to a project.
 * Ids are turned into line numbers and back, so that the expectations stay readable.
 */
import { projectRavoScriptToNotesWithId } from "@corvane/page/project/read";
import { expect, test } from "vitest";
import { buildRowLayout } from "../geometry/rowLayout.ts";
import { noteForPosition } from "./createdNote.ts";
import { dragVelocities } from "./dragVelocities.ts";
import {
  noteAtPosition,
  pulledEdgeAtPosition,
  resizeHandleAtPosition,
  velocityFromY,
  velocityHandleAtPosition,
} from "./hitTesting.ts";
import { buildCopyOperations, buildMoveOperations, takeDragOffsets } from "./moveNotes.ts";
import { beginNoteResize, buildResizeOperations } from "./resizeNotes.ts";
import type { RollView } from "./rollView.ts";
import { noteMarqueeHits, resolveClickSelection, resolveMarqueeSelection, velocityMarqueeHits } from "./selectNotes.ts";

/**
 * Unfolded and not scrolled. In the view below, 16 beats of 10 px fill the right 160 of 210 px, so
 * beat 0 stands at x 50.
 */
const rowLayout = buildRowLayout({ viewportHeight: 1000, scrollY: 0, noteZoom: 1 });
/** 10 px a beat; the highest row, C7, begins at 36. */
const view: RollView = {
  width: 210,
  height: 1000,
  displayedLength: 16,
  scrollX: 0,
  rowLayout,
  velocityLaneHeight: 100,
};
const notesOf = (...lines: string[]) => projectRavoScriptToNotesWithId(lines.join("\n"), "clip");
/**
 * The id holds the line's index, counted from 0, so the order of the lines given to `notesOf`
 * matters.
 */
const idOf = (line: number) => `note:clip:line_${line}`;
const lineOf = (id: string | null | undefined) => (id ? Number(id.split("_")[1]) : null);

test("a point finds the note, its edge or its velocity", () => {
  // The first note covers x 50 to 60, the second 50 to 70 one row below, and the third begins at x
  // 90.
  const notes = notesOf("N: C7 @1:1 → 1", "N: B6 @1:1 → 2 ~127", "N: C6 @2:1 → 1 ~0");
  const noteAt = (x: number, y: number) => lineOf(noteAtPosition({ x, y }, notes, view)?.id);
  // The line between two rows belongs to both.
  expect([noteAt(60, 40), noteAt(60, 52), noteAt(61, 52), noteAt(71, 60), noteAt(60, 950)]).toEqual([
    0,
    0,
    1,
    null,
    null,
  ]);
  const handles = [50, 56, 57, 60, 61].map((x) => resizeHandleAtPosition({ x, y: 40 }, notes[0]!, view));
  expect(handles).toEqual(["left", "left", "right", "right", null]);
  // On a note of 10 px, the select tool leaves the middle free for moving it, while the pencil
  // divides the whole note between its two edges.
  const edgesFor = (tool: "select" | "pencil") =>
    [50, 52, 53, 57, 58, 60, 61].map((x) => pulledEdgeAtPosition({ x, y: 40 }, notes[0]!, view, tool));
  expect(edgesFor("select")).toEqual(["left", "left", null, null, "right", "right", null]);
  expect(edgesFor("pencil")).toEqual(["left", "left", "left", "right", "right", "right", null]);
  // A stem is found up to 8 px from its note's start: 58 reaches the one at 50 and 82 the one at
  // 90, but 59 reaches none.
  const stemAt = (x: number) => lineOf(velocityHandleAtPosition({ x, y: 950 }, notes, view)?.id);
  expect([stemAt(58), stemAt(59), stemAt(82)]).toEqual([0, null, 2]);
  // The lane's outer 4 px on either side already give the full and the lowest velocity, so both
  // can be reached without hitting the very edge.
  expect([900, 904, 950, 996, 1000].map((y) => velocityFromY(y, view))).toEqual([127, 127, 64, 0, 0]);
});

test("clicks and marquees select as their keys say", () => {
  const notes = notesOf("N: C7 @1:1 → 1", "N: C6 @1:2 → 1", "N: C5 @1:2 → 1", "N: C4 @1:3 → 1");
  const click = (selected: number[], anchor: number | null, line: number, keys = {}) => {
    const selection = { selectedNoteIds: selected.map(idOf), anchorId: anchor === null ? null : idOf(anchor) };
    const next = resolveClickSelection(notes, selection, idOf(line), { shiftKey: false, toggleKey: false, ...keys });
    return [next.selectedNoteIds.map(lineOf), lineOf(next.anchorId)];
  };
  expect(click([0, 1], 0, 3)).toEqual([[3], 3]);
  expect(click([3], 3, 1, { shiftKey: true })).toEqual([[1, 2, 3], 3]);
  // Without an anchor the clicked note becomes one, and the range still takes in the note that
  // starts with it.
  expect(click([], null, 1, { shiftKey: true })).toEqual([[1, 2], 1]);
  expect(click([0, 1], 0, 3, { toggleKey: true })).toEqual([[3, 0, 1], 0]);
  // When the anchor itself is taken out, a note that is still selected takes its place.
  expect(click([0, 1], 0, 0, { toggleKey: true })).toEqual([[1], 1]);
  expect(click([0], 0, 0, { toggleKey: true })).toEqual([[], null]);

  const hits = (x: number, width: number, height = 900) =>
    noteMarqueeHits(notes, { x, y: 40, width, height }, view).map(lineOf);
  // Touching an edge isn't enough.
  expect([hits(60, 10), hits(60, 10.1), hits(55, 0, 0)]).toEqual([[1, 2], [1, 2, 3], []]);
  expect(velocityMarqueeHits(notes, { x: 55, y: 900, width: 10, height: 100 }, view).map(lineOf)).toEqual([1, 2]);
  // An id that no longer belongs to a note is dropped when the marquee adds to the selection.
  const selection = { selectedNoteIds: [idOf(3), "gone"], anchorId: idOf(3) };
  expect(resolveMarqueeSelection(notes, selection, [idOf(0)], true).selectedNoteIds.map(lineOf)).toEqual([3, 0]);
  expect(resolveMarqueeSelection(notes, selection, [idOf(0)], false).anchorId).toBe(idOf(0));
});

test("a move keeps the notes' distance from each other and from the grid", () => {
  const notes = notesOf("N: B6 @1:1.3 → 1", "N: G6 @1:1.5 → 1 ~80");
  const move = (from: [number, number], to: [number, number], grid = 0, dragged = [0, 1]) => {
    const offsets = takeDragOffsets(notes, dragged.map(idOf), { time: from[0], pitch: from[1] });
    const moves = buildMoveOperations(offsets, { time: to[0], pitch: to[1] }, grid, rowLayout);
    return { moves, copies: buildCopyOperations(moves, offsets) };
  };
  // Rounded to thousandths, since sums such as 0.1 + 0.2 aren't exact.
  const places = ({ moves }: ReturnType<typeof move>) =>
    moves.map(({ changes }) => [Math.round(changes.startBeats! * 1000) / 1000, changes.pitch]);
  // The way is rounded, not the start; and the earliest note stops at the beginning.
  expect(places(move([0.4, 95], [1.8, 95], 1))).toEqual([
    [1.3, 95],
    [1.5, 91],
  ]);
  // The whole group stops together: the way of -2 is cut to -0.3, where the first note reaches 0,
  // and the second goes from 0.5 to 0.2.
  expect(places(move([2, 95], [0, 95]))).toEqual([
    [0, 95],
    [0.2, 91],
  ]);
  // At the top each note stops by itself: 95 + 3 is held at 96, while 91 goes on to 94.
  expect(places(move([0.4, 91], [0.4, 94]))).toEqual([
    [0.3, 96],
    [0.5, 94],
  ]);
  // Without any movement a copy would lie exactly on its note, so none is made.
  expect(move([1, 95], [1, 95]).copies).toEqual([]);
  expect(move([1, 95], [2, 95], 0, [1]).copies).toEqual([
    { type: "createNote", note: { pitch: 91, startBeats: 1.5, durationBeats: 1, velocity: 80 } },
  ]);

  // A note above the rows isn't pulled into them by a move to the side.
  const high = notesOf("N: C8 @1:1 → 1", "N: C6 @1:1 → 1");
  const offsets = takeDragOffsets(
    high,
    high.map(({ id }) => id),
    { time: 0, pitch: 84 },
  );
  expect(
    buildMoveOperations(offsets, { time: 1, pitch: 84 }, 1, rowLayout).map(({ changes }) => changes.pitch),
  ).toEqual([108, 84]);
});

test("folded, a note moves from one used pitch to the next", () => {
  const notes = notesOf("N: C5 @1:1 → 1", "N: E5 @1:1 → 1", "N: A5 @1:1 → 1");
  const folded = buildRowLayout({ viewportHeight: 400, scrollY: 0, noteZoom: 1, foldedPitches: [72, 76, 81] });
  // Four semitones up lead the first note from 72 to 76. The second would land on 80, which has no
  // row, and goes on to 81.
  const offsets = takeDragOffsets(notes, [idOf(0), idOf(1)], { time: 0, pitch: 72 });
  const moves = buildMoveOperations(offsets, { time: 0, pitch: 76 }, 0, folded);
  expect(moves.map(({ changes }) => changes.pitch)).toEqual([76, 81]);
  expect(
    noteForPosition(
      { x: 75, y: 37 },
      { ...view, rowLayout: folded },
      { quantization: 1, selectedKey: "C", selectedScale: "Major" },
    ),
  ).toEqual({
    pitch: 81,
    startBeats: 2,
    durationBeats: 1,
    velocity: 100,
  });
});

test("a pulled edge takes the selection along, and no note gets too short", () => {
  const notes = notesOf("N: C5 @1:1 → 1", "N: E5 @1:1 → 0.5", "N: A5 @3:1 → 4");
  const pull = (handle: "left" | "right", time: number, grid: number, selected = [0]) => {
    const { originals } = beginNoteResize(idOf(0), notes, selected.map(idOf));
    return buildResizeOperations(idOf(0), handle, originals, time, grid).map(({ changes }) => [
      changes.startBeats,
      Math.round(changes.durationBeats! * 1000) / 1000,
    ]);
  };
  // With a grid of 1, the end at 2.1 is near enough to snap to 2, but 2.3 stays. At 0.4 the note
  // keeps the length of one grid step.
  expect([2.1, 2.3, 0.4].map((time) => pull("right", time, 1)[0]![1])).toEqual([2, 2.3, 1]);
  // The second note reaches the shortest length, 0.25, before the full way of 0.9, and keeps its
  // end at 0.5. The third has room and gets 0.9 shorter.
  expect(pull("left", 0.9, 0, [0, 1, 2])).toEqual([
    [0.9, 0.25],
    [0.25, 0.25],
    [8.9, 3.1],
  ]);
  expect(pull("right", 0.1, 0, [0, 1])).toEqual([
    [undefined, 0.25],
    [undefined, 0.25],
  ]);
  // Pulling a note outside the selection resizes that note alone and asks for it to be selected.
  expect(beginNoteResize(idOf(0), notes, [idOf(1)])).toMatchObject({ selectsNote: true, originals: { size: 1 } });
});

test("velocities are dragged together, or painted one by one", () => {
  const notes = notesOf("N: C5 @1:1 → 1", "N: E5 @2:1 → 1");
  const ids = notes.map(({ id }) => id);
  const drag = {
    start: { mode: "drag", activeNoteId: ids[0]!, y: 950, originalVelocities: new Map([[ids[0]!, 120]]) },
    draggedIds: ids,
    preview: new Map(),
  } as const;
  // From y 950 to 920 the velocity rises from 64 to 105, by 41. 120 + 41 is held at 127; the
  // second note has no velocity on record, so it counts from 64 and gets 105.
  expect([...dragVelocities(drag, { x: 0, y: 920 }, notes, view).preview.values()]).toEqual([127, 105]);
  const paint = { start: { mode: "set", activeNoteId: ids[0]! }, draggedIds: [ids[0]!], preview: new Map() } as const;
  // The second call gets the first one's result, so the first note keeps its 0 while the pointer
  // at x 85 paints the note at x 90.
  const painted = dragVelocities(dragVelocities(paint, { x: 50, y: 996 }, notes, view), { x: 85, y: 904 }, notes, view);
  expect([painted.draggedIds, [...painted.preview.values()]]).toEqual([ids, [0, 127]]);
});
