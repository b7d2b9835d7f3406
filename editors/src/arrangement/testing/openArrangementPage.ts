import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openStudioPage } from "@corvane/page/project/core/testing";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { type Browser, chromium, type Page, type ViewportSize } from "playwright-core";
import { build } from "vite";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..");
const FIND_BROWSER = join(ROOT, "desktop", "src", "findBrowser.mjs");
/** Secure, or the page could make no ids. */
const ORIGIN = "http://arrangement.localhost/";

export interface ArrangementPages {
  open(song: EngineProjectSnapshot, options?: { theme?: string; size?: ViewportSize }): Promise<Page>;
  /** On a page that was loaded again. */
  show(page: Page, song: EngineProjectSnapshot, theme?: string): Promise<void>;
  close(): Promise<void>;
}

/** Builds the arrangement's page and opens it in the machine's browser, over the real project store. */
export async function openArrangementPages(): Promise<ArrangementPages> {
  const built = mkdtempSync(join(tmpdir(), "arrangement-page-"));
  await build({
    root: join(import.meta.dirname, "arrangementPage"),
    configFile: false,
    publicDir: join(ROOT, "page", "src", "theme", "firstPaint"),
    logLevel: "warn",
    build: { outDir: built, emptyOutDir: true, chunkSizeWarningLimit: 10_000 },
  });
  const studio = await openStudioPage();
  const { invoke } = globalThis.corvaneDesktop!.localProject;
  const { findBrowser } = await import(FIND_BROWSER);
  const browser: Browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  async function show(page: Page, song: EngineProjectSnapshot, theme = "studio") {
    await page.evaluate(
      ([snapshot, themeId]) =>
        (globalThis as unknown as { openSong(...song: unknown[]): Promise<void> }).openSong(snapshot, themeId),
      [song, theme] as const,
    );
    await page.getByTestId("arrangement-drop-zone").waitFor();
  }
  return {
    show,
    async open(song, { theme = "studio", size = { width: 1000, height: 500 } } = {}) {
      const page = await browser.newPage({ viewport: size });
      page.setDefaultTimeout(10_000);
      page.on("pageerror", (error) => console.error(error));
      await page.exposeFunction("invokeStore", (channel: string, ...args: unknown[]) => invoke(channel, ...args));
      await page.route(`${ORIGIN}**`, (route) => {
        const { pathname } = new URL(route.request().url());
        return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
      });
      await page.goto(ORIGIN);
      await show(page, song, theme);
      return page;
    },
    async close() {
      await browser.close();
      await studio.close();
      rmSync(built, { recursive: true, force: true });
    },
  };
}
