import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page, type ViewportSize } from "playwright-core";
import { build } from "vite";
import { startStudio, toJson } from "../../media/testing/startStudio.ts";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..");
const FIND_BROWSER = join(ROOT, "desktop", "src", "findBrowser.mjs");
/** Secure, or the page could make no ids. */
const ORIGIN = "http://editors.localhost/";
/** The workspace beside the chat, in a window of 1440 by 900. */
export const WIDE: ViewportSize = { width: 812, height: 826 };

export interface EditorsPages {
  /** The user picks files from it. */
  readonly folder: string;
  readonly studio: Awaited<ReturnType<typeof startStudio>>;
  open(options?: { theme?: string; size?: ViewportSize }): Promise<Page>;
  close(): Promise<void>;
}

/** Builds the page and opens it in the machine's browser, over the real store, real files and the real audio host. */
export async function openEditorsPages(): Promise<EditorsPages> {
  const [built, userData, folder] = ["page", "data", "files"].map((name) =>
    mkdtempSync(join(tmpdir(), `editors-${name}-`)),
  ) as [string, string, string];
  await build({
    root: join(import.meta.dirname, "editorsPage"),
    configFile: false,
    publicDir: join(ROOT, "page", "src", "theme", "firstPaint"),
    logLevel: "warn",
    build: { outDir: built, emptyOutDir: true, minify: false, chunkSizeWarningLimit: 10_000 },
  });
  const pages = new Set<Page>();
  const studio = await startStudio(userData, folder, (event, payload) => {
    for (const page of pages) {
      void page
        .evaluate(([name, value]) => globalThis.hearStudio?.(name, value), [event, payload] as const)
        .catch(() => {});
    }
  });
  const { findBrowser } = await import(FIND_BROWSER);
  const browser: Browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  return {
    folder,
    studio,
    async open({ theme = "studio", size = WIDE } = {}) {
      const page = await browser.newPage({ viewport: size });
      page.setDefaultTimeout(10_000);
      page.on("pageerror", (error) => console.error(error));
      page.on("close", () => pages.delete(page));
      await page.exposeFunction("invokeStudio", async (channel: string, ...args: unknown[]) =>
        toJson(await studio.invoke(channel, args)),
      );
      await page.route(`${ORIGIN}**`, (route) => {
        const { pathname } = new URL(route.request().url());
        if (pathname === "/instruments/manifest.json") return route.fulfill({ json: MANIFEST });
        return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
      });
      await page.goto(`${ORIGIN}#${theme}`);
      await page.getByTestId("workspace-editors").waitFor();
      pages.add(page);
      return page;
    },
    async close() {
      await browser.close();
      await studio.stop();
      for (const path of [built, userData, folder]) rmSync(path, { recursive: true, force: true });
    },
  };
}

const MANIFEST = {
  categories: [{ id: "keys", label: "Keys" }],
  instruments: [{ id: "Piano", displayName: "Piano", category: "keys", deviceKind: "sampler" }],
};
