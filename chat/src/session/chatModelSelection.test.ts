/*
 * Runs `resolveChatModelSelection` over a table of cases, each with a title, the settings that
 * differ from `NOTHING`, what is known of the presets, and the expected mode, resolved model and
 * request fields. The cases go through a model of the user's own, a preset and the fallbacks, so
 * they also fix which of these wins when several could answer.
 */
import { expect, it } from "vitest";
import { type ModelSettings, resolveChatModelSelection } from "./chatModelSelection.ts";

const preset = (id: "quick" | "deep", available = true) => {
  const model = id === "quick" ? "openai/gpt-5.4" : "anthropic/claude-opus-5.5";
  return { id, label: id, model, modelLabel: model, available, override: "none" as const };
};
/**
 * "deep" is listed but not available, so a wish for it ends at the default, "quick".
 */
const presets = { defaultPreset: "quick" as const, presets: [preset("quick"), preset("deep", false)] };
/**
 * The prefix "local/" is what marks a user's own server; with it, a selected model is passed over.
 */
const ownServer = { ...presets, presets: [{ ...preset("quick"), model: "local/llama" }] };
const NOTHING: ModelSettings = { selected_model: null, agent_effort_level: null, agent_effort_preset: null };

it.each([
  ["an older name", { selected_model: "openai/gpt-5.2" }, {}, "custom", "openai/gpt-5.4", { model: "openai/gpt-5.4" }],
  [
    "the model's own level",
    { selected_model: "anthropic/claude-opus-5.5", agent_effort_level: "medium" as const },
    ...([{}, "custom", "anthropic/claude-opus-5.5", { model: "anthropic/claude-opus-5.5" }] as const),
  ],
  [
    "another level",
    { selected_model: "anthropic/claude-opus-5.5", agent_effort_level: "high" as const },
    ...([{}, "custom", "anthropic/claude-opus-5.5"] as const),
    { model: "anthropic/claude-opus-5.5", reasoningEffort: "high" },
  ],
  [
    "a preset that can't be chosen",
    { agent_effort_preset: "deep" as const },
    ...([{ presets }, "default", "openai/gpt-5.4", { effortPreset: "quick" }] as const),
  ],
  [
    "presets that aren't known yet",
    { agent_effort_preset: "deep" as const },
    ...([{}, "preset", undefined, { effortPreset: "deep" }] as const),
  ],
  [
    "no presets",
    { agent_effort_preset: "deep" as const },
    ...([{ presetsUnavailable: true }, "default", undefined, {}] as const),
  ],
  [
    "another model than the user's own server has",
    { selected_model: "anthropic/claude-opus-5.5" },
    ...([{ presets: ownServer }, "default", "local/llama", { effortPreset: "quick" }] as const),
  ],
])("asks for the model that the user has chosen: %s", (_, settings, known, mode, resolvedModel, requestFields) => {
  const selection = resolveChatModelSelection({ settings: { ...NOTHING, ...settings }, ...known });
  expect(selection).toMatchObject({ mode, requestFields });
  // `toMatchObject` lets surplus fields through. This comparison doesn't, so a `reasoningEffort`
  // sent along with the model's own level would fail here.
  expect([selection.resolvedModel, selection.requestFields]).toEqual([resolvedModel, requestFields]);
});
