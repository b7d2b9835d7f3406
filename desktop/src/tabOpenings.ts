import { setTimeout } from "node:timers/promises";
import type { BrowserProcess } from "./browser/browserProcess.ts";

const OPEN_TIMEOUT_MS = 20_000;

/** A tab that the browser was asked for, by the page that it is to show. */
interface TabOpening {
  /** The browser's name for the tab; fails when the browser ends, or takes too long. */
  tabIn(browser: BrowserProcess): Promise<string>;
  /** Whether the browser has the tab. */
  isMet(): boolean;
  /** Fills the tab, which stands empty until its window is to be seen. */
  fill(): void;
}

interface TabOpenings {
  expect(pageId: string): TabOpening;
  get(pageId: string): TabOpening | undefined;
  /** At once for a tab that nothing is known of. */
  whenFilled(pageId: string): Promise<void>;
  /** The browser has the tab. */
  meet(pageId: string, targetId: string): void;
  /** The tab was closed, or its window has taken it. */
  forget(targetId: string): void;
  clear(): void;
}

export function createTabOpenings(): TabOpenings {
  const openings = new Map<
    string,
    TabOpening & { meet(targetId: string): void; filled: Promise<void>; tab?: string }
  >();
  return {
    expect(pageId) {
      const tab = Promise.withResolvers<string>();
      const filled = Promise.withResolvers<void>();
      const opening = {
        tabIn(browser: BrowserProcess) {
          const ended = browser.ended.then((reason) => Promise.reject(new Error(reason ?? "The browser has ended.")));
          const late = setTimeout(OPEN_TIMEOUT_MS, null, { ref: false }).then(() =>
            Promise.reject(new Error("The browser opens no window.")),
          );
          return Promise.race([tab.promise, ended, late]);
        },
        isMet: () => openings.get(pageId)?.tab !== undefined,
        fill: filled.resolve,
        filled: filled.promise,
        meet: tab.resolve,
      };
      openings.set(pageId, opening);
      return opening;
    },
    get: (pageId) => openings.get(pageId),
    whenFilled: async (pageId) => openings.get(pageId)?.filled,
    meet(pageId, targetId) {
      const opening = openings.get(pageId);
      if (!opening) return;
      opening.tab = targetId;
      opening.meet(targetId);
    },
    forget(targetId) {
      for (const [pageId, { tab }] of openings) if (tab === targetId) openings.delete(pageId);
    },
    clear: () => openings.clear(),
  };
}
