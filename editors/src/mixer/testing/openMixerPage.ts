import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..");
const FIND_BROWSER = join(ROOT, "desktop", "src", "findBrowser.mjs");
const START_STORE = join(ROOT, "page", "src", "project", "core", "testing", "startStore.mjs");
/** Secure, or the page could make no ids. */
const ORIGIN = "http://mixer.localhost/";

export interface MixerPage {
  readonly page: Page;
  close(): Promise<void>;
}

/** Builds the page and opens it in the machine's browser, over the real project store. */
export async function openMixerPage(theme = "studio"): Promise<MixerPage> {
  const built = mkdtempSync(join(tmpdir(), "mixer-"));
  await build({
    root: join(import.meta.dirname, "mixerPage"),
    configFile: false,
    publicDir: join(ROOT, "page", "src", "theme", "firstPaint"),
    logLevel: "warn",
    build: { outDir: built, emptyOutDir: true, minify: false, chunkSizeWarningLimit: 10_000 },
  });
  const { startStore } = await import(START_STORE);
  const { findBrowser } = await import(FIND_BROWSER);
  const store = await startStore();
  const browser: Browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
  page.setDefaultTimeout(5000);
  page.setDefaultNavigationTimeout(30_000);
  await page.exposeFunction("invokeStore", (channel: string, ...args: unknown[]) => store.invoke(channel, args));
  await page.route(`${ORIGIN}**`, (route) => {
    const { pathname } = new URL(route.request().url());
    return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
  });
  await page.goto(`${ORIGIN}#${theme}`);
  await page.getByRole("main").waitFor({ state: "attached" });
  return {
    page,
    async close() {
      await browser.close();
      await store.stop();
      rmSync(built, { recursive: true, force: true });
    },
  };
}
