// What surrounds the notes, in the real browser: the ruler, the lane, the toolbar, the scrollbars and what it all says.
import { stopClock } from "@corvane/page/testing";
import type { Locator, Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { openRollPages, type RollPages } from "../testing/openRollPage.ts";
import { songProject } from "../testing/song.ts";

let pages: RollPages;
let page: Page;
let roll: Locator;
let songNumber = 0;
beforeAll(async () => {
  pages = await openRollPages();
});
// If opening the browser failed, there are no pages to close.
afterAll(() => pages?.close());
beforeEach(async () => {
  // Before the first test there is no page yet.
  await page?.close();
  songNumber += 1;
  // Each test gets a song of its own: the first one's id ends in 000000000801, the next one's in
  // 802. The drum test below opens a second song, whose 899 lies beyond these.
  const id = `00000000-0000-4000-8000-${String(800 + songNumber).padStart(12, "0")}`;
  page = await pages.open(songProject(id), { view: "?panel", size: { width: 850, height: 446 } });
  roll = page.getByTestId("studio-piano-roll");
});

const button = (name: string) => page.getByRole("button", { name, exact: true });
const choose = async (menu: string, item: string, role: "menuitemcheckbox" | "menuitemradio" = "menuitemcheckbox") => {
  await button(menu).click();
  await page.getByRole(role, { name: item }).click();
};
/**
 * Both points are counted in pixels from the roll's top left corner, wherever the roll lies in the
 * window. The steps send moves in between, as a hand would.
 */
async function drag(from: readonly [number, number], to: readonly [number, number]) {
  const { x, y } = (await roll.boundingBox())!;
  await page.mouse.move(x + from[0], y + from[1]);
  await page.mouse.down();
  await page.mouse.move(x + to[0], y + to[1], { steps: 4 });
  await page.mouse.up();
}

test("a drum track shows its pads, and its first notes stay where they are drawn", async () => {
  await page.close();
  const song = songProject("00000000-0000-4000-8000-000000000899");
  // The last track loses its clips, so it starts out empty.
  const clips = song.clips!.filter(({ trackId }) => trackId !== song.tracks.at(-1)!.id);
  page = await pages.open({ ...song, clips }, { view: "?panel", size: { width: 850, height: 446 } });
  roll = page.getByTestId("studio-piano-roll");
  // The track is there, and looked at, before it gets its kit.
  await page.evaluate("probe.chooseInstrument('Tr808:default')");
  await button("Draw").click();
  await roll.hover({ position: { x: 400, y: 290 } });
  await page.mouse.wheel(0, -60);
  const pitches = () => page.evaluate("probe.script().map((line) => line.split(' ')[1])");
  await roll.click({ position: { x: 200, y: 290 } });
  // This asks for exactly one note, in octave 1 or 2, with or without a sharp.
  await expect.poll(pitches).toEqual([expect.stringMatching(/^[A-G]#?[12]$/)]);
  await expect.poll(() => button("Undo").isEnabled()).toBe(true);
  await roll.click({ position: { x: 400, y: 290 } });
  await expect.poll(pitches).toHaveLength(2);
  // Both clicks are at y = 290, so equal pitches show that the rows didn't shift under the pointer
  // when the first note came.
  expect(new Set((await pitches()) as string[]).size).toBe(1);
  // The clip goes with its first note, and can be brought back with it.
  const [pitch] = (await pitches()) as string[];
  // The first undo leaves one note of that pitch. After the second, the script still gives one
  // line, but one without a second word, so the list is `[undefined]` and not empty.
  for (const left of [pitch, undefined]) {
    await button("Undo").click();
    await expect.poll(pitches).toEqual([left]);
  }
  await expect.poll(() => button("Redo").isEnabled()).toBe(true);
});

test("a whole track can be looked at, and says why it can't be edited", async () => {
  await choose("View", "Whole track");
  expect(await page.getByRole("menuitemcheckbox", { name: "Whole track" }).getAttribute("aria-checked")).toBe("true");
  await page.keyboard.press("Escape");
  // The message goes by itself.
  await stopClock(page);
  // With the clock stopped, the popup can't time out between the click and the reading. Its text
  // is in the page from its first render, so no timer has to run for it.
  await roll.click({ position: { x: 300, y: 80 } });
  await expect.poll(() => page.getByRole("status").textContent()).toContain("turn off “Whole track”");
  await page.clock.resume();
  expect(await button("Quantize all").getAttribute("title")).toBe("Notes are read-only in Track mode");
  // The same item switches back, and the button must then be usable again.
  await choose("View", "Whole track");
  await expect.poll(() => button("Quantize all").getAttribute("aria-disabled")).toBe("false");
});

test("the velocity lane is pulled higher, pulled shut, and comes back as it was", async () => {
  // The roll is 414 pixels high and starts 32 below the top of the window, which makes the 446 of
  // the viewport. The lane begins at 414 - 68 = 346, and pulling that edge up by 32 makes the lane
  // 100 high. The drags count from the roll, but `boundingBox` counts from the window, hence the
  // added 32.
  const laneTop = 414 - 68;
  await drag([400, laneTop], [400, laneTop - 32]);
  const header = page.locator(".lane-header");
  await expect.poll(async () => (await header.boundingBox())!.y).toBe(32 + 414 - 100);
  // Let go only 10 pixels above the bottom, the lane shuts. Opening it must bring back the 100
  // from before the drag, not the 68 it had at first.
  await drag([400, 414 - 100], [400, 414 - 10]);
  await button("Show velocity lane").click();
  await expect.poll(async () => (await header.boundingBox())!.y).toBe(32 + 414 - 100);
});

test("a loop is pulled along the ruler in the clip's beats", async () => {
  await choose("View", "Whole track");
  await page.keyboard.press("Escape");
  // The song's loop is 16 beats long, and that is what the view shows: 50 pixels a beat.
  await drag([849, 12], [50 + 8 * 50, 12]);
  await expect.poll(() => page.evaluate("probe.loop()")).toEqual([0, 8]);
  // Taken at beat 4, away from both ends, the loop moves as a whole: two beats to the right turn 0
  // to 8 into 2 to 10.
  await drag([50 + 4 * 50, 12], [50 + 6 * 50, 12]);
  await expect.poll(() => page.evaluate("probe.loop()")).toEqual([2, 10]);
});

test("rows fold to the pitches that are used, and unfold", async () => {
  await page.getByTestId("piano-roll-fold-toggle").click();
  const thumb = page.locator(".roll-scrollbar.vertical > i");
  // Folded, the rows need no scrolling, so the vertical bar has no thumb.
  await expect.poll(() => thumb.count()).toBe(0);
  await page.getByTestId("piano-roll-fold-toggle").click();
  await expect.poll(() => thumb.count()).toBe(1);
});

test("arrow keys zoom from either end", async () => {
  await button("Piano roll zoom").focus();
  for (const axis of ["horizontal", "vertical"]) {
    const slider = page.getByRole("slider", { name: `Piano roll ${axis} zoom` });
    await slider.focus();
    for (const [end, way, back] of [
      ["0", "Home", "ArrowRight"],
      ["1", "End", "ArrowLeft"],
    ] as const) {
      await page.keyboard.press(way);
      await expect.poll(() => slider.inputValue()).toBe(end);
      await page.keyboard.press(back);
      // The distance from the end is measured without its sign, so one check serves for a step up
      // from 0 and a step down from 1.
      await expect.poll(async () => Math.abs(Number(await slider.inputValue()) - Number(end))).toBeGreaterThan(0.02);
    }
  }
});

test("a narrow toolbar keeps everything in its menus", async () => {
  await page.setViewportSize({ width: 500, height: 446 });
  await button("Edit").click();
  const items = page.getByRole("menuitem");
  // The order counts as well as the names. At 600 pixels Quantize all has a button of its own
  // again, while the Edit menu remains.
  expect(await items.allTextContents()).toEqual(["Undo", "Redo", "Quantize all"]);
  await page.keyboard.press("Escape");
  await page.setViewportSize({ width: 600, height: 446 });
  await button("Quantize all").waitFor();
  await button("Edit").waitFor();
});

test("a scroll draws one canvas anew, and the playhead none", async () => {
  await page.evaluate("probe.zoom(2)");
  await roll.hover({ position: { x: 300, y: 45 } });
  // Each reading starts the count anew, so a result tells what was drawn since the reading before.
  const drawn = () => page.evaluate("probe.countDrawings()");
  const drawnMeanwhile = async () => {
    // This reading is thrown away: it only clears what was drawn earlier, so that the five frames
    // are counted alone.
    await drawn();
    await page.evaluate(async () => {
      for (let frame = 0; frame < 5; frame += 1) await new Promise(requestAnimationFrame);
    });
    return drawn();
  };
  // Zooming and hovering may still cause drawings. The wheel has to wait for a quiet spell, or its
  // single drawing couldn't be told from theirs.
  await expect.poll(drawnMeanwhile).toBe(0);
  await page.mouse.wheel(0, 30);
  await expect.poll(drawn).toBe(1);
  await page.evaluate("probe.movePlayhead(34)");
  const playhead = page.locator(".roll-playhead");
  // Once the line has its new place, the move is over, and a count of 0 then shows that no canvas
  // was drawn for it.
  await expect.poll(() => playhead.evaluate((line) => getComputedStyle(line).translate)).toBe("250px");
  expect(await drawn()).toBe(0);
});

test("a clip is found as it was left, whatever happens while none is chosen", async () => {
  await page.evaluate("probe.zoom(2)");
  const [across, down] = ["horizontal", "vertical"].map((axis) => page.locator(`.roll-scrollbar.${axis} > i`));
  // The thumbs stand for the scroll position: x for the time, y for the pitch. Rounding keeps
  // fractions of a pixel from failing the comparison.
  const place = async () => [(await across!.boundingBox())!.x, (await down!.boundingBox())!.y].map(Math.round);
  const before = await place();
  // The callback of the second frame runs after the first has been through, so work that was put
  // off to the next frame is done.
  const nextFrames = () =>
    page.evaluate("new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))");
  const comeBack = async () => {
    await nextFrames();
    await page.evaluate(`probe.showClip("Verse chords 2")`);
    await page.getByText("No clip selected").waitFor({ state: "detached" });
    await nextFrames();
    return place();
  };
  const leave = async () => {
    await page.evaluate("probe.leaveClip()");
    await page.getByText("No clip selected").waitFor();
  };
  await leave();
  await roll.hover({ position: { x: 300, y: 80 } });
  await page.mouse.wheel(0, 200);
  // Wheeling over the empty roll must not move the place that is kept for the clip.
  expect(await comeBack()).toEqual(before);

  // The same for playback: following the playhead without a clip must leave the kept place alone.
  await leave();
  await page.evaluate("probe.movePlayhead(12)");
  await page.evaluate("probe.follow(true)");
  await nextFrames();
  await page.evaluate("probe.follow(false)");
  expect(await comeBack()).toEqual(before);
});

test("whoever has scrolled away from the selected notes sees what Delete takes", async () => {
  const bar = page.locator(".roll-scrollbar.vertical > i");
  const place = async () => (await bar.boundingBox())!.y;
  await roll.click({ position: { x: 300, y: 80 } });
  await page.keyboard.press("Control+a");
  const before = await place();
  await page.mouse.wheel(0, 2000);
  // The thumb is now over 50 pixels lower, so the selected notes' old view is left behind. After
  // Delete it must be back above that mark.
  await expect.poll(place).toBeGreaterThan(before + 50);
  await page.keyboard.press("Delete");
  await expect.poll(place).toBeLessThan(before + 50);
});
