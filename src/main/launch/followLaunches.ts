import type { Desktop, DesktopWindow } from "@corvane/desktop";
import { extractProtocolUrls } from "../shell/desktopProtocol.ts";
import { enqueueDeepLink, flushPendingDeepLinks } from "./deepLinks.ts";
import { noteLaunchArguments, noteProjectFile } from "./launchIntent.ts";
import { tellPage } from "./tellPage.ts";

interface LaunchSurroundings {
  app: Desktop["app"];
  /** Of this launch. */
  args: string[];
  getMainWindow: () => DesktopWindow | null;
  /** Brings the window to the user, and opens one where there is none. */
  comeForward: () => void;
  /** Whether the studio is on its way out, and can take nothing in any more. */
  isClosing: () => boolean;
}

/** Takes in the links and project files that the studio is opened with, now and as long as it runs. */
export function followLaunches({ app, args, getMainWindow, comeForward, isClosing }: LaunchSurroundings): void {
  function takeArguments(launchArgs: string[]): void {
    const hasProjectFile = noteLaunchArguments(launchArgs);
    for (const url of extractProtocolUrls(launchArgs)) enqueueDeepLink(url, getMainWindow());
    if (hasProjectFile) notifyLaunchProjectFile(getMainWindow());
  }

  takeArguments(args);
  app.on("second-instance", (event, laterArgs) => {
    if (isClosing()) return event.preventDefault();
    takeArguments(laterArgs);
    comeForward();
  });
  app.on("open-url", (event, url) => {
    event.preventDefault();
    enqueueDeepLink(url, getMainWindow());
    comeForward();
  });
  app.on("open-file", (event, path) => {
    event.preventDefault();
    if (noteProjectFile(path)) notifyLaunchProjectFile(getMainWindow());
    comeForward();
  });
  app.on("page-created", (page) => {
    page.on("load-finished", () => {
      const window = getMainWindow();
      if (window?.page === page) flushPendingDeepLinks(window);
    });
  });
}

function notifyLaunchProjectFile(mainWindow: DesktopWindow | null): void {
  void tellPage(mainWindow, (page, { launchEvents, sendPlainEvent }) => sendPlainEvent(page, launchEvents.projectFile));
}
