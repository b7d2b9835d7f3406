/*
 * Runs searches for pages and keeps one abort controller for each page id. The request's id goes
 * back with the answer, so the page can tell which search it belongs to.
 */
import type { FileBrowserSearchAnswer } from "@corvane/agent";
import type { DesktopPage } from "@corvane/desktop";
import type { FileBrowserSearchOutcome } from "./searchRoots.ts";

type SearchingPage = Pick<DesktopPage, "id" | "on" | "off">;

export type FileBrowserSearchRunner = (
  page: SearchingPage,
  query: string,
  requestId: string,
) => Promise<FileBrowserSearchAnswer>;

/** One search for each page: a newer one ends it, and so does the page's own end. */
export function createFileBrowserSearchRunner(
  search: (query: string, signal: AbortSignal) => Promise<FileBrowserSearchOutcome>,
): FileBrowserSearchRunner {
  const running = new Map<number, AbortController>();
  return async (page, query, requestId) => {
    running.get(page.id)?.abort();
    const controller = new AbortController();
    const cancel = () => controller.abort();
    running.set(page.id, controller);
    page.on("gone", cancel);
    try {
      const { results, stoppedBy } = await search(query, controller.signal);
      // The search may still return after its abort, and its results must not pass for an answer.
      if (controller.signal.aborted) return { requestId, results: [], stoppedBy: null };
      return { requestId, results, stoppedBy };
    } finally {
      page.off("gone", cancel);
      // An older search may end after a newer one has begun. The entry then belongs to the newer
      // one and must stay.
      if (running.get(page.id) === controller) running.delete(page.id);
    }
  };
}
