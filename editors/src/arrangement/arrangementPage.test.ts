// The arrangement is scrolled, zoomed and edited in the real browser, over the real project store.
import type { AppView, reportPlaybackAssets, selectionStore, shellStore } from "@corvane/page/appState";
import type { sessionStore } from "@corvane/page/session";
import type { transportStore } from "@corvane/playback/host";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { createAutomationLane, deleteAutomationLane } from "../automation/laneOperations.ts";
import { songProject } from "../pianoRoll/testing/song.ts";
import type { recordingStore } from "../recording/recordingSlice.ts";
import type { arrangementLayoutStore, arrangementStore } from "./index.ts";
import type { scrollArrangementTo } from "./scroll/saveScroll.ts";
import { missSounds } from "./testing/missSounds.ts";
import { type ArrangementPages, openArrangementPages } from "./testing/openArrangementPage.ts";

/**
 * Pads the number to the last 12 digits, so that short numbers name projects, tracks, clips and
 * lanes and still have the form of a UUID.
 */
const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;
const [BASS, VOCALS] = [id(2), id(3)];
/** 800 pixels of lanes show 16 bars. */
const [LANES_LEFT, BEAT, HEADER, ROW] = [256, 12.5, 36, 64];

/**
 * This is a type only: the object lives in the page, so it can be used just inside callbacks that
 * are given to evaluate. Those run in the browser and can't see variables of this file, which is
 * why ids and numbers are handed over as arguments.
 */
declare const probe: {
  readonly notices: string[];
  readonly menus: unknown[];
  view(): AppView;
  readonly selection: typeof selectionStore;
  readonly shell: typeof shellStore;
  readonly transport: typeof transportStore;
  readonly recording: typeof recordingStore;
  readonly arrangement: typeof arrangementStore;
  readonly scrollTo: typeof scrollArrangementTo;
  readonly layouts: typeof arrangementLayoutStore;
  readonly session: typeof sessionStore;
  readonly reportPlaybackAssets: typeof reportPlaybackAssets;
  createTrack(): Promise<unknown>;
  deleteClip(clipId: string): Promise<unknown>;
  writeClipScript(clipId: string, script: string): Promise<unknown>;
  undo(): Promise<void>;
  redo(): Promise<void>;
  press(id: "edit.copy" | "edit.paste" | "edit.delete"): Promise<unknown>;
  readonly createAutomationLane: typeof createAutomationLane;
  readonly deleteAutomationLane: typeof deleteAutomationLane;
};

/** The bass has room for a new clip at its beginning, its last clip begins behind its notes, and one groove is short. */
function song() {
  const project = songProject(id(1));
  // These fields are spread over the clip with the same id. For the other clips the lookup gives
  // undefined, and spreading that adds nothing.
  const changes: Record<string, object> = { [id(204)]: { contentOffsetBeats: 32 }, [id(103)]: { lengthBeats: 8 } };
  const clips = project.clips.filter((clip) => clip.id !== id(202));
  return { ...project, clips: clips.map((clip) => ({ ...clip, ...changes[clip.id] })) };
}

/**
 * Nearly all tests share this one page and run in order. What one leaves behind, such as zoom,
 * scroll, clips or the selection, is what the next one finds, so a test that changes the view
 * often puts it back at its end.
 */
let pages: ArrangementPages;
let page: Page;
// Below the header, 260 pixels leave 224 for the lanes, which is three and a half rows of 64.
// Several expected scroll positions further down follow from this.
beforeAll(async () => {
  pages = await openArrangementPages();
  page = await pages.open(song(), { size: { width: LANES_LEFT + 800, height: 260 } });
  await isLaidOut();
});
// If opening the pages failed, there is nothing to close, and the first error should stay the one
// that is reported.
afterAll(() => pages?.close());

/**
 * Holds for a view of 16 bars that begins at beat 0: beat 16 lies at 256 + 16 × 12.5 = 456. In a
 * scrolled or zoomed view the same call is just a place on the screen, and tests pass it the
 * distance from the left edge in units of 12.5 pixels.
 */
const x = (beat: number) => LANES_LEFT + beat * BEAT;
/**
 * Points 40 pixels into a row of normal height, so row 1 gives 36 + 64 + 40 = 140. It presumes
 * that the rows aren't scrolled and that those above have their normal height.
 */
const y = (row: number) => HEADER + row * ROW + 40;
/**
 * A copy from the moment of the call, which doesn't follow the store. Tests that wait for a scroll
 * or zoom to be stored therefore poll it.
 */
const viewport = () => page.evaluate(() => ({ ...probe.arrangement.getState() }));
const activeClipId = () => page.evaluate(() => probe.selection.getState().activeClipId);
const startPosition = () => page.evaluate(() => probe.transport.getState().playbackStartPosition);
/**
 * Waits for the clip to exist in the page, and gives undefined when it is there but has no visible
 * box.
 */
const clipLeft = async (clipId: string) => (await page.locator(`[data-clip-id="${clipId}"]`).boundingBox())?.x;
/**
 * Creates the lane in the project and then unfolds the automation of its track. An unfolded lane
 * pushes the rows below it down, so tests hide it again at their end to keep the positions from
 * y() valid for the next ones.
 */
const showLane = (lane: { laneId: string; trackId: string; param?: "volume" | "pan" }) =>
  page.evaluate(async ({ laneId, trackId, param = "volume" }) => {
    const { projectId } = probe.view();
    const target = { kind: "track", trackId, param } as const;
    await probe.createAutomationLane({ projectId, laneId, target, playheadBeat: 8, staticValue: 0 });
    probe.layouts.getState().setTrackAutomationVisible(projectId, trackId, true);
  }, lane);
/** The first lanes are there before the track list has its width. */
const isLaidOut = () => vi.waitFor(async () => expect(await clipLeft(id(102))).toBe(x(16)));

test("a clip says so while its sound isn't here", async () => {
  const texts = page.locator(".clip-empty");
  // Clips without an asset give an empty list here, which flatMap drops, so just the clips with a
  // sound remain.
  const assetIds = await page.evaluate(() =>
    [...probe.view().entities.clips.values()].flatMap(({ asset }) => asset?.assetId ?? []),
  );
  await missSounds(page, [
    { assetId: assetIds[0]!, remoteState: "available" },
    { assetId: assetIds[1]!, remoteState: "missing" },
  ]);
  await expect.poll(() => texts.allTextContents()).toEqual(["Not here yet", "Sound missing"]);
  // Once the sound is given up, no clip may go on promising that it will come: "Not here yet" is
  // gone, and a single "Sound missing" is left.
  await missSounds(page, [{ assetId: assetIds[0]!, remoteState: "available", isGivenUp: true }]);
  await expect.poll(() => texts.allTextContents()).toEqual(["Sound missing"]);
  // The clips lose their texts after the missing sounds are emptied on the playback side as well
  // and playback reports nothing omitted. The following tests then start from clips without such a
  // text.
  await missSounds(page, [], "playback");
  await page.evaluate(() =>
    probe.reportPlaybackAssets({ projectId: "", omittedAssetIds: [], overCapacityAssetIds: [] }),
  );
  await expect.poll(() => texts.count()).toBe(0);
});

test("a clip that shows none of its notes says so", async () => {
  // The one clip meant is id(204), whose content offset of 32 beats was set in song() so that its
  // window lies behind its notes. An exact list also proves that no other clip in view carries the
  // label.
  await expect.poll(() => page.locator(".clip-label").allTextContents()).toEqual(["Empty"]);
});

test("a key that is pressed while a clip or track is held doesn't mean the clip that was chosen before", async () => {
  const title = (clipId: string) => page.locator(`[data-clip-id="${clipId}"] .clip-title-button`);
  // Success and refusal both come back as text, so a refused key can be compared by its message
  // and doesn't end the test with an exception.
  const press = (key: Parameters<typeof probe.press>[0]) =>
    page.evaluate((name) => probe.press(name).then(String, String), key);
  const clips = () => page.evaluate(() => [...probe.view().entities.clips.keys()]);
  const before = await clips();
  // Copying this clip first gives the held keys something old that they could mistakenly act on.
  await title(id(102)).click();
  await press("edit.copy");
  for (const held of [page.getByRole("button", { name: "Bass", exact: true }), title(id(203))]) {
    await held.hover();
    await page.mouse.down();
    for (const key of ["edit.delete", "edit.copy"] as const) {
      expect(await press(key)).toContain("Let go of the mouse button first.");
    }
    await page.mouse.up();
    // The copy that was refused while the button was down has also emptied what was copied before.
    // A paste therefore brings back nothing, and not the clip id(102).
    expect(await press("edit.paste")).toContain("Nothing was copied last.");
    expect(await clips()).toEqual(before);
  }
  // Letting go of the held title has chosen that clip, so now the same key is accepted and removes
  // exactly this one.
  await expect.poll(activeClipId).toBe(id(203));
  await press("edit.delete");
  await expect.poll(clips).toEqual(before.filter((clipId) => clipId !== id(203)));
  // Later tests click and drag id(203), so it has to be back before they start.
  await page.evaluate(() => probe.undo());
  await expect.poll(async () => (await clips()).length).toBe(before.length);
});

test("a double click on an empty lane makes a clip on the grid and opens it", async () => {
  // Reads the project's working generation, which changes when the store takes an edit. Comparing
  // it with the value from before tells when the new clip is really stored, and not just shown.
  const storedGeneration = () =>
    page.evaluate(() => {
      const { projectId, workingGenerationByProject } = probe.view();
      return workingGenerationByProject.get(projectId);
    });
  const before = await storedGeneration();
  // A drag right after a click is none.
  await page.mouse.click(x(5.3), y(1));
  // Press and release carry a click count of 2, as the second half of a double click would, but
  // the pointer travels from beat 5.3 to 9 in between. That must not count as a double click.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.move(x(9), y(1), { steps: 2 });
  await page.mouse.up({ clickCount: 2 });
  await page.mouse.dblclick(x(5.3), y(1));
  // The clip is shown before the store has taken it.
  await expect.poll(storedGeneration).not.toBe(before);
  const [clip, cursor] = await page.evaluate(() => {
    const { activeClipId, arrangementCursor } = probe.selection.getState();
    return [probe.view().entities.clips.get(activeClipId!), arrangementCursor];
  });
  // The click at beat 5.3 lands on the grid at 5, and the new clip is 16 beats long. The cursor
  // goes to the same track and beat. The clip stays in the song, and the test of the far zoom
  // drags it.
  expect(clip).toMatchObject({ trackId: BASS, startBeat: 5, lengthBeats: 16 });
  expect(cursor).toMatchObject({ trackId: BASS, beat: 5 });
});

test("playback starts at a clip that is clicked, also when it was chosen before and the start marked elsewhere", async () => {
  const clip = page.locator(`[data-clip-id="${id(102)}"]`);
  // In the second round the clip is already chosen, so clicking it changes nothing in the
  // selection. The start must still return from beat 8 to beat 16, where the clip begins.
  for (const elsewhere of [4, 8]) {
    await page.mouse.click(x(elsewhere), 30);
    expect(await startPosition()).toBe(elsewhere);
    await clip.click();
    expect(await startPosition()).toBe(16);
  }
  // The next test expects no start after a click that mustn't set one, so both the position and
  // what would be restored are cleared.
  await page.evaluate(() => probe.transport.setState({ playbackStartPosition: null, playbackStartRestore: null }));
});

test("the strip below the ruler sets where playback starts, and takes it away again", async () => {
  // At height 12 the click falls on the ruler itself, which leaves the start alone. At height 30
  // it falls on the strip below, which sets it.
  await page.mouse.click(x(8), 12);
  expect(await startPosition()).toBeNull();
  await page.mouse.click(x(8), 30);
  expect(await startPosition()).toBe(8);
  // Beat 8.1 is drawn to 8, where the start already is. A click on the same place takes it away,
  // so the pointer needn't hit the exact pixel.
  await page.mouse.click(x(8.1), 30);
  expect(await startPosition()).toBeNull();
});

test("the ruler's menu means the chosen track where it was clicked, and not the cursor", async () => {
  await page.mouse.click(x(8), 12, { button: "right" });
  const [menu, trackId] = await page.evaluate(() => [probe.menus.at(-1), probe.selection.getState().trackId]);
  // The comparison is exact: the menu gets the track from the selection and the beat under the
  // pointer, and no further field such as a clip.
  expect(menu).toEqual({ trackId, beat: 8 });
});

test("far out, a click means a bar, and not a beat beside its line", async () => {
  // The zoom is given as the number of bars in view. At 64 bars a beat is 12.5 / 4 = 3.125 pixels
  // wide, so beat 16 appears where beat 4 does at 16 bars, which is what the check against x(4)
  // says.
  const zoom = (arrangementZoomBars: number) =>
    page.evaluate(
      (bars) => probe.arrangement.getState().setArrangementViewport({ arrangementZoomBars: bars }),
      arrangementZoomBars,
    );
  const cursorBeat = () => page.evaluate(() => probe.selection.getState().arrangementCursor?.beat);
  await zoom(64);
  await expect.poll(() => clipLeft(id(102))).toBe(x(4));
  // Beat 49 lies 3 pixels beside the bar line at 48, too close to be aimed at. The cursor and,
  // below, the start of playback both go to 48.
  await page.mouse.click(LANES_LEFT + 49 * (BEAT / 4), y(2));
  expect(await cursorBeat()).toBe(48);
  await page.mouse.click(LANES_LEFT + 49 * (BEAT / 4), 30);
  expect(await startPosition()).toBe(48);
  // A second click on the same bar removes the start again, so that it isn't left for the tests
  // that follow.
  await page.mouse.click(LANES_LEFT + 49 * (BEAT / 4), 30);

  // One that begins beside the bars keeps its place in them.
  await page.mouse.move(LANES_LEFT + 12 * (BEAT / 4), HEADER + ROW + 10);
  await page.mouse.down();
  // The clip that was made at beat 5 is dragged left by 4 beats and lands on 1. It moves by a
  // whole bar, and its distance to the bar line stays, where drawing its start to the grid would
  // give 0 or 4.
  await page.mouse.move(LANES_LEFT + 8 * (BEAT / 4), HEADER + ROW + 10, { steps: 4 });
  await page.mouse.up();
  expect(await cursorBeat()).toBe(1);
  // A clip can be cut also where it has no bar line.
  const startBeat = await page.evaluate((clipId) => probe.view().entities.clips.get(clipId)!.startBeat, id(103));
  // Though clicks mean bars at this zoom, the menu of a clip gets the single beat: 1.3 beats into
  // the clip becomes 1 beat after its start.
  await page.mouse.click(LANES_LEFT + (startBeat + 1.3) * (BEAT / 4), y(0), { button: "right" });
  expect(await page.evaluate(() => probe.menus.at(-1))).toMatchObject({ clipId: id(103), beat: startBeat + 1 });
  // Into a clip, a click leads no further than that.
  await zoom(32);
  await expect.poll(() => clipLeft(id(102))).toBe(x(8));
  // The click is at beat 30.2, but the cursor goes to 16, the beat where clip id(102) begins.
  await page.mouse.click(LANES_LEFT + 30.2 * (BEAT / 2), y(0));
  expect(await cursorBeat()).toBe(16);
  // The positions from x() are right for 16 bars only, so the view is brought back and waited for.
  await zoom(16);
  await isLaidOut();
});

test("the lower edge of a row changes its height", async () => {
  // Three rows below the header, at 36 + 192 = 228, lies the lower edge of the vocals' row.
  // Dragging it down by 30 makes that row 64 + 30 = 94 high, and no other track gets a stored
  // height.
  const edge = HEADER + 3 * ROW;
  await page.mouse.move(x(2), edge);
  await page.mouse.down();
  await page.mouse.move(x(2), edge + 30, { steps: 4 });
  await page.mouse.up();
  const heights = () =>
    page.evaluate(() => {
      const { layouts, view } = probe;
      return layouts.getState().arrangementLayoutByProject.get(view().projectId)?.arrangementTrackHeights;
    });
  expect(await heights()).toEqual({ [VOCALS]: 94 });
});

test("lanes that come into view without a scroll are laid out, too", async () => {
  // At 100 pixels there is room for the header and one row of 64. Reloading at this size means
  // that the lower lanes haven't been laid out before, and growing the window then brings them
  // into view without a scroll event.
  await page.setViewportSize({ width: LANES_LEFT + 800, height: 100 });
  await page.reload();
  await pages.show(page, song());
  await page.locator(`[data-clip-id="${id(102)}"]`).waitFor();
  await page.setViewportSize({ width: LANES_LEFT + 800, height: 260 });
  await page.locator(`[data-clip-id="${id(402)}"]`).waitFor();
  await isLaidOut();
});

test("a take over a loop takes notes away only from its own first beat on", async () => {
  const clipId = id(101);
  // Tells the recording store that a take without notes of its own replaces this stretch of the
  // clip. What vanishes from the picture is then exactly what the take covers.
  const replace = (from: number, through: number) =>
    page.evaluate(
      ([clip, begin, end]) => {
        const { recording } = probe;
        recording.getState().setRecordingPreviewNotes("", [], clip, [{ startBeats: begin, endBeats: end }]);
      },
      [clipId, from, through] as const,
    );
  const notesBeside = () =>
    page.evaluate((clip) => {
      // Reads the horizontal start of each drawn note from the number after each M in the path.
      // The numeric comparison is needed because a plain sort would order them as text, with 104
      // before 54.
      const paths = [...document.querySelectorAll(`[data-clip-id="${clip}"] .clip-picture path`)];
      const starts = paths.flatMap((path) => path.getAttribute("d")!.match(/(?<=M)[\d.]+/g) ?? []).map(Number);
      return starts.sort((one, other) => one - other);
    }, clipId);
  // The picture has 4 pixels of padding, so beats 4 and 8 lie at 54 and 104.
  const [from, to] = [4, 8].map((beat) => 4 + beat * BEAT);
  await replace(0, 16);
  await expect.poll(notesBeside).toEqual([]);
  // A stretch that ends where it begins covers nothing yet, so the notes are back. This gives the
  // full list for the comparison below.
  await replace(4, 4);
  await expect.poll(notesBeside).not.toEqual([]);
  const all = await notesBeside();
  // There must be a note before beat 4. Without one, the check below couldn't show that notes
  // before the take are spared.
  expect(all[0]).toBeLessThan(from!);
  await replace(4, 8);
  // The stretch includes its start and not its end: notes from 54 up to just before 104 vanish,
  // while one that starts exactly on beat 8 stays.
  await expect.poll(notesBeside).toEqual(all.filter((start) => start < from! || start >= to!));
  // Ends the preview, so that the clip shows its own notes again.
  await page.evaluate(() => probe.recording.getState().setRecordingPreviewNotes("", []));
});

test("a sideways wheel scrolls through time, stops following, and is saved once it has ended", async () => {
  await page.evaluate(() => probe.transport.setState({ isPlaying: true, followPlayback: true, playheadPosition: 0 }));
  await page.mouse.move(x(20), y(0));
  // 100 pixels are 8 beats at 12.5 pixels each. The clip moves on the screen first, and the store
  // gets the new scroll position, counted in beats, after the wheel has come to rest.
  await page.mouse.wheel(100, 0);
  await expect.poll(() => clipLeft(id(102))).toBe(x(16) - 100);
  // Left on, following would pull the view back to the playhead and undo the scroll by hand.
  expect(await page.evaluate(() => probe.transport.getState().followPlayback)).toBe(false);
  await page.evaluate(() => probe.transport.setState({ isPlaying: false }));
  await expect.poll(async () => (await viewport()).arrangementScrollX).toBe(8);
});

test("a view that follows the song stands still while a clip in it is dragged", async () => {
  const play = (playheadPosition: number) =>
    page.evaluate(async (position) => {
      probe.transport.setState({ isPlaying: true, playheadPosition: position });
      // Gives the page three frames to react to the new playhead before the test goes on.
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
    }, playheadPosition);
  const startBeat = () => page.evaluate((clipId) => probe.view().entities.clips.get(clipId)!.startBeat, id(102));
  await page.evaluate(() => probe.transport.setState({ followPlayback: true }));
  await play(20);
  // Following keeps the playhead a quarter of the view from the left. At beat 20, with 64 beats in
  // view, the view begins at 20 - 16 = 4, so the clip at beat 16 appears 12 beats in.
  await expect.poll(() => clipLeft(id(102))).toBe(x(12));
  // The song may also start only then.
  await page.evaluate(() => probe.transport.setState({ isPlaying: false }));
  await page.mouse.move(x(20), HEADER + 10);
  await page.mouse.down();
  await page.mouse.move(x(24), HEADER + 10, { steps: 4 });
  // The playhead moves on while the button is down. If the view followed at once, it would shift
  // by 8 beats under the resting pointer, and the clip would land at 28 and not at 20.
  await play(28);
  await page.mouse.up();
  expect(await startBeat()).toBe(20);
  // After the release the view catches up: it begins at 28 - 16 = 12, and the clip, now at beat
  // 20, stands 8 beats in.
  await expect.poll(() => clipLeft(id(102))).toBe(x(8));
  // Stops the song before the undo and the scroll, so that nothing moves the view any more, and
  // puts the clip back to beat 16.
  await page.evaluate(async () => {
    probe.transport.setState({ isPlaying: false, followPlayback: false, playheadPosition: 0 });
    await probe.undo();
    probe.scrollTo(8);
  });
  expect(await startBeat()).toBe(16);
});

test("goes back to the start also right after the wheel has scrolled, before that is saved", async () => {
  // The whole sequence runs in one call inside the page. Between separate calls, enough time could
  // pass for the wheel's scroll to be saved, and the moment in question would be missed.
  const [start, scrolled, stored] = await page.evaluate(async () => {
    const clip = document.querySelector("[data-clip-id]")!;
    const left = () => Math.round(clip.getBoundingClientRect().left);
    probe.scrollTo(0);
    const start = left();
    const lanes = document.querySelector("[data-testid=arrangement-drop-zone]")!;
    lanes.dispatchEvent(new WheelEvent("wheel", { deltaX: 100, clientX: 600, bubbles: true, cancelable: true }));
    await new Promise(requestAnimationFrame);
    const scrolled = left() - start;
    probe.scrollTo(0);
    // Waits long enough for a save that is still pending from the wheel. If the jump to the start
    // hadn't cancelled it, the stored position would now be 8, and the view would have gone back
    // there.
    await new Promise((resume) => setTimeout(resume, 400));
    return [left() - start, scrolled, probe.arrangement.getState().arrangementScrollX];
  });
  expect([start, scrolled, stored]).toEqual([0, -100, 0]);
  await page.evaluate(() => probe.scrollTo(8));
});

test("Ctrl with the wheel zooms around the pointer; the rows scroll by themselves", async () => {
  const before = await clipLeft(id(102));
  // The pointer stands on the clip's left edge. Zooming around the pointer must therefore leave
  // this edge where it was, up to 1.5 pixels for rounding.
  await page.mouse.move(before!, y(0));
  await page.keyboard.down("Control");
  await page.mouse.wheel(0, -100);
  await page.keyboard.up("Control");
  // A wheel step of 100 multiplies the bars in view by e to the power of -0.35, so 16 becomes
  // about 11.3.
  await expect.poll(async () => (await viewport()).arrangementZoomBars).toBeCloseTo(16 * Math.exp(-0.35));
  await expect.poll(async () => Math.abs((await clipLeft(id(102)))! - before!)).toBeLessThan(1.5);
  // Without Ctrl the same wheel scrolls the rows, and stops at their end. Four rows of 64 are 256
  // pixels and 224 are visible, which leaves 32 to scroll, however far the wheel turns.
  await page.mouse.wheel(0, 400);
  await expect.poll(async () => (await viewport()).arrangementScrollY).toBe(4 * ROW - 260 + HEADER);
});

test("a zoom stays with its project, though another is opened before it is stored", async () => {
  const zooms = await page.evaluate(async () => {
    const { arrangement, layouts, session } = probe;
    const { projectId } = session.getState();
    // Starts from a known zoom, so that the shown value can be told apart from the one that the
    // wheel leads to.
    arrangement.getState().setArrangementViewport({ arrangementZoomBars: 16, arrangementScrollX: 0 });
    await new Promise(requestAnimationFrame);
    const lanes = document.querySelector("[data-testid=arrangement-drop-zone]")!;
    const wheel = { deltaY: -100, ctrlKey: true, clientX: 600, bubbles: true, cancelable: true };
    lanes.dispatchEvent(new WheelEvent("wheel", wheel));
    await new Promise(requestAnimationFrame);
    // The project changes after the wheel has zoomed and before this is stored. The wait after it
    // gives the delayed save time to run while another project is open.
    session.setState({ projectId: "another" });
    await new Promise((resume) => setTimeout(resume, 100));
    const shown = arrangement.getState().arrangementZoomBars;
    session.setState({ projectId });
    return [layouts.getState().arrangementLayoutByProject.get(projectId!)?.arrangementZoomBars, shown];
  });
  // The zoom is filed under the project in which the wheel turned, and the view that is now shown
  // for the other one keeps its 16 bars.
  expect(zooms[0]).toBeCloseTo(16 * Math.exp(-0.35));
  expect(zooms[1]).toBe(16);
});

test("the start of playback is marked also past the song's end", async () => {
  const markAt = (playbackStartPosition: number | null) =>
    page.evaluate((each) => probe.transport.setState({ playbackStartPosition: each }), playbackStartPosition);
  await markAt(1000);
  await expect.poll(() => page.getByTestId("arrangement-start-marker").count()).toBe(1);
  await markAt(null);
});

test("a click on the start marker keeps it where the selected clip has put it; the user's own goes", async () => {
  // A restore entry stands for a start that was put there by choosing a clip. Its position of null
  // says that there was no start before.
  await page.evaluate(() =>
    probe.transport.setState({ playbackStartPosition: 16, playbackStartRestore: { position: null } }),
  );
  const marker = (await page.getByTestId("arrangement-start-marker").boundingBox())!;
  const click = async () => {
    await page.mouse.click(marker.x + 1, marker.y + marker.height / 2);
    return page.evaluate(() => probe.transport.getState().playbackStartPosition);
  };
  // The first click leaves the start at 16 and makes it the user's own. The second finds the
  // user's own start on the same place and removes it. The two run one after the other, as the
  // array waits for each.
  expect([await click(), await click()]).toEqual([16, null]);
  await page.evaluate(() => probe.transport.setState({ playbackStartRestore: null }));
});

test("the open clip is one of the picked ones, or nothing is picked", async () => {
  // Brings the view back to 16 bars at the top left as well, so that the clips that are clicked
  // next are on the screen whatever the previous test left.
  const open = (clipId: string | null) =>
    page.evaluate((each) => {
      const { arrangement, selection } = probe;
      arrangement
        .getState()
        .setArrangementViewport({ arrangementZoomBars: 16, arrangementScrollX: 0, arrangementScrollY: 0 });
      selection.getState().switchClip(each);
    }, clipId);
  const marked = () =>
    page.locator(".arrangement-clip[data-active]").evaluateAll((clips) => clips.map((clip) => clip.dataset.clipId));
  await open(null);
  // With no clip open, the first Shift-click opens and picks its clip. The second adds another to
  // the picked ones, while the open clip stays the first.
  for (const name of ["Intro hats", "Verse answer"]) {
    await page.getByRole("button", { name: `Select ${name}` }).click({ modifiers: ["Shift"] });
  }
  expect(await activeClipId()).toBe(id(101));
  await expect.poll(marked).toEqual([id(101), id(203)]);
  // Opening a clip that isn't among the picked ones lets go of those, and leaves it as the only
  // one.
  await open(id(102));
  await expect.poll(marked).toEqual([id(102)]);
  // As a trim does, a fade leaves them together.
  await page.getByRole("button", { name: "Select Verse 1 take 3" }).click({ modifiers: ["Shift"] });
  const fadeIn = page.getByRole("slider", { name: "Fade in for Verse 1 take 3" });
  await fadeIn.focus();
  await fadeIn.press("ArrowRight");
  // Changing the fade by key opens the clip that it belongs to. Since that clip is already picked,
  // the other one stays picked with it.
  await expect.poll(activeClipId).toBe(id(302));
  await expect.poll(marked).toEqual([id(102), id(302)]);
  await page.evaluate(() => probe.undo());
});

test("a clip that is only a few pixels wide is moved by them, and cut by none", async () => {
  const [shown, clipId] = [128, id(103)];
  const place = () => page.evaluate((each) => probe.view().entities.clips.get(each)!, clipId);
  const zoomTo = (bars: number) =>
    page.evaluate((each) => {
      const { arrangement } = probe;
      arrangement
        .getState()
        .setArrangementViewport({ arrangementZoomBars: each, arrangementScrollX: 0, arrangementScrollY: 0 });
    }, bars);
  await zoomTo(shown);
  // At 128 bars a beat is 800 / 512, about 1.56 pixels, so this clip of 8 beats is 12.5 pixels
  // wide.
  const perBeat = 800 / (shown * 4);
  const before = await place();
  const box = () => page.locator(`[data-clip-id="${clipId}"]`).boundingBox();
  await expect.poll(async () => (await box())?.width).toBeCloseTo(before.lengthBeats * perBeat, 0);
  const { x: left, width } = (await box())!;
  // One pixel from the right end would be the place to trim a wide clip. On one this narrow, such
  // edges would leave no room to take hold of it, so the drag has to move it.
  await page.mouse.move(left + width - 1, HEADER + 9);
  await page.mouse.down();
  await page.mouse.move(left + width - 1 + 64 * perBeat, HEADER + 9, { steps: 5 });
  await page.mouse.up();
  // The start moves by the whole 64 beats and the length is untouched, which tells a move from a
  // trim.
  await expect.poll(place).toMatchObject({ startBeat: before.startBeat + 64, lengthBeats: before.lengthBeats });
  await zoomTo(16);
});

test("what is dragged stays on its track while the tracks above it change, and the rows move afterwards", async () => {
  const lane = { laneId: id(901), trackId: BASS };
  await showLane(lane);
  // Makes the track above the bass higher or lower, as a change from elsewhere would while the
  // pointer is down. The three frames let the page lay out its rows, if it is going to.
  const setHeightAbove = (height: number) =>
    page.evaluate(
      async ([trackId, each]) => {
        const { layouts, view } = probe;
        layouts.getState().setArrangementTrackRowHeight(view().projectId, trackId, each);
        for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
      },
      [id(1), height] as const,
    );
  const clip = page.locator(`[data-clip-id="${id(203)}"]`);
  const point = page.getByTestId("automation-breakpoint-hit").last();
  const topOf = async (thing: typeof clip) => (await thing.boundingBox())!.y;
  const place = () => page.evaluate((each) => probe.view().entities.clips.get(each)!, id(203));
  const points = () => page.evaluate((each) => probe.view().entities.automationLanes.get(each)!.points, lane.laneId);
  await point.waitFor();
  const [{ trackId, startBeat }, before] = [await place(), await points()];

  // The same steps are run for a clip and for a point of the automation. The grip is the distance
  // from the box's corner: 2 beats into the clip near its top, and the inside of the point's small
  // handle.
  for (const [held, grip] of [
    [clip, { x: 2 * BEAT, y: 9 }],
    [point, { x: 6, y: 6 }],
  ] as const) {
    const { x: left, y: top } = (await held.boundingBox())!;
    const [fromX, fromY] = [left + grip.x, top + grip.y];
    await page.mouse.move(fromX, fromY);
    await page.mouse.down();
    await page.mouse.move(fromX + 4 * BEAT, fromY, { steps: 5 });
    await setHeightAbove(2 * ROW);
    // One more pixel makes the drag work out its target again after the height has changed. With
    // rows that had already moved, the resting pointer would now be over another track or another
    // value.
    await page.mouse.move(fromX + 4 * BEAT + 1, fromY);
    await page.mouse.up();
    // Once the button is up, the rows take their new places: what was held now stands lower, by
    // more than half a row.
    await expect.poll(() => topOf(held)).toBeGreaterThan(top + ROW / 2);
    await setHeightAbove(ROW);
  }
  // The clip is 4 beats later on the same track. The point has changed, too, yet its value is the
  // old one, as the pointer only went sideways.
  expect(await place()).toMatchObject({ trackId, startBeat: startBeat + 4 });
  await expect.poll(points).not.toEqual(before);
  expect((await points())[0]!.value).toBeCloseTo(before[0]!.value);
  // Two undos, for the point and for the clip, and the lane is folded away, so that the rows stand
  // where the next tests expect them.
  await page.evaluate(async ({ trackId }) => {
    await probe.undo();
    await probe.undo();
    probe.layouts.getState().setTrackAutomationVisible(probe.view().projectId, trackId, false);
  }, lane);
  expect(await place()).toMatchObject({ trackId, startBeat });
});

test("a point that is dragged keeps its value when others delete the lane above it", async () => {
  const [upper, lower] = [id(902), id(903)];
  // Both lanes belong to the same track, one for volume and one for pan. Removing the first one
  // would move the second up while its point is being held.
  await showLane({ laneId: upper, trackId: id(1) });
  await showLane({ laneId: lower, trackId: id(1), param: "pan" });
  const points = () => page.evaluate((each) => probe.view().entities.automationLanes.get(each)!.points, lower);
  const before = await points();
  const lane = page.locator(`#automation-lane-${lower}`);
  const point = lane.getByTestId("automation-breakpoint-hit").last();
  const { x: left, y: top, width, height } = (await point.boundingBox())!;
  const [fromX, fromY] = [left + width / 2, top + height / 2];
  await page.mouse.move(fromX, fromY);
  await page.mouse.down();
  await page.mouse.move(fromX + 4 * BEAT, fromY, { steps: 5 });
  await page.evaluate((each) => probe.deleteAutomationLane(probe.view().projectId, each), upper);
  // Waits until the deleted lane has left the page. Moving on earlier could finish the drag before
  // its removal had any effect.
  await page.locator(`#automation-lane-${upper}`).waitFor({ state: "detached" });
  await page.mouse.move(fromX + 4 * BEAT + 1, fromY);
  await page.mouse.up();
  await expect.poll(points).not.toEqual(before);
  // The point has moved in time and kept its value. Had the lane slid up beneath the resting
  // pointer, the same height on the screen would mean a lower value.
  expect((await points()).at(-1)!.value).toBeCloseTo(before.at(-1)!.value);
  // After the release the lane does take the place of the deleted one, and stands higher than the
  // point was held.
  await expect.poll(async () => (await lane.boundingBox())!.y).toBeLessThan(top - 2 * height);
  await page.evaluate((trackId) => {
    probe.layouts.getState().setTrackAutomationVisible(probe.view().projectId, trackId, false);
  }, id(1));
});

test("a click on a row's edge or on a clip's border means the clip there, and leaves the height alone", async () => {
  const heights = () =>
    page.evaluate(() => {
      const { layouts, view } = probe;
      return layouts.getState().arrangementLayoutByProject.get(view().projectId)?.arrangementTrackHeights;
    });
  const [before, edge] = [await heights(), HEADER + ROW];
  // The edge between the first two rows is at 36 + 64 = 100. Heights 96 and 99 belong to the clip
  // above it, 101 and 103 to the one below, and the last case aims at the left border of the clip
  // below, half a pixel in.
  for (const [top, clipId] of [
    [edge - 4, id(102)],
    [edge - 1, id(102)],
    [edge + 1, id(203)],
    [edge + 3, id(203)],
    [edge + 30, id(203)],
  ] as const) {
    // Nothing is chosen before each click, so a click that does nothing can't pass with the clip
    // from the round before.
    await page.evaluate(() => probe.selection.getState().switchClip(null));
    const { x: left, width } = (await page.locator(`[data-clip-id="${clipId}"]`).boundingBox())!;
    await page.mouse.click(top === edge + 30 ? left + 0.5 : left + width / 2, top);
    expect([top, await activeClipId()]).toEqual([top, clipId]);
  }
  // This strip is also where a drag changes the height of a row, so a mere click there mustn't
  // store one.
  expect(await heights()).toEqual(before);
});

test("without the track list, Tab leads to the lanes", async () => {
  const toggleList = () => page.evaluate(() => probe.shell.getState().toggleTracksPanel());
  await toggleList();
  // From what stands before them.
  await page.locator(".arrangement-header").evaluate((header) => {
    // A tab index of -1 lets a script focus the header but keeps it out of the Tab order. The next
    // Tab then starts from there, ahead of the lanes.
    (header as HTMLElement).tabIndex = -1;
    (header as HTMLElement).focus();
  });
  await page.keyboard.press("Tab");
  expect(await page.evaluate(() => document.activeElement?.className)).toBe("arrangement-lanes");
  expect(await page.locator(".lanes-ring").isVisible()).toBe(true);
  await toggleList();
});

test("Tab shows the end of a long recording that it has reached", async () => {
  const { arrangementZoomBars, arrangementScrollX } = await viewport();
  await page.locator(`[data-clip-id="${id(302)}"] .clip-title-button`).click();
  const show = (view: object) =>
    page.evaluate((each) => probe.arrangement.getState().setArrangementViewport(each), view);
  // Two bars are 8 beats, so a beat is 100 pixels wide, and the recording is longer than the view.
  // Its start and its end can't be seen together.
  await show({ arrangementZoomBars: 2, arrangementScrollX: 16 });
  const trim = (edge: string) => page.locator(`[data-clip-id="${id(302)}"] [data-edge=${edge}]`);
  const isSeen = async (edge: string) => {
    // An edge without a visible box counts as position 0, which is left of the lanes and so not
    // seen.
    const left = (await trim(edge).boundingBox())?.x ?? 0;
    return left >= LANES_LEFT && left < LANES_LEFT + 800;
  };
  await trim("start").focus();
  for (const [keys, edge] of [
    ["Tab", "end"],
    ["Shift+Tab", "start"],
  ] as const) {
    // The edge that is about to get the focus must be out of view first, or the key wouldn't have
    // to scroll at all.
    await expect.poll(() => isSeen(edge)).toBe(false);
    await page.keyboard.press(keys);
    await expect.poll(() => isSeen(edge)).toBe(true);
    // The view has moved to the edge, and the focus must still be on that same element: drawing
    // the lanes anew for the scroll mustn't lose it.
    expect(await trim(edge).evaluate((focused) => focused === document.activeElement)).toBe(true);
  }

  // The view begins a hair before the end, which the next key pushes out of it.
  await page.keyboard.press("Tab");
  await expect.poll(() => isSeen("end")).toBe(true);
  const { x } = (await trim("end").boundingBox())!;
  const shownFrom = (await viewport()).arrangementScrollX;
  // Puts the end 4 pixels right of the view's left border. The distance in pixels is divided by
  // 800 and multiplied by the 8 beats in view, since the scroll is counted in beats.
  await show({ arrangementScrollX: shownFrom + ((x - LANES_LEFT - 4) / 800) * 8 });
  await page.keyboard.down("Shift");
  // The first key moves the end to the left and out of the view, which has to follow. The second
  // brings it back, and it must remain visible then, too.
  for (const key of ["ArrowLeft", "ArrowRight"]) {
    await page.keyboard.press(key, { delay: 100 });
    await expect.poll(() => isSeen("end")).toBe(true);
  }
  await page.keyboard.up("Shift");
  await show({ arrangementZoomBars });
  // The last scroll would still be stored, and undo this one.
  await page.evaluate((beat) => probe.scrollTo(beat), arrangementScrollX);
});

test("the menu key opens the menu of what lies at the cursor", async () => {
  await page.getByRole("button", { name: "Select Intro hats" }).click();
  await page.getByTestId("arrangement-drop-zone").focus();
  const clipId = await activeClipId();
  // Presses the key again on each try of the poll, so the number of menus that are opened here
  // isn't fixed. The count that matters is taken afterwards.
  const pressed = async () => {
    // The track list has just come back: until the lanes stand beside it, nothing lies at the cursor.
    await page.keyboard.press("ContextMenu");
    return page.evaluate(() => probe.menus.at(-1));
  };
  await expect.poll(pressed).toMatchObject({ clipId });

  // Clips can't be clicked until a scrolled view rests, but the key doesn't wait.
  const isCovered = (expected: boolean) =>
    page.waitForFunction((wanted) => document.querySelector<HTMLElement>(".lanes-glass")?.hidden === !wanted, expected);
  const menuCount = () => page.evaluate(() => probe.menus.length);
  const before = await menuCount();
  await page.mouse.move(x(8), y(0));
  // It is looked for from before the scroll on: on a busy machine, it could be over by the time of the first look.
  const scrollBy = (deltaX: number) => Promise.all([isCovered(true), page.mouse.wheel(deltaX, 0)]);
  // Scrolls there, waits until the view rests, and scrolls back by as much. The key is then
  // pressed while the glass still covers the clips, with the view on its way back to where the
  // clip was at the cursor.
  await scrollBy(20);
  await isCovered(false);
  await scrollBy(-20);
  await page.keyboard.press("ContextMenu");
  // Exactly one more menu has opened, so the key was neither lost nor answered twice.
  await expect.poll(menuCount).toBe(before + 1);
  expect(await page.evaluate(() => probe.menus.at(-1))).toMatchObject({ clipId });
});

test("the menu key means the chosen clip, also where another one was clicked before, or is gone", async () => {
  const menuClip = async () => {
    // Waits for one menu more than before. The last entry alone could still be the menu of the
    // previous key.
    const count = await page.evaluate(() => probe.menus.length);
    await page.keyboard.press("ContextMenu");
    await expect.poll(() => page.evaluate(() => probe.menus.length)).toBe(count + 1);
    return page.evaluate(() => (probe.menus.at(-1) as { clipId?: string }).clipId);
  };
  const original = id(102);
  await page.locator(`[data-clip-id="${original}"] .clip-title-button`).click();
  // Pasting chooses the copy, although the click before it went to the original. The menu has to
  // follow the choice and not that click.
  await page.evaluate(() => probe.press("edit.copy").then(() => probe.press("edit.paste")));
  await expect.poll(activeClipId).not.toBe(original);
  const copy = await activeClipId();
  expect(await menuClip()).toBe(copy);
  // Beat 400 takes the copy out of view. The key still means it, because it is chosen and not
  // because it can be seen.
  await page.evaluate(() => probe.scrollTo(400));
  expect(await menuClip()).toBe(copy);
  await page.evaluate(() => probe.undo());
  await expect.poll(activeClipId).toBe(original);

  await page.locator(`[data-clip-id="${original}"] .clip-title-button`).click();
  await page.evaluate(() => probe.press("edit.delete"));
  // Deleting the clip removes the button that had the focus, and the browser gives the focus back
  // to the body. The menu key then has no element of the arrangement to start from.
  await expect.poll(() => page.evaluate(() => document.activeElement === document.body)).toBe(true);
  await page.evaluate(() => probe.undo());
  await expect.poll(activeClipId).toBe(original);
  expect(await menuClip()).toBe(original);
});

test("what was dropped here gets the next keys, also when the panel below had them", async () => {
  // An event dispatched by a script runs its handlers before the call returns, so the new focus
  // target can be read at once. It carries no data: the drop alone has to bring the keys back from
  // the piano roll.
  const target = await page.evaluate(() => {
    probe.shell.getState().setWorkspaceFocusTarget("piano-roll");
    document
      .querySelector("[data-testid=arrangement-drop-zone]")!
      .dispatchEvent(new DragEvent("drop", { bubbles: true }));
    return probe.shell.getState().workspaceFocusTarget;
  });
  expect(target).toBe("arrangement");
});

test("after a click into an empty lane or on a track, no clip is chosen", async () => {
  const marked = () => page.locator(".arrangement-clip[data-active]").count();
  const clip = page.getByRole("button", { name: "Select Intro hats" });
  // Three ways to leave a clip: a click in an empty lane, a frame drawn across two rows, and a
  // click on a track's name. They are functions, so that each runs after the clip has been chosen
  // again in its round.
  for (const elsewhere of [
    () => page.mouse.click(x(44), y(0)),
    // As a frame is drawn.
    async () => {
      await page.mouse.move(x(44), y(0));
      await page.mouse.down();
      await page.mouse.move(x(52), y(1), { steps: 3 });
      await page.mouse.up();
    },
    () => page.getByRole("button", { name: "Drums", exact: true }).click(),
  ]) {
    await clip.click();
    await expect.poll(marked).toBe(1);
    await elsewhere();
    await expect.poll(marked).toBe(0);
  }
});

test("after a point of the automation is dragged, no clip is chosen", async () => {
  const lane = { laneId: id(900), trackId: VOCALS };
  await showLane(lane);
  await page.getByRole("button", { name: "Select Intro hats" }).click();
  await expect.poll(activeClipId).not.toBeNull();
  // The handle is about to be pulled 4 beats later and 10 pixels down. Before that a clip has been
  // chosen, so that the drag has something to let go of.
  const point = (await page.getByTestId("automation-breakpoint-hit").last().boundingBox())!;
  await page.mouse.move(point.x + 6, point.y + 6);
  await page.mouse.down();
  await page.mouse.move(point.x + 6 + 4 * BEAT, point.y + 16, { steps: 3 });
  await page.mouse.up();
  expect(await activeClipId()).toBeNull();
  await page.evaluate(
    ({ trackId }) => probe.layouts.getState().setTrackAutomationVisible(probe.view().projectId, trackId, false),
    lane,
  );
});

test("a click on a clip opens it also while the view still moves", async () => {
  const last = id(104);
  await page.evaluate(() => {
    const { arrangement, selection } = probe;
    selection.getState().switchClip(null);
    arrangement
      .getState()
      .setArrangementViewport({ arrangementZoomBars: 4, arrangementScrollX: 0, arrangementScrollY: 0 });
  });
  // With 4 bars in view from the beginning, the last clip isn't in the page at all. It is drawn
  // only when the scroll below gets there.
  await page.locator(`[data-clip-id="${last}"]`).waitFor({ state: "detached" });
  await page.evaluate(async () => {
    const lanes = document.querySelector("[data-testid=arrangement-drop-zone]")!;
    const scroll = (deltaX: number) =>
      lanes.dispatchEvent(new WheelEvent("wheel", { deltaX, clientX: 600, bubbles: true, cancelable: true }));
    // At 4 bars a beat is 50 pixels wide, so 2400 pixels lead to beat 48. From there, steps of 40
    // pixels to and fro every 16 milliseconds keep the view from resting while the click comes.
    scroll(2400);
    let way = 40;
    const shaking = setInterval(() => {
      way = -way;
      scroll(way);
    }, 16);
    setTimeout(() => clearInterval(shaking), 3000);
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
  });
  // The middle of the lanes is about beat 56. Shaking moves it by less than a beat, so the pointer
  // is over the same clip whichever way the view has just gone.
  await page.mouse.click(LANES_LEFT + 400, HEADER + 9);
  expect(await activeClipId()).toBe(last);
});

test("the lanes are drawn for a zoom also when it ends with a press", async () => {
  await page.evaluate(() => {
    const { setArrangementViewport } = probe.arrangement.getState();
    let [bars, isPressed] = [8, false];
    const stop = () => {
      isPressed = true;
    };
    // Capturing on the window sees the press before handlers further down do. The zoom thus stops
    // with the press itself, and no later frame can draw the lanes once more.
    window.addEventListener("pointerdown", stop, { capture: true, once: true });
    const zoom = () => {
      if (isPressed) return;
      // Goes to and fro between 10 and 8 bars, so that each frame brings a change of zoom.
      bars = 18 - bars;
      setArrangementViewport({ arrangementZoomBars: bars, arrangementScrollX: 0 });
      requestAnimationFrame(zoom);
    };
    zoom();
  });
  await page.mouse.click(x(20), y(0));
  // During a zoom the drawn lanes may be stretched by a CSS scale. When it is over, none may keep
  // one other than 1, or the press would have left a distorted picture.
  const stretches = () =>
    page.locator(".lane-layer").evaluateAll((lanes) => lanes.map((lane) => getComputedStyle(lane).scale));
  await expect.poll(async () => (await stretches()).filter((scale) => !["none", "1"].includes(scale))).toEqual([]);
});

test("a song whose tracks were scrolled down shows them when it is opened again", async () => {
  const short = songProject(id(2000));
  const tracks = Array.from({ length: 40 }, (_, index) => ({
    ...short.tracks[0]!,
    id: id(3000 + index),
    name: `Part ${index + 1}`,
    orderIndex: index,
  }));
  await page.reload();
  // The scroll is set before the long song is opened, when there are no rows yet to reach it.
  // Opening must not cut it back: 20 rows down, part 21 is the first one, directly below the
  // header.
  await page.evaluate((top) => {
    const { arrangement } = probe;
    arrangement.getState().setArrangementViewport({ arrangementScrollY: top });
  }, 20 * ROW);
  await pages.show(page, { ...short, tracks, clips: [] });
  await expect.poll(() => page.getByRole("button", { name: "Part 21", exact: true }).count()).toBe(1);
  const lane = page.locator(`.arrangement-lanes [data-track-id="${id(3020)}"]`);
  await expect.poll(async () => (await lane.boundingBox())?.y).toBe(HEADER);

  // A new one comes into view by itself.
  await page.evaluate(() => probe.createTrack());
  // The new track is the 41st. Its lower edge touches the bottom of the window: 41 × 64 - 224 =
  // 2400.
  await expect.poll(async () => (await viewport()).arrangementScrollY).toBe(41 * ROW - 260 + HEADER);

  // The hint on the first lane lies beside the bar that is meant by it.
  await page.evaluate(() => probe.arrangement.getState().setArrangementViewport({ arrangementScrollY: 0 }));
  const hint = (await page.getByText("Double-click to add a clip").boundingBox())!;
  // Clicks near the hint's right end, where the pointer is farthest from the beginning of the bar.
  // The clip must still start at 0. It is the song's single clip, and the next tests work with it.
  await page.mouse.dblclick(hint.x + hint.width - 5, hint.y + hint.height / 2);
  const starts = () => page.evaluate(() => [...probe.view().entities.clips.values()].map((clip) => clip.startBeat));
  await expect.poll(starts).toEqual([0]);
});

test("a clip that is dragged stays under the pointer when a wheel scrolls the tracks away from it", async () => {
  const place = () => page.evaluate(() => [...probe.view().entities.clips.values()][0]!);
  // This is the clip from the end of the previous test; without it there is nothing to drag.
  const { trackId, startBeat } = await place();
  expect([trackId, startBeat]).toEqual([id(3000), 0]);
  await page.mouse.move(x(2), HEADER + 9);
  await page.mouse.down();
  await page.mouse.move(x(6), HEADER + 9, { steps: 5 });
  // The wheel turns by ten rows while the button is down, and the pointer isn't moved again. The
  // release must go by what is under the pointer now, which is part 11 and no longer part 1.
  await page.mouse.wheel(0, 10 * ROW);
  await expect.poll(() => page.getByRole("button", { name: "Part 11", exact: true }).count()).toBe(1);
  await page.mouse.up();
  await expect.poll(place).toMatchObject({ trackId: id(3010), startBeat: 4 });
});

test("a clip that is dropped below the arrangement goes to the last track in view", async () => {
  const place = () => page.evaluate(() => [...probe.view().entities.clips.values()][0]!);
  // Puts the clip's own track at the top. Three and a half rows fit below the header, so part 14,
  // with id(3013), is the last one that can be seen, if only in part.
  const arrangementScrollY = 10 * ROW;
  await page.evaluate((view) => probe.arrangement.getState().setArrangementViewport(view), { arrangementScrollY });
  const { x: left, y: top } = (await page.locator("[data-clip-id]").boundingBox())!;
  await page.mouse.move(left + 20, top + 9);
  await page.mouse.down();
  // The pointer goes 320 pixels below the window, where further tracks would lie if it were
  // higher. The drop is held to the last one in view. The pointer went straight down, so the beat
  // stays.
  await page.mouse.move(left + 20, 260 + 5 * ROW, { steps: 5 });
  await page.mouse.up();
  await expect.poll(place).toMatchObject({ trackId: id(3013), startBeat: 4 });
  // The next test counts on the clip being on part 11.
  await page.evaluate(() => probe.undo());
  await expect.poll(place).toMatchObject({ trackId: id(3010) });
});

test("a clip that an undo changes out of sight comes into view, unless something is pressed there", async () => {
  const firstName = page.getByRole("button", { name: "Part 1", exact: true });
  const firstTop = async () => (await firstName.boundingBox())?.y;
  // The last scroll is stored a little later, and undoes this one.
  const leave = () =>
    expect
      .poll(async () => {
        await page.evaluate(() => {
          const elsewhere = { arrangementZoomBars: 4, arrangementScrollX: 24, arrangementScrollY: 0 };
          probe.arrangement.getState().setArrangementViewport(elsewhere);
        });
        // Tells whether the view has stayed at the top: the first track is there and stands within
        // the first row. If not, the poll sets the view once more.
        return (await firstName.count()) > 0 && (await firstTop())! < HEADER + ROW;
      })
      .toBe(true);
  const deleteAndLeave = async () => {
    await page.evaluate(async () => {
      for (const clipId of probe.view().entities.clips.keys()) await probe.deleteClip(clipId);
    });
    await leave();
  };
  await page.evaluate(() => probe.transport.setState({ loopEnd: 100 }));
  await deleteAndLeave();
  // The view moves only as far as it must. The clip is in the 11th row, whose lower edge comes to
  // the bottom: 11 × 64 - 224 = 480. Sideways it aims 4 beats before the clip, which for beat 4 is
  // 0.
  const shown = { arrangementScrollX: 0, arrangementScrollY: 11 * ROW - 260 + HEADER };
  // The redo takes the clip away again, and the view must then go to the place that it vanishes
  // from, just as for one that comes back.
  for (const step of ["undo", "redo", "undo"] as const) {
    await leave();
    await page.evaluate((name) => probe[name](), step);
    await expect.poll(viewport).toMatchObject(shown);
  }

  // Here the clip stays and just its notes are changed. Undoing that must bring it into view as
  // well.
  await page.evaluate(async () => {
    const [clipId] = probe.view().entities.clips.keys();
    probe.selection.getState().switchClip(clipId!);
    await probe.writeClipScript(clipId!, "N: C4 @1:1 → 1");
  });
  await leave();
  await page.evaluate(() => probe.undo());
  await expect.poll(viewport).toMatchObject(shown);

  await deleteAndLeave();
  // From here on the mouse button is held on the first track's name while the undo runs. Scrolling
  // then would pull the track away from under the pointer, so its position has to remain the same.
  const top = await firstTop();
  await firstName.hover();
  await page.mouse.down();
  await page.evaluate(async () => {
    await probe.undo();
    // A frame callback runs before that frame is drawn. The timeout inside it waits until the
    // frame is over, so three of them leave time for a scroll that mustn't come.
    const nextFrame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    for (let frame = 0; frame < 3; frame += 1) await nextFrame();
  });
  expect(await firstTop()).toBe(top);
  await page.mouse.up();
});

test("an undo also shows its clip after the menu key, which leaves the page pressed for the browser", async () => {
  // In a page that has had a pointer, the browser forgets that with the next layout.
  const fresh = await pages.open(song(), { size: { width: LANES_LEFT + 800, height: 260 } });
  // The view is moved to beat 48, far from the clip at 16 that is deleted here.
  await fresh.evaluate(async (clipId) => {
    await probe.deleteClip(clipId);
    probe.arrangement.getState().setArrangementViewport({ arrangementZoomBars: 4, arrangementScrollX: 48 });
  }, id(102));
  await fresh.keyboard.press("ContextMenu");
  // Makes sure of the state that the test is about. The browser matches :active on the page after
  // this key, with no button down, so it can't serve alone as a sign that something is pressed.
  expect(await fresh.evaluate(() => document.documentElement.matches(":active"))).toBe(true);
  await fresh.evaluate(() => probe.undo());
  // The view goes to 4 beats before the clip: 16 - 4 = 12.
  await expect.poll(() => fresh.evaluate(() => probe.arrangement.getState().arrangementScrollX)).toBe(12);
  await fresh.close();
});

test("whoever takes back a new track sees the clip that was chosen before it, and the next keys mean that", async () => {
  const top = { arrangementScrollX: 0, arrangementScrollY: 0 };
  await page.evaluate((top) => probe.arrangement.getState().setArrangementViewport(top), top);
  await expect.poll(viewport).toMatchObject(top);
  await page.mouse.dblclick(x(5), y(0));
  const chosen = page.locator("[data-clip-id][data-active]");
  await expect.poll(() => chosen.count()).toBe(1);
  await page.evaluate(async () => {
    // Choosing the track list and adding a track moves both the keys and the view away from the
    // clip that was just made.
    probe.shell.getState().setSelectedContextArea("tracks");
    await probe.createTrack();
  });
  await expect.poll(async () => (await viewport()).arrangementScrollY).toBeGreaterThan(ROW);
  await page.evaluate(() => probe.undo());
  // Taking the track back leads the view to the top again, where the clip is, and it is still
  // chosen. The next test starts from this choice.
  await expect.poll(viewport).toMatchObject(top);
  await expect.poll(() => chosen.count()).toBe(1);
});

test("Delete shows where the chosen clip goes from, and moves the view no further when that is seen", async () => {
  const { id: clipId, startBeat } = await page.evaluate(() => {
    probe.arrangement.getState().setArrangementViewport({ arrangementZoomBars: 4 });
    return probe.view().entities.clips.get(probe.selection.getState().activeClipId!)!;
  });
  // First the clip lies left of a view that begins 30 beats after it, so the view goes to 4 beats
  // before it, or to 0 if there is less room. Then the view begins 1 beat into the clip, which is
  // enough to see it, and must stay.
  for (const [scroll, shown] of [
    [startBeat + 30, Math.max(0, startBeat - 4)],
    [startBeat + 1, startBeat + 1],
  ] as const) {
    await page.evaluate(
      async ([chosen, beat]) => {
        // Chooses the clip anew in each round, since the key acts on the choice.
        probe.selection.getState().switchClip(chosen);
        probe.scrollTo(beat);
        await probe.press("edit.delete");
      },
      [clipId, scroll] as const,
    );
    await expect.poll(async () => (await viewport()).arrangementScrollX).toBe(shown);
    await page.evaluate(() => probe.undo());
    // The undo brings the clip back without a further scroll. At 4 bars a beat is 4 × 12.5 = 50
    // pixels, so in the second round its left edge is 50 pixels before the lanes begin.
    await expect.poll(() => clipLeft(clipId)).toBe(LANES_LEFT + (startBeat - shown) * 4 * BEAT);
  }
});
