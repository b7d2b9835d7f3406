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
const ORIGIN = "http://roll.localhost/";

const SIZES: Readonly<Record<string, ViewportSize>> = {
  "": { width: 812, height: 580 },
  "?many": { width: 1400, height: 800 },
  "?edit": { width: 1400, height: 720 },
};

export interface RollPages {
  /**
   * `view` is "?scale" for the tint of the scale, "?many" for a view of all rows, "?edit" for all that edits, and
   * "?panel" for a piano roll that fills the window.
   */
  open(song: EngineProjectSnapshot, options?: { theme?: string; view?: string; size?: ViewportSize }): Promise<Page>;
  close(): Promise<void>;
}

/** Builds the page of clips and notes, and opens it in the machine's browser, over the real project store. */
export async function openRollPages(): Promise<RollPages> {
  const built = mkdtempSync(join(tmpdir(), "roll-page-"));
  await build({
    root: join(import.meta.dirname, "rollPage"),
    configFile: false,
    publicDir: join(ROOT, "page", "src", "theme", "firstPaint"),
    logLevel: "warn",
    build: { outDir: built, emptyOutDir: true, minify: false, chunkSizeWarningLimit: 10_000 },
  });
  const studio = await openStudioPage();
  const { invoke } = globalThis.corvaneDesktop!.localProject;
  const { findBrowser } = await import(FIND_BROWSER);
  const browser: Browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  return {
    async open(song, { theme = "studio", view = "", size = SIZES[view] ?? SIZES[""] } = {}) {
      const page = await browser.newPage({ viewport: size });
      page.setDefaultTimeout(10_000);
      page.on("pageerror", (error) => console.error(error));
      await page.exposeFunction("invokeStore", (channel: string, ...args: unknown[]) => invoke(channel, ...args));
      await page.route(`${ORIGIN}**`, (route) => {
        const { pathname } = new URL(route.request().url());
        return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
      });
      await page.goto(ORIGIN + view);
      await page.evaluate(
        ([snapshot, themeId]) =>
          (globalThis as unknown as { openSong(...song: unknown[]): Promise<void> }).openSong(snapshot, themeId),
        [song, theme] as const,
      );
      await page.getByTestId("studio-piano-roll").waitFor();
      return page;
    },
    async close() {
      await browser.close();
      await studio.close();
      rmSync(built, { recursive: true, force: true });
    },
  };
}
