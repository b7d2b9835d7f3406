import { LOCAL_FEED_URL } from "./feedAddress.ts";
import { manualCheckFailure, manualCheckResult, showCheckResult } from "./manualCheckResult.ts";
import { isMissingFeedError } from "./updateEvent.ts";
import type { UpdateService } from "./updateService.ts";

/** Only a check that a person has asked for can fail. */
export async function requestDesktopUpdateCheck(service: UpdateService, { manual = false } = {}): Promise<void> {
  await service.channelLoaded;
  if (service.event.status === "READY") return;
  if (!service.feedUrl) {
    if (manual) throw new Error("This build has no update feed to look for updates in.");
    return;
  }
  if (manual) service.manualChecks += 1;
  try {
    await service.updater.check();
  } catch (error) {
    const { message } = error as Error;
    if (manual || service.feedUrl !== LOCAL_FEED_URL) console.warn("[updates] Check failed:", message);
    if (manual && !isMissingFeedError(message)) throw error;
  } finally {
    if (manual) service.manualChecks -= 1;
  }
}

export async function checkAndShowResult(service: UpdateService): Promise<void> {
  const { desktop } = service;
  try {
    await requestDesktopUpdateCheck(service, { manual: true });
  } catch (error) {
    return showCheckResult(desktop, manualCheckFailure(error));
  }
  return showCheckResult(desktop, manualCheckResult(service.event, desktop.app.version));
}
