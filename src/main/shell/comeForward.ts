import type { Desktop } from "@corvane/desktop";
import type { Studio } from "./studio.ts";

/** Someone has called for the studio from outside, by starting it again or by opening a file or a link. */
export function comeForward(studio: Studio): void {
  // On macOS the studio outlives its window. What came in waits for a page, so there has to be one.
  if (!studio.mainWindow) studio.reopenWindow?.();
  else focusMainWindow(studio);
}

export function focusMainWindow({ mainWindow }: Studio): void {
  if (mainWindow?.isMinimized()) mainWindow.restore();
  mainWindow?.focus();
}

/** Where no window can be opened, the page is opened by whoever reads this. */
export function showPageLink({ pageLink }: Pick<Desktop, "pageLink">): void {
  const link = pageLink();
  if (!link) return;
  console.info(
    "No window can be opened here. This link opens the studio in a browser on this machine, once:\n\n" +
      `  ${link}\n\nFor another link, start the studio once more.`,
  );
}
