/*
 * Builds the mixer's test page, opens it at 1440 by 900 and hands it over once its main element is
 * in the document; closing it is left to the caller.
 */
import { join } from "node:path";
import { buildStorePages } from "@corvane/page/testing";
import type { Page } from "playwright-core";

export interface MixerPage {
  readonly page: Page;
  close(): Promise<void>;
}

/** The mixer in the machine's browser, over the real project store. */
export async function openMixerPage(theme = "studio"): Promise<MixerPage> {
  const pages = await buildStorePages(join(import.meta.dirname, "mixerPage"));
  const page = await pages.open({ address: `#${theme}`, viewport: { width: 1440, height: 900 } });
  await page.getByRole("main").waitFor({ state: "attached" });
  return { page, close: pages.close };
}
