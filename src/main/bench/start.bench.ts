// How long the studio takes from `npm start` to its page's first paint, against the same browser opening an empty page.
// The first start builds and installs what is missing, so the second one counts.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { findBrowser } from "../../../desktop/src/findBrowser.mjs";

const MOST = 2;
const RUNS = 7;
const isHeadless = !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY;

const folder = mkdtempSync(join(tmpdir(), "start-bench-"));
const browser = join(folder, "browser");
// Both open the same program, which lets itself be asked when it has painted.
writeFileSync(browser, `#!/bin/sh\nexec "${findBrowser()}" --remote-debugging-port=0 "$@"\n`);
chmodSync(browser, 0o755);

/** The studio's page stands in a frame. */
const PAINTED = `(({ performance }) => {
  const [paint] = performance.getEntriesByType("paint");
  return paint ? performance.timeOrigin + paint.startTime : 0;
})(frames[0] ?? window)`;

const root = join(import.meta.dirname, "..", "..", "..");
const npmStart = () =>
  timeToPaint("npm", ["--prefix", root, "start"], join(folder, "corvane-studio", "browser"), "http://app.corvaneapp.localhost/");

async function openEmptyPage(): Promise<number> {
  const server = createServer((_, response) => response.setHeader("Content-Type", "text/html").end("<!doctype html>Empty"));
  await once(server.listen(0, "127.0.0.1"), "listening");
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const profile = join(folder, "empty");
  const switches = [`--user-data-dir=${profile}`, `--app=${address}`, "--no-first-run", "--disable-background-networking"];
  if (isHeadless) switches.push("--headless=new");
  if (process.getuid?.() === 0) switches.push("--no-sandbox");
  const duration = await timeToPaint(browser, switches, profile, address);
  server.close();
  server.closeAllConnections();
  return duration;
}

await npmStart();
await openEmptyPage();
const durations = { studio: [] as number[], browser: [] as number[] };
for (let run = 0; run < RUNS; run += 1) {
  durations.browser.push(await openEmptyPage());
  durations.studio.push(await npmStart());
}
rmSync(folder, { recursive: true, force: true, maxRetries: 5 });

const median = (values: number[]): number => values.toSorted((one, other) => one - other)[values.length >> 1];
const [studio, alone] = [median(durations.studio), median(durations.browser)];
console.log(durations);
console.log(`npm start: ${studio.toFixed(0)} ms, ${(studio / alone).toFixed(2)} of the browser with an empty page (at most ${MOST})`);
process.exit(studio > MOST * alone ? 1 : 0);

/** Starts the program and answers the time until the page has painted, by the clock that page and bench share. */
async function timeToPaint(program: string, args: string[], profile: string, page: string): Promise<number> {
  const portFile = join(profile, "DevToolsActivePort");
  rmSync(portFile, { force: true });
  const start = Date.now();
  const env = {
    ...process.env,
    RAVO_CHROMIUM_PATH: browser,
    XDG_DATA_HOME: folder,
    ...(isHeadless ? { RAVO_DRIVER_HIDDEN: "1" } : {}),
  };
  const child = spawn(program, args, { detached: true, env, stdio: "ignore" });
  const painted = await firstPaint(portFile, page);
  process.kill(-child.pid!, "SIGTERM");
  await once(child, "exit");
  return painted - start;
}

async function firstPaint(portFile: string, page: string): Promise<number> {
  for (;;) {
    await pause(300);
    try {
      const port = readFileSync(portFile, "utf8").split("\n")[0];
      const tabs = (await (await fetch(`http://127.0.0.1:${port}/json/list`)).json()) as Tab[];
      const tab = tabs.find(({ type, url }) => type === "page" && url.startsWith(page));
      const painted = tab && (await evaluate(tab, PAINTED));
      if (painted) return painted;
    } catch {
      // Not there yet.
    }
  }
}

interface Tab {
  type: string;
  url: string;
  webSocketDebuggerUrl: string;
}

async function evaluate({ webSocketDebuggerUrl }: Tab, expression: string): Promise<number> {
  const socket = new WebSocket(webSocketDebuggerUrl);
  await once(socket, "open");
  socket.send(JSON.stringify({ id: 1, method: "Runtime.evaluate", params: { expression } }));
  const [{ data }] = (await once(socket, "message")) as [MessageEvent<string>];
  socket.close();
  return JSON.parse(data).result.result.value;
}
