/*
 * Runs checks for updates, both those the studio makes by itself and those a person asks for. The
 * events of the updater carry the result into the service; here it is decided which errors the
 * caller gets to see, and checkAndShowResult turns either outcome into a message box.
 */
import { type CheckResult, manualCheckFailure, manualCheckResult, showCheckResult } from "./manualCheckResult.ts";
import { isMissingFeedError } from "./updateEvent.ts";
import { UpdatedByPackageError } from "./updater.ts";
import type { UpdateService } from "./updateService.ts";

/** Only a check that a person has asked for can fail. */
export async function requestDesktopUpdateCheck(service: UpdateService, { manual = false } = {}): Promise<void> {
  await service.channelLoaded;
  if (service.event.status === "READY") return;
  if (!service.feedUrl) {
    // In other words than the settings say it before: who presses the button there is to see an answer.
    if (manual) throw new UpdatedByPackageError("Nothing was looked up: this build is updated by its package");
    return;
  }
  // A count and not a flag, since several such checks may overlap.
  if (manual) service.manualChecks += 1;
  try {
    await service.updater.check();
  } catch (error) {
    const { message } = error as Error;
    console.warn("[updates] Check failed:", message);
    if (manual && !isMissingFeedError(message)) throw error;
  } finally {
    if (manual) service.manualChecks -= 1;
  }
}

export async function checkAndShowResult(service: UpdateService): Promise<void> {
  const isWantedAgain = await showCheckResult(service.desktop, await checkResult(service));
  // Starts over with a new check and a new box for as long as "Try again" is chosen.
  if (isWantedAgain) await checkAndShowResult(service);
}

async function checkResult(service: UpdateService): Promise<CheckResult> {
  try {
    await requestDesktopUpdateCheck(service, { manual: true });
  } catch (error) {
    // The full stop is added here because the messages of this error come without one.
    return error instanceof UpdatedByPackageError
      ? { type: "info", message: `${error.message}.` }
      : manualCheckFailure(error);
  }
  return manualCheckResult(service.event, service.desktop.app.version);
}
