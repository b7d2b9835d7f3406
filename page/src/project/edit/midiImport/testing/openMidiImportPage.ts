import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";
import { startStore } from "../../../core/testing/startStore.mjs";

const PAGE = join(import.meta.dirname, "..", "..", "..", "..");
const FIND_BROWSER = join(PAGE, "..", "..", "desktop", "src", "findBrowser.mjs");
/** Secure, or the page could make no ids. */
const ORIGIN = "http://import.localhost/";

export interface MidiImportPage {
  readonly page: Page;
  close(): Promise<void>;
}

/** Builds the page and opens it in the machine's browser, over the real project store. */
export async function openMidiImportPage(): Promise<MidiImportPage> {
  const built = mkdtempSync(join(tmpdir(), "midi-import-"));
  await build({
    root: join(import.meta.dirname, "midiImportPage"),
    configFile: false,
    publicDir: join(PAGE, "theme", "firstPaint"),
    logLevel: "warn",
    build: { outDir: built, emptyOutDir: true, minify: false, chunkSizeWarningLimit: 10_000 },
  });
  const store = await startStore();
  const { findBrowser } = await import(FIND_BROWSER);
  const browser: Browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  const page = await browser.newPage({ viewport: { width: 900, height: 640 } });
  page.setDefaultTimeout(15_000);
  await page.exposeFunction("invokeStore", (channel: string, ...args: unknown[]) => store.invoke(channel, args));
  await page.route(`${ORIGIN}**`, (route) => {
    const { pathname } = new URL(route.request().url());
    return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
  });
  await page.goto(ORIGIN);
  await page.getByRole("main").waitFor();
  return {
    page,
    async close() {
      await browser.close();
      await store.stop();
      rmSync(built, { recursive: true, force: true });
    },
  };
}
