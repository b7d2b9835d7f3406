/*
 * Builds the automationPage folder, opens it with the theme as the address's hash, and hands it
 * over once its main element exists; the caller must close it.
 */
import { join } from "node:path";
import { buildStorePages } from "@corvane/page/testing";
import type { Page } from "playwright-core";

export interface AutomationPage {
  readonly page: Page;
  close(): Promise<void>;
}

/** Automation lanes in the machine's browser, over the real project store. */
export async function openAutomationPage(theme = "studio"): Promise<AutomationPage> {
  const pages = await buildStorePages(join(import.meta.dirname, "automationPage"));
  const page = await pages.open({ address: `#${theme}`, viewport: { width: 900, height: 640 } });
  // Attached is enough: main is empty when there is no track, and may then have no size to be
  // visible by.
  await page.getByRole("main").waitFor({ state: "attached" });
  return { page, close: pages.close };
}
