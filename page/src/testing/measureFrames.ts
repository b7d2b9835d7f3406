import { writeFileSync } from "node:fs";
import type { Page } from "playwright-core";

/** What a frame is made of is only for a reader: to record it takes a tenth of the frame's own time. */
const [TASKS, DETAILS] = [["toplevel"], ["devtools.timeline", "disabled-by-default-devtools.timeline"]];

interface FrameLimits {
  readonly mostMs: number;
  /** Where a detailed trace is left, with what was measured behind the name. */
  readonly traceFile?: string | undefined;
}

interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  readonly ts: number;
  readonly dur?: number;
  readonly tdur?: number;
  readonly args?: { readonly src_func?: string };
}

/**
 * Says what a frame costs the page's main thread meanwhile, and answers the 95th percentile. It is the processor's time,
 * so that other programs on the machine hardly count.
 */
export async function measureFrames(
  page: Page,
  what: string,
  run: () => Promise<unknown>,
  { mostMs, traceFile }: FrameLimits,
): Promise<number> {
  const browser = page.context().browser()!;
  await browser.startTracing(page, { categories: traceFile ? [...TASKS, ...DETAILS] : TASKS });
  await run();
  const trace = await browser.stopTracing();
  if (traceFile) writeFileSync(`${traceFile}-${what.replaceAll(" ", "-")}.json`, trace);
  const times = frameTimes(JSON.parse(trace.toString()).traceEvents);
  const [median, late] = [times[times.length >> 1]!, times[Math.floor(times.length * 0.95)]!];
  const found = `${median.toFixed(1)} ms, at the 95th percentile ${late.toFixed(1)} ms`;
  console.log(`${what}: ${found} (at most ${mostMs} ms), ${times.length} frames`);
  return late;
}

/** In milliseconds, sorted. A frame is all that the page does from one picture to the next. */
function frameTimes(events: readonly TraceEvent[]): number[] {
  const tasks = events.filter(({ name }) => name === "ThreadControllerImpl::RunTask");
  const byThread = [...Map.groupBy(tasks, ({ pid, tid }) => `${pid}:${tid}`).values()];
  const frameCount = (thread: readonly TraceEvent[]) => thread.filter(makesPicture).length;
  const ofPage = byThread.reduce((most, each) => (frameCount(each) > frameCount(most) ? each : most), []);
  const times: number[] = [];
  let time = 0;
  for (const task of ofPage.toSorted((one, other) => one.ts - other.ts)) {
    // A virtual machine's processor clock jumps now and then. No task can have taken longer than it lasted.
    time += Math.min(task.dur ?? 0, task.tdur ?? 0) / 1000;
    if (!makesPicture(task)) continue;
    times.push(time);
    time = 0;
  }
  return times.sort((one, other) => one - other);
}

const makesPicture = ({ args }: TraceEvent): boolean => args?.src_func === "ScheduledActionSendBeginMainFrame";
