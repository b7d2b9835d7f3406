import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { SidecarTrackDiagnostics } from "@corvane/agent";
import { type Browser, type BrowserContextOptions, chromium, type Page } from "playwright-core";
import { build } from "vite";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..", "..");
const FIND_BROWSER = join(ROOT, "desktop", "src", "findBrowser.mjs");
/** Secure, or the page could make no ids. */
const ORIGIN = "http://displays.localhost/";

/** What the page lets a test do. */
export interface DisplaysProbe {
  readonly engine: { track: SidecarTrackDiagnostics | null; commands: unknown[]; edits: unknown[] };
  setEnabled(isEnabled: boolean): void;
  setOpen(isOpen: boolean): void;
}

export interface DisplaysPages {
  open(options?: BrowserContextOptions & { theme?: string }): Promise<Page>;
  close(): Promise<void>;
}

/** Builds the page of all displays and opens it in the machine's browser. */
export async function openDisplaysPages(): Promise<DisplaysPages> {
  const built = mkdtempSync(join(tmpdir(), "displays-"));
  await build({
    root: join(import.meta.dirname, "displaysPage"),
    configFile: false,
    publicDir: join(ROOT, "page", "src", "theme", "firstPaint"),
    logLevel: "warn",
    build: { outDir: built, emptyOutDir: true, minify: false, chunkSizeWarningLimit: 10_000 },
  });
  const { findBrowser } = await import(FIND_BROWSER);
  const browser: Browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  return {
    async open({ theme = "studio", ...options } = {}) {
      const page = await browser.newPage({ viewport: { width: 840, height: 470 }, ...options });
      page.setDefaultTimeout(5000);
      page.setDefaultNavigationTimeout(30_000);
      page.on("pageerror", (error) => console.error(error));
      await page.route(`${ORIGIN}**`, (route) => {
        const { pathname } = new URL(route.request().url());
        return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
      });
      await page.goto(`${ORIGIN}#${theme}`);
      await page.getByTestId("spectrum").waitFor();
      return page;
    },
    async close() {
      await browser.close();
      rmSync(built, { recursive: true, force: true });
    },
  };
}
