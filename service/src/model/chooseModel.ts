import { randomUUID } from "node:crypto";
import {
  canonicalModelId,
  type EffortLevel,
  MODEL_PROVIDERS,
  OWN_KEYS,
  ownKeyProviderOf,
  type ProviderKeyProvider,
  resolveModelEffort,
} from "@corvane/agent-contracts";
import type { AgentPresetId } from "@corvane/api-contracts";
import { isRecord } from "@corvane/sound-catalog";
import type { LanguageModel, LanguageModelMiddleware } from "ai";
import { Refusal } from "../http/refusal.ts";
import type { LocalModel } from "../serviceSettings.ts";
import type { ProviderKeys } from "../settings/providerKeys.ts";
import type { UserSettings } from "../settings/userSettings.ts";
import { presetChoice } from "./modelPresets.ts";
import { ANY_OPENAI_ACCOUNT } from "./openaiAccounts.ts";
import { patientFetch } from "./patientFetch.ts";
import { NO_TOOLS } from "./providerErrors.ts";
import { SOUNDS_THAT_FIT } from "./soundsThatFit.ts";
import { takingTurns, withShortCallIds } from "./takingTurns.ts";

/** What a request to the agent says about the model: one by name, or a preset, or nothing. */
interface ModelWish {
  readonly model?: string;
  readonly reasoningEffort?: EffortLevel;
  readonly effortPreset?: AgentPresetId;
}

export interface ChosenModel {
  readonly model: LanguageModel;
  /** As the studio calls it. */
  readonly id: string;
  readonly effort?: EffortLevel;
}

const nameOf = (provider: ProviderKeyProvider) => MODEL_PROVIDERS.find(({ lab }) => lab === provider)?.name;

export interface ModelChooser {
  choose(userId: string, wish: ModelWish, settings: UserSettings | null): Promise<ChosenModel>;
  /** The providers whose key is there and switched on. */
  usableProviders(userId: string, settings: UserSettings | null): ProviderKeyProvider[];
  /** The name of the local server's model, where there is such a server. */
  localModelName(): Promise<string | undefined>;
}

/**
 * Some servers number their calls anew in each conversation, while the studio finds what came of a call by its id alone.
 * Some say "stop" after their calls as well, and the studio takes a question back when the agent doesn't wait for an answer.
 * Some leave out what they have no room for, mostly the tools: the model then says that it has done what it can't do.
 */
const OWN_SERVER: LanguageModelMiddleware = {
  specificationVersion: "v4",
  transformParams: async ({ params }) => ({ ...params, prompt: withShortCallIds(takingTurns(params.prompt)) }),
  async wrapStream({ doStream }) {
    const { stream, ...answer } = await doStream();
    const sentChars = JSON.stringify(answer.request?.body ?? "", withoutThoughts).length;
    const ids = new Map<string, string>();
    const ownId = (id: string) => {
      const own = ids.get(id) ?? randomUUID();
      ids.set(id, own);
      return own;
    };
    type Part = typeof stream extends ReadableStream<infer Each> ? Each : never;
    const renamed = new TransformStream<Part, Part>({
      transform(part, controller) {
        if (part.type === "tool-call") controller.enqueue({ ...part, toolCallId: ownId(part.toolCallId) });
        else if (
          part.type === "tool-input-start" ||
          part.type === "tool-input-delta" ||
          part.type === "tool-input-end"
        ) {
          controller.enqueue({ ...part, id: ownId(part.id) });
        } else if (part.type === "finish" && part.finishReason.unified === "stop" && ids.size > 0) {
          controller.enqueue({ ...part, finishReason: { ...part.finishReason, unified: "tool-calls" } });
        } else if (part.type === "finish" && ids.size === 0 && isCutOff(sentChars, part.usage.inputTokens.total)) {
          controller.enqueue({ type: "error", error: { message: "The context length was too small for the prompt." } });
          controller.enqueue({ ...part, finishReason: { ...part.finishReason, unified: "error" } });
        } else if (part.type !== "error" || !isUsageAlone(part.error)) controller.enqueue(part);
      },
    });
    return { ...answer, stream: stream.pipeThrough(renamed) };
  },
};

/** What a model has thought before is sent along, but servers mostly leave it out, however much room there is. */
const withoutThoughts = (key: string, value: unknown) => (key === "reasoning_content" ? undefined : value);

/** No model reads that many characters as one token, not even where its server leaves out parts of the tools' schemas. */
const MAX_CHARS_PER_TOKEN = 7;
/** Some servers count only what is new to them, which is mostly less. */
const LEAST_CONTEXT_TOKENS = 1024;

const isCutOff = (sentChars: number, readTokens = 0): boolean =>
  readTokens >= LEAST_CONTEXT_TOKENS && readTokens * MAX_CHARS_PER_TOKEN < sentChars;

/** Some send the count of tokens without the list of choices that belongs to it. */
const isUsageAlone = (error: unknown): boolean =>
  isRecord(error) && isRecord(error.value) && isRecord(error.value.usage) && !error.value.choices;

export function createModelChooser(keys: ProviderKeys, local: LocalModel | undefined): ModelChooser {
  let localName = local?.model;

  async function localModelName(): Promise<string | undefined> {
    if (!local) return undefined;
    localName ??= await firstListedModel(local);
    return localName;
  }

  const usableProviders = (userId: string, settings: UserSettings | null) =>
    keys.providers(userId).filter((provider) => settings?.[OWN_KEYS[provider].setting]);

  return {
    localModelName,
    usableProviders,
    async choose(userId, { model, reasoningEffort, effortPreset }, settings) {
      if (local) {
        const name = (await localModelName()) ?? "";
        const { createOpenAICompatible } = await import("@ai-sdk/openai-compatible");
        const { wrapLanguageModel } = await import("ai");
        const { baseUrl: baseURL, apiKey } = local;
        const server = createOpenAICompatible({
          name: "local",
          baseURL,
          apiKey,
          fetch: askOwnServer(baseURL, name),
          // Some providers refuse to be asked for it. They also refuse what is too long, and don't cut it off.
          includeUsage: baseURL.startsWith("http:"),
        });
        return { model: wrapLanguageModel({ model: server(name), middleware: OWN_SERVER }), id: `local/${name}` };
      }
      const usable = usableProviders(userId, settings);
      if (usable.length === 0) throw noKey(keys.providers(userId));
      const choice = model
        ? { model: canonicalModelId(model), effort: reasoningEffort }
        : presetChoice(effortPreset, usable, settings);
      const provider = usable.find((each) => each === ownKeyProviderOf(choice.model));
      if (!provider) {
        const names = usable.map(nameOf).join(" or ");
        throw new Refusal(400, "BYOK_MODEL_NOT_FOUND", `Choose a model of ${names}.`);
      }
      const apiKey = await keys.read(userId, provider);
      if (!apiKey) throw noKey([]);
      return {
        model: await providerModel(provider, apiKey, choice.model.slice(choice.model.indexOf("/") + 1)),
        id: choice.model,
        effort: resolveModelEffort(choice.model, choice.effort),
      };
    },
  };
}

function noKey(switchedOff: readonly ProviderKeyProvider[]): Refusal {
  const text = switchedOff[0]
    ? `Switch on your ${nameOf(switchedOff[0])} key in Settings, Models.`
    : "Enter a key in Settings, Models.";
  return new Refusal(400, "BYOK_AUTH_FAILED", text);
}

/** Only the provider that is asked is loaded. */
async function providerModel(provider: ProviderKeyProvider, apiKey: string, name: string): Promise<LanguageModel> {
  switch (provider) {
    case "openai": {
      const [{ createOpenAI }, { wrapLanguageModel }] = [await import("@ai-sdk/openai"), await import("ai")];
      return wrapLanguageModel({ model: createOpenAI({ apiKey })(name), middleware: ANY_OPENAI_ACCOUNT });
    }
    case "anthropic":
      return (await import("@ai-sdk/anthropic")).createAnthropic({ apiKey })(name.replaceAll(".", "-"));
    case "google": {
      const [{ createGoogleGenerativeAI }, { wrapLanguageModel }] = [
        await import("@ai-sdk/google"),
        await import("ai"),
      ];
      return wrapLanguageModel({ model: createGoogleGenerativeAI({ apiKey })(name), middleware: SOUNDS_THAT_FIT });
    }
  }
}

/** Many servers are known by an address without the "/v1", at which they answer as if they had no model. */
const WHOLE_ADDRESS = "such as http://127.0.0.1:8080/v1.";

/** The key and the model of the user's own server stand in no settings, which is where a refusal would send them. */
const askOwnServer =
  (baseUrl: string, model?: string): typeof fetch =>
  async (...request) => {
    const answer = await patientFetch(...request);
    const { status } = answer;
    // The chat shows texts of up to 200 characters, and names can be long.
    const reason =
      status === 401 || status === 403
        ? `The model's server at ${baseUrl} refused the key. Start the studio with the right one in RAVO_MODEL_API_KEY.`
        : status === 404 && model
          ? `${baseUrl} has no model “${model}”. Start again with another RAVO_MODEL, or with the whole address, ${WHOLE_ADDRESS}`
          : status === 400 && model && NO_TOOLS.test(await answer.clone().text())
            ? `“${model}” can't use the studio's tools. Start the studio with another model in RAVO_MODEL.`
            : null;
    if (reason) throw new Refusal(400, "MODEL_UNREACHABLE", reason);
    return answer;
  };

async function firstListedModel({ baseUrl, apiKey }: LocalModel): Promise<string> {
  try {
    const answer = await askOwnServer(baseUrl)(`${baseUrl.replace(/\/+$/, "")}/models`, {
      headers: apiKey ? { Authorization: `Bearer ${apiKey}` } : {},
      signal: AbortSignal.timeout(10_000),
    });
    const { data } = (await answer.json()) as { data: { id: string }[] };
    // Those only make texts comparable.
    return (data.find(({ id }) => !/embed/i.test(id)) ?? data[0]).id;
  } catch (error) {
    if (error instanceof Refusal) throw error;
    const remedy = `Check that its server runs and has a model, and that this is its whole address, ${WHOLE_ADDRESS}`;
    throw new Refusal(400, "MODEL_UNREACHABLE", `No model answers at ${baseUrl}. ${remedy}`);
  }
}
