import { readdirSync, readFileSync } from "node:fs";
import type { StartedStudio } from "../testing/startStudio.ts";

/** Megabytes, or a count. */
export type Measures = Readonly<Record<string, number>>;

const PAGE_SIZE = 4096;
const MEGABYTE = 2 ** 20;

/** Asks for every figure after a collection, so that only what is held counts. */
export async function startMeasuring({ page, process: main, output }: StartedStudio) {
  const pageSession = await page.context().newCDPSession(page);
  const browserSession = await page.context().browser()!.newBrowserCDPSession();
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
    const { result } = await inspector("Runtime.evaluate", {
      expression: "process.memoryUsage()",
      returnByValue: true,
    });
    const { heapUsed, external, rss } = result.value;
    const { processInfo } = await browserSession.send("SystemInfo.getProcessInfo");
    const renderers = processInfo.filter(({ type }) => type === "renderer").map(({ id }) => residentOf(id));
    const children = childrenOf(main.pid!);
    const [host = 0, service = 0] = ["ravo-audio-host", "programs/service"].map((program) =>
      children.find((pid) => readFileSync(`/proc/${pid}/cmdline`, "utf8").includes(program)),
    );
    return {
      pageHeap: metric("JSHeapUsedSize") / MEGABYTE,
      pageNodes: metric("Nodes"),
      pageListeners: metric("JSEventListeners"),
      pageResident: Math.max(...renderers),
      mainHeap: heapUsed / MEGABYTE,
      mainExternal: external / MEGABYTE,
      mainResident: rss / MEGABYTE,
      hostResident: host && residentOf(host),
      serviceResident: service && residentOf(service),
      openFiles: [main.pid!, ...children].reduce((sum, pid) => sum + readdirSync(`/proc/${pid}/fd`).length, 0),
      processes: children.length,
    };
  };
}

const residentOf = (pid: number): number =>
  (Number(readFileSync(`/proc/${pid}/statm`, "utf8").split(" ")[1]) * PAGE_SIZE) / MEGABYTE;

/** With theirs. */
function childrenOf(pid: number): readonly number[] {
  const own = readdirSync(`/proc/${pid}/task`).flatMap((task) =>
    readFileSync(`/proc/${pid}/task/${task}/children`, "utf8").split(" ").filter(Boolean).map(Number),
  );
  return own.flatMap((child) => [child, ...childrenOf(child)]);
}

// biome-ignore lint/suspicious/noExplicitAny: each command answers with a record of its own.
type Inspector = (method: string, params?: object) => Promise<any>;

/** Node opens its inspector at this signal, and says where. */
export async function openInspector(pid: number, output: () => string): Promise<Inspector> {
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
