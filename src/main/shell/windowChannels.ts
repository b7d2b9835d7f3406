import { PRODUCT_NAME, type Studio } from "./studio.ts";

/** What the page asks of its window. */
export function registerWindowChannels(studio: Studio): void {
  const { requests } = studio.desktop;
  requests.handle("window/setTitle", (_request, title) => setTitle(studio, title));
  requests.handle("window/minimize", () => studio.mainWindow?.minimize());
  requests.handle("window/close", () => studio.mainWindow?.close());
  requests.handle("window/toggleMaximize", () => toggleMaximize(studio));
}

function setTitle({ mainWindow }: Studio, title: unknown): { success: boolean; error?: string } {
  if (!mainWindow) return { success: false };
  try {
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
  return { isMaximized: mainWindow.isMaximized() };
}
