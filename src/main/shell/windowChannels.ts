/*
 * Answers what the page asks of its window: a new title, minimizing, closing and maximizing. The
 * handlers look up the studio's main window at each request, so they act on the one that is open
 * now. Without one, nothing is done, and the title request reports failure.
 */
import { registerPlainEdge, type WindowAnswer, windowEdge } from "@corvane/agent";
import { PRODUCT_NAME, type Studio } from "./studio.ts";
import { assertTrustedRendererSender } from "./trustedSender.ts";

/** What the page asks of its window. */
export function registerWindowChannels(studio: Studio): void {
  registerPlainEdge(
    studio.desktop.requests,
    windowEdge,
    {
      setTitle: (_, title) => setTitle(studio, title),
      minimize: () => studio.mainWindow?.minimize(),
      close: () => studio.mainWindow?.requestClose(),
      toggleMaximize: () => toggleMaximize(studio),
    },
    {
      assertTrustedSender: assertTrustedRendererSender,
      openToAll: ["setTitle", "minimize", "close", "toggleMaximize"],
    },
  );
}

function setTitle({ mainWindow }: Studio, title: unknown): WindowAnswer {
  if (!mainWindow) return { success: false };
  try {
    // Anything but a string, or one of blanks alone, gives the product's name; " Song " becomes
    // "Song".
    mainWindow.setTitle((typeof title === "string" && title.trim()) || PRODUCT_NAME);
    return { success: true };
  } catch (error) {
    console.error("[window/setTitle] Failed to update title:", error);
    return { success: false, error: String(error) };
  }
}

function toggleMaximize({ mainWindow }: Studio): { isMaximized: boolean } {
  if (!mainWindow) return { isMaximized: false };
  if (mainWindow.isMaximized()) mainWindow.unmaximize();
  else mainWindow.maximize();
  // Asks the window again instead of assuming that the change took effect.
  return { isMaximized: mainWindow.isMaximized() };
}
