import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openStudioPage } from "@corvane/page/project/core/testing";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { chromium, type Page } from "playwright-core";
import { build } from "vite";

const ROOT = join(import.meta.dirname, "..", "..", "..", "..", "..");
const FIND_BROWSER = join(ROOT, "desktop", "src", "findBrowser.mjs");
const ORIGIN = "http://cards.localhost/";

export interface CardsPage {
  readonly page: Page;
  readonly errors: string[];
  /** Calls one of the page's own functions: "show", "ask", "confirm". */
  tell(name: string, ...args: unknown[]): Promise<unknown>;
  /** What the cards have asked for. */
  log(): Promise<unknown[][]>;
  close(): Promise<void>;
}

/** The cards in the machine's browser, as wide as the chat beside the arrangement. */
export async function openCardsPage(project: EngineProjectSnapshot): Promise<CardsPage> {
  const built = mkdtempSync(join(tmpdir(), "cards-page-"));
  await build({
    root: join(import.meta.dirname, "cardsPage"),
    configFile: false,
    publicDir: join(ROOT, "page", "src", "theme", "firstPaint"),
    logLevel: "error",
    build: { outDir: built, emptyOutDir: true, minify: false, modulePreload: false, target: "esnext" },
  });
  const studio = await openStudioPage();
  const { invoke } = globalThis.corvaneDesktop!.localProject;
  const { findBrowser } = await import(FIND_BROWSER);
  const browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  const page = await browser.newPage({ viewport: { width: 400, height: 900 } });
  page.setDefaultTimeout(20_000);
  page.setDefaultNavigationTimeout(30_000);
  const errors: string[] = [];
  page.on("pageerror", (error) => errors.push(error.message));
  page.on("console", (message) => void (message.type() === "error" && errors.push(message.text())));
  await page.exposeFunction("invokeStore", (channel: string, ...args: unknown[]) => invoke(channel, ...args));
  await page.route("**", (route) => {
    const { origin, pathname } = new URL(route.request().url());
    if (`${origin}/` !== ORIGIN) return route.abort();
    return route.fulfill({ path: join(built, pathname === "/" ? "index.html" : pathname) });
  });
  const tell = (name: string, ...args: unknown[]) =>
    page.evaluate(([called, given]) => (globalThis as never as PageGlobals).cards[called]!(...given), [
      name,
      args,
    ] as const);
  await page.goto(ORIGIN);
  await page.waitForFunction("globalThis.cards");
  await tell("start", project);
  return {
    ...{ page, errors, tell },
    log: () => page.evaluate("globalThis.cards.log"),
    async close() {
      await browser.close();
      await studio.close();
      rmSync(built, { recursive: true, force: true });
    },
  };
}

interface PageGlobals {
  readonly cards: Readonly<Record<string, (...args: readonly unknown[]) => unknown>>;
}
