/*
 * Checks the arrangement's layout arithmetic on plain numbers, without rendering anything. One set
 * of three rows, laid out once, serves the tests of row positions, row lookup and dropping. The
 * tests of time share a place in a song of 200 beats and vary its zoom and scroll.
 */
import { describe, expect, test } from "vitest";
import { laneWindow } from "../scroll/laneLayers.ts";
import { fillRowSlots } from "../scroll/rowSlots.ts";
import { layoutPages } from "../scroll/useLaneLayout.ts";
import { trackListWidth } from "../view/useTrackListWidth.ts";
import { locateArrangementDropPoint } from "./locateDropPoint.ts";
import { newClipLengthBeats } from "./newClipLength.ts";
import { computeRenderWindow } from "./renderWindow.ts";
import {
  applyArrangementZoom,
  computeArrangementContentEnd,
  computeNavigationLimitBeats,
  panArrangementScrollX,
} from "./timelineView.ts";
import { findRowIndexAt, layOutTrackRows, resizedTrackHeight } from "./trackRows.ts";
import { computeVisibleRowWindow, visibleRowIndexes } from "./visibleRows.ts";

/**
 * Each row gets its height another way: "one" from the default, "two" from the stored heights,
 * "three" from the resize in progress. Only "three" has its automation hidden.
 */
const rows = layOutTrackRows({
  trackIds: ["one", "two", "three"],
  heights: { two: 100 },
  resized: { trackIds: ["three"], height: 80 },
  verticalZoom: 0.5,
  automationVisibility: { three: false },
  automationLaneCount: () => 1,
});

test("views too narrow for the numbers of their bars share a page of the ruler", () => {
  const layout = { startBeat: 64, lengthBeats: 128, pixelsPerBeat: 2.5 };
  // The page is 192 beats at 2.5 pixels each, so 480 wide, and covers the whole layout from 64 to
  // 192.
  expect(layoutPages(layout, 160)).toEqual([{ startBeat: 0, lengthBeats: 192, width: 480 }]);
  // Here a view is 800 / 12.5 = 64 beats. When the layout moves on by one view, 192 and 128 stay
  // at their positions in the list, and 256 takes over that of 64.
  const starts = (startBeat: number) =>
    layoutPages({ ...layout, startBeat, pixelsPerBeat: 12.5 }, 800).map((page) => page.startBeat);
  // A page keeps its place for as long as it is there.
  expect([starts(64), starts(128)]).toEqual([
    [192, 64, 128],
    [192, 256, 128],
  ]);
});

describe("rows", () => {
  test("that come take the place of rows that have left, unless somebody has touched these", () => {
    const slots = ["one", "two", "three", "gone"].map((trackId, number) => ({
      id: number,
      trackId,
      isTouched: trackId === "one",
    }));
    const isThere = (trackId: string) => trackId !== "gone";
    // Slot 0 is touched and no longer wanted, so it is dropped, not reused. Slot 2 keeps "three";
    // slots 1 and 3 take the new rows.
    const filled = fillRowSlots(slots, ["three", "four", "five"], isThere);
    expect(filled.map((slot) => [slot.id, slot.trackId])).toEqual([
      [1, "four"],
      [2, "three"],
      [3, "five"],
    ]);
    // "five" is no longer wanted but still exists, so its slot stays and the very same array comes
    // back. Once the track is gone, the slot goes too.
    expect(fillRowSlots(filled, ["three", "four"], isThere)).toBe(filled);
    expect(fillRowSlots(filled, ["three", "four"], (trackId) => trackId !== "five")).toHaveLength(2);
  });

  test("lie under each other with their automation", () => {
    // At half zoom the clip lanes are 32, 50 and 40 high. The first two rows add 88 for one
    // automation lane and the row for adding another.
    expect(rows.map(({ top, clipLaneHeight, height }) => [top, clipLaneHeight, height])).toEqual([
      [0, 32, 120],
      [120, 50, 138],
      [258, 40, 40],
    ]);
  });

  // A row's bottom edge belongs to the next row: 119 is still in the first, 120 in the second. The
  // rows end at 298, so 500 gives the last.
  test.each([
    [-3, 0],
    [119, 0],
    [120, 1],
    [500, 2],
  ])("are found at %d", (y, index) => expect(findRowIndexAt(rows, y)).toBe(index));

  test("are rendered in view, and where they must stay", () => {
    const many = Array.from({ length: 100 }, (_, index) => ({ top: index * 64, bottom: index * 64 + 64 }));
    const window = computeVisibleRowWindow(many, 1280, 320);
    // Rows 20 to 24 are in view, and eight more are kept on either side. `endIndex` is inclusive.
    expect(window).toEqual({ startIndex: 12, endIndex: 32 });
    // -1 stands for no row and is left out, 2 isn't listed twice, and 9 stays although it is
    // outside the window.
    expect(visibleRowIndexes({ startIndex: 1, endIndex: 2 }, [-1, 2, 9])).toEqual([1, 2, 9]);
    expect(visibleRowIndexes(computeVisibleRowWindow([], 0, 100), [])).toEqual([]);
  });

  test("follow the pointer when they are resized", () => {
    // The edge moves from 128 to 158 pixels on screen, which is 79 at zoom 2. The next case runs
    // into the greatest height.
    expect(resizedTrackHeight(64, 30, 2)).toBe(79);
    expect(resizedTrackHeight(64, 900, 1)).toBe(180);
  });

  test("take what is dropped on them; below the last one there is none", () => {
    const place = { clientX: 153, lanesLeft: 100, bodyTop: 36, bodyScrollTop: 10, scrollX: 8, pixelsPerBeat: 10 };
    // The pointer is at 150 - 36 + 10 = 124, in the second row, and 53 pixels into the lanes: 8 +
    // 5.3 beats, which gives 13.
    expect(locateArrangementDropPoint({ ...place, clientY: 150, quantization: 0, rows })).toEqual({
      trackIndex: 1,
      beat: 13,
    });
    expect(locateArrangementDropPoint({ ...place, clientY: 400, quantization: 4, rows }).trackIndex).toBeNull();
  });
});

describe("time", () => {
  const place = { zoomBars: 8, scrollX: 16, contentEndBeats: 200, timeSignature: "4/4" };

  test("keeps the beat under the pointer when it is zoomed, and ends half a view after the song", () => {
    expect(applyArrangementZoom({ ...place, nextZoomBars: 4, anchorRatio: 0.5 }).scrollX).toBe(24);
    expect(applyArrangementZoom({ ...place, nextZoomBars: 8 }).barsChanged).toBe(false);
    // 16 beats across 640 pixels make 30 pixels 0.75 beats.
    expect(panArrangementScrollX({ ...place, zoomBars: 4, panPixels: 30, viewportWidth: 640 })).toBe(16.75);
    // The limit is 200 + 16 = 216 beats; less the view of 32, that leaves 184.
    expect(panArrangementScrollX({ ...place, panPixels: 1e6, viewportWidth: 640 })).toBe(184);
    const empty = { compositionEndBeats: 0, loopEndBeats: Number.NaN, clips: [], automationLanes: [] };
    expect(computeNavigationLimitBeats(computeArrangementContentEnd(empty), 16)).toBe(16);
  });

  test("is laid out in pages of a view", () => {
    // The first page has no neighbour before it, so only two are laid out. Scroll 40 is in the
    // third page, and the window starts with the second.
    expect(computeRenderWindow(0, 16)).toEqual({ startBeat: 0, lengthBeats: 32 });
    expect(computeRenderWindow(40, 16)).toEqual({ startBeat: 16, lengthBeats: 48 });
  });

  test("is laid out in every lane before it comes into view", () => {
    for (let index = 0; index < 20; index++) {
      for (let scrollX = 0; scrollX < 100; scrollX += 0.7) {
        const { startBeat, lengthBeats } = laneWindow(scrollX, 18, index);
        // A sixth of the view, 3 of 18 beats, must be ready on both sides at every scroll. The
        // tolerance absorbs rounding from the steps of 0.7.
        expect(startBeat).toBeLessThanOrEqual(Math.max(0, scrollX - 3) + 1e-9);
        expect(startBeat + lengthBeats).toBeGreaterThanOrEqual(scrollX + 21 - 1e-9);
      }
    }
  });

  test("gives a new clip the length that the user has chosen", () => {
    const lengthOf = (defaultEmptyClipBars: number) =>
      newClipLengthBeats({ defaultEmptyClipBars, timeSignature: "3/4" });
    // With 3 beats to a bar: 0 falls back to 4 bars, 2 is taken as it is, and 20 is cut to 16.
    expect([0, 2, 20].map(lengthOf)).toEqual([12, 6, 48]);
  });
});

test("the track list leaves room for the lanes, but stays usable", () => {
  expect([trackListWidth(undefined, 1000), trackListWidth(600, 500), trackListWidth(900, 2000)]).toEqual([
    248, 364, 520,
  ]);
  // The least width wins even where it exceeds the whole space.
  expect(trackListWidth(100, 200)).toBe(216);
});
