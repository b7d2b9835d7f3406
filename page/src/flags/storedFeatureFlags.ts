/*
 * Keeps each user's flags as JSON in localStorage, under a key with the user's id. Whatever fails
 * ends here: reading then answers null.
 */
import { type FeatureFlags, knownFeatureFlags } from "@corvane/api-contracts";
import { isRecord } from "@corvane/sound-catalog";
import { pageLogger } from "../log/pageLogger.ts";

const storageKey = (userId: string): string => `ravo.featureFlags:${userId}`;

/** So that a restart shows the same features before the service has answered. */
export function readStoredFeatureFlags(userId: string): FeatureFlags | null {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(storageKey(userId)) ?? "null");
    return isRecord(stored) ? knownFeatureFlags(stored) : null;
  } catch {
    return null;
  }
}

export function storeFeatureFlags(userId: string, flags: FeatureFlags): void {
  // The slice stores an answer before it publishes it: an error let through, as from a full
  // storage, would keep the new flags from showing.
  try {
    localStorage.setItem(storageKey(userId), JSON.stringify(flags));
  } catch (error) {
    pageLogger.debug("[FeatureFlags] Unable to store feature flags", error);
  }
}
