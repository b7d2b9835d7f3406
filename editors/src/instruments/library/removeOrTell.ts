/*
 * Uninstalls an instrument and turns a failure into a log entry and a message to the user, so
 * callers get no rejection from the uninstalling itself.
 */
import { pageLogger } from "@corvane/page/log";
import type { PlatformAdapter } from "@corvane/page/session";
import { instrumentInstallService } from "@corvane/playback/library";

/** Takes the instrument off this computer, and says so when that fails. */
export async function removeOrTell(notify: PlatformAdapter["notify"], instrumentId: string): Promise<void> {
  // Looked up before the removal is tried; without a record, the message names the id.
  const records = instrumentInstallService.getAllInstallRecords();
  const name = records.find((record) => record.instrumentId === instrumentId)?.displayName ?? instrumentId;
  try {
    await instrumentInstallService.uninstall(instrumentId);
  } catch (error) {
    pageLogger.error(`[removeOrTell] ${instrumentId} could not be removed:`, error);
    notify("error", `“${name}” couldn’t be removed. Try again.`);
  }
}
