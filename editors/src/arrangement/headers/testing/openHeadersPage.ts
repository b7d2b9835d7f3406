import { join } from "node:path";
import { buildStorePages } from "@corvane/page/testing";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import type { Page, ViewportSize } from "playwright-core";

export interface HeaderPages {
  open(song: EngineProjectSnapshot, options?: { theme?: string; size?: ViewportSize }): Promise<Page>;
  /** On a page that was loaded again. */
  show(page: Page, song: EngineProjectSnapshot, theme?: string): Promise<void>;
  close(): Promise<void>;
}

/** The track headers in the machine's browser, over the real project store. */
export async function openHeaderPages(): Promise<HeaderPages> {
  const pages = await buildStorePages(join(import.meta.dirname, "headersPage"));
  return {
    show,
    async open(song, { theme = "studio", size = { width: 1000, height: 500 } } = {}) {
      const page = await pages.open({
        viewport: size,
        prepare: (page) =>
          page.route(
            ({ pathname }) => pathname === "/instruments/manifest.json",
            (route) => route.fulfill({ json: MANIFEST }),
          ),
      });
      await show(page, song, theme);
      return page;
    },
    close: pages.close,
  };
}

async function show(page: Page, song: EngineProjectSnapshot, theme = "studio") {
  await page.evaluate(
    ([snapshot, themeId]) =>
      (globalThis as unknown as { openSong(...song: unknown[]): Promise<void> }).openSong(snapshot, themeId),
    [song, theme] as const,
  );
  await page.getByTestId("arrangement-drop-zone").waitFor();
}

const MANIFEST = {
  version: 1,
  instruments: [{ id: "Kora", displayName: "Kora", samples: [{ path: "Kora/C4.wav", noteName: "C4", midiNote: 60 }] }],
};
