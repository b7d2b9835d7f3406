import { canonicalModelId } from "@corvane/agent-contracts";

type ModelCategory = "premium" | "balanced" | "fast";

export const MODEL_CATEGORY_LABELS: Readonly<Record<ModelCategory, string>> = Object.freeze({
  fast: "Fast",
  balanced: "Balanced",
  premium: "Frontier",
});

export interface ChatModelOption {
  readonly label: string;
  /** The provider, a slash and the model: `"openai/gpt-6-luna"`. */
  readonly value: string;
  readonly category: ModelCategory;
}

/** The models that can be chosen, in the order of every list of them. */
export const CHAT_MODEL_OPTIONS: readonly ChatModelOption[] = Object.freeze([
  { label: "Claude Opus 5.5", value: "anthropic/claude-opus-5.5", category: "premium" },
  { label: "Claude Sonnet 5.5", value: "anthropic/claude-sonnet-5.5", category: "balanced" },
  { label: "GPT 6.1 Sol", value: "openai/gpt-6.1-sol", category: "balanced" },
  { label: "GPT 6.1 Terra", value: "openai/gpt-6.1-terra", category: "fast" },
  { label: "GPT 6 Luna", value: "openai/gpt-6-luna", category: "fast" },
  { label: "Gemini 4 Argon", value: "google/gemini-4-argon", category: "premium" },
  { label: "Terrace 3", value: "meta/terrace-3", category: "premium" },
  { label: "Grok 4.7", value: "spacexai/grok-4.7", category: "balanced" },
  { label: "GPT 6 Astra", value: "openai/gpt-6-astra", category: "premium" },
  { label: "DeepSeek V4.1 Flash 1017", value: "deepseek/deepseek-v4.1-flash-1017", category: "fast" },
  { label: "GLM 5.3 Flash", value: "zai/glm-5.3-flash", category: "fast" },
  { label: "Claude Haiku 5.5", value: "anthropic/claude-haiku-5.5", category: "fast" },
  { label: "Gemini 3.8 Flash", value: "google/gemini-3.8-flash", category: "balanced" },
  { label: "Claude Fable 5.1", value: "anthropic/claude-fable-5.1", category: "premium" },
  { label: "Kimi K3", value: "moonshotai/kimi-k3", category: "balanced" },
  { label: "GLM 5.3", value: "zai/glm-5.3", category: "balanced" },
  { label: "Terrace 3 Swift", value: "meta/terrace-3-swift", category: "balanced" },
]);

/** What the chat's menu offers as long as the user hasn't made a list of their own. */
export const DEFAULT_CHAT_MODELS: readonly string[] = Object.freeze(
  CHAT_MODEL_OPTIONS.slice(0, 8).map(({ value }) => value),
);

/** What a project's record holds while no model has been chosen. */
export const FALLBACK_MODEL = "openai/gpt-6.1-terra";

/** No menu offers these any more, but who has chosen one keeps it. */
export const LEGACY_CHAT_MODEL_IDS: ReadonlySet<string> = new Set([
  "meta/terrace-2",
  "google/gemini-3.7-flash",
  "google/gemini-3.6-flash",
  "google/gemini-3.5-flash",
  "google/gemini-3-flash-preview",
  "google/gemini-3-pro-preview",
  "google/gemini-3.1-pro-preview",
  "openai/gpt-5-mini",
  "openai/gpt-5.2",
  "openai/gpt-5.2-high",
  "openai/gpt-5.3-codex",
  "openai/gpt-5.4",
  "openai/gpt-5.4-mini",
  "deepseek/deepseek-v4.1-flash",
  "deepseek/deepseek-v4-flash-0731",
  "deepseek/deepseek-v4-pro",
  "openai/gpt-5.6-high",
  "openai/gpt-5.6-luna",
  "openai/gpt-5.6-sol",
  "openai/gpt-6-sol",
  "openai/gpt-5.5",
  "openai/gpt-5.5-high",
  "anthropic/claude-sonnet-4-5",
  "anthropic/claude-sonnet-4.6",
  "anthropic/claude-sonnet-5",
  "anthropic/claude-haiku-4-5",
  "anthropic/claude-opus-4.6",
  "anthropic/claude-opus-4.7",
  "anthropic/claude-opus-4.8",
  "anthropic/claude-opus-5",
  "zai/glm-5",
  "zai/glm-5.1",
  "zai/glm-5.2",
  "moonshotai/kimi-k2.5",
  "moonshotai/kimi-k2.6",
  "minimax/minimax-m2.5",
  "minimax/minimax-m2.7",
  "xai/grok-4",
  "xai/grok-4.1-fast-reasoning",
  "xai/grok-4.20-reasoning",
  "xai/grok-4.3",
  "xai/grok-4.5",
  "spacexai/grok-4.6",
  "anthropic/claude-fable-5",
]);

const optionsById = new Map(CHAT_MODEL_OPTIONS.map((option) => [option.value, option]));

/** Undefined for a model that the menus don't offer: those show its id instead. */
export const findChatModelOption = (id: string): ChatModelOption | undefined => optionsById.get(canonicalModelId(id));

/** The models that the chat's menu offers first, from the user's setting. */
export function resolveDefaultChatModels(setting: readonly string[] | null | undefined): string[] {
  const offered = (uniqueCanonicalModelIds(setting) ?? []).filter((id) => optionsById.has(id));
  return offered.length > 0 ? offered : [...DEFAULT_CHAT_MODELS];
}

/** A list that is missing stays missing. */
export function uniqueCanonicalModelIds<Ids extends readonly string[] | null | undefined>(
  ids: Ids,
): string[] | Exclude<Ids, readonly string[]> {
  return ids ? [...new Set(ids.map(canonicalModelId))] : (ids as Exclude<Ids, readonly string[]>);
}

export function isChatModelAllowed(id: string): boolean {
  const canonical = canonicalModelId(id);
  return optionsById.has(canonical) || LEGACY_CHAT_MODEL_IDS.has(canonical);
}

/** Undefined when nothing that can be used was chosen. */
export const resolveSelectedChatModel = (id: string | null | undefined): string | undefined =>
  id && isChatModelAllowed(id) ? canonicalModelId(id) : undefined;
