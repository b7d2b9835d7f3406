// How long a window takes from the call to the page's first paint, against the same browser opening a page by itself.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { findBrowser } from "../src/findBrowser.mjs";
import { removeTemporaryFolders, startStudio, temporaryFolder } from "../src/testing/startStudio.ts";

const MOST = 2;
const RUNS = 7;
const isHeadless = !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY;

/**
 * With buffered set, the observer is also given paints that came before it was made, so an early
 * paint isn't missed. The report may run more than once, which does no harm because a promise
 * settles only once.
 */
const page = (report: string) => `<!doctype html><h1>Studio</h1><script>
  new PerformanceObserver(() => ${report}).observe({ type: "paint", buffered: true });
</script>`;

/**
 * Both times are read in this process, the second when the page's request for "/painted" arrives,
 * so no clocks of two processes are compared. The result includes starting the program, loading
 * the page and that one request.
 */
async function openBrowser(profile: string): Promise<number> {
  const painted = Promise.withResolvers<number>();
  const server = createServer((request, response) => {
    if (request.url === "/painted") painted.resolve(performance.now());
    response.setHeader("Content-Type", "text/html").end(page(`fetch("/painted")`));
  });
  // Port 0 lets the system pick a free port, which is known only once the server listens; the
  // address given to the browser depends on it.
  await once(server.listen(0, "127.0.0.1"), "listening");
  const start = performance.now();
  const browser = spawn(
    findBrowser()!,
    [
      `--user-data-dir=${profile}`,
      `--app=http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
      "--no-first-run",
      "--disable-background-networking",
      "--disable-component-update",
      "--disable-sync",
      ...(isHeadless ? ["--headless=new"] : []),
      ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
    ],
    { stdio: "ignore" },
  );
  const end = await painted.promise;
  browser.kill();
  // The next run uses the same profile, so this one must have ended before it starts.
  await once(browser, "exit");
  server.close();
  return end - start;
}

async function openStudio(userData: string): Promise<number> {
  const painted = Promise.withResolvers<number>();
  const start = performance.now();
  const studio = await startStudio(page(`channel.send("painted")`), { userData, isHeadless }, (desktop) => {
    desktop.requests.onMessage("painted", () => painted.resolve(performance.now()));
    desktop.windows()[0].once("ready-to-show", () => desktop.windows()[0].show());
  });
  const end = await painted.promise;
  await studio.quit();
  return end - start;
}

/**
 * Sorting a copy leaves the caller's list in the order of the runs. Seven values give index 3, the
 * true middle.
 */
const median = (values: number[]): number => values.toSorted((one, other) => one - other)[values.length >> 1];

const [profile, userData] = [temporaryFolder(), temporaryFolder()];
// One start of each goes unmeasured, so the measured ones all find a profile that has been used
// before.
await openBrowser(profile);
await openStudio(userData);
const alone: number[] = [];
const studio: number[] = [];
for (let run = 0; run < RUNS; run += 1) {
  // The two take turns, so a machine that grows slower or faster meanwhile affects both medians
  // alike.
  alone.push(await openBrowser(profile));
  studio.push(await openStudio(userData));
}
removeTemporaryFolders();
/**
 * Medians of 900 and 400 ms give 2.25 and exit code 1; 600 and 400 give 1.5 and pass.
 */
const ratio = median(studio) / median(alone);
const where = isHeadless ? "headless" : "in a window";
console.log(
  `first paint ${where}: ${median(studio).toFixed(0)} ms, browser alone ${median(alone).toFixed(0)} ms, ratio ${ratio.toFixed(2)} (at most ${MOST})`,
);
process.exit(ratio > MOST ? 1 : 0);
