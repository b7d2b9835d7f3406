import type { DesktopWindow } from "@corvane/desktop";
import { describeDesktopProtocolUrl, extractProtocolUrls } from "../shell/desktopProtocol.ts";
import { noteProtocolUrl } from "./launchIntent.ts";
import { tellPage } from "./tellPage.ts";

/** Links that came while there was no window to send them to. */
const pendingDeepLinkUrls: string[] = [];

/** A link that comes while the page still loads may not be heard; the page finds it in the launch request. */
export function enqueueDeepLink(url: string, mainWindow: DesktopWindow | null): void {
  if (extractProtocolUrls([url]).length === 0) return;
  noteProtocolUrl(url);
  console.info("[deep-link] Received URL:", describeDesktopProtocolUrl(url));
  if (mainWindow) sendDeepLink(mainWindow, url);
  else pendingDeepLinkUrls.push(url);
}

/** Once the window's page has loaded. */
export function flushPendingDeepLinks(mainWindow: DesktopWindow): void {
  for (const url of pendingDeepLinkUrls.splice(0)) {
    console.info("[deep-link] Flushing queued URL to renderer:", describeDesktopProtocolUrl(url));
    sendDeepLink(mainWindow, url);
  }
}

const sendDeepLink = (window: DesktopWindow, url: string): void =>
  void tellPage(window, (page, { launchEvents, sendPlainEvent }) => sendPlainEvent(page, launchEvents.deepLink, url));
