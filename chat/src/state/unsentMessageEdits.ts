import { pageLogger } from "@corvane/page/log";
import { forgetText, keepText } from "@corvane/page/store";

const storageKey = (messageId: string): string => `ravo.unsentMessageEdit:${messageId}`;

/**
 * What is written in the place of an earlier message, until it is sent or given up: the user may look at another chat
 * meanwhile, and the page may end.
 */
export const readMessageEdit = (messageId: string): string | null => localStorage.getItem(storageKey(messageId));

export const keepMessageEdit = (messageId: string, text: string): void =>
  attempt(() => keepText(storageKey(messageId), text));

export const forgetMessageEdit = (messageId: string): void => attempt(() => forgetText(storageKey(messageId)));

function attempt(write: () => void): void {
  try {
    write();
  } catch (error) {
    pageLogger.debug("[ChatTranscript] What is written in a message's place could not be kept", error);
  }
}
