/*
 * Starts the page step by step. Crash reports come first, so that they hear errors of the later
 * steps; kept texts are awaited before the store is bound and the theme applied; the React root is
 * drawn last.
 */
import "./strictPage.ts";
import { desktopBridge, isWindowHeld } from "@corvane/page/desktop";
import { restoreKeptTexts } from "@corvane/page/store";
import { applyStoredTheme } from "@corvane/page/theme";
import { createRoot } from "react-dom/client";
import { bindAgentStore } from "./agentStore.ts";
import { startCrashReports } from "./crashReports.ts";
import { desktopAgentAdapter } from "./desktopAgentAdapter.ts";
import { storeUnfinishedWork } from "./storeUnfinishedWork.ts";
import { DesktopWindow } from "./window/DesktopWindow.tsx";
import { followViewportHeight } from "./window/followViewportHeight.ts";

startCrashReports();
await restoreKeptTexts();
bindAgentStore();
applyStoredTheme();
window.addEventListener("pagehide", storeUnfinishedWork);
// Here the closing can still be called off: while the window is held, preventDefault has the
// browser ask first. The work is stored either way, and the handler can't wait for it.
window.addEventListener("beforeunload", (event) => {
  void storeUnfinishedWork();
  if (isWindowHeld()) event.preventDefault();
});
// Whatever the window shows by then: before the studio ends, it waits for this answer.
desktopAgentAdapter.onFlushPendingSync(desktopAgentAdapter.flushPendingSync);
const platform = desktopBridge()?.platform;
// Set before the first render, so that styles can go by the platform from the start.
if (platform) document.documentElement.dataset.platform = platform;
if (platform === "win32") followViewportHeight();
createRoot(document.getElementById("root")!).render(<DesktopWindow />);
