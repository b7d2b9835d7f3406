import { canonicalModelId, LEGACY_MODELS, type ModelCategory, OFFERED_MODELS } from "@corvane/agent-contracts";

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

export const CHAT_MODEL_OPTIONS: readonly ChatModelOption[] = Object.freeze(
  Object.entries(OFFERED_MODELS).map(([value, { label, category }]) => ({ label, value, category })),
);

/** What the chat's menu offers as long as the user hasn't made a list of their own. */
export const DEFAULT_CHAT_MODELS: readonly string[] = Object.freeze(
  CHAT_MODEL_OPTIONS.slice(0, 8).map(({ value }) => value),
);

/** What a project's record holds while no model has been chosen. */
export const FALLBACK_MODEL = "openai/gpt-6.1-terra";

export const LEGACY_CHAT_MODEL_IDS: ReadonlySet<string> = new Set(Object.keys(LEGACY_MODELS));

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
