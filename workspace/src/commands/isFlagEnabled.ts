import type { FeatureFlagKey } from "@corvane/api-contracts";
import { isFeatureFlagEnabled } from "@corvane/page/flags";

/** For a command that exists only with its flag. A name that nobody knows is off. */
export const isFlagEnabled = (flag: string): boolean => isFeatureFlagEnabled(flag as FeatureFlagKey) === true;
