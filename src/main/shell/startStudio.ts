/*
 * Runs the start-up in sequence: the user data directory, crash reports, registrations and the
 * profile, then the window and what depends on it. A locked profile skips the last group of
 * registrations and the work on the local database. An awaited step that rejects fails the start,
 * while the update check and the history fold run unawaited and only log a rejection.
 */
import {
  bindDesktopObservabilityInstallationId,
  reportStartDuration,
  setDesktopObservabilityUpdateChannel,
} from "../diagnostics/index.ts";
import { getInstallationId, registerDesktopProtocolHandler } from "../launch/index.ts";
import {
  foldLocalFirstBacklogs,
  getLocalProjectRepository,
  keepDatabaseCopies,
  setUserDataDirectory,
} from "../localProject/index.ts";
import { initUpdates } from "../updates/index.ts";
import { showPageLink } from "./comeForward.ts";
import { offerRestartOnDamage } from "./damagedProfile.ts";
import { createMainWindow } from "./mainWindow.ts";
import { openProfile } from "./openProfile.ts";
import { registrationsFor } from "./registrations.ts";
import { startCrashReports, startRuntimeDiagnostics } from "./runtimeDiagnostics.ts";
import { keepServiceCopies } from "./serviceCopies.ts";
import { tellServiceFailure } from "./serviceFailure.ts";
import { prepareShutdown } from "./shutdown.ts";
import type { Studio } from "./studio.ts";
import { installStudioMenu } from "./studioMenu.ts";
import { assertTrustedRendererSender } from "./trustedSender.ts";

/** Everything up to the open window. What fails here fails the start. */
export async function startStudio(studio: Studio): Promise<void> {
  const { desktop, driverMode } = studio;
  const { app } = desktop;
  setUserDataDirectory(app.path("userData"));
  startCrashReports(studio);
  // Nothing is awaited up to here, so these registrations have been called before any other event
  // gets its turn.
  for (const { register } of registrationsFor("at load")) register(studio);

  if (driverMode.hidden) app.hideDockIcon();
  startRuntimeDiagnostics(app);
  bindDesktopObservabilityInstallationId(await getInstallationId());
  const profile = await openProfile(desktop);
  // Each registration is awaited before the next, so the ones for an unlocked profile can rely on
  // all of these.
  for (const { register } of registrationsFor("always")) await register(studio);
  if (!profile.locked) for (const { register } of registrationsFor("unlocked profile")) await register(studio);

  // Who has ended the studio meanwhile wants no window any more.
  if (studio.shutdownInFlight) return;
  registerDesktopProtocolHandler(app);
  const window = createMainWindow(studio);
  // The ready-to-show listeners sit on this first window alone. One opened later through
  // reopenWindow reports no duration and folds nothing.
  window.once("ready-to-show", reportStartDuration);
  if (!profile.locked) {
    window.once("ready-to-show", foldLocalHistory);
    const { db } = getLocalProjectRepository().store;
    keepDatabaseCopies(db);
    offerRestartOnDamage(db.name, desktop);
  }
  if (studio.localService) {
    const { dialogs } = desktop;
    // Looks the window up when called, since the user may have closed the first one by then;
    // without a window nothing is reloaded.
    const reload = () => studio.mainWindow?.page.reload();
    keepServiceCopies(studio.localService, { dialogs, onRepaired: reload });
    tellServiceFailure(studio.localService, { dialogs, onFirstStart: reload });
  }
  // The page came before its window, and may have been told of an address that the service has lost since.
  if (studio.localService?.hasMoved()) window.page.reload();
  // The check belongs inside the function: a shutdown may begin long after this assignment, and no
  // window may open during it.
  studio.reopenWindow = () => {
    if (!studio.shutdownInFlight) createMainWindow(studio);
  };
  if (process.platform === "darwin") app.on("activate", studio.reopenWindow);
  installStudioMenu(studio);
  followUpdates(studio);
  showPageLink(desktop);
}

/** Looks for updates from now on; nobody waits for it. */
function followUpdates(studio: Studio): void {
  initUpdates({
    desktop: studio.desktop,
    // Passed as a function because the address can still change when the local service finds its
    // port taken.
    siteUrl: () => studio.siteUrl,
    getMainWindow: studio.getMainWindow,
    prepareShutdown: () => prepareShutdown(studio),
    onChannelChange: setDesktopObservabilityUpdateChannel,
    assertTrustedSender: assertTrustedRendererSender,
  }).catch((error) => console.error("[updates] Failed to start:", error));
}

/** Work that an earlier run left over; the window doesn't wait for it. */
function foldLocalHistory(): void {
  foldLocalFirstBacklogs(getLocalProjectRepository()).catch((error) =>
    console.error("[localProject] Local history fold failed:", error),
  );
}
