import type { DesktopPage, DesktopWindow } from "@corvane/desktop";

/**
 * For those who are there before the catalogue of channels, which would hold up the start of the browser. By the time
 * there is a page to tell, it has been loaded.
 */
export async function tellPage(
  window: DesktopWindow | null,
  tell: (page: DesktopPage, catalogue: typeof import("@corvane/agent")) => void,
): Promise<void> {
  if (window) tell(window.page, await import("@corvane/agent"));
}
