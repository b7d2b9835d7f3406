import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";
import { startStudio, toJson } from "../../media/testing/startStudio.ts";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..");
const FIND_BROWSER = join(ROOT, "desktop", "src", "findBrowser.mjs");
/** Secure, or the page could make no ids. */
const ORIGIN = "http://browser.localhost/";

export interface BrowserPage {
  readonly page: Page;
  /** The test's own, for files to browse. */
  readonly folder: string;
  /** The user picks one of its folders in the next dialog. */
  pick(name: string): Promise<unknown>;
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
  const studio = await startStudio(userData, folder, (event, payload) => {
    void page
      .evaluate(([name, value]) => globalThis.hearStudio?.(name, value), [event, payload] as const)
      .catch(() => {});
  });
  await page.exposeFunction("invokeStudio", async (channel: string, ...args: unknown[]) =>
    toJson(await studio.invoke(channel, args)),
  );
  await page.route(`${ORIGIN}**`, (route) => {
    const { pathname } = new URL(route.request().url());
    return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
  });
  await page.goto(`${ORIGIN}#${theme}`);
  await page.getByRole("main").waitFor({ state: "attached" });
  return {
    page,
    folder,
    pick: (name) => studio.invoke("pick", [name]),
    async close() {
      await browser.close();
      await studio.stop();
      for (const path of [built, userData, folder]) rmSync(path, { recursive: true, force: true });
    },
  };
}

declare global {
  var hearStudio: ((event: string, payload: unknown) => void) | undefined;
}
