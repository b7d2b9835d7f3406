import { isRecord } from "@corvane/sound-catalog";

export const FEATURE_FLAG_KEYS = Object.freeze(["clips-view"] as const);

export type FeatureFlagKey = (typeof FEATURE_FLAG_KEYS)[number];
export type FeatureFlags = Readonly<Record<FeatureFlagKey, boolean>>;

/** Every flag that this studio knows; on only where the record says exactly true. */
export function knownFeatureFlags(raw: unknown): FeatureFlags {
  const flags = isRecord(raw) ? raw : {};
  return Object.fromEntries(FEATURE_FLAG_KEYS.map((key) => [key, flags[key] === true])) as FeatureFlags;
}

export const FEATURE_FLAGS_OFF: FeatureFlags = Object.freeze(knownFeatureFlags({}));

export const isKnownFeatureFlag = (name: string): name is FeatureFlagKey =>
  FEATURE_FLAG_KEYS.some((key) => key === name);
