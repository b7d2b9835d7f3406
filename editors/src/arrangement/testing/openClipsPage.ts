/*
 * Builds the clips page once, then opens it with a song and one of its clips chosen. The caller
 * gets the page when the lanes are there.
 */
import { join } from "node:path";
import { buildStorePages } from "@corvane/page/testing";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import type { Page } from "playwright-core";

/**
 * Lives in the page, not here: it can be used only inside evaluate.
 */
declare const probe: { open(song: EngineProjectSnapshot): Promise<void>; select(clipId: string): void };

export interface ClipsPages {
  open(song: EngineProjectSnapshot, clipId: string, theme?: string): Promise<Page>;
  close(): Promise<void>;
}

/** Lanes and the audio editor in the machine's browser, over the real project store. */
export async function openClipsPages(): Promise<ClipsPages> {
  const pages = await buildStorePages(join(import.meta.dirname, "clipsPage"));
  return {
    async open(song, clipId, theme = "studio") {
      const page = await pages.open({ address: `#${theme}`, viewport: { width: 812, height: 640 } });
      await page.evaluate((snapshot) => probe.open(snapshot), song);
      // After the song, as the clip has to be in the open project before it can be chosen.
      await page.evaluate((id) => probe.select(id), clipId);
      await page.getByTestId("lanes").waitFor();
      return page;
    },
    close: pages.close,
  };
}
