/*
 * Checks the gathering of wheel events and their effect on the view separately, without real
 * events or animation frames. The second test calls `flushWheelInput` with a made-up container and
 * mocked callbacks, but on the real stores of an opened page. Its steps build on each other: the
 * first zoom changes the stored bars, from which the later pans and the last zoom start.
 */
import { compositionStore } from "@corvane/page/appState";
import { openProject, openStudioPage, testId, testProject, testTrack } from "@corvane/page/project/core/testing";
import { composeStoreSlices } from "@corvane/page/store";
import { transportSlice, transportStore } from "@corvane/playback/host";
import { expect, test, vi } from "vitest";
import {
  accumulateWheelEvent,
  createWheelAccumulator,
  takeWheelAmounts,
} from "../../../timeline/wheel/wheelAccumulator.ts";
import { buildRowLayout } from "../../model/geometry/rowLayout.ts";
import { flushWheelInput } from "./useWheelInput.ts";

const wheel = { deltaX: 0, deltaY: 0, deltaMode: 0, ctrlKey: false, metaKey: false, shiftKey: false };
const still = { panX: 0, panY: 0, zoom: 0, clientX: 0, clientY: 0 };

test("wheel events are gathered by what they mean", () => {
  const gathered = createWheelAccumulator();
  const gather = (event: Partial<typeof wheel>, claimVertical = true) =>
    accumulateWheelEvent(gathered, { ...wheel, clientX: 7, clientY: 8, ...event }, { claimVertical });
  expect([
    gather({ deltaY: 3, deltaMode: 1, shiftKey: true }),
    gather({ deltaX: 2, deltaY: 5, shiftKey: true }),
  ]).toEqual([true, true]);
  gather({ deltaY: -10, ctrlKey: true });
  // The first event's 3 lines count as 48 pixels and go sideways because of Shift. The second has
  // a sideways part of its own, so its 2 and 5 stay on their axes: 48 + 2 = 50.
  expect(takeWheelAmounts(gathered)).toEqual({ panX: 50, panY: 5, zoom: -10, clientX: 7, clientY: 8 });
  // Without the claim on vertical movement, a mainly vertical event is refused, while a tie is
  // still taken.
  expect([gather({ deltaX: 1, deltaY: 5 }, false), gather({ deltaX: 5, deltaY: 5 }, false)]).toEqual([false, true]);
  // Neither the 50 taken before nor the 1 of the refused event is in it.
  expect(takeWheelAmounts(gathered).panX).toBe(5);
});

test("a zoom leaves the beat under the pointer where it is, and playback where it goes", async () => {
  const page = await openStudioPage();
  composeStoreSlices(transportSlice).bind();
  await openProject(testProject(testId(910_001), [testTrack(1)], []));
  const shownBars = () => compositionStore.getState().activeCompositionSettings.displayedBars;
  const [onScrollXChange, setScrollY] = [vi.fn(), vi.fn()];
  const rowLayout = buildRowLayout({ viewportHeight: 400, scrollY: 0, noteZoom: 1 });
  const flush = (amounts: Partial<typeof still>) =>
    flushWheelInput(
      { ...still, ...amounts },
      { left: 100, width: 850, height: 400 },
      { rowLayout, velocityLaneHeight: 0, scrollX: 8, totalLength: 64, onScrollXChange, setScrollY },
    );

  const before = shownBars() * 4;
  flush({ zoom: -100, panX: 50, clientX: 550 });
  const [scrollX, shown] = onScrollXChange.mock.lastCall!;
  expect(shown).toBeCloseTo(before * 0.705, 2);
  // 550 is the middle of the grid, which reaches from 150 to 950, so half of the shown length lies
  // left of the pointer.
  expect(scrollX + shown / 2).toBeCloseTo(8 + before / 2);
  // The `panX` of 50 that came with the zoom has caused no second call.
  expect(onScrollXChange).toHaveBeenCalledTimes(1);

  // 800 pixels are the whole grid, so the view moves on by all that it shows.
  flush({ panX: 800 });
  expect(onScrollXChange.mock.lastCall![0]).toBeCloseTo(8 + shown);
  flush({ panY: 5000, panX: 1 });
  // Down to the lowest row, above what is left of the velocity lane.
  expect(setScrollY.mock.lastCall![0](0)).toBe(85 * 16 - (400 - 36 - 20));

  transportStore.getState().setFollowPlayback(true);
  transportStore.setState({ isPlaying: true });
  // Forgets the earlier calls, so that the empty list below speaks of this zoom alone.
  onScrollXChange.mockClear();
  flush({ zoom: 100, clientX: 550 });
  expect([shownBars() * 4, onScrollXChange.mock.calls]).toEqual([expect.closeTo(before), []]);
  await page.close();
});
