import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";
import { toJson } from "../../media/testing/startStudio.ts";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..");
const FIND_BROWSER = join(ROOT, "desktop", "src", "findBrowser.mjs");
/** Secure, or the page could make no ids. */
const ORIGIN = "http://browser.localhost/";

interface StudioMessage {
  readonly id?: number;
  readonly reply?: unknown;
  readonly error?: string;
  readonly event?: string;
  readonly payload?: unknown;
}

export interface BrowserPage {
  readonly page: Page;
  /** What the page has asked of the file browser's channels. */
  readonly calls: string[];
  /** The test's own, for files to browse. */
  readonly folder: string;
  /** The user picks it in the next dialog. */
  pick(path: string): Promise<unknown>;
  close(): Promise<void>;
}

/** Builds the page and opens it in the machine's browser, over real files, the real store and the real audio host. */
export async function openBrowserPage(theme = "studio"): Promise<BrowserPage> {
  const [built, userData, folder] = ["page", "data", "files"].map((name) =>
    mkdtempSync(join(tmpdir(), `browser-${name}-`)),
  ) as [string, string, string];
  await build({
    root: join(import.meta.dirname, "browserPage"),
    configFile: false,
    publicDir: join(ROOT, "page", "src", "theme", "firstPaint"),
    logLevel: "warn",
    build: { outDir: built, emptyOutDir: true, minify: false, chunkSizeWarningLimit: 10_000 },
  });
  const { findBrowser } = await import(FIND_BROWSER);
  const browser: Browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
  page.setDefaultTimeout(10_000);
  const studio = await startStudio(userData, (event, payload) => {
    void page
      .evaluate(([name, value]) => globalThis.hearStudio?.(name, value), [event, payload] as const)
      .catch(() => {});
  });
  const calls: string[] = [];
  await page.exposeFunction("invokeStudio", async (channel: string, ...args: unknown[]) => {
    if (channel.startsWith("filebrowser/")) calls.push([channel.slice(12), ...args].join(" "));
    return toJson(await studio.invoke(channel, args));
  });
  await page.route(`${ORIGIN}**`, (route) => {
    const { pathname } = new URL(route.request().url());
    return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
  });
  await page.goto(`${ORIGIN}#${theme}`);
  await page.getByRole("main").waitFor({ state: "attached" });
  return {
    page,
    calls,
    folder,
    pick: (path) => studio.invoke("pick", [path]),
    async close() {
      await browser.close();
      await studio.stop();
      for (const path of [built, userData, folder]) rmSync(path, { recursive: true, force: true });
    },
  };
}

async function startStudio(userData: string, onEvent: (event: string, payload: unknown) => void) {
  const sources = `${pathToFileURL(join(ROOT, "src", "main")).href}/`;
  const studio = fork(join(import.meta.dirname, "browserStudio.mjs"), [sources, userData], {
    cwd: ROOT,
    execArgv: [],
    env: { ...process.env, RAVO_AUDIO_HOST_OUTPUT_MUTED: "1" },
    serialization: "advanced",
  });
  await once(studio, "message");
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  studio.on("message", ({ id = 0, reply, error, event, payload }: StudioMessage) => {
    if (event) return onEvent(event, payload);
    const answer = waiting.get(id)!;
    waiting.delete(id);
    if (error === undefined) answer.resolve(reply);
    else answer.reject(new Error(error));
  });
  let asked = 0;
  return {
    invoke(channel: string, args: readonly unknown[]): Promise<unknown> {
      asked += 1;
      const answer = Promise.withResolvers<unknown>();
      waiting.set(asked, answer);
      studio.send({ id: asked, channel, args });
      return answer.promise;
    },
    async stop() {
      studio.kill();
      await once(studio, "exit");
    },
  };
}

declare global {
  var hearStudio: ((event: string, payload: unknown) => void) | undefined;
}
