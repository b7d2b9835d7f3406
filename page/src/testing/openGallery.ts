import { join } from "node:path";
import type { Page } from "playwright-core";
import { buildTestPages } from "./buildTestPages.ts";

export interface Gallery {
  /** A new page in the theme, with storage of its own. */
  open(theme: string): Promise<Page>;
  close(): Promise<void>;
}

/** The page that shows every control, in the machine's browser. */
export async function openGallery(): Promise<Gallery> {
  const pages = await buildTestPages(join(import.meta.dirname, "gallery"));
  return {
    async open(theme) {
      const page = await pages.open({ address: `#${theme}`, viewport: { width: 1440, height: 900 } });
      await page.getByRole("main").waitFor();
      return page;
    },
    close: pages.close,
  };
}
