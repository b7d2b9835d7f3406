import { join } from "node:path";
import { buildStorePages } from "@corvane/page/testing";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import type { Page, ViewportSize } from "playwright-core";

declare const probe: { open(song: EngineProjectSnapshot): Promise<void> };

const SIZES: Readonly<Record<string, ViewportSize>> = {
  "": { width: 812, height: 580 },
  "?many": { width: 1400, height: 800 },
  "?edit": { width: 1400, height: 720 },
};

export interface RollPages {
  /**
   * `view` is "?scale" for the tint of the scale, "?many" for a view of all rows, "?edit" for all that edits, and
   * "?panel" for a piano roll that fills the window.
   */
  open(song: EngineProjectSnapshot, options?: { theme?: string; view?: string; size?: ViewportSize }): Promise<Page>;
  close(): Promise<void>;
}

/** Clips and notes in the machine's browser, over the real project store. */
export async function openRollPages(): Promise<RollPages> {
  const pages = await buildStorePages(join(import.meta.dirname, "rollPage"));
  return {
    async open(song, { theme = "studio", view = "", size = SIZES[view] ?? SIZES[""] } = {}) {
      const page = await pages.open({ address: `${view}#${theme}`, viewport: size });
      await page.evaluate((snapshot) => probe.open(snapshot), song);
      await page.getByTestId("studio-piano-roll").waitFor();
      return page;
    },
    close: pages.close,
  };
}
