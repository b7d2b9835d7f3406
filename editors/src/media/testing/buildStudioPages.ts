import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildTestPages, type TestPages } from "@corvane/page/testing";
import type { Page } from "playwright-core";
import { startStudio, toJson } from "./startStudio.ts";

export interface StudioPages extends TestPages {
  /** The user picks files from it. */
  readonly folder: string;
  readonly studio: Awaited<ReturnType<typeof startStudio>>;
}

declare global {
  var hearStudio: ((event: string, payload: unknown) => void) | undefined;
}

/**
 * The page that lies in the folder, in the machine's browser, over the real store, real files and the real audio host:
 * it asks them by `invokeStudio`, and hears of them by `hearStudio`. `before` a call reaches them, and
 * `beforeAnswer`, a test may hold it.
 */
export async function buildStudioPages(
  source: string,
  before: (channel: string) => Promise<void> | void = () => {},
  beforeAnswer: typeof before = () => {},
): Promise<StudioPages> {
  const pages = await buildTestPages(source);
  const [userData, folder] = ["data", "files"].map((name) => mkdtempSync(join(tmpdir(), `studio-${name}-`))) as [
    string,
    string,
  ];
  const listening = new Set<Page>();
  const studio = await startStudio(userData, folder, (event, payload) => {
    for (const page of listening) {
      // A page that is just gone needs no news.
      page.evaluate(([name, value]) => globalThis.hearStudio?.(name, value), [event, payload] as const).catch(() => {});
    }
  });
  return {
    ...pages,
    folder,
    studio,
    open: ({ prepare, ...options } = {}) =>
      pages.open({
        ...options,
        async prepare(page) {
          await page.exposeFunction("invokeStudio", async (channel: string, ...args: unknown[]) => {
            await before(channel);
            const reply = toJson(await studio.invoke(channel, args));
            await beforeAnswer(channel);
            return reply;
          });
          await prepare?.(page);
          listening.add(page);
          page.on("close", () => listening.delete(page));
        },
      }),
    async close() {
      await pages.close();
      await studio.stop();
      for (const path of [userData, folder]) rmSync(path, { recursive: true, force: true });
    },
  };
}
