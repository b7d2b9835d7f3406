import { type PlainEvent, sendPlainEvent, windowEvents } from "@corvane/agent";
import type { DesktopWindow, FirstPage, WindowOptions } from "@corvane/desktop";
import { attachStudioWindowDiagnostics } from "../diagnostics/index.ts";
import { withConfirmationKey } from "../launch/localSignIn.ts";
import { showPageLink } from "./comeForward.ts";
import { keepRendererOnAppOrigin, openAllowedExternalUrl } from "./outsideLinks.ts";
import { getBundledRendererIndex, missingPageDocument, missingPageMessage } from "./pageFiles.ts";
import { presentWhenReady } from "./presentWindow.ts";
import type { Studio } from "./studio.ts";
import { studioPage, WINDOW_BACKGROUND } from "./studioPage.ts";
import { trackWindowBounds } from "./trackWindowBounds.ts";
import { asksToOpenAgain } from "./windowCrash.ts";
import {
  DEFAULT_WINDOW_HEIGHT,
  DEFAULT_WINDOW_WIDTH,
  resolveWindowPlacement,
  type WindowPlacement,
  windowSizeConstraints,
} from "./windowPlacement.ts";
import { MAIN_WINDOW_STATE_KEY, readSavedWindowState, windowStateFilePath } from "./windowStateFile.ts";

/** Whoever opens the page where nothing can be shown has a window of their own for it. */
const PLACED_BY_OTHERS: WindowPlacement = {
  bounds: { x: 0, y: 0, width: DEFAULT_WINDOW_WIDTH, height: DEFAULT_WINDOW_HEIGHT },
  maximized: false,
};

/** Answers the studio's one window, and opens it when there is none. */
export function createMainWindow(studio: Studio): DesktopWindow {
  if (studio.mainWindow && !studio.mainWindow.isDestroyed()) return studio.mainWindow;
  const { desktop, driverMode } = studio;
  const { address, ...look } = pageToShow(studio);
  const stateFile = windowStateFilePath(desktop.app.path("userData"));
  const { bounds, maximized } = findPlacement(studio, stateFile);

  const window = desktop.createWindow({
    bounds,
    minimumSize: windowSizeConstraints(bounds),
    ...look,
    ...frameOf(process.platform),
  });
  studio.mainWindow = window;
  attachStudioWindowDiagnostics(window.page);
  followWindow(studio, window);
  // The window of another browser is no place for the next one of ours.
  const isPlaced = !driverMode.hidden && desktop.displays.all().length > 0;
  if (isPlaced) trackWindowBounds(window, stateFile, MAIN_WINDOW_STATE_KEY, bounds);
  presentWhenReady(window, maximized, driverMode.hidden);
  guardPage(studio, window);
  window.page.load(address).catch((error) => {
    if (window.isDestroyed()) return;
    console.error("[ravo-desktop] Failed to load the studio page:", error);
    if (isPlaced && desktop.displays.all().length === 0) continueWithLink(studio, window);
  });
  return window;
}

/** The display has gone since the studio was started. */
function continueWithLink(studio: Studio, window: DesktopWindow): void {
  studio.mainWindow = null;
  // The studio would end with its last window, so the other one comes first.
  createMainWindow(studio);
  window.close();
  showPageLink(studio.desktop);
}

/** Fails in a build for users when there is no page: said before there is a window, that ends in a dialog. */
function pageToShow({ builtFiles, buildMode, featureFlagsOverride, addresses }: Studio): FirstPage {
  const index = getBundledRendererIndex(builtFiles);
  const page = studioPage(featureFlagsOverride, addresses);
  if (index) {
    console.info("[ravo-desktop] Loading the studio page:", index);
    return page;
  }
  const message = missingPageMessage(builtFiles);
  if (buildMode === "production") throw new Error(message);
  console.error("[ravo-desktop]", message);
  return { ...page, address: missingPageDocument(message, WINDOW_BACKGROUND) };
}

function findPlacement({ desktop }: Studio, stateFile: string): WindowPlacement {
  const displays = desktop.displays.all();
  if (displays.length === 0) return PLACED_BY_OTHERS;
  const saved = readSavedWindowState(stateFile, MAIN_WINDOW_STATE_KEY);
  return resolveWindowPlacement(saved, displays, desktop.displays.primary());
}

/** On Windows the page draws the window's buttons itself. */
function frameOf(platform: NodeJS.Platform): Pick<WindowOptions, "frame" | "windowButtons"> {
  if (platform === "darwin") return { frame: "hidden-title-bar", windowButtons: { x: 12, y: 12 } };
  return { frame: platform === "win32" ? "none" : "system" };
}

/** Keeps the page informed of its window, and the studio of both. */
function followWindow(studio: Studio, window: DesktopWindow): void {
  const sendMaximized = (isMaximized: boolean) => send(window, windowEvents.maximized, { isMaximized });
  window.on("maximize", () => sendMaximized(true));
  window.on("unmaximize", () => sendMaximized(false));
  window.on("enter-full-screen", () => sendFullscreenState(window, true));
  window.on("leave-full-screen", () => sendFullscreenState(window, false));
  window.page.on("load-finished", () => {
    studio.isPageRunning = true;
    studio.onPageRunning?.();
    sendFullscreenState(window, window.isFullScreen());
    sendMaximized(window.isMaximized());
  });
  window.page.on("gone", () => {
    studio.isPageRunning = false;
    studio.hasFilesInWork = false;
  });
  window.page.on("crashed", (reason) => void recover(studio, window, reason));
  window.on("closed", () => {
    if (studio.mainWindow !== window) return;
    studio.mainWindow = null;
    studio.isPageRunning = false;
  });
}

export function sendFullscreenState(window: DesktopWindow | null, isFullscreen: boolean): void {
  send(window, windowEvents.fullscreen, { isFullscreen });
}

function send<Payload extends object>(
  window: DesktopWindow | null,
  event: PlainEvent<Payload>,
  payload: Payload,
): void {
  if (window && !window.isDestroyed()) sendPlainEvent<object>(window.page, event, payload);
}

async function recover(studio: Studio, window: DesktopWindow, reason: string): Promise<void> {
  studio.isPageRunning = false;
  console.error("[ravo-desktop] The window's page has ended:", reason);
  if (studio.isRecovering || studio.shutdownInFlight) return;
  studio.isRecovering = true;
  const answered = new AbortController();
  // The browser would end with its last window, so the question stands until there is another.
  studio.onPageRunning = () => answered.abort();
  const isWanted = await asksToOpenAgain(studio.desktop.dialogs, reason, answered.signal);
  studio.onPageRunning = null;
  studio.isRecovering = false;
  // Who has started the studio again meanwhile has answered by that.
  const isOpenAgain = studio.mainWindow !== null && studio.mainWindow !== window;
  if (isOpenAgain || answered.signal.aborted) return;
  if (!isWanted) studio.desktop.app.quit();
  else if (window.isDestroyed()) createMainWindow(studio);
  else window.page.reload();
}

function guardPage(studio: Studio, { page }: DesktopWindow): void {
  const open = async (url: string) => studio.desktop.system.openUrl(await withConfirmationKey(url, studio));
  page.on("new-window", (target) => void openAllowedExternalUrl(target, open));
  page.on("navigate", (event, target) => keepRendererOnAppOrigin(event, target, open));
  page.on("redirect", (event, target, isMainFrame) => {
    if (isMainFrame) keepRendererOnAppOrigin(event, target, open);
  });
}
