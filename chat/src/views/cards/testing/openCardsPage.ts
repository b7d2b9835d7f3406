import { join } from "node:path";
import { buildStorePages } from "@corvane/page/testing";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import type { Page } from "playwright-core";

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
  const pages = await buildStorePages(join(import.meta.dirname, "cardsPage"));
  const errors: string[] = [];
  const page = await pages.open({
    viewport: { width: 400, height: 900 },
    async prepare(page) {
      page.on("pageerror", (error) => errors.push(error.message));
      page.on("console", (message) => void (message.type() === "error" && errors.push(message.text())));
    },
  });
  const tell = (name: string, ...args: unknown[]) =>
    page.evaluate(([called, given]) => (globalThis as never as PageGlobals).probe[called]!(...given), [
      name,
      args,
    ] as const);
  await page.waitForFunction("globalThis.probe");
  await tell("open", project);
  return { page, errors, tell, log: () => page.evaluate("probe.log"), close: pages.close };
}

interface PageGlobals {
  readonly probe: Readonly<Record<string, (...args: readonly unknown[]) => unknown>>;
}
