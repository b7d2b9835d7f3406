import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openStudioPage } from "@corvane/page/project/core/testing";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..");
const FIND_BROWSER = join(ROOT, "desktop", "src", "findBrowser.mjs");
/** Secure, or the page could make no ids. */
const ORIGIN = "http://clips.localhost/";

export interface ClipsPages {
  open(song: EngineProjectSnapshot, clipId: string, theme?: string): Promise<Page>;
  close(): Promise<void>;
}

/** Builds the page of lanes and the audio editor, and opens it in the machine's browser, over the real project store. */
export async function openClipsPages(): Promise<ClipsPages> {
  const built = mkdtempSync(join(tmpdir(), "clips-page-"));
  await build({
    root: join(import.meta.dirname, "clipsPage"),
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
    async open(song, clipId, theme = "studio") {
      const page = await browser.newPage({ viewport: { width: 812, height: 640 } });
      page.setDefaultTimeout(10_000);
      page.on("pageerror", (error) => console.error(error));
      await page.exposeFunction("invokeStore", (channel: string, ...args: unknown[]) => invoke(channel, ...args));
      await page.route(`${ORIGIN}**`, (route) => {
        const { pathname } = new URL(route.request().url());
        return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
      });
      await page.goto(ORIGIN);
      await page.evaluate(
        ([snapshot, themeId, openClipId]) =>
          (globalThis as unknown as { openSong(...song: unknown[]): Promise<void> }).openSong(
            snapshot,
            themeId,
            openClipId,
          ),
        [song, theme, clipId] as const,
      );
      await page.getByTestId("lanes").waitFor();
      return page;
    },
    async close() {
      await browser.close();
      await studio.close();
      rmSync(built, { recursive: true, force: true });
    },
  };
}
