import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type BrowserContext, chromium, type Page } from "playwright-core";
import { build } from "vite";

const FIND_BROWSER = join(import.meta.dirname, "..", "..", "..", "..", "desktop", "src", "findBrowser.mjs");
/** The studio's own, which a service lets in. */
const ORIGIN = "http://app.corvaneapp.localhost/";

export interface LibraryBrowser {
  /** A new page of a studio that was never started before, or that was with this context. */
  open(instrumentsRemoteBase: string, context?: BrowserContext): Promise<Page>;
  close(): Promise<void>;
}

export async function openLibraryBrowser(): Promise<LibraryBrowser> {
  const built = mkdtempSync(join(tmpdir(), "library-page-"));
  await build({
    root: join(import.meta.dirname, "libraryPage"),
    configFile: false,
    logLevel: "warn",
    build: { outDir: built, emptyOutDir: true, minify: false, chunkSizeWarningLimit: 10_000 },
  });
  const { findBrowser } = await import(FIND_BROWSER);
  // The page comes from no address at all, and then may ask nobody on this computer.
  const args = ["--no-sandbox", "--disable-features=LocalNetworkAccessChecks"];
  const browser = await chromium.launch({ executablePath: findBrowser(), args });
  return {
    async open(instrumentsRemoteBase, given) {
      const context = given ?? (await browser.newContext());
      const page = await context.newPage();
      await page.addInitScript(
        (addresses) => {
          globalThis.corvaneDesktop = { addresses } as never;
        },
        { instrumentsRemoteBase },
      );
      await page.route(`${ORIGIN}**`, (route) => {
        const { pathname } = new URL(route.request().url());
        const isPage = pathname === "/" || pathname.startsWith("/assets/");
        return isPage
          ? route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) })
          : route.fulfill({ status: 404, body: "Not found" });
      });
      await page.goto(ORIGIN);
      await page.waitForFunction("globalThis.library");
      return page;
    },
    async close() {
      await browser.close();
      rmSync(built, { recursive: true, force: true });
    },
  };
}
