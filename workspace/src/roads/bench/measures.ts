/*
 * Takes memory and resource figures of the running studio, so that growth can be told between
 * calls. startMeasuring opens a DevTools session for the page, one for the browser and an
 * inspector connection to the main process, and returns a function that uses all three again at
 * each call. That function first collects garbage in page and main process, then asks the engines
 * for heap figures and reads the rest from Linux's /proc. Compiled code is taken out of both heaps
 * and given separately.
 */
import { readdirSync, readFileSync } from "node:fs";
import type { CDPSession } from "playwright-core";
import type { StartedStudio } from "../testing/startStudio.ts";

/** Megabytes, or a count. */
export type Measures = Readonly<Record<string, number>>;

const PAGE_SIZE = 4096;
const MEGABYTE = 2 ** 20;

/** Where V8 keeps what it has compiled. */
const CODE_SPACES = ["code_space", "code_large_object_space", "trusted_space", "trusted_large_object_space"];

/**
 * Asks for every figure after a collection, so that only what is held counts. Compiled code is a figure of its own: for an
 * hour and longer there are still functions that run often enough for the first time, and V8 compiles them.
 */
export async function startMeasuring({ page, process: main, output }: StartedStudio) {
  const pageSession = await page.context().newCDPSession(page);
  const browserSession = await page.context().browser()!.newBrowserCDPSession();
  // Performance.getMetrics has no figures to give until this domain is enabled.
  await pageSession.send("Performance.enable");
  const inspector = await openInspector(main.pid!, output);
  return async (): Promise<Measures> => {
    // What one collection finalises, the next one frees.
    for (let round = 0; round < 2; round += 1) {
      await pageSession.send("HeapProfiler.collectGarbage");
      await inspector("HeapProfiler.collectGarbage");
    }
    const { metrics } = await pageSession.send("Performance.getMetrics");
    const metric = (name: string) => metrics.find((each) => each.name === name)!.value;
    // Evaluated inside the main process. returnByValue brings the figures themselves back instead
    // of a handle to an object there.
    const { result } = await inspector("Runtime.evaluate", {
      expression: `({ ...process.memoryUsage(), spaces: process.getBuiltinModule("v8").getHeapSpaceStatistics() })`,
      returnByValue: true,
    });
    const { heapUsed, external, rss, spaces } = result.value;
    const mainCode = sumOfCode((name) => spaces.find((space: HeapSpace) => space.space_name === name)?.space_used_size);
    // Has to follow the collection closely, as it is subtracted from JSHeapUsedSize below: 60 MB
    // used with 12 MB of code gives a pageHeap of 48.
    const pageCode = await codeOfPage(browserSession);
    const { processInfo } = await browserSession.send("SystemInfo.getProcessInfo");
    const renderers = processInfo.filter(({ type }) => type === "renderer").map(({ id }) => residentOf(id));
    const children = childrenOf(main.pid!);
    // A program that isn't running gets 0, and the && below then passes that 0 on instead of
    // looking for a process 0.
    const [host = 0, service = 0] = ["ravo-audio-host", "programs/service"].map((program) =>
      children.find((pid) => readFileSync(`/proc/${pid}/cmdline`, "utf8").includes(program)),
    );
    return {
      pageHeap: (metric("JSHeapUsedSize") - pageCode) / MEGABYTE,
      pageCode: pageCode / MEGABYTE,
      pageNodes: metric("Nodes"),
      pageListeners: metric("JSEventListeners"),
      pageResident: Math.max(...renderers),
      mainHeap: (heapUsed - mainCode) / MEGABYTE,
      mainCode: mainCode / MEGABYTE,
      mainExternal: external / MEGABYTE,
      mainResident: rss / MEGABYTE,
      hostResident: host && residentOf(host),
      serviceResident: service && residentOf(service),
      openFiles: [main.pid!, ...children].reduce((sum, pid) => sum + readdirSync(`/proc/${pid}/fd`).length, 0),
      processes: children.length,
    };
  };
}

interface HeapSpace {
  readonly space_name: string;
  readonly space_used_size: number;
}

/**
 * One list of spaces serves both processes; only the lookup differs. A space that the lookup
 * doesn't find counts as 0.
 */
const sumOfCode = (sizeOf: (space: string) => number | undefined): number =>
  CODE_SPACES.reduce((sum, space) => sum + (sizeOf(space) ?? 0), 0);

/** The page's own figures don't say it, but the browser's dump of all its processes does. The page has by far the most. */
async function codeOfPage(browser: CDPSession): Promise<number> {
  const sizes: number[] = [];
  const read = ({ value }: { value: object[] }) => {
    for (const { args } of value as MemoryEvent[]) {
      const parts = args?.dumps?.allocators;
      if (parts) sizes.push(sumOfCode((space) => sizeIn(parts[`v8/main/heap/${space}`])));
    }
  };
  // Listens before tracing starts, since the events may come in several batches. Each process that
  // dumps its allocators adds one sum.
  browser.on("Tracing.dataCollected", read);
  await browser.send("Tracing.start", {
    transferMode: "ReportEvents",
    traceConfig: {
      includedCategories: ["disabled-by-default-memory-infra"],
      excludedCategories: ["*"],
    },
  });
  await browser.send("Tracing.requestMemoryDump", { levelOfDetail: "light" });
  // Waits from before the end is asked for, so that the event can't pass unheard.
  const complete = new Promise((resolve) => browser.once("Tracing.tracingComplete", resolve));
  await browser.send("Tracing.end");
  await complete;
  // The session lives on for the next call, and listeners would otherwise pile up on it.
  browser.off("Tracing.dataCollected", read);
  return Math.max(...sizes);
}

interface MemoryPart {
  readonly attrs?: { readonly allocated_objects_size?: { readonly value: string } };
}

interface MemoryEvent {
  readonly args?: { readonly dumps?: { readonly allocators?: Readonly<Record<string, MemoryPart>> } };
}

/** In hexadecimal digits. */
const sizeIn = (part: MemoryPart | undefined): number =>
  Number.parseInt(part?.attrs?.allocated_objects_size?.value ?? "0", 16);

/**
 * The second field of statm is the resident size in pages: 25600 pages of 4096 bytes are 100 MB.
 */
const residentOf = (pid: number): number =>
  (Number(readFileSync(`/proc/${pid}/statm`, "utf8").split(" ")[1]) * PAGE_SIZE) / MEGABYTE;

/** With theirs. */
function childrenOf(pid: number): readonly number[] {
  // Linux lists children under the thread that started them, so each thread is read. The list may
  // end in a space: "812 815 " splits into a last empty string, which would become process 0 if it
  // weren't filtered out.
  const own = readdirSync(`/proc/${pid}/task`).flatMap((task) =>
    readFileSync(`/proc/${pid}/task/${task}/children`, "utf8").split(" ").filter(Boolean).map(Number),
  );
  return own.flatMap((child) => [child, ...childrenOf(child)]);
}

// biome-ignore lint/suspicious/noExplicitAny: each command answers with a record of its own.
type Inspector = (method: string, params?: object) => Promise<any>;

/** Node opens its inspector at this signal, and says where. */
async function openInspector(pid: number, output: () => string): Promise<Inspector> {
  // Only what is printed after the signal counts, so an address announced earlier isn't taken for
  // this one.
  const saidBefore = output().length;
  process.kill(pid, "SIGUSR1");
  let address: string | undefined;
  while (!address) {
    await new Promise((resolve) => setTimeout(resolve, 50));
    address = output()
      .slice(saidBefore)
      .match(/Debugger listening on (ws:\S+)/)?.[1];
  }
  const socket = new WebSocket(address);
  await new Promise((resolve) => socket.addEventListener("open", resolve));
  // Commands may overlap: each waits under its own id until the answer with that id comes.
  // Messages without a known id, such as events, are passed over.
  const waiting = new Map<number, (result: unknown) => void>();
  socket.addEventListener("message", ({ data }) => {
    const { id, result } = JSON.parse(data);
    waiting.get(id)?.(result);
    waiting.delete(id);
  });
  let last = 0;
  return (method, params = {}) =>
    new Promise((resolve) => {
      last += 1;
      waiting.set(last, resolve);
      socket.send(JSON.stringify({ id: last, method, params }));
    });
}
