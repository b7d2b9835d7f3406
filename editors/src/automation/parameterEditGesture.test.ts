/*
 * Drives parameterEditGesture against a studio page opened for tests and looks at what reaches the
 * track, the undo history and the warning callback. An edit previews a value under the generation
 * that begin() answers, then commits it, and the write ends some time later, so results are mostly
 * waited for. The tests share one page, one project and one track, so values and undo steps left
 * by one are still there in the next.
 */
import { getAppView } from "@corvane/page/appState";
import { currentHistory } from "@corvane/page/project/core";
import {
  openProject,
  openStudioPage,
  type StudioPage,
  testId,
  testProject,
  testTrack,
} from "@corvane/page/project/core/testing";
import { undoLastChange } from "@corvane/page/project/edit";
import {
  getParameterOverlay,
  parameterInteractionSlice,
  previewParameterInteraction,
} from "@corvane/page/project/read";
import { composeStoreSlices } from "@corvane/page/store";
import { createWheelSwipes } from "@corvane/page/ui";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { parameterEditGesture } from "./parameterEditGesture.ts";

let page: StudioPage;
let unbind: () => void;
const trackId = testId(1);
const track = () => getAppView().entities.tracks.get(trackId);

beforeAll(async () => {
  // Answers a handle but never runs the callback, so nothing that waits for a frame happens in
  // these tests.
  vi.stubGlobal("requestAnimationFrame", () => 1);
  vi.stubGlobal("cancelAnimationFrame", () => {});
  page = await openStudioPage();
  unbind = composeStoreSlices(parameterInteractionSlice).bind();
  await openProject(testProject(testId(810_002), [testTrack(1)], []));
});
afterAll(async () => {
  unbind();
  await page.close();
  vi.unstubAllGlobals();
});

test("the knobs of a track that was never given an instrument can be turned", async () => {
  const device = { domain: "device", trackId } as const;
  const gesture = parameterEditGesture(device, "device");
  const updates = { instrumentSource: { synthPatch: { masterLevel: 0.3 } } };
  // Arguments are evaluated first, so begin() has opened the gesture and its overlay before the
  // preview runs.
  previewParameterInteraction(device, gesture.begin(), updates);
  gesture.commit();
  // commit() gives no promise to await, so the end of the overlay is the sign that the write is
  // over.
  await vi.waitFor(() => expect(getParameterOverlay(device)).toBeUndefined());
  expect(track()?.instrumentSource).toMatchObject(updates.instrumentSource);
});

test("a swipe of the wheel is one step to undo, until something else is done", async () => {
  const mixer = { domain: "mixer", trackId } as const;
  const gesture = parameterEditGesture(mixer, "mixer");
  const turnTo = (pan: number) => {
    previewParameterInteraction(mixer, gesture.begin(), { pan });
    gesture.commit();
  };
  const steps = () => currentHistory()!.undo.length;
  // Steps of earlier tests are still in the history, so only the difference counts.
  const before = steps();
  // Two swipes stand for two controls, although both turn the same pan.
  const [swipe, other] = [createWheelSwipes(), createWheelSwipes()];
  for (let turn = 1; turn <= 5; turn += 1) swipe(turn * 100, () => turnTo(turn / 10));
  expect(steps()).toBe(before + 1);
  // After a pause, by a key, on another control, and on the first again.
  swipe(750, () => turnTo(0.6));
  turnTo(0.7);
  other(800, () => turnTo(0.8));
  swipe(850, () => turnTo(0.9));
  // The first swipe is one step, and 0.6, 0.7, 0.8 and 0.9 are one each. The last comes only 100
  // after 750 on the same swipe, but other edits lie between.
  expect(steps()).toBe(before + 5);
  await undoLastChange();
  await vi.waitFor(() => expect(track()?.pan).toBe(0.8));
  // What has been undone stays so.
  swipe(900, () => turnTo(1));
  // The undo left four steps, and this turn adds a fifth instead of joining the one taken back,
  // though it comes just 50 later.
  expect(steps()).toBe(before + 5);
  // Takes pan from 1 through 0.8, 0.7, 0.6 and 0.5 to its start.
  for (let undo = 0; undo < 5; undo += 1) await undoLastChange();
  await vi.waitFor(() => expect(track()?.pan ?? 0).toBe(0));
});

test("a swipe over a knob of the instrument is one step, too", async () => {
  const device = { domain: "device", trackId } as const;
  const gesture = parameterEditGesture(device, "device");
  const before = currentHistory()!.undo.length;
  const swipe = createWheelSwipes();
  for (let turn = 1; turn <= 4; turn += 1) {
    swipe(turn * 100, () => {
      const instrumentSource = { synthPatch: { masterLevel: 0.5 + turn / 10 } };
      previewParameterInteraction(device, gesture.begin(), { instrumentSource });
      gesture.commit();
    });
    // Some of them come while the last is still being written.
    if (turn % 2 === 0) await vi.waitFor(() => expect(getParameterOverlay(device)).toBeUndefined());
  }
  await vi.waitFor(() => expect(track()?.instrumentSource?.synthPatch?.masterLevel).toBeCloseTo(0.9));
  expect(currentHistory()!.undo.length).toBe(before + 1);
});

test("whoever drags a control hears when the project doesn't take it", async () => {
  const mixer = { domain: "mixer", trackId } as const;
  const warnIfUnsaved = vi.fn();
  const gesture = parameterEditGesture(mixer, "mixer", warnIfUnsaved);
  const drag = (pan: number) => {
    previewParameterInteraction(mixer, gesture.begin(), { pan });
    gesture.commit();
  };

  drag(0.5);
  await vi.waitFor(() => expect(track()?.pan).toBe(0.5));
  const error = { code: "INVALID_REQUEST", message: "Your disk is full, so this couldn’t be saved.", issues: [] };
  const refused = { ok: false, error };
  page.intercept(async (name, _, send) => (name.includes("apply-") ? refused : send()));
  drag(-1);
  // Each call got one promise of a one-element list, so flat() leaves two promises, in the order
  // of the drags.
  expect(await Promise.all(warnIfUnsaved.mock.calls.flat())).toMatchObject([
    ["committed"],
    [{ status: "failed", error: { message: error.message } }],
  ]);
  expect(track()?.pan).toBe(0.5);
  // The page is shared, so the refusal must not outlast this test.
  page.intercept(null);
});
