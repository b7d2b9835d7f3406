import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium, type Page } from "playwright-core";
import { build } from "vite";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..", "..");
const FIND_BROWSER = join(ROOT, "desktop", "src", "findBrowser.mjs");
const ORIGIN = "http://app.corvaneapp.localhost/";

export interface TranscriptPage {
  readonly page: Page;
  readonly errors: string[];
  /** Every address that the page has asked for outside its own. */
  readonly fetched: string[];
  /** Changes what the chat holds. */
  show(change: object): Promise<void>;
  calls(): Promise<unknown[][]>;
  close(): Promise<void>;
}

/** The list of messages in the machine's browser, as wide as the chat beside the arrangement. */
export async function openTranscriptPage(): Promise<TranscriptPage> {
  const built = mkdtempSync(join(tmpdir(), "transcript-page-"));
  await build({
    root: join(import.meta.dirname, "transcriptPage"),
    configFile: false,
    base: "./",
    publicDir: join(ROOT, "page", "src", "theme", "firstPaint"),
    logLevel: "error",
    build: { outDir: built, emptyOutDir: true, minify: false, modulePreload: false, target: "esnext" },
  });
  const { findBrowser } = await import(FIND_BROWSER);
  const browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  const page = await browser.newPage({ viewport: { width: 400, height: 760 } });
  page.setDefaultTimeout(5000);
  page.setDefaultNavigationTimeout(30_000);
  const errors: string[] = [];
  const fetched: string[] = [];
  page.on("pageerror", (error) => errors.push(error.message));
  page.on("console", (message) => void (message.type() === "error" && errors.push(message.text())));
  await page.route("**", (route) => {
    const url = new URL(route.request().url());
    if (!url.href.startsWith(ORIGIN)) {
      if (url.protocol.startsWith("http")) fetched.push(url.href);
      return route.abort();
    }
    return route.fulfill({ path: join(built, url.pathname === "/" ? "index.html" : url.pathname) });
  });
  await page.goto(ORIGIN);
  await page.waitForFunction("globalThis.transcript && document.querySelector('.chat-list')");
  return {
    ...{ page, errors, fetched },
    show: (change) => page.evaluate((next) => (globalThis as never as PageGlobals).transcript.show(next), change),
    calls: () => page.evaluate(() => (globalThis as never as PageGlobals).transcript.calls),
    async close() {
      await browser.close();
      rmSync(built, { recursive: true, force: true });
    },
  };
}

interface PageGlobals {
  readonly transcript: { show(change: object): void; readonly calls: unknown[][] };
}
