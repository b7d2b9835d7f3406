// The displays follow a made engine and are dragged in the real browser.
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type DisplaysPages, type DisplaysProbe, openDisplaysPages } from "./testing/openDisplaysPage.ts";

/**
 * Exists only inside the browser page, so it may be used only in functions handed to
 * `page.evaluate`.
 */
declare const probe: DisplaysProbe;

let pages: DisplaysPages;
beforeAll(async () => {
  pages = await openDisplaysPages();
});
// If opening failed, `pages` is still unset, and the optional call keeps that first error from
// being followed by another.
afterAll(() => pages?.close());

/**
 * The level travels as an argument because a function run in the page can't see this file's
 * variables. Null takes the whole track away, rather than sending a quiet one.
 */
const play = (page: Page, db: number | null) =>
  page.evaluate((level) => {
    const track = { trackId: 7, peak: 0, rms: 0, active: true, enabledEffectCount: 9, effectiveRenderCost: 0 };
    const effectSpectrumDb = Array(9).fill(Array(128).fill(level));
    probe.engine.track = level === null ? null : { ...track, effectSpectrumDb, compressorInputDb: level };
  }, db);
/**
 * Empties the record as it reads it, so each expectation sees only the edits made since the last
 * one.
 */
const takeEdits = (page: Page) => page.evaluate(() => probe.engine.edits.splice(0) as [string, number?][]);

test("displays move with the engine's signal, rest in silence, and tell the engine what is shown", async () => {
  const page = await pages.open();
  const compressor = page.getByTestId("compressor").getByRole("img");
  await expect.poll(() => compressor.getAttribute("aria-label")).toBe("Compressor No signal");
  await play(page, -20);
  await expect.poll(() => compressor.getAttribute("aria-label")).toBe("Compressor Live");
  await expect.poll(() => page.getByRole("img", { name: "Spectrum Live" }).count()).toBe(1);
  await play(page, null);
  await expect.poll(() => page.getByRole("img", { name: "Spectrum No signal" }).count()).toBe(1);

  // Counts the frames requested during 300 ms. The wrapper passes each request on, so an animation
  // that is still running keeps running and is counted.
  const framesInAWhile = () =>
    page.evaluate(async () => {
      const { requestAnimationFrame: request } = globalThis;
      let frames = 0;
      globalThis.requestAnimationFrame = (callback) => {
        frames += 1;
        return request(callback);
      };
      await new Promise((done) => setTimeout(done, 300));
      // Put back before the next poll, or each try would wrap the wrapper of the last.
      globalThis.requestAnimationFrame = request;
      return frames;
    });
  // Polled because the displays may still be settling; at rest they must request no frames at all.
  await expect.poll(framesInAWhile).toBe(0);

  // Closing must give up the focus: the first command named track 7, and the last names 0.
  await page.evaluate(() => probe.setOpen(false));
  await expect
    .poll(() => page.evaluate(() => [probe.engine.commands[0], probe.engine.commands.at(-1)]))
    .toEqual([7, 0].map((trackId) => ({ type: "set_diagnostics_focus", trackId })));
});

test("nothing swings or travels for those who want no motion", async () => {
  const page = await pages.open({ reducedMotion: "reduce" });
  await play(page, -20);
  // Waits until the signal has arrived, since a picture that is still idle would pass without
  // proving anything.
  await page.getByRole("img", { name: "Spectrum Live" }).waitFor();
  const voices = () => page.getByTestId("chorus").locator("g").innerHTML();
  const before = await voices();
  // What moves would have moved by then, however slow the machine is.
  await page.evaluate(async () => {
    for (let frame = 0; frame < 12; frame += 1) await new Promise(requestAnimationFrame);
  });
  expect(await voices()).toBe(before);
});

test("handles report whole gestures, and nothing while the effect is bypassed", async () => {
  const page = await pages.open();
  const low = page.getByRole("slider", { name: "Low EQ gain" });
  const pad = page.getByTestId("filter-xy");
  const box = (await pad.boundingBox())!;
  const handle = (await low.boundingBox())!;
  // A press that doesn't move is no edit: it starts with the current value and is then cancelled,
  // with no change between.
  await page.mouse.click(handle.x + handle.width / 2, handle.y + 4);
  expect(await takeEdits(page)).toEqual([["low start", 0.4375], ["low cancel"]]);
  await low.hover();
  await page.mouse.down();
  await page.mouse.move(100, box.y + 2, { steps: 2 });
  await page.mouse.up();
  const eq = await takeEdits(page);
  expect(eq[0]).toEqual(["low start", 0.4375]);
  // Only the ends of the drag are compared, as the number of changes between them depends on how
  // the moves arrive.
  expect(eq.slice(-2)).toEqual([
    ["low change", 1],
    ["low end", 1],
  ]);

  // Halfway across gives a cutoff of 0.5, and a quarter of the way down gives a q of 0.75, since
  // that axis points up.
  await page.mouse.move(box.x + box.width / 2, box.y + box.height / 4);
  await page.mouse.down();
  await page.keyboard.press("Escape");
  await page.mouse.up();
  // Both starts carry the values from before the press. Escape cancels the pair, and the mouse
  // release after it adds nothing.
  const [cutoff, q] = [expect.closeTo(2 / 3), expect.closeTo(3.5 / 11.5)];
  expect(await takeEdits(page)).toEqual([
    ["cutoff start", cutoff],
    ["q start", q],
    ["cutoff change", 0.5],
    ["q change", 0.75],
    ["cutoff cancel"],
    ["q cancel"],
  ]);

  await pad.focus();
  await page.keyboard.press("Shift+ArrowRight");
  await page.keyboard.press("End");
  const further = expect.closeTo(2 / 3 + 0.01);
  // Each key is a gesture of its own that touches only the cutoff. The second one starts from 2/3
  // again, not from 0.01 further, so the page records edits without applying them.
  expect(await takeEdits(page)).toEqual([
    ["cutoff start", cutoff],
    ["cutoff change", further],
    ["cutoff end", further],
    ["cutoff start", cutoff],
    ["cutoff change", 1],
    ["cutoff end", 1],
  ]);

  await page.evaluate(() => probe.setEnabled(false));
  // The change must have reached the page before any input is sent. The forced clicks then skip
  // Playwright's wait for an enabled element, which would never end here.
  await expect.poll(() => pad.getAttribute("aria-disabled")).toBe("true");
  await page.keyboard.press("ArrowUp");
  await pad.click({ force: true });
  await low.click({ force: true });
  expect(await takeEdits(page)).toEqual([]);
});
