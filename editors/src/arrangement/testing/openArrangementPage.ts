/*
 * Builds the page in a folder once and opens it as often as asked, each time with a song in it. A
 * song goes in through the page's own probe, and a page is handed out only when the arrangement is
 * on the screen.
 */
import { join } from "node:path";
import { buildStorePages } from "@corvane/page/testing";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import type { Page, ViewportSize } from "playwright-core";

declare const probe: { open(song: EngineProjectSnapshot): Promise<void> };

export interface ArrangementPages {
  open(song: EngineProjectSnapshot, options?: { theme?: string; size?: ViewportSize }): Promise<Page>;
  /** On a page that was loaded again. */
  show(page: Page, song: EngineProjectSnapshot): Promise<void>;
  close(): Promise<void>;
}

/** A page of the arrangement in the machine's browser, over the real project store. */
export async function openArrangementPages(
  folder = join(import.meta.dirname, "arrangementPage"),
  prepare?: (page: Page) => Promise<unknown>,
): Promise<ArrangementPages> {
  // All pages come from this one build, so close it only when the last of them is done with.
  const pages = await buildStorePages(folder);
  return {
    show,
    async open(song, { theme = "studio", size = { width: 1000, height: 500 } } = {}) {
      const page = await pages.open({ address: `#${theme}`, viewport: size, ...(prepare && { prepare }) });
      await show(page, song);
      return page;
    },
    close: pages.close,
  };
}

async function show(page: Page, song: EngineProjectSnapshot) {
  // The function runs in the browser and sees nothing of this module, so the song has to go along
  // as an argument.
  await page.evaluate((snapshot) => probe.open(snapshot), song);
  await page.getByTestId("arrangement-drop-zone").waitFor();
}
