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

interface OwnKey {
  /** Above the field for the key. */
  readonly label: string;
  /** The account's setting that has requests made with the key. */
  readonly setting: string;
}

/** The providers that can be asked with a key of the user's own, in the order in which the settings show them. */
export const OWN_KEYS = {
  openai: { label: "OpenAI", setting: "byok_openai_enabled" },
  anthropic: { label: "Anthropic", setting: "byok_anthropic_enabled" },
  google: { label: "Google (Gemini)", setting: "byok_google_enabled" },
} as const satisfies { readonly [Lab in ModelLab]?: OwnKey };

export type ProviderKeyProvider = keyof typeof OWN_KEYS;
export type OwnKeySetting = (typeof OWN_KEYS)[ProviderKeyProvider]["setting"];

export const OWN_KEY_SETTINGS: readonly OwnKeySetting[] = Object.values(OWN_KEYS).map(({ setting }) => setting);

/** For a record that holds something for each of these settings. */
export const forOwnKeySettings = <Value>(valueFor: (setting: OwnKeySetting) => Value) =>
  Object.fromEntries(OWN_KEY_SETTINGS.map((setting) => [setting, valueFor(setting)])) as Record<OwnKeySetting, Value>;

export const findModelProvider = (id: string) =>
  MODEL_PROVIDERS.find(({ prefixes }) => prefixes.some((prefix) => id.startsWith(prefix)));

export const modelProviderName = (id: string): string => findModelProvider(id)?.name ?? "Other";

/** Who can be asked for this model with a key of the user's own. */
export function ownKeyProviderOf(id: string): ProviderKeyProvider | undefined {
  const lab = findModelProvider(id)?.lab;
  return (Object.keys(OWN_KEYS) as ProviderKeyProvider[]).find((provider) => provider === lab);
}

/** Whether the user pays for this model with a key of their own. */
export function isByokEnabledForModel(
  settings: Readonly<Partial<Record<OwnKeySetting, boolean | null>>>,
  id: string,
): boolean {
  const provider = ownKeyProviderOf(id);
  return provider !== undefined && settings[OWN_KEYS[provider].setting] === true;
}
