import { pageLogger } from "@corvane/page/log";
import { getAuthenticatedUserId } from "@corvane/page/session";
import { forgetText, keepText } from "@corvane/page/store";

/** Nobody but the user who has written it gets to see it. */
const storageKey = (): string => `ravo.unsentFeedback:${getAuthenticatedUserId() ?? ""}`;

/** What was written and hasn't been sent, also by an earlier page. */
export const readUnsentFeedback = (): string => localStorage.getItem(storageKey()) ?? "";

export function keepUnsentFeedback(message: string): void {
  try {
    if (message) keepText(storageKey(), message);
    else forgetText(storageKey());
  } catch (error) {
    pageLogger.debug("[support] What is written as feedback could not be kept", error);
  }
}
