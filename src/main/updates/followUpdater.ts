/*
 * Subscribes to the updater and sends the page a status for what it reports. What was downloaded
 * and whether it is staged are remembered between events, while a failure is judged by the
 * service's state at that moment.
 */
import type { ReleaseInfo, UpdateEvent } from "@corvane/agent";
import { requiredMacOSForUpdate } from "./releaseSupport.ts";
import { isMissingFeedError, normalizeDownloadProgress } from "./updateEvent.ts";
import { UpdatedByPackageError } from "./updater.ts";
import { sendUpdateEvent, type UpdateService } from "./updateService.ts";

/** Turns what the updater reports into what the page is told. */
export function followUpdater(service: UpdateService): void {
  const { updater, system } = service;
  const send = (event: UpdateEvent) => sendUpdateEvent(service, event);
  let downloaded: ReleaseInfo | null = null;
  // Only macOS has to wait for "staged". There READY needs both events, in either order; elsewhere
  // the download is enough.
  let isStaged = system.platform !== "darwin";
  const sendWhenReady = () => {
    if (downloaded && isStaged) send({ status: "READY", info: downloaded });
  };

  updater.on("checking", () => send({ status: "CHECKING" }));
  updater.on("available", (info) => send({ status: "AVAILABLE", info }));
  updater.on("not-available", (info) => {
    // A version here means that the system is too old for the release, which the user should know;
    // null means there is nothing to offer.
    const minimumMacOS = requiredMacOSForUpdate(info, system);
    send(minimumMacOS ? { status: "UNSUPPORTED_OS", info, minimumMacOS } : { status: "IDLE" });
  });
  updater.on("failed", (error) => send(eventOfFailure(error, service)));
  updater.on("progress", (progress) => send({ status: "DOWNLOADING", progress: normalizeDownloadProgress(progress) }));
  updater.on("downloaded", (info) => {
    downloaded = info;
    sendWhenReady();
  });
  updater.on("staged", () => {
    isStaged = true;
    sendWhenReady();
  });
}

function eventOfFailure(error: Error, { event, manualChecks }: UpdateService): UpdateEvent {
  // Told also when nobody has asked: it is the only way to learn of the release.
  if (error instanceof UpdatedByPackageError && event.status === "AVAILABLE") {
    // The release comes from the AVAILABLE event, as the error itself carries none.
    const { info } = event;
    return { status: "ERROR", info, error: `Corvane Studio ${info.version} is available. ${error.message}.` };
  }
  // The page sees an error only while a manual check is counted and a feed exists. Other failures
  // are logged, and the status returns to idle.
  if (manualChecks > 0 && !isMissingFeedError(error.message)) return { status: "ERROR", error: error.message };
  console.warn("[updates] Background update error:", error.message);
  return { status: "IDLE" };
}
