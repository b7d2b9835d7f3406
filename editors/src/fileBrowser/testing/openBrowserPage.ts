import { join } from "node:path";
import type { Page } from "playwright-core";
import { buildStudioPages } from "../../media/testing/buildStudioPages.ts";

export interface BrowserPage {
  readonly page: Page;
  /** The test's own, for files to browse. */
  readonly folder: string;
  /** The user picks one of its folders in the next dialog. */
  pick(name: string): Promise<unknown>;
  close(): Promise<void>;
}

/** The file browser in the machine's browser, over real files, the real store and the real audio host. */
export async function openBrowserPage(theme = "studio"): Promise<BrowserPage> {
  // The dialog in which a folder is chosen takes the focus.
  async function showDialog(channel: string) {
    if (channel === "filebrowser/add-root") await page.evaluate("document.activeElement.blur()");
  }
  const source = join(import.meta.dirname, "browserPage");
  const { open, folder, studio, close } = await buildStudioPages(source, showDialog);
  const page: Page = await open({ address: `#${theme}`, viewport: { width: 1440, height: 900 } });
  await page.getByRole("main").waitFor({ state: "attached" });
  return { page, folder, pick: (name) => studio.invoke("pick", [name]), close };
}
