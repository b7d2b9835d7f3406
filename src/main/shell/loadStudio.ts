import { join } from "node:path";
import type { Desktop, DesktopApp } from "@corvane/desktop";
import { followLaunches } from "../launch/followLaunches.ts";
import { tellPage } from "../launch/tellPage.ts";
import { FAILURE_TITLE, onStartupFailure, startupFailureMessage } from "../startupFailure/index.ts";
import { pagePolicy, studioAddresses } from "./addresses.ts";
import { ignoreBrokenStdio } from "./brokenStdio.ts";
import { comeForward, showPageLink } from "./comeForward.ts";
import { configureFeatureFlagOverride, muteDriverWebContents } from "./driverMode.ts";
import { createLocalService } from "./localService.ts";
import { getBundledRendererIndex, pageDirectory } from "./pageFiles.ts";
import { RENDERER_PROTOCOLS } from "./pageOrigin.ts";
import { installPermissionGuards } from "./permissionGuards.ts";
import { registerRendererProtocolHandler } from "./rendererProtocol.ts";
import { installQuitHandling } from "./shutdown.ts";
import { createStudio, type Studio, type StudioProgram, type StudioSurroundings } from "./studio.ts";
import { studioPage } from "./studioPage.ts";

/**
 * What can't wait until the page runtime has started. Answers false when the studio runs already: it has then been told
 * of this launch, and this process ends.
 */
export function loadStudio(program: StudioProgram): boolean {
  const { desktop, driverMode, args } = program;
  const { app } = desktop;
  setPageSwitches(app);
  ignoreBrokenStdio([process.stdout, process.stderr]);
  const featureFlagsOverride = configureFeatureFlagOverride(app.isPackaged, process.env);
  if (featureFlagsOverride) console.info(`[feature-flags] RAVO_FEATURE_FLAGS forces on: ${featureFlagsOverride}`);
  muteDriverWebContents(app, driverMode);
  declarePageSchemes(desktop);
  const surroundings = findSurroundings(program, featureFlagsOverride);
  showPageAhead(program, surroundings);

  return runAsPrimaryInstance(desktop, () => {
    const studio = createStudio(program, surroundings);
    // The page has been told of the address of last time.
    studio.localService?.start(() => studio.mainWindow?.page.reload());
    studio.localService?.onStanding((isRunning) => {
      void tellPage(studio.mainWindow, (page, { sendPlainEvent, serviceEvents }) =>
        sendPlainEvent(page, serviceEvents.standing, { isRunning }),
      );
    });
    const { getMainWindow } = studio;
    installPermissionGuards(desktop.profile, getMainWindow);
    followLaunches({
      app,
      args,
      getMainWindow,
      comeForward: () => comeForward(studio),
      isClosing: () => studio.shutdownInFlight !== null,
    });
    installQuitHandling(studio);
    void openStudio(studio);
  });
}

async function openStudio(studio: Studio): Promise<void> {
  try {
    await studio.desktop.app.whenReady();
    const { startStudio } = await loadRest();
    if (!studio.shutdownInFlight) await startStudio(studio);
  } catch (error) {
    // Who ends the studio while it starts leaves it no window to open.
    if (studio.shutdownInFlight) return;
    const { desktop, siteUrl, mainWindow } = studio;
    await onStartupFailure(error, { desktop, siteUrl, windowOpened: mainWindow !== null });
  }
}

/** Most of the studio's code. */
const loadRest = () => import("./startStudio.ts");

function findSurroundings(
  { desktop: { app }, serviceProgram }: StudioProgram,
  featureFlagsOverride: string,
): StudioSurroundings {
  const localService = serviceProgram
    ? createLocalService(serviceProgram, join(app.path("userData"), "service"))
    : null;
  return {
    featureFlagsOverride,
    localService,
    addresses: () => studioAddresses(app.isPackaged, process.env, localService?.address() ?? null),
  };
}

/** Sound comes in and goes out through the audio host; the page plays without a click, and hears MIDI. */
function setPageSwitches(app: DesktopApp): void {
  // The page has only a clock of its own for sound; a process for that would let it wait when it starts.
  app.setPageSwitch("disable-features", "MediaDevices,GetUserMedia,AudioServiceOutOfProcess");
  // The studio follows the page's errors, and the browser looks up where each one was made. Without the places at hand
  // it would read the whole script once more, which takes as long as running it.
  app.setPageSwitch("js-flags", "--no-enable-lazy-source-positions");
  app.setPageSwitch("autoplay-policy", "no-user-gesture-required");
  app.setPageSwitch("enable-web-midi");
}

function declarePageSchemes({ schemes }: Desktop): void {
  try {
    schemes.declare([...RENDERER_PROTOCOLS]);
  } catch (error) {
    console.warn("[ravo-desktop] Failed to register privileged renderer scheme:", error);
  }
}

/** The browser needs the studio's own code only once the page is there, and starts while that is loaded. */
function showPageAhead(
  { desktop, builtFiles }: StudioProgram,
  { featureFlagsOverride, addresses }: StudioSurroundings,
): void {
  desktop.profile.onResponseHeaders((headers) => ({
    ...headers,
    "content-security-policy": pagePolicy(addresses()),
    "x-content-type-options": "nosniff",
  }));
  registerRendererProtocolHandler(desktop.schemes, pageDirectory(builtFiles));
  if (!getBundledRendererIndex(builtFiles)) return;
  // Who waits for it hears of a failure.
  desktop.showAhead(studioPage(featureFlagsOverride, addresses), () => void loadRest().catch(() => {}));
}

type LaunchedDesktop = Pick<Desktop, "pageLink" | "dialogs"> & {
  app: Pick<DesktopApp, "requestSingleInstanceLock" | "exit" | "path">;
};

/** Answers whether this is the one instance; any other ends at once. */
export function runAsPrimaryInstance(desktop: LaunchedDesktop, start: () => void): boolean {
  const isPrimary = isPrimaryInstance(desktop);
  if (isPrimary) start();
  return isPrimary;
}

function isPrimaryInstance({ app, dialogs, pageLink }: LaunchedDesktop): boolean {
  try {
    if (app.requestSingleInstanceLock()) return true;
    console.info("Corvane Studio is running already, and was told of this launch.");
    showPageLink({ pageLink });
    app.exit(0);
  } catch (error) {
    console.error("[ravo-desktop] Startup failed:", error);
    const text = startupFailureMessage({ error, userDataPath: app.path("userData") });
    void dialogs.error(FAILURE_TITLE, text).finally(() => app.exit(1));
  }
  return false;
}
