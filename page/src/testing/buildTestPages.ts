import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, type BrowserContext, type BrowserContextOptions, chromium, type Page } from "playwright-core";
import { build } from "vite";
import { startStore } from "../project/core/testing/startStore.mjs";
import { slowDown } from "./slowDown.ts";

const ROOT = join(import.meta.dirname, "..", "..", "..");
const FIND_BROWSER = join(ROOT, "desktop", "src", "findBrowser.mjs");
/** The studio's own: a service answers no other. */
export const ORIGIN = "http://app.corvaneapp.localhost/";
/** On a busy machine everything takes longer. What comes at all is waited for. */
const PATIENCE_MS = 60_000;

declare global {
  /** In a page of `buildStorePages`. A test may put another in its place. */
  var invokeStore: (channel: string, ...args: unknown[]) => Promise<unknown>;
}

export interface TestPages {
  readonly browser: Browser;
  /** Holds the page as "renderer", as the studio takes it. */
  readonly built: string;
  open(options?: OpenPageOptions): Promise<Page>;
  close(): Promise<void>;
}

interface OpenPageOptions extends BrowserContextOptions {
  /** What follows the origin, such as "#studio". */
  readonly address?: string;
  /** That of an earlier page, in place of storage of its own. */
  readonly context?: BrowserContext;
  /** Before the page is loaded. A route of its own goes before the page's files. */
  readonly prepare?: (page: Page) => Promise<unknown>;
}

/** Builds the page that lies in the folder as the studio's own is built, for the machine's browser. */
export async function buildTestPages(folder: string): Promise<TestPages> {
  const built = mkdtempSync(join(tmpdir(), "test-page-"));
  const files = join(built, "renderer");
  await build({
    root: folder,
    configFile: join(ROOT, "workspace", "vite.config.ts"),
    logLevel: "warn",
    build: { outDir: files, emptyOutDir: true, minify: false },
  });
  const browser = await launchBrowser();
  return {
    browser,
    built,
    async open({ address = "", context, prepare, ...options } = {}) {
      const page = await openPage(context ?? (await browser.newContext(options)));
      await page.route(`${ORIGIN}**`, (route) => {
        const { pathname } = new URL(route.request().url());
        const path = join(files, pathname === "/" ? "index.html" : pathname);
        return existsSync(path) ? route.fulfill({ path }) : route.fulfill({ status: 404, body: "Not found" });
      });
      await prepare?.(page);
      await page.goto(ORIGIN + address);
      return page;
    },
    async close() {
      // A script that is still asked for would be looked for in a folder that is gone.
      const pages = browser.contexts().flatMap((context) => context.pages());
      await Promise.all(pages.map((page) => page.unrouteAll({ behavior: "ignoreErrors" })));
      await browser.close();
      rmSync(built, { recursive: true, force: true });
    },
  };
}

/** The same over the real project store. */
export async function buildStorePages(folder: string): Promise<TestPages> {
  const pages = await buildTestPages(folder);
  const store = await startStore();
  const invokeStore = (channel: string, ...args: unknown[]) => store.invoke(channel, args);
  return {
    ...pages,
    open: ({ prepare, ...options } = {}) =>
      pages.open({
        ...options,
        async prepare(page) {
          await page.exposeFunction("invokeStore", invokeStore);
          await page.addInitScript(provideStore);
          await prepare?.(page);
        },
      }),
    async close() {
      await pages.close();
      await store.stop();
    },
  };
}

/** Runs in the page, before its own scripts. */
function provideStore() {
  globalThis.corvaneDesktop = {
    localProject: { invoke: (...call: [string]) => globalThis.invokeStore(...call), on: () => () => {} },
  } as never;
}

export async function launchBrowser(): Promise<Browser> {
  const { findBrowser } = await import(FIND_BROWSER);
  return chromium.launch({
    executablePath: findBrowser(),
    // The studio's page comes from this machine and may ask its services. To the browser, a routed one comes from anywhere.
    args: ["--no-sandbox", "--disable-features=LocalNetworkAccessChecks"],
    timeout: PATIENCE_MS,
  });
}

/** An empty page that has patience, and tells of its errors. */
export async function openPage(context: BrowserContext): Promise<Page> {
  const page = await context.newPage();
  page.setDefaultTimeout(PATIENCE_MS);
  page.on("pageerror", (error) => console.error(error));
  if (process.env.RAVO_SLOW_PAGES) await slowDown(page);
  return page;
}

/** From now on, time passes in the page only by `page.clock.runFor`: for what depends on how soon something follows. */
export async function stopClock(page: Page): Promise<void> {
  await page.clock.install();
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 1000);
}
