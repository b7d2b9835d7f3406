import { join } from "node:path";
import { buildTestPages, ORIGIN } from "@corvane/page/testing";
import type { Page } from "playwright-core";

export interface TranscriptPage {
  readonly page: Page;
  readonly errors: string[];
  /** Every address that the page has asked for outside its own. */
  readonly fetched: string[];
  /** Changes what the chat holds. */
  show(change: object): Promise<void>;
  calls(): Promise<unknown[][]>;
  close(): Promise<void>;
}

/** The list of messages in the machine's browser, as wide as the chat beside the arrangement. */
export async function openTranscriptPage(): Promise<TranscriptPage> {
  const pages = await buildTestPages(join(import.meta.dirname, "transcriptPage"));
  const errors: string[] = [];
  const fetched: string[] = [];
  const page = await pages.open({
    viewport: { width: 400, height: 760 },
    async prepare(page) {
      page.on("pageerror", (error) => errors.push(error.message));
      page.on("console", (message) => void (message.type() === "error" && errors.push(message.text())));
      await page.route(
        ({ protocol, href }) => protocol.startsWith("http") && !href.startsWith(ORIGIN),
        (route) => {
          fetched.push(route.request().url());
          return route.abort();
        },
      );
    },
  });
  await page.waitForFunction("globalThis.probe && document.querySelector('.chat-list')");
  return {
    page,
    errors,
    fetched,
    show: (change) => page.evaluate((next) => (globalThis as never as PageGlobals).probe.show(next), change),
    calls: () => page.evaluate(() => (globalThis as never as PageGlobals).probe.calls),
    close: pages.close,
  };
}

interface PageGlobals {
  readonly probe: { show(change: object): void; readonly calls: unknown[][] };
}
