import { join } from "node:path";
import { buildTestPages } from "@corvane/page/testing";
import type { BrowserContext, Page } from "playwright-core";

export interface LibraryBrowser {
  /** A new page of a studio that was never started before, or that was with this context. */
  open(instrumentsRemoteBase: string, context?: BrowserContext): Promise<Page>;
  close(): Promise<void>;
}

export async function openLibraryBrowser(): Promise<LibraryBrowser> {
  const pages = await buildTestPages(join(import.meta.dirname, "libraryPage"));
  return {
    async open(instrumentsRemoteBase, context) {
      const page = await pages.open({
        context,
        prepare: (page) => page.addInitScript(provideAddresses, instrumentsRemoteBase),
      });
      await page.waitForFunction("globalThis.library");
      return page;
    },
    close: pages.close,
  };
}

/** Runs in the page, before its own scripts. */
function provideAddresses(instrumentsRemoteBase: string) {
  globalThis.corvaneDesktop = { addresses: { instrumentsRemoteBase } } as never;
}
