// What a pointer's move costs the page while 1,000 of 10,000 notes in view are dragged, and what a frame costs in which
// all of them are drawn anew. Painting isn't counted: on a usual machine, the graphics card does it.
import type { CDPSession } from "playwright-core";
import { openRollPages } from "../testing/openRollPage.ts";
import { manyNotes, songProject } from "../testing/song.ts";

const [NOTES, DRAGGED, MOVES, MOST_MS] = [10_000, 1000, 120, 8];
const COUNTED = ["ScriptDuration", "LayoutDuration", "RecalcStyleDuration"];

/** The lowest of them has a long note at its beginning: the others are too short to be taken by anything but an edge. */
const notes = manyNotes(NOTES).filter(([pitch, start]) => pitch !== 12 || start > 0.5);
const pages = await openRollPages();
const page = await pages.open(songProject("00000000-0000-4000-8000-000000000001", [[12, 0, 0.5, 100], ...notes]), {
  view: "?many",
});
const devtools = await page.context().newCDPSession(page);
// Of the page's own thread, so that waiting for the processor doesn't count.
await devtools.send("Performance.enable", { timeDomain: "threadTicks" });

const nextFrame = () => page.evaluate(() => new Promise(requestAnimationFrame));
const [x, y] = [70, 36 + 84 * 8 + 4];

/** The time of each step, in milliseconds, at the median and at the 95th percentile. */
async function measure(what: string, step: (index: number) => Promise<void>): Promise<number> {
  const times: number[] = [];
  for (let index = 0; index < MOVES; index++) {
    const before = await workOf(devtools);
    await step(index);
    await nextFrame();
    times.push(((await workOf(devtools)) - before) * 1000);
  }
  times.sort((one, other) => one - other);
  const [median, late] = [times[MOVES >> 1]!, times[Math.floor(MOVES * 0.95)]!];
  console.log(`${what}: ${median.toFixed(1)} ms, at the 95th percentile ${late.toFixed(1)} ms (at most ${MOST_MS} ms)`);
  return late;
}

async function workOf(session: CDPSession): Promise<number> {
  const { metrics } = await session.send("Performance.getMetrics");
  return metrics.filter(({ name }) => COUNTED.includes(name)).reduce((sum, { value }) => sum + value, 0);
}

const probe = (call: string) => page.evaluate(`probe.${call}`);
await measure("An empty frame", async () => {});
const drawn = await measure(
  "All notes drawn anew",
  async (index) => void (await probe(`zoom(${4 - (index % 2) / 100})`)),
);
await probe(`select(${DRAGGED})`);
await page.mouse.move(x, y);
await measure("A move over the notes", (index) => page.mouse.move(x + index * 5, y - index * 4));
await page.mouse.move(52, y);
await page.mouse.down();
const pulled = await measure("A move that pulls their edges", (index) => page.mouse.move(x + index * 5, y));
await page.keyboard.press("Escape");
await page.mouse.up();
await page.mouse.move(x, y);
await page.mouse.down();
const dragged = await measure("A move of a drag", (index) => page.mouse.move(x + 4 + index * 5, y - index * 4));
const before = await workOf(devtools);
await page.mouse.up();
await page.waitForTimeout(2000);
console.log(`The release: ${(((await workOf(devtools)) - before) * 1000).toFixed(0)} ms`);
await pages.close();
process.exit(Math.max(drawn, pulled, dragged) > MOST_MS ? 1 : 0);
