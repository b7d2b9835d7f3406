/*
 * Holds one row for each known chat model, keyed by id, with its description, the effort levels it
 * accepts and whether it takes audio. Offered and legacy rows are kept apart and then merged into
 * `ALL_MODELS`, from which modelEffort.ts derives its effort record and its set of audio models
 * when it loads. A changed row therefore reaches `resolveModelEffort` and `modelAcceptsAudioInput`
 * without further edits. The start of an id matters too: `findModelProvider` matches it against
 * the known prefixes, and an id that fits none is named "Other" and has no own-key provider.
 */
import {
  EFFORT_LEVELS,
  FULL_RANGE,
  fullRange,
  listed,
  type ModelEffortSpec,
  pinnedOnly,
  providerDefault,
} from "./effortLevels.ts";

/**
 * What a row may say whether or not the model is still offered. All fields are optional, so an
 * empty row is valid and still makes the id a key of `ALL_MODELS`. A row without `effort` gets no
 * entry in `MODEL_EFFORT`, and `resolveModelEffort` then returns undefined whatever was asked:
 * "google/gemini-3.7-flash" with "high" gives undefined, not "high".
 */
interface ModelRow {
  /** Whose the model is, where it stands and what it is good for. */
  readonly description?: string;
  /** Without one, the model can't be told how hard to think. */
  readonly effort?: ModelEffortSpec;
  /**
   * Absent counts as false. The flag belongs to the single model, not its provider:
   * "google/gemini-3.6-flash" has it and "google/gemini-3.5-flash" doesn't.
   * `modelAcceptsAudioInput` resolves aliases first, so for an aliased id the flag of the target
   * row decides; setting it on "openai/gpt-5.2" would change nothing, as that id is read as
   * "openai/gpt-5.4".
   */
  readonly hearsAudio?: boolean;
}

/**
 * Only offered rows have one; the type of the legacy rows has no such field, so a category written
 * there doesn't compile.
 */
export type ModelCategory = "premium" | "balanced" | "fast";

/**
 * Tightens the common row for models that can be chosen: label, category and description become
 * required, while `effort` and `hearsAudio` stay optional. The table is checked against this with
 * `satisfies`, so an incomplete row fails to compile, yet the table keeps its own exact type with
 * literal ids.
 */
interface OfferedModel extends ModelRow {
  /**
   * Not visible through `ALL_MODELS`, whose rows have the common type; code that needs the label
   * has to read it from `OFFERED_MODELS`.
   */
  readonly label: string;
  /**
   * Has no influence on the order of the table, which is simply the order of its rows: the first
   * eight run premium, balanced, balanced, fast, fast, premium, premium, balanced.
   */
  readonly category: ModelCategory;
  /**
   * Declared again without the question mark, which makes it required here. A legacy row may leave
   * it out, as "xai/grok-4.1-fast-reasoning" does, so code that reads the merged table must allow
   * for undefined.
   */
  readonly description: string;
}

/**
 * The models that can be chosen, by provider and name, in the order of every list of them. The chat's menu offers the
 * first eight as long as the user hasn't made a list of their own.
 */
export const OFFERED_MODELS = {
  "anthropic/claude-opus-5.5": {
    label: "Claude Opus 5.5",
    category: "premium",
    description: "Anthropic's latest flagship model, for whole arrangements and long, careful work.",
    effort: fullRange("medium"),
  },
  "anthropic/claude-sonnet-5.5": {
    label: "Claude Sonnet 5.5",
    category: "balanced",
    description: "Anthropic's latest balanced model, good at writing and editing parts day to day.",
    effort: fullRange("high"),
  },
  "openai/gpt-6.1-sol": {
    label: "GPT 6.1 Sol",
    category: "balanced",
    description: "OpenAI's latest balanced model, a steady choice for composing and mixing.",
    effort: fullRange("high"),
  },
  "openai/gpt-6.1-terra": {
    label: "GPT 6.1 Terra",
    category: "fast",
    description: "OpenAI's latest fast model, for quick edits and short questions.",
    effort: fullRange("high"),
  },
  "openai/gpt-6-luna": {
    label: "GPT 6 Luna",
    category: "fast",
    description: "OpenAI's lightest model, for small changes that should be there at once.",
    effort: fullRange("xhigh"),
  },
  "google/gemini-4-argon": {
    label: "Gemini 4 Argon",
    category: "premium",
    description: "Google's latest flagship model. It can listen to attached audio.",
    effort: listed(["low", "medium", "high"], "high"),
    hearsAudio: true,
  },
  "meta/terrace-3": {
    label: "Terrace 3",
    category: "premium",
    description: "Meta's latest flagship model, for demanding tasks with many steps.",
    effort: listed(EFFORT_LEVELS, "xhigh"),
  },
  "spacexai/grok-4.7": {
    label: "Grok 4.7",
    category: "balanced",
    description: "xAI's latest balanced model, for lively ideas and direct answers.",
    effort: listed(["low", "medium", "high", "xhigh"], "high"),
  },
  "openai/gpt-6-astra": {
    label: "GPT 6 Astra",
    category: "premium",
    description: "OpenAI's flagship model, for the hardest arrangements and long plans.",
    effort: fullRange("medium"),
  },
  "deepseek/deepseek-v4.1-flash-1017": {
    label: "DeepSeek V4.1 Flash 1017",
    category: "fast",
    description: "DeepSeek's latest fast model, for quick drafts at a low price.",
    effort: listed(["low", "high", "max"], "high"),
  },
  "zai/glm-5.3-flash": {
    label: "GLM 5.3 Flash",
    category: "fast",
    description: "Z.AI's latest fast model, for short edits and simple parts.",
    effort: listed(["low", "high", "max"], "max"),
  },
  "anthropic/claude-haiku-5.5": {
    label: "Claude Haiku 5.5",
    category: "fast",
    description: "Anthropic's latest fast model, for quick and precise edits.",
    effort: fullRange("high"),
  },
  "google/gemini-3.8-flash": {
    label: "Gemini 3.8 Flash",
    category: "balanced",
    description: "Google's balanced model. It answers quickly and can listen to attached audio.",
    effort: listed(["low", "medium", "high"], "high"),
    hearsAudio: true,
  },
  "anthropic/claude-fable-5.1": {
    label: "Claude Fable 5.1",
    category: "premium",
    description: "Anthropic's latest creative flagship, for lyrics, moods and unusual ideas.",
    effort: providerDefault(FULL_RANGE),
  },
  "moonshotai/kimi-k3": {
    label: "Kimi K3",
    category: "balanced",
    description: "Moonshot AI's latest balanced model, good at long conversations.",
    effort: listed(["low", "high", "max"], "max"),
  },
  "zai/glm-5.3": {
    label: "GLM 5.3",
    category: "balanced",
    description: "Z.AI's latest balanced model, for everyday composing.",
    effort: listed(["low", "high", "max"], "max"),
  },
  "meta/terrace-3-swift": {
    label: "Terrace 3 Swift",
    category: "balanced",
    description: "Meta's latest balanced model, for edits that need some thought but little time.",
    effort: listed(EFFORT_LEVELS, "high"),
  },
} satisfies Readonly<Record<string, OfferedModel>>;

/**
 * The union of the exact ids above. It depends on `satisfies`: had the table been annotated as a
 * Record with string keys, this would be plain string and accept any id. Moving a row to the
 * legacy table takes its id out of the union, so code that names that id as an offered one stops
 * compiling.
 */
export type OfferedModelId = keyof typeof OFFERED_MODELS;

/** No menu offers these any more, but who has chosen one keeps it. */
export const LEGACY_MODELS: Readonly<Record<string, ModelRow>> = {
  "meta/terrace-2": { description: "Meta's legacy flagship model, for general composing." },
  "google/gemini-3.7-flash": {
    description: "Google's legacy fast model. It can listen to attached audio.",
    hearsAudio: true,
  },
  "google/gemini-3.6-flash": {
    description: "Google's legacy fast model, for short tasks. It can listen to attached audio.",
    hearsAudio: true,
  },
  "google/gemini-3.5-flash": { description: "Google's legacy fast model, for short edits." },
  "google/gemini-3-flash-preview": { description: "Google's legacy fast preview, for simple edits." },
  "google/gemini-3-pro-preview": {
    description: "Google's legacy flagship preview. It can listen to attached audio.",
    hearsAudio: true,
  },
  "google/gemini-3.1-pro-preview": {
    description: "Google's legacy flagship preview, for larger tasks. It can listen to attached audio.",
    hearsAudio: true,
  },
  "openai/gpt-5-mini": { description: "OpenAI's legacy light model, for small edits." },
  "openai/gpt-5.2": { description: "OpenAI's legacy balanced model, for general composing." },
  "openai/gpt-5.2-high": {
    description: "OpenAI's legacy balanced model at high effort, for tasks with several steps.",
  },
  "openai/gpt-5.3-codex": { description: "OpenAI's legacy model for structured work, such as exact note edits." },
  "openai/gpt-5.4": {
    description: "OpenAI's legacy balanced model, for everyday composing.",
    effort: pinnedOnly("low"),
  },
  "openai/gpt-5.4-mini": { description: "OpenAI's legacy light model, for quick edits." },
  "deepseek/deepseek-v4.1-flash": { description: "DeepSeek's legacy fast model, for quick drafts." },
  "deepseek/deepseek-v4-flash-0731": { description: "DeepSeek's legacy fast model, for short edits." },
  "deepseek/deepseek-v4-pro": { description: "DeepSeek's legacy flagship model, for larger tasks." },
  "openai/gpt-5.6-high": {
    description: "OpenAI's legacy flagship model at high effort, for demanding tasks.",
    effort: pinnedOnly("high"),
  },
  "openai/gpt-5.6-luna": {
    description: "OpenAI's legacy light model, for small changes.",
    effort: pinnedOnly("xhigh"),
  },
  "openai/gpt-5.6-sol": { description: "OpenAI's legacy balanced model, for composing and mixing." },
  "openai/gpt-6-sol": { description: "OpenAI's previous balanced model, for composing and mixing." },
  "openai/gpt-5.5": {
    description: "OpenAI's legacy balanced model, for quick everyday tasks.",
    effort: pinnedOnly("low"),
  },
  "openai/gpt-5.5-high": {
    description: "OpenAI's legacy balanced model at high effort, for tasks that need some thought.",
  },
  "anthropic/claude-sonnet-4-5": { description: "Anthropic's legacy balanced model, for everyday edits." },
  "anthropic/claude-sonnet-4.6": { description: "Anthropic's legacy balanced model, for composing and editing." },
  "anthropic/claude-sonnet-5": { description: "Anthropic's previous balanced model, for composing and editing." },
  "anthropic/claude-haiku-4-5": { description: "Anthropic's legacy fast model, for quick edits." },
  "anthropic/claude-opus-4.6": { description: "Anthropic's legacy flagship model, for larger tasks." },
  "anthropic/claude-opus-4.7": { description: "Anthropic's legacy flagship model, for careful arrangements." },
  "anthropic/claude-opus-4.8": { description: "Anthropic's legacy flagship model, for long and careful work." },
  "anthropic/claude-opus-5": { description: "Anthropic's previous flagship model, for whole arrangements." },
  "zai/glm-5": { description: "Z.AI's legacy balanced model, for general composing." },
  "zai/glm-5.1": { description: "Z.AI's legacy balanced model, for everyday edits." },
  "zai/glm-5.2": { description: "Z.AI's previous balanced model, for everyday composing." },
  "moonshotai/kimi-k2.5": { description: "Moonshot AI's legacy balanced model, for long conversations." },
  "moonshotai/kimi-k2.6": { description: "Moonshot AI's previous balanced model, for long conversations." },
  "minimax/minimax-m2.5": { description: "MiniMax's legacy balanced model, for general composing." },
  "minimax/minimax-m2.7": { description: "MiniMax's balanced model, for tasks with several steps." },
  "xai/grok-4": { description: "xAI's legacy flagship model, for general composing." },
  "xai/grok-4.1-fast-reasoning": {},
  "xai/grok-4.20-reasoning": { description: "xAI's legacy model for tasks that need some thought." },
  "xai/grok-4.3": { description: "xAI's legacy balanced model, for everyday edits." },
  "xai/grok-4.5": { description: "xAI's legacy balanced model, for composing and editing." },
  "spacexai/grok-4.6": { description: "xAI's previous balanced model, for lively ideas." },
  "anthropic/claude-fable-5": { description: "Anthropic's previous creative flagship, for lyrics and moods." },
};

/**
 * The legacy rows are spread last, so if an id stood in both tables, its legacy row would replace
 * the offered one, and a missing `effort` there would lose the levels. No id is in both now; when
 * a model is retired, its row should be moved, not copied. This is a plain object, so a lookup
 * with an arbitrary string can also find inherited names such as "constructor"; modelEffort.ts
 * avoids that by going through own keys and `Object.hasOwn`.
 */
export const ALL_MODELS: Readonly<Record<string, ModelRow>> = { ...OFFERED_MODELS, ...LEGACY_MODELS };
