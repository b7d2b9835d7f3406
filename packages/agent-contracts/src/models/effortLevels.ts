/** How hard a chat model is asked to think, from least to most. */
export const EFFORT_LEVELS = Object.freeze(["minimal", "low", "medium", "high", "xhigh", "max"] as const);

export type EffortLevel = (typeof EFFORT_LEVELS)[number];

export const EFFORT_LEVEL_LABELS: Readonly<Record<EffortLevel, string>> = Object.freeze({
  minimal: "Minimal",
  low: "Low",
  medium: "Medium",
  high: "High",
  xhigh: "Extra high",
  max: "Max",
});

export interface ModelEffortSpec {
  /** The levels that the model accepts, in rising order. */
  readonly levels: readonly EffortLevel[];
  /** The level in effect when the user picks none; without one, the provider's own default applies. */
  readonly default?: EffortLevel;
}

export const FULL_RANGE = Object.freeze(["low", "medium", "high", "xhigh", "max"] as const);

export function fullRange(defaultLevel: EffortLevel): ModelEffortSpec {
  return listed(FULL_RANGE, defaultLevel);
}

export function pinnedOnly(level: EffortLevel): ModelEffortSpec {
  return listed([level], level);
}

export function providerDefault(levels: readonly EffortLevel[]): ModelEffortSpec {
  return Object.freeze({ levels: Object.freeze([...levels]) });
}

export function listed(levels: readonly EffortLevel[], defaultLevel: EffortLevel): ModelEffortSpec {
  return Object.freeze({ levels: Object.freeze([...levels]), default: defaultLevel });
}
