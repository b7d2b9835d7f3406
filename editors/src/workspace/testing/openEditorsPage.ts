import { join } from "node:path";
import type { Page, ViewportSize } from "playwright-core";
import { buildStudioPages, type StudioPages } from "../../media/testing/buildStudioPages.ts";

/** The workspace beside the chat, in a window of 1440 by 900. */
const WIDE: ViewportSize = { width: 812, height: 826 };

export interface EditorsPages {
  /** The user picks files from it. */
  readonly folder: string;
  readonly studio: StudioPages["studio"];
  open(options?: { theme?: string; size?: ViewportSize }): Promise<Page>;
  close(): Promise<void>;
}

/** The editors in the machine's browser, over the real store, real files and the real audio host. */
export async function openEditorsPages(): Promise<EditorsPages> {
  const pages = await buildStudioPages(join(import.meta.dirname, "editorsPage"));
  return {
    folder: pages.folder,
    studio: pages.studio,
    async open({ theme = "studio", size = WIDE } = {}) {
      const page = await pages.open({
        address: `#${theme}`,
        viewport: size,
        prepare: (page) =>
          page.route(
            ({ pathname }) => pathname === "/instruments/manifest.json",
            (route) => route.fulfill({ json: MANIFEST }),
          ),
      });
      await page.getByTestId("workspace-editors").waitFor();
      return page;
    },
    close: pages.close,
  };
}

const MANIFEST = {
  categories: [{ id: "keys", label: "Keys" }],
  instruments: [{ id: "Piano", displayName: "Piano", category: "keys", deviceKind: "sampler" }],
};
