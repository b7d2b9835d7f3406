import { join } from "node:path";
import type { Page } from "playwright-core";
import { buildStudioPages } from "./buildStudioPages.ts";

export interface MediaPage {
  readonly page: Page;
  /** What the page has asked of the main process, but for the project itself and the size of files. */
  readonly calls: string[];
  /** Files lie here, and the file browser has the folder as its root. */
  readonly folder: string;
  /** The user picks them in the next dialog. */
  pick(...names: string[]): Promise<unknown>;
  /** The user closes the next dialog. */
  dismiss(): Promise<unknown>;
  /** Calls on this channel wait until the answer is called. */
  hold(channel: string): () => void;
  /** The main process has done what the next call on this channel wants, and its answer waits. */
  holdAnswer(channel: string): { readonly isDone: Promise<void>; readonly proceed: () => void };
  close(): Promise<void>;
}

/** A page in the machine's browser, over the real store, real files and the real audio host. */
export async function openMediaPage(name: "mediaPage" | "exportPage" = "mediaPage", theme = ""): Promise<MediaPage> {
  const calls: string[] = [];
  const held = new Map<string, Promise<void>>();
  const heldAnswers = new Map<string, () => Promise<void>>();
  const { open, folder, studio, close } = await buildStudioPages(
    join(import.meta.dirname, name),
    (channel) => {
      if (!/^localproject\/|too-large$/.test(channel)) calls.push(channel);
      return held.get(channel);
    },
    (channel) => heldAnswers.get(channel)?.(),
  );
  const page = await open({ address: `#${theme}`, viewport: { width: 900, height: 640 } });
  await page.getByRole("main").waitFor({ state: "attached" });
  return {
    page,
    calls,
    folder,
    pick: (...names) => studio.invoke("pick", names),
    dismiss: () => studio.invoke("dismiss", []),
    hold(channel) {
      const { promise, resolve } = Promise.withResolvers<void>();
      held.set(channel, promise);
      return () => {
        held.delete(channel);
        resolve();
      };
    },
    holdAnswer(channel) {
      const [done, answered] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
      heldAnswers.set(channel, () => {
        heldAnswers.delete(channel);
        done.resolve();
        return answered.promise;
      });
      return { isDone: done.promise, proceed: answered.resolve };
    },
    close,
  };
}
