// How long the studio takes from `npm start` to its page's first paint and to a workspace that can be clicked, against the
// same browser opening an empty page.
// The first start builds and installs what is missing, so the second one counts. Without a display, a virtual one (Xvfb)
// takes its place; where there is none either, both stay unseen, and the ratio says less: nothing opens a window then.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import { findBrowser } from "@corvane/desktop";

const MOST_TO_PAINT = 2;
const MOST_TO_WORKSPACE = 2.5;
const RUNS = 9;

/** When the first paint was, and the last thing to wait for. The studio's page stands in a frame. */
const timesOf = (last: string) => `(({ performance }) => {
  const entries = [performance.getEntriesByType("paint")[0], performance.getEntriesByName("${last}")[0]];
  return entries.every(Boolean) && entries.map(({ startTime }) => performance.timeOrigin + startTime);
})(frames[0] ?? window)`;

const root = join(import.meta.dirname, "..", "..", "..");
const folder = mkdtempSync(join(tmpdir(), "start-bench-"));
const display = process.env.DISPLAY || process.env.WAYLAND_DISPLAY ? null : await startVirtualDisplay();
const isSeen = Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

// Both open this program, so that both can be asked when they have painted.
const browser = join(folder, "browser");
writeFileSync(browser, `#!/bin/sh\nexec "${findBrowser()}" --remote-debugging-port=0 "$@"\n`);
chmodSync(browser, 0o755);

await startStudio();
await openEmptyPage();
const durations = { browser: [] as number[], paint: [] as number[], workspace: [] as number[] };
for (let run = 0; run < RUNS; run += 1) {
  durations.browser.push(await openEmptyPage());
  const [paint, workspace] = await startStudio();
  durations.paint.push(paint);
  durations.workspace.push(workspace);
}
display?.kill();
rmSync(folder, { recursive: true, force: true, maxRetries: 5 });

const median = (values: number[]): number => values.toSorted((one, other) => one - other)[values.length >> 1];
const alone = median(durations.browser);
const isMet = [
  report("first paint", median(durations.paint), MOST_TO_PAINT),
  report("workspace", median(durations.workspace), MOST_TO_WORKSPACE),
];
process.exit(isSeen && !isMet.every(Boolean) ? 1 : 0);

function report(what: string, duration: number, most: number): boolean {
  const ratio = duration / alone;
  const limit = isSeen ? `at most ${most}` : "unseen";
  console.log(`${what}: ${duration.toFixed(0)} ms, ${ratio.toFixed(2)} of the browser with an empty page (${limit})`);
  return ratio <= most;
}

function startStudio(): Promise<number[]> {
  const profile = join(folder, "corvane-studio", "browser");
  const address = "http://app.corvaneapp.localhost/";
  return timesTo("workspace", "npm", ["--prefix", root, "start"], profile, address);
}

async function openEmptyPage(): Promise<number> {
  const server = createServer((_, response) => response.setHeader("Content-Type", "text/html").end("<!doctype html>."));
  await once(server.listen(0, "127.0.0.1"), "listening");
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const profile = join(folder, "empty");
  const switches = [`--user-data-dir=${profile}`, `--app=${address}`, "--start-maximized", "--no-first-run"];
  if (!isSeen) switches.push("--headless=new");
  if (process.getuid?.() === 0) switches.push("--no-sandbox");
  const [duration] = await timesTo("first-paint", browser, switches, profile, address);
  server.close();
  server.closeAllConnections();
  return duration;
}

/** Starts the program, and ends it once its page is there. */
async function timesTo(
  last: string,
  program: string,
  args: string[],
  profile: string,
  page: string,
): Promise<number[]> {
  const portFile = join(profile, "DevToolsActivePort");
  rmSync(portFile, { force: true });
  const own = { RAVO_CHROMIUM_PATH: browser, XDG_DATA_HOME: folder, ...(isSeen ? {} : { RAVO_DRIVER_HIDDEN: "1" }) };
  const start = Date.now();
  const group = -spawn(program, args, { detached: true, env: { ...process.env, ...own }, stdio: "ignore" }).pid!;
  const times = await timesIn(portFile, page, timesOf(last));
  process.kill(group, "SIGTERM");
  // npm doesn't wait for what it has started.
  while (isRunning(group)) await pause(50);
  return times.map((time) => time - start);
}

async function timesIn(portFile: string, page: string, expression: string): Promise<number[]> {
  for (const giveUpAt = Date.now() + 60_000; Date.now() < giveUpAt; ) {
    // Asking takes time from the start that is measured.
    await pause(500);
    try {
      const port = readFileSync(portFile, "utf8").split("\n")[0];
      const tabs = (await (await fetch(`http://127.0.0.1:${port}/json/list`)).json()) as Tab[];
      const tab = tabs.find(({ type, url }) => type === "page" && url.startsWith(page));
      const times = tab && (await evaluate(tab, expression));
      if (times) return times;
    } catch {
      // Not there yet.
    }
  }
  throw new Error(`The page has not come: ${page}`);
}

interface Tab {
  type: string;
  url: string;
  webSocketDebuggerUrl: string;
}

async function evaluate({ webSocketDebuggerUrl }: Tab, expression: string): Promise<number[] | false> {
  const socket = new WebSocket(webSocketDebuggerUrl);
  await once(socket, "open");
  socket.send(JSON.stringify({ id: 1, method: "Runtime.evaluate", params: { expression, returnByValue: true } }));
  const [{ data }] = (await once(socket, "message")) as [{ data: string }];
  socket.close();
  return JSON.parse(data).result.result.value;
}

function isRunning(group: number): boolean {
  try {
    return process.kill(group, 0);
  } catch {
    return false;
  }
}

/** From now on it is the display of every program started here. */
async function startVirtualDisplay() {
  const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1600x1000x24"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  try {
    await once(server, "spawn");
    const [number] = await once(server.stdio[3] as Readable, "data");
    process.env.DISPLAY = `:${String(number).trim()}`;
    return server;
  } catch {
    return null;
  }
}
