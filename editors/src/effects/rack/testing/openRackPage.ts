import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { SidecarTrackDiagnostics } from "@corvane/agent";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import type { TrackEffects } from "@corvane/sound-catalog";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..", "..");
const FIND_BROWSER = join(ROOT, "desktop", "src", "findBrowser.mjs");
const START_STORE = join(ROOT, "page", "src", "project", "core", "testing", "startStore.mjs");
/** Secure, or the page could make no ids. */
const ORIGIN = "http://rack.localhost/";

/** What the page lets a test do. */
export interface RackProbe {
  open(snapshot: EngineProjectSnapshot): Promise<void>;
  selectTrack(trackId: string): void;
  undo(): Promise<unknown>;
  effects(trackId: string): TrackEffects | undefined;
  readonly transport: { setState(state: { isPlaying: boolean; playheadPosition: number }): void };
  setSound(sound: SidecarTrackDiagnostics | undefined): void;
}

export interface RackPages {
  /** Each over the same store. */
  open(options?: { readonly theme?: string; readonly width?: number; readonly height?: number }): Promise<Page>;
  close(): Promise<void>;
}

/** Builds the page of the device view and opens it in the machine's browser, over the real project store. */
export async function openRackPages(): Promise<RackPages> {
  const built = mkdtempSync(join(tmpdir(), "rack-"));
  await build({
    root: join(import.meta.dirname, "rackPage"),
    configFile: false,
    publicDir: join(ROOT, "page", "src", "theme", "firstPaint"),
    logLevel: "warn",
    build: { outDir: built, emptyOutDir: true, minify: false, chunkSizeWarningLimit: 10_000 },
  });
  const { startStore } = await import(START_STORE);
  const { findBrowser } = await import(FIND_BROWSER);
  const store = await startStore();
  const browser: Browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  return {
    async open({ theme = "studio", width = 1440, height = 900 } = {}) {
      const page = await browser.newPage({ viewport: { width, height } });
      page.setDefaultTimeout(5000);
      page.setDefaultNavigationTimeout(30_000);
      page.on("pageerror", (error) => console.error(error));
      await page.exposeFunction("invokeStore", (channel: string, ...args: unknown[]) => store.invoke(channel, args));
      await page.route(`${ORIGIN}**`, (route) => {
        const { pathname } = new URL(route.request().url());
        if (pathname.startsWith("/instruments/")) return route.fulfill({ status: 404 });
        return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
      });
      await page.goto(`${ORIGIN}#${theme}`);
      await page.getByTestId("detail-empty-device").waitFor();
      return page;
    },
    async close() {
      await browser.close();
      await store.stop();
      rmSync(built, { recursive: true, force: true });
    },
  };
}
