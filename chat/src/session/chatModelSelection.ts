import { type EffortLevel, getModelEffortSpec, resolveModelEffort } from "@corvane/agent-contracts";
import type { AgentPresetId } from "@corvane/api-contracts";
import { type ModelPreset, resolveSelectedChatModel, type UserModelPresets } from "@corvane/page/models";
import type { UserSettings } from "@corvane/page/settings";
import type { ModelRequestFields } from "./modelRequest.ts";
import { supportedReasoningLevel } from "./modelRequest.ts";

/** Shown as long as the service hasn't said which model answers. */
const DEFAULT_CHAT_MODEL = "anthropic/claude-opus-5.5";

/** Which model answers, as the composer shows it and as a request asks for it. */
export interface ChatModelSelection {
  /** The user's own model, one of the presets by the user's choice, or what the service takes by itself. */
  readonly mode: "custom" | "preset" | "default";
  readonly preset?: AgentPresetId;
  readonly presets: readonly ModelPreset[];
  readonly defaultPreset?: AgentPresetId;
  readonly model: string;
  /** Missing while only the service knows it. */
  readonly resolvedModel?: string;
  readonly effort?: EffortLevel;
  readonly requestFields: ModelRequestFields;
}

export type ModelSettings = Pick<UserSettings, "selected_model" | "agent_effort_level" | "agent_effort_preset">;

interface ModelSelectionSource extends Partial<UserModelPresets> {
  readonly settings: ModelSettings;
}

export function resolveChatModelSelection({
  settings,
  presets: known = null,
  presetsUnavailable = false,
}: ModelSelectionSource): ChatModelSelection {
  const { presets = [], defaultPreset } = known ?? {};
  const offered = { presets, ...(defaultPreset && { defaultPreset }) };
  const own = hasOwnServer(presets) ? undefined : resolveSelectedChatModel(settings.selected_model);
  if (own) {
    return { mode: "custom", ...offered, ...ownModel(own, settings.agent_effort_level ?? undefined) };
  }

  const wanted = settings.agent_effort_preset;
  const chosen = presets.find(({ id, available }) => wanted && id === wanted && available);
  const preset = chosen ?? presets.find(({ id }) => id && id === defaultPreset);
  if (preset?.id) {
    const { id, model } = preset;
    return {
      mode: chosen ? "preset" : "default",
      preset: id,
      ...offered,
      model,
      resolvedModel: model,
      ...effortOf(model, preset.effort as EffortLevel | undefined),
      requestFields: { effortPreset: id },
    };
  }
  const fallback = { model: DEFAULT_CHAT_MODEL, ...effortOf(DEFAULT_CHAT_MODEL) };
  return !known && !presetsUnavailable && wanted
    ? { mode: "preset", preset: wanted, presets: [], ...fallback, requestFields: { effortPreset: wanted } }
    : { mode: "default", ...offered, ...fallback, requestFields: {} };
}

/** The user's own server has the one model that answers, whichever is asked for. */
export const hasOwnServer = (presets: readonly ModelPreset[]): boolean =>
  presets.some(({ model }) => model.startsWith("local/"));

/** The model's own level needs no word. */
function ownModel(model: string, level: EffortLevel | undefined) {
  const asked = supportedReasoningLevel(model, level);
  const isOther = asked && asked !== getModelEffortSpec(model)?.default;
  return {
    model,
    resolvedModel: model,
    ...effortOf(model, asked),
    requestFields: { model, ...(isOther && { reasoningEffort: asked }) },
  };
}

function effortOf(model: string, level?: EffortLevel): { readonly effort?: EffortLevel } {
  const effort = resolveModelEffort(model, level);
  return effort ? { effort } : {};
}
