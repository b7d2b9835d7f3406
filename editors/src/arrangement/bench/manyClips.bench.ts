// What a frame costs the page's main thread while an arrangement of 100 tracks and 5,000 clips plays and is scrolled,
// zoomed and edited. It is the processor's time, so that other programs on the machine hardly count.
// With a file's name as its argument, it leaves the last trace there.
import { writeFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { manyClipsProject } from "../testing/manyClips.ts";
import { openArrangementPages } from "../testing/openArrangementPage.ts";

const [FRAMES, MOST_MS] = [180, 8];
const CATEGORIES = ["toplevel", "devtools.timeline", "disabled-by-default-devtools.timeline"];

interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  readonly ts: number;
  readonly tdur?: number;
  readonly args: { readonly name?: string };
}

const pages = await openArrangementPages();
const page = await pages.open(manyClipsProject(), { size: { width: 1440, height: 900 } });
await page.locator("[data-clip-id]").first().waitFor();
await page.waitForTimeout(1500);
await page.evaluate(() => globalThis.arrangementProbe.transport.setState({ isPlaying: true, followPlayback: false }));

/** Says what frames cost, and what of it took most. */
async function measure(what: string, run: () => Promise<unknown>): Promise<number> {
  const browser = page.context().browser()!;
  await browser.startTracing(page, { categories: CATEGORIES });
  await run();
  const trace = await browser.stopTracing();
  const wanted = process.argv[2];
  if (wanted) writeFileSync(`${wanted}-${what.replaceAll(" ", "-")}.json`, trace);
  const events: TraceEvent[] = JSON.parse(trace.toString()).traceEvents;
  const times = frameTimes(events);
  const [median, late] = [times[times.length >> 1]!, times[Math.floor(times.length * 0.95)]!];
  console.log(
    `${what}: ${median.toFixed(1)} ms, at the 95th percentile ${late.toFixed(1)} ms (at most ${MOST_MS} ms), ${times.length} frames`,
  );
  await page.waitForTimeout(500);
  return late;
}

/** In milliseconds, sorted. A frame is all that the page does from one handing over of its picture to the next. */
function frameTimes(events: readonly TraceEvent[]): number[] {
  const main = events.find(({ name, args }) => name === "thread_name" && args.name === "CrRendererMain");
  const ofPage = events.filter(({ pid, tid }) => pid === main?.pid && tid === main.tid);
  const frames = ofPage.filter(({ name }) => name === "Commit").map(({ ts }) => ({ ts, time: 0 }));
  frames.sort((one, other) => one.ts - other.ts);
  for (const { name, ts, tdur = 0 } of ofPage) {
    if (name !== "ThreadControllerImpl::RunTask") continue;
    const frame = frames.find((each) => each.ts >= ts);
    if (frame) frame.time += tdur / 1000;
  }
  return frames.map(({ time }) => time).sort((one, other) => one - other);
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
