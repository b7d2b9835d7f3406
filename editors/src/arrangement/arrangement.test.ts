/*
 * Checks the helpers behind the arrangement's drawing and audio editing without a browser, mostly
 * by feeding in small numbers and comparing exact results. The outline cache is exercised through
 * a fake desktop bridge, and text fitting through a fake canvas, both placed on globals and
 * cleared after each test. The cache itself is module state that outlives a single call, so the
 * steps of its test build on one another and their order matters. The remaining tests cover
 * outline cutting, zoom arithmetic, note thumbnails and the preview of a panel's edit, and share
 * nothing.
 */
import { entityVersion } from "@corvane/project-ops";
import { testClip, uuid } from "@corvane/project-ops/testing/project.ts";
import { afterEach, expect, test, vi } from "vitest";
import { voicePeaks } from "../pianoRoll/testing/song.ts";
import {
  type ClipView,
  formatZoomLabel,
  horizontalWheelPixels,
  isInView,
  nextZoomStep,
  panFromWheel,
  pixelsToSeconds,
  secondsToPixels,
  zoomAnchorSeconds,
  zoomAroundAnchor,
  zoomFromWheel,
} from "./audioEditor/clipView.ts";
import { buildAudioClipEditPreview } from "./clips/audioClipEdit.ts";
import { isDrawnAlike } from "./clips/clipPicture.ts";
import { fitText } from "./clips/fitText.ts";
import { ARRANGEMENT_THUMBNAIL, layoutNoteThumbnail } from "./clips/layoutNoteThumbnail.ts";
import { waveformInset, waveformPath } from "./waveform/drawWaveform.ts";
import { cachedPeakEntry, loadPeakCacheEntry, parsePeakCacheEntry } from "./waveform/peakCache.ts";
import { resamplePeaks, slicePeaksForRange } from "./waveform/peaks.ts";

// Without this, the fake bridge and the fake document would leak into later tests. The cache test
// itself begins by expecting the answer that is given when there is no bridge.
afterEach(() => {
  vi.unstubAllGlobals();
  globalThis.corvaneDesktop = undefined;
});

test("the outline of a sound is read once, and the one stored first goes first", async () => {
  const entry = (contentHash: string) => ({ ...voicePeaks(4), contentHash });
  // The hash chooses the outcome: no entry, a refusal with an empty message, an exception, an
  // entry that carries another hash, or a proper one.
  const readPeakCache = vi.fn(async ({ contentHash }: { contentHash: string }) => {
    if (contentHash === "gone") return { ok: true, entry: null };
    if (contentHash === "failed") return { ok: false, error: "" };
    if (contentHash === "thrown") throw new Error("The file can't be read");
    return { ok: true, entry: entry(contentHash === "foreign" ? "other" : contentHash) };
  });
  const desktopOnly = { ok: false, error: "Peak cache is only available in the desktop app" };
  expect(await loadPeakCacheEntry("a")).toEqual(desktopOnly);
  globalThis.corvaneDesktop = { audioImport: { readPeakCache } } as never;

  // Two loads at the same time share one read, and both callers get the very same object.
  const both = await Promise.all([loadPeakCacheEntry("a"), loadPeakCacheEntry("a")]);
  expect([both[0] === both[1], readPeakCache.mock.calls.length]).toEqual([true, 1]);
  // With "a", these 31 make 32 entries. Loading "a" again adds no read, so the count stays at 32.
  // "last" is the 33rd and pushes out "a" although it was used just before, while "0" stays: age
  // counts, not use.
  for (let index = 0; index < 31; index++) await loadPeakCacheEntry(`${index}`);
  await loadPeakCacheEntry("a");
  expect(readPeakCache).toHaveBeenCalledTimes(32);
  await loadPeakCacheEntry("last");
  expect([cachedPeakEntry("a"), cachedPeakEntry("0")?.contentHash]).toEqual([undefined, "0"]);

  // An empty message is replaced by a general one, a thrown error keeps its own, and an entry with
  // a foreign hash is refused.
  const errors = ["failed", "thrown", "foreign"].map(loadPeakCacheEntry);
  expect((await Promise.all(errors)).map((result) => !result.ok && result.error)).toEqual([
    "Failed to read peak cache",
    "The file can't be read",
    "Peak cache entry hash mismatch",
  ]);
  // That there is no entry isn't remembered, so both rounds read again: 33 reads before, 3 for the
  // errors and 2 here make 38.
  for (let time = 0; time < 2; time++) expect(await loadPeakCacheEntry("gone")).toEqual({ ok: true, entry: null });
  expect(readPeakCache).toHaveBeenCalledTimes(38);
});

test("a clip is drawn anew for what can be seen of it, and not for another version", () => {
  const clip = testClip(1, { ravoscript: "N: C4 @1:1 → 1" });
  // Version, time stamp, asset and audio state may differ without a new drawing; the name, place,
  // length and notes below may not.
  const stored = { ...clip, version: entityVersion(2), updatedAt: "2026-01-01", asset: null, audioState: null };
  expect(isDrawnAlike(clip, stored)).toBe(true);
  for (const change of [{ name: "Verse" }, { startBeat: 9 }, { lengthBeats: 9 }, { ravoscript: "" }]) {
    expect(isDrawnAlike(clip, { ...clip, ...change })).toBe(false);
  }
});

test("only a whole outline of this version counts", () => {
  const entry = voicePeaks(4);
  // An unknown field is dropped from the result, and doesn't make the entry invalid.
  expect(parsePeakCacheEntry({ ...entry, path: "secret" })).toEqual(entry);
  const bad = [{ version: 2 }, { min: [] }, { max: [1] }, { frameCount: "4" }, { contentHash: undefined }];
  for (const fields of bad) expect(parsePeakCacheEntry({ ...entry, ...fields })).toBeNull();
});

test("peaks are cut and brought to the width of the picture", () => {
  const peaks = { min: [-1, -2, -3, -4], max: [1, 2, 3, 4] };
  const slice = (start: number, length: number) => slicePeaksForRange(peaks, 8, start, length).max;
  // Four peaks over a length of 8 cover 2 each. A tiny range still gives the peak it lies in, one
  // that reaches too far is cut at the end, one that begins at the end is empty, and a negative
  // start counts as 0.
  expect([slice(2, 2), slice(7.99, 0.001), slice(6, 99), slice(8, 1), slice(-2, 1)]).toEqual([[2], [4], [4], [], [1]]);
  // Narrowing keeps the extremes, so pairs become the lowest minimum and the highest maximum.
  expect(resamplePeaks(peaks, 2)).toEqual({ min: [-2, -4], max: [2, 4] });
  // Widening interpolates: 7 columns over 3 gaps step by half a peak.
  expect(resamplePeaks(peaks, 7).max).toEqual([1, 1.5, 2, 2.5, 3, 3.5, 4]);
  // The outline touches the centre, although no sample did.
  expect(resamplePeaks({ min: [0.2, 0.3], max: [0.4, 0.5] }, 1)).toEqual({ min: [0], max: [0.5] });
  // The inset grows with the width up to 8 pixels a side, as in 1000 - 2 × 8 = 984, and leaves a
  // single column alone.
  expect([waveformInset(1), waveformInset(20), waveformInset(1000)]).toEqual([
    { startX: 0, columnCount: 1 },
    { startX: 1, columnCount: 18 },
    { startX: 8, columnCount: 984 },
  ]);
  // A clip's picture has none: what is heard at a bar stands below its line.
  const xs = waveformPath(peaks, 1000, 20, 50)
    .match(/\d+(?= )/g)!
    .map(Number);
  expect([Math.min(...xs), Math.max(...xs)]).toEqual([50, 1050]);
});

test("the audio editor zooms around what is pointed at", () => {
  expect([3, 7.97, Number.NaN].map(formatZoomLabel)).toEqual(["3.0×", "8×", "1×"]);
  expect([nextZoomStep(3, "in"), nextZoomStep(3, "out"), nextZoomStep(16, "in")]).toEqual([4, 2, 16]);
  expect(zoomFromWheel(1, -1000)).toBeCloseTo(2.316, 3);
  const view: ClipView = { assetSeconds: 10, zoom: 1, viewStart: 0 };
  // Zoom 2 shows 5 of the 10 seconds. An anchor at 5 stood in the middle and stays there, so the
  // view begins at 2.5.
  expect([0, 5, 10].map((anchor) => zoomAroundAnchor(view, 2, anchor).viewStart)).toEqual([0, 2.5, 5]);

  const zoomed = { ...view, zoom: 2, viewStart: 4 };
  const [overview, viewport] = [0, 40].map((top) => ({ left: 100, top, width: 200, height: 32 })) as never[];
  const anchor = (clientX: number, clientY: number) =>
    zoomAnchorSeconds({ pointer: { clientX, clientY }, overview: overview!, viewport: viewport! }, zoomed);
  // The view shows seconds 4 to 9. A quarter of the way along the overview is 2.5 of 10 seconds;
  // along the viewport it is 4 + 1.25. A pointer far to the right counts as the view's end.
  expect([anchor(150, 10), anchor(150, 50), anchor(900, 50)]).toEqual([2.5, 5.25, 9]);
  // 100 of 500 pixels are a fifth of the 5 visible seconds, so the view moves from 4 to 5. The
  // other way it stops at 0.
  expect([panFromWheel(zoomed, 100, 500), panFromWheel(zoomed, -1e4, 500)]).toEqual([5, 0]);
  expect([secondsToPixels(5, 4, 5, 200), pixelsToSeconds(-9, 4, 5, 200)]).toEqual([40, 4]);
  // Start and length add up to the file's end only within floating-point rounding, so the edge at
  // 800 pixels must count as in view even if it lands a hair outside.
  const [start, length, file] = [2.3286115201496598, 8.523814783705216, 10.852426303854875];
  expect(isInView(secondsToPixels(start + length, 0, file, 800), 800)).toBe(true);
  // Mode 1 counts in lines, and 2 lines become 32 pixels. Without Shift, a purely vertical wheel
  // gives nothing sideways.
  const wheel = { deltaX: 0, deltaY: 2, deltaMode: 1, shiftKey: true };
  expect([horizontalWheelPixels(wheel), horizontalWheelPixels({ ...wheel, shiftKey: false })]).toEqual([32, 0]);
});

test("a clip's picture cuts its notes to the window and shows how hard they are", () => {
  const note = (pitch: number, startBeats: number, durationBeats: number, velocity = 127) => ({
    pitch,
    startBeats,
    durationBeats,
    velocity,
  });
  // The first note is cut to beats 0 to 1, which gives 10 pixels. The second has only 0.1 pixels
  // left before the window ends and is widened to 1.5. The third begins where the window ends, and
  // is left out.
  const boxes = layoutNoteThumbnail([note(60, -1, 2), note(72, 3.99, 9, 0), note(60, 4, 1)], {
    ...ARRANGEMENT_THUMBNAIL,
    pixelsPerBeat: 10,
    timeRange: { start: 0, end: 4 },
    velocityOpacityRange: { min: 0.4, max: 1 },
  });
  expect(boxes.map(({ x, y, width, opacity }) => [Math.round(x), Math.round(y), width, opacity])).toEqual([
    [4, 48, 10, 1],
    [44, 4, 1.5, 0.4],
  ]);
  expect(layoutNoteThumbnail([], ARRANGEMENT_THUMBNAIL)).toEqual([]);
});

test("a clip's name is cut to its room, and never through an emoji", () => {
  // Width equals the number of UTF-16 units, so the drum counts 2 and the whole name 12. At 7, a
  // cut would fall between its two halves, and the whole emoji goes instead.
  const context = { measureText: ({ length }: string) => ({ width: length }) };
  vi.stubGlobal("document", { createElement: () => ({ getContext: () => context }) });
  const fitted = [12, 9, 8, 7].map((width) => fitText("Drum 🥁 loop", width, "10px"));
  expect(fitted).toEqual(["Drum 🥁 loop", "Drum 🥁 …", "Drum 🥁…", "Drum …"]);
});

test("a panel's edit is one change of its own clip", () => {
  const audioState = { sourceStartSeconds: 1 } as never;
  const clip = testClip(1, { audioState });
  const edit = (clipId = clip.id) => ({ type: "clip.update", clipId, patch: { startBeat: 2 } }) as const;
  // The patch holds just the start; length and audio state come from the clip.
  expect(buildAudioClipEditPreview(clip, [edit()])).toEqual({ startBeat: 2, lengthBeats: 4, audioState });
  expect(() => buildAudioClipEditPreview(clip, [edit(), edit()])).toThrow("require exactly one clip update operation");
  expect(() => buildAudioClipEditPreview(clip, [edit(uuid("c", 2))])).toThrow("did not target the selected clip");
  expect(() => buildAudioClipEditPreview(testClip(1), [edit()])).toThrow("Audio clip preview requires audio state");
});
