// What a frame costs the page's main thread while an arrangement of 100 tracks and 5,000 clips plays and is scrolled,
// zoomed and edited. It is the processor's time, so that other programs on the machine hardly count.
// With a file's name as its argument, it leaves the last trace there.
import { measureFrames } from "@corvane/page/testing";
import type { Page } from "playwright-core";
import { manyClipsProject } from "../testing/manyClips.ts";
import { openArrangementPages } from "../testing/openArrangementPage.ts";

const [FRAMES, MOST_MS] = [180, 8];

const pages = await openArrangementPages();
const page = await pages.open(manyClipsProject(), { size: { width: 1440, height: 900 } });
await page.locator("[data-clip-id]").first().waitFor();
await page.waitForTimeout(1500);
await page.evaluate("probe.transport.setState({ isPlaying: true, followPlayback: false })");

async function measure(what: string, run: () => Promise<unknown>): Promise<number> {
  const late = await measureFrames(page, what, run, { mostMs: MOST_MS, traceFile: process.argv[2] });
  await page.waitForTimeout(500);
  return late;
}

interface WheelStep {
  readonly clientX: number;
  readonly clientY: number;
  readonly deltaX?: number;
  readonly deltaY?: number;
  readonly ctrlKey?: boolean;
}

/** One event in each frame. */
const wheel = (on: Page, init: WheelStep, turnAfter: number) =>
  on.evaluate(
    async ([options, frames, turn]) => {
      const lanes = document.querySelector("[data-testid=arrangement-drop-zone]")!;
      const body = lanes.closest(".arrangement-body")!;
      for (let frame = 0; frame < frames; frame++) {
        await new Promise(requestAnimationFrame);
        const way = Math.floor(frame / turn) % 2 ? -1 : 1;
        const [deltaX, deltaY] = [(options.deltaX ?? 0) * way, (options.deltaY ?? 0) * way];
        const event = new WheelEvent("wheel", { ...options, deltaX, deltaY, bubbles: true, cancelable: true });
        // The browser scrolls only for a real hand.
        if (lanes.dispatchEvent(event)) body.scrollTop += deltaY;
      }
    },
    [init, FRAMES, turnAfter] as const,
  );

const over = { clientX: 800, clientY: 400 };
await measure("Playing", () => page.waitForTimeout(2000));
const late = [
  await measure("Scroll through time", () => wheel(page, { ...over, deltaX: 40 }, 90)),
  await measure("Scroll through tracks", () => wheel(page, { ...over, deltaY: 40 }, 90)),
  await measure("Zoom", () => wheel(page, { ...over, deltaY: 12, ctrlKey: true }, 45)),
];
const title = (await page.locator(".clip-title-button").nth(3).boundingBox())!;
const [x, y] = [title.x + 12, title.y + 9];
await page.mouse.move(x, y);
await page.mouse.down();
late.push(
  await measure("Drag a clip", async () => {
    for (let step = 0; step < FRAMES; step++) {
      await page.mouse.move(x + 4 + (step % 90) * 8, y + (step % 45) * 8);
      await page.evaluate(() => new Promise(requestAnimationFrame));
    }
  }),
);
await page.keyboard.press("Escape");
await page.mouse.up();
await pages.close();
process.exit(Math.max(...late) > MOST_MS ? 1 : 0);
