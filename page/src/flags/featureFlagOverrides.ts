/*
 * Turns a comma-separated text from the desktop bridge into known flag names; without a bridge
 * there are none.
 */
import { type FeatureFlagKey, isKnownFeatureFlag } from "@corvane/api-contracts";
import { desktopBridge } from "../desktop/desktopBridge.ts";
import { pageLogger } from "../log/pageLogger.ts";

/** The flags that a developer has forced on for this run. */
export const readFeatureFlagOverrides = (): FeatureFlagKey[] =>
  parseFeatureFlagOverrides(desktopBridge()?.featureFlagsOverride ?? "");

/** `"clips-view, another"` */
export function parseFeatureFlagOverrides(text: string): FeatureFlagKey[] {
  // Repeats go here, so an unknown name is warned of once: "a, b ,, a" leaves "a", "b" and an
  // empty piece, which is deleted next.
  const names = new Set(text.split(",").map((piece) => piece.trim()));
  names.delete("");
  return [...names].filter((name) => {
    if (isKnownFeatureFlag(name)) return true;
    pageLogger.warn(`[FeatureFlags] RAVO_FEATURE_FLAGS names an unknown flag, ignored: ${name}`);
    return false;
  }) as FeatureFlagKey[];
}
