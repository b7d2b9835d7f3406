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

function listed(levels: readonly EffortLevel[], defaultLevel: EffortLevel): ModelEffortSpec {
  return Object.freeze({ levels: Object.freeze([...levels]), default: defaultLevel });
}

export const MODEL_EFFORT: Readonly<Record<string, ModelEffortSpec>> = Object.freeze({
  "anthropic/claude-opus-5.5": fullRange("medium"),
  "anthropic/claude-sonnet-5.5": fullRange("high"),
  "anthropic/claude-haiku-5.5": fullRange("high"),
  "openai/gpt-6.1-sol": fullRange("high"),
  "openai/gpt-6.1-terra": fullRange("high"),
  "openai/gpt-6-luna": fullRange("xhigh"),
  "openai/gpt-6-astra": fullRange("medium"),
  "openai/gpt-5.6-luna": pinnedOnly("xhigh"),
  "openai/gpt-5.6-high": pinnedOnly("high"),
  "openai/gpt-5.5": pinnedOnly("low"),
  "openai/gpt-5.4": pinnedOnly("low"),
  "anthropic/claude-fable-5.1": providerDefault(FULL_RANGE),
  "meta/terrace-3": listed(EFFORT_LEVELS, "xhigh"),
  "meta/terrace-3-swift": listed(EFFORT_LEVELS, "high"),
  "spacexai/grok-4.7": listed(["low", "medium", "high", "xhigh"], "high"),
  "google/gemini-4-argon": listed(["low", "medium", "high"], "high"),
  "google/gemini-3.8-flash": listed(["low", "medium", "high"], "high"),
  "moonshotai/kimi-k3": listed(["low", "high", "max"], "max"),
  "zai/glm-5.3": listed(["low", "high", "max"], "max"),
  "zai/glm-5.3-flash": listed(["low", "high", "max"], "max"),
  "deepseek/deepseek-v4.1-flash-1017": listed(["low", "high", "max"], "high"),
});

/** Model ids of stored choices, and what each is read as now. */
export const LEGACY_MODEL_ALIASES: Readonly<Record<string, string>> = Object.freeze({
  "openai/gpt-5.2": "openai/gpt-5.4",
});

export const AUDIO_INPUT_MODELS: ReadonlySet<string> = new Set([
  "google/gemini-4-argon",
  "google/gemini-3.8-flash",
  "google/gemini-3.7-flash",
  "google/gemini-3.6-flash",
  "google/gemini-3.1-pro-preview",
  "google/gemini-3-pro-preview",
]);

export function canonicalModelId(id: string): string {
  return Object.hasOwn(LEGACY_MODEL_ALIASES, id) ? LEGACY_MODEL_ALIASES[id] : id;
}

export function getModelEffortSpec(id: string): ModelEffortSpec | undefined {
  const canonical = canonicalModelId(id);
  return Object.hasOwn(MODEL_EFFORT, canonical) ? MODEL_EFFORT[canonical] : undefined;
}

/** The level that a request runs at: the requested one when the model accepts it, else the model's default. */
export function resolveModelEffort(id: string, requested?: EffortLevel): EffortLevel | undefined {
  const spec = getModelEffortSpec(id);
  return requested && spec?.levels.includes(requested) ? requested : spec?.default;
}

export function modelAcceptsAudioInput(id: string): boolean {
  return AUDIO_INPUT_MODELS.has(canonicalModelId(id));
}
