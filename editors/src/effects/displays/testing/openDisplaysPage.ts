/*
 * Builds the page with all displays once and opens it as often as a test asks. The pages opened
 * share that build, so `close` belongs after the last of them.
 */
import { join } from "node:path";
import type { SidecarTrackDiagnostics } from "@corvane/agent";
import { buildTestPages } from "@corvane/page/testing";
import type { BrowserContextOptions, Page } from "playwright-core";

/** What the page lets a test do. */
export interface DisplaysProbe {
  readonly engine: { track: SidecarTrackDiagnostics | null; commands: unknown[]; edits: unknown[] };
  setEnabled(isEnabled: boolean): void;
  setOpen(isOpen: boolean): void;
}

export interface DisplaysPages {
  open(options?: BrowserContextOptions & { theme?: string }): Promise<Page>;
  close(): Promise<void>;
}

/** All displays on one page, in the machine's browser. */
export async function openDisplaysPages(): Promise<DisplaysPages> {
  const pages = await buildTestPages(join(import.meta.dirname, "displaysPage"));
  return {
    async open({ theme = "studio", ...options } = {}) {
      // The theme travels in the address's hash. The caller's options come last, so a viewport
      // given there replaces this one.
      const page = await pages.open({ address: `#${theme}`, viewport: { width: 840, height: 470 }, ...options });
      await page.getByTestId("spectrum").waitFor();
      return page;
    },
    close: pages.close,
  };
}
