// Notes are drawn, taken and moved in the real browser.
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openRollPages, type RollPages } from "../testing/openRollPage.ts";
import { songProject } from "../testing/song.ts";

let pages: RollPages;
/**
 * The first three tests share this page and run in order, so each finds what the one before has
 * left.
 */
let page: Page;
beforeAll(async () => {
  pages = await openRollPages();
  page = await pages.open(songProject("00000000-0000-4000-8000-000000000001"));
});
afterAll(() => pages?.close());

/** The first G4 of the song's shown clip, far enough from the edges, where a drag would scroll. */
const NOTE = { x: 50 + 762 / 16, y: 36 + (96 - 67 - 20) * 12 + 6 };
/**
 * A beat is 47.625 pixels wide, so NOTE lies one beat into the grid, at x = 97.625. Its y = 36 + 9
 * * 12 + 6 = 150 is the middle of a row 12 pixels high.
 */
const BEAT = 762 / 16;

/**
 * The button is still down when `finish` runs, which decides between dropping the note and giving
 * up the drag.
 */
async function drag(beats: number, finish: () => Promise<void>) {
  const box = (await page.getByTestId("studio-piano-roll").boundingBox())!;
  const [x, y] = [box.x + NOTE.x, box.y + NOTE.y];
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + (beats * BEAT) / 2, y, { steps: 3 });
  await page.mouse.move(x + beats * BEAT, y);
  await finish();
}
/** How bright the song is drawn where the note would be after it went that far. */
const brightnessAt = (beats: number) =>
  page.getByTestId("studio-piano-roll").evaluate(
    (roll, [x, y]) => {
      // One pixel's red value stands for the brightness. The place is given in pixels of the page,
      // so this needs a canvas with one pixel for each of them.
      const [red] = roll.querySelector("canvas")!.getContext("2d")!.getImageData(x!, y!, 1, 1).data;
      return red!;
    },
    [NOTE.x + beats * BEAT, NOTE.y],
  );

test("a dragged note is written where it is dropped, and nowhere when Escape is pressed", async () => {
  await expect.poll(() => brightnessAt(0)).toBeGreaterThan(200);
  await drag(2, async () => {
    // It stays behind as a shadow of itself.
    await expect.poll(() => brightnessAt(0)).toBeLessThan(120);
    await page.keyboard.press("Escape");
  });
  // Escape came with the button down. Letting go afterwards must not write the note after all.
  await page.mouse.up();
  await expect.poll(() => brightnessAt(0)).toBeGreaterThan(200);
  expect(await brightnessAt(2)).toBeLessThan(60);

  await drag(2, () => page.mouse.up());
  await expect.poll(() => brightnessAt(2)).toBeGreaterThan(200);
  expect(await brightnessAt(0)).toBeLessThan(60);
});

test("another theme reaches every canvas", async () => {
  // This spot is 0.6 beats past the note's old place, where only the background is drawn.
  expect(await brightnessAt(0.6)).toBeLessThan(60);
  await page.getByRole("radio", { name: "Paper" }).click();
  await expect.poll(() => brightnessAt(0.6)).toBeGreaterThan(200);
});

test("no text is written on a canvas in the page: the browser would first lay out what an edit has changed", async () => {
  await page.evaluate(() => {
    const written = new Set<boolean>();
    const { fillText } = CanvasRenderingContext2D.prototype;
    CanvasRenderingContext2D.prototype.fillText = function (...args) {
      // Only whether the canvas is in the page is kept. The original is still called, so the
      // drawing goes on as usual.
      written.add(this.canvas.isConnected);
      fillText.apply(this, args);
    };
    Object.assign(window, { written });
  });
  // Whichever of the two themes is on, at least one click changes it and has the text written
  // anew.
  for (const name of ["Paper", "Studio"]) await page.getByRole("radio", { name }).click();
  const places = () => page.evaluate(() => [...(window as unknown as { written: Set<boolean> }).written]);
  // An empty list would fail too: text must have been written, and only on canvases outside the
  // page.
  await expect.poll(places).toEqual([false]);
});

test("the way to a first clip is whole also where the grid has room for a single line", async () => {
  // Without clips the empty state is the one that offers the pencil.
  const song = { ...songProject("00000000-0000-4000-8000-000000000002"), clips: [] };
  const low = await pages.open(song, { view: "?panel", size: { width: 900, height: 180 } });
  const area = (await low.getByTestId("studio-piano-roll-empty").boundingBox())!;
  const pencil = (await low.getByRole("button", { name: "Pencil tool" }).boundingBox())!;
  expect(pencil.y).toBeGreaterThanOrEqual(area.y);
  expect(pencil.y + pencil.height).toBeLessThanOrEqual(area.y + area.height);
  await low.close();
});
