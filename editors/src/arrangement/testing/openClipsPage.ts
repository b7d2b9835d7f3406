import { join } from "node:path";
import { buildStorePages } from "@corvane/page/testing";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import type { Page } from "playwright-core";

export interface ClipsPages {
  open(song: EngineProjectSnapshot, clipId: string, theme?: string): Promise<Page>;
  close(): Promise<void>;
}

/** Lanes and the audio editor in the machine's browser, over the real project store. */
export async function openClipsPages(): Promise<ClipsPages> {
  const pages = await buildStorePages(join(import.meta.dirname, "clipsPage"));
  return {
    async open(song, clipId, theme = "studio") {
      const page = await pages.open({ viewport: { width: 812, height: 640 } });
      await page.evaluate(
        ([snapshot, themeId, openClipId]) =>
          (globalThis as unknown as { openSong(...song: unknown[]): Promise<void> }).openSong(
            snapshot,
            themeId,
            openClipId,
          ),
        [song, theme, clipId] as const,
      );
      await page.getByTestId("lanes").waitFor();
      return page;
    },
    close: pages.close,
  };
}
