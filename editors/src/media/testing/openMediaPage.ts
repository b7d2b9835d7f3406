import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";
import { startStudio, toJson } from "./startStudio.ts";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..");
const FIND_BROWSER = join(ROOT, "desktop", "src", "findBrowser.mjs");
/** Secure, or the page could make no ids. */
const ORIGIN = "http://media.localhost/";

export interface MediaPage {
  readonly page: Page;
  /** What the page has asked of the main process, but for the project itself. */
  readonly calls: string[];
  /** Files lie here, and the file browser has the folder as its root. */
  readonly folder: string;
  /** The user picks them in the next dialog. */
  pick(...names: string[]): Promise<unknown>;
  /** The user closes the next dialog. */
  dismiss(): Promise<unknown>;
  /** Calls on this channel wait until the answer is called. */
  hold(channel: string): () => void;
  close(): Promise<void>;
}

declare global {
  var hearStudio: ((event: string, payload: unknown) => void) | undefined;
}

/** Builds a page and opens it in the machine's browser, over the real store, real files and the real audio host. */
export async function openMediaPage(name: "mediaPage" | "exportPage" = "mediaPage", theme = ""): Promise<MediaPage> {
  const [built, userData, folder] = ["page", "data", "files"].map((part) =>
    mkdtempSync(join(tmpdir(), `media-${part}-`)),
  ) as [string, string, string];
  await build({
    root: join(import.meta.dirname, name),
    configFile: false,
    publicDir: join(ROOT, "page", "src", "theme", "firstPaint"),
    logLevel: "warn",
    build: { outDir: built, emptyOutDir: true, minify: false, chunkSizeWarningLimit: 10_000 },
  });
  const calls: string[] = [];
  const held = new Map<string, Promise<void>>();
  const { findBrowser } = await import(FIND_BROWSER);
  const browser: Browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  const page = await browser.newPage({ viewport: { width: 900, height: 640 } });
  page.setDefaultTimeout(10_000);
  const studio = await startStudio(userData, folder, (event, payload) => {
    const told = page.evaluate(([event, payload]) => globalThis.hearStudio?.(event, payload), [
      event,
      payload,
    ] as const);
    told.catch(() => {});
  });
  await page.exposeFunction("invokeStudio", async (channel: string, ...args: unknown[]) => {
    if (!channel.startsWith("localproject/")) calls.push(channel);
    await held.get(channel);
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
    pick: (...names) => studio.invoke("pick", names),
    dismiss: () => studio.invoke("dismiss", []),
    hold(channel) {
      const { promise, resolve } = Promise.withResolvers<void>();
      held.set(channel, promise);
      return () => {
        held.delete(channel);
        resolve();
      };
    },
    async close() {
      await browser.close();
      await studio.stop();
      for (const path of [built, userData, folder]) rmSync(path, { recursive: true, force: true });
    },
  };
}
