/*
 * Tells from the beginning of a model's id which provider it belongs to, what that provider is
 * called, and whether the user's own key is switched on for it. The table of prefixes serves the
 * lookup and also yields the type of the lab names, so a new row extends both.
 */
import type { AccountSettingsPatch } from "../api/requestBodies.ts";

interface ModelProvider {
  readonly lab: string;
  readonly name: string;
  /** What the ids of its models begin with. */
  readonly prefixes: readonly string[];
}

export const MODEL_PROVIDERS = Object.freeze([
  { lab: "anthropic", name: "Anthropic", prefixes: ["anthropic/"] },
  { lab: "deepseek", name: "DeepSeek", prefixes: ["deepseek/"] },
  { lab: "google", name: "Google", prefixes: ["google/"] },
  { lab: "openai", name: "OpenAI", prefixes: ["openai/"] },
  { lab: "zai", name: "Z.AI", prefixes: ["zai/"] },
  { lab: "xai", name: "xAI", prefixes: ["xai/", "x-ai/", "spacexai/"] },
  { lab: "moonshot", name: "Moonshot AI", prefixes: ["moonshotai/"] },
  { lab: "minimax", name: "MiniMax", prefixes: ["minimax/"] },
  { lab: "meta", name: "Meta", prefixes: ["meta/"] },
] as const satisfies readonly ModelProvider[]);

export type ModelLab = (typeof MODEL_PROVIDERS)[number]["lab"];

/**
 * The slash is part of each prefix: "x-ai/some-model" finds xAI, while an id without a provider
 * finds nothing.
 */
export const findModelProvider = (id: string) =>
  MODEL_PROVIDERS.find(({ prefixes }) => prefixes.some((prefix) => id.startsWith(prefix)));

export const modelProviderName = (id: string): string => findModelProvider(id)?.name ?? "Other";

type ByokSettings = Pick<
  AccountSettingsPatch,
  "byok_openai_enabled" | "byok_anthropic_enabled" | "byok_google_enabled"
>;

/** Whether the user pays for this model with a key of their own. */
export function isByokEnabledForModel(settings: ByokSettings, id: string): boolean {
  // Comparing with true makes a setting that is missing or null count as off.
  if (id.startsWith("openai/")) return settings.byok_openai_enabled === true;
  if (id.startsWith("anthropic/")) return settings.byok_anthropic_enabled === true;
  return id.startsWith("google/") && settings.byok_google_enabled === true;
}
