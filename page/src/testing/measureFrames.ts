import { writeFileSync } from "node:fs";
import type { Page } from "playwright-core";

const CATEGORIES = ["toplevel", "devtools.timeline", "disabled-by-default-devtools.timeline"];

export interface FrameLimits {
  readonly mostMs: number;
  /** Where the trace is left, with what was measured behind the name. */
  readonly traceFile?: string | undefined;
}

interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  readonly ts: number;
  readonly tdur?: number;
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
  await browser.startTracing(page, { categories: CATEGORIES });
  await run();
  const trace = await browser.stopTracing();
  if (traceFile) writeFileSync(`${traceFile}-${what.replaceAll(" ", "-")}.json`, trace);
  const times = frameTimes(JSON.parse(trace.toString()).traceEvents);
  const [median, late] = [times[times.length >> 1]!, times[Math.floor(times.length * 0.95)]!];
  const found = `${median.toFixed(1)} ms, at the 95th percentile ${late.toFixed(1)} ms`;
  console.log(`${what}: ${found} (at most ${mostMs} ms), ${times.length} frames`);
  return late;
}

/** In milliseconds, sorted. A frame is all that the page does from one handing over of its picture to the next. */
function frameTimes(events: readonly TraceEvent[]): number[] {
  const commits = events.filter(({ name }) => name === "Commit");
  const byThread = [...Map.groupBy(commits, ({ pid, tid }) => `${pid}:${tid}`).values()];
  const ofPage = byThread.reduce((most, each) => (each.length > most.length ? each : most), []);
  const frames = ofPage.map(({ ts }) => ({ ts, time: 0 })).sort((one, other) => one.ts - other.ts);
  for (const { name, pid, tid, ts, tdur = 0 } of events) {
    if (name !== "ThreadControllerImpl::RunTask" || pid !== ofPage[0]?.pid || tid !== ofPage[0].tid) continue;
    const frame = frames.find((each) => each.ts >= ts);
    if (frame) frame.time += tdur / 1000;
  }
  return frames.map(({ time }) => time).sort((one, other) => one - other);
}
