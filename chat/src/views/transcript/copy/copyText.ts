/*
 * Puts a text on the clipboard by the first way that works: the desktop bridge, then a hidden
 * textarea, then the browser's clipboard API. Errors thrown by the bridge or the API are logged
 * and not passed on. An empty text leaves the clipboard as it is.
 */
import { desktopBridge } from "@corvane/page/desktop";
import { pageLogger } from "@corvane/page/log";

export async function copyTextToClipboard(text: string): Promise<void> {
  if (!text) return;
  const write = desktopBridge()?.writeClipboardText;
  if (write) {
    try {
      // An answer without success doesn't end the attempt; the next way is tried, as after an
      // error.
      if ((await write(text)).success) return;
    } catch (error) {
      pageLogger.debug("The desktop's clipboard took no text:", error);
    }
  }
  if (copyTextWithTextareaFallback(text)) return;
  await navigator.clipboard?.writeText(text).catch((error) => {
    pageLogger.debug("The page's clipboard took no text:", error);
  });
}

/** Works without any permission, and gives the focus back. */
export function copyTextWithTextareaFallback(text: string): boolean {
  if (typeof document === "undefined" || typeof document.execCommand !== "function") return false;
  const focused = document.activeElement;
  const area = document.createElement("textarea");
  area.value = text;
  area.readOnly = true;
  area.tabIndex = -1;
  area.setAttribute("aria-hidden", "true");
  // The area must be rendered to be selected, so it is made tiny and transparent instead of
  // `display: none`. The fixed position keeps the focus from scrolling the page.
  area.style.cssText = "position:fixed;top:0;left:0;width:1px;height:1px;opacity:0;pointer-events:none";
  (document.body ?? document.documentElement).append(area);
  try {
    area.focus();
    area.select();
    return document.execCommand("copy");
  } catch {
    return false;
  } finally {
    // Runs after the copy, whether it worked, failed or threw. The element that had the focus may
    // have left the page by then, hence the check.
    area.remove();
    if (focused instanceof HTMLElement && focused.isConnected) focused.focus();
  }
}
