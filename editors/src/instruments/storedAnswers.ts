// Without local storage, nothing is remembered and every question is asked.

import { pageLogger } from "@corvane/page/log";

export function readStoredText(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch (error) {
    pageLogger.debug(`[instruments] ${key} can't be read`, error);
    return null;
  }
}

export function storeText(key: string, text: string): void {
  try {
    localStorage.setItem(key, text);
  } catch (error) {
    pageLogger.debug(`[instruments] ${key} can't be stored`, error);
  }
}

/** The user has ticked "Don't show again". */
export const isQuestionSkipped = (key: string): boolean => readStoredText(key) === "true";
export const skipQuestion = (key: string): void => storeText(key, "true");
