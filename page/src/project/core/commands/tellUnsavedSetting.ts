import { pageLogger } from "../../../log/pageLogger.ts";
import { postHistoryNotice } from "../history/historyNotice.ts";

/** For a setting that nobody waits for: its control would otherwise be back without a word. */
export function tellUnsavedSetting(error: unknown): void {
  pageLogger.error("[projectClient] project settings were not saved", error);
  postHistoryNotice({ type: "warn", message: "The change couldn't be saved. All is as it was before." });
}
