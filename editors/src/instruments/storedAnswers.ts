// Without local storage, nothing is remembered and every question is asked.

import { pageLogger } from "@corvane/page/log";
import { isRecord } from "@corvane/sound-catalog";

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

/** Empty when nothing was stored, or something else. */
export function readStoredRecord(key: string): Readonly<Record<string, unknown>> {
  try {
    const stored: unknown = JSON.parse(readStoredText(key) ?? "null");
    return isRecord(stored) ? stored : {};
  } catch {
    return {};
  }
}

/** The user has ticked "Don't show again". */
export const isQuestionSkipped = (key: string): boolean => readStoredText(key) === "true";
export const skipQuestion = (key: string): void => storeText(key, "true");
