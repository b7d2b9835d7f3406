import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";

const FIND_BROWSER = join(import.meta.dirname, "..", "..", "..", "desktop", "src", "findBrowser.mjs");
const ORIGIN = "http://gallery.test/";

export interface Gallery {
  /** A new page in the theme, with storage of its own. */
  open(theme: string): Promise<Page>;
  close(): Promise<void>;
}

/** Builds the page that shows every control, and opens it in the machine's browser. */
export async function openGallery(): Promise<Gallery> {
  const built = mkdtempSync(join(tmpdir(), "gallery-"));
  await build({
    root: join(import.meta.dirname, "gallery"),
    configFile: false,
    publicDir: join(import.meta.dirname, "..", "theme", "firstPaint"),
    logLevel: "warn",
    build: { outDir: built, emptyOutDir: true, minify: false, chunkSizeWarningLimit: 10_000 },
  });
  const { findBrowser } = await import(FIND_BROWSER);
  const browser: Browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  return {
    async open(theme) {
      const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
      page.setDefaultTimeout(5000);
      await page.route(`${ORIGIN}**`, (route) => {
        const { pathname } = new URL(route.request().url());
        return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
      });
      await page.goto(`${ORIGIN}#${theme}`);
      await page.getByRole("main").waitFor();
      return page;
    },
    async close() {
      await browser.close();
      rmSync(built, { recursive: true, force: true });
    },
  };
}
