import { join } from "node:path";
import type { Page } from "playwright-core";
import { buildStorePages } from "../../../../testing/index.ts";

export interface MidiImportPage {
  readonly page: Page;
  close(): Promise<void>;
}

/** The import of MIDI files in the machine's browser, over the real project store. */
export async function openMidiImportPage(): Promise<MidiImportPage> {
  const pages = await buildStorePages(join(import.meta.dirname, "midiImportPage"));
  const page = await pages.open({ viewport: { width: 900, height: 640 } });
  await page.getByRole("main").waitFor();
  return { page, close: pages.close };
}
