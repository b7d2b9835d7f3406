/*
 * Checks the model lists, the preset overrides and the fetching of presets against the real
 * contract tables, with only the service's answers mocked. The first three tests call pure
 * functions and compare whole results, using toBe where the very same object must come back. The
 * last group binds the slice, signs a user in, and then steers the order of answers, failures and
 * changes of user. Its tests share one store and one service, so the hooks around them must unbind
 * the slice and restore timers and mocks.
 */
import { findModelProvider, MODEL_EFFORT } from "@corvane/agent-contracts";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { AgentApiError } from "../api/agentApiError.ts";
import { createAgentApiService } from "../api/agentApiServiceHolder.ts";
import { setAuthenticatedUserId } from "../session/authenticatedUser.ts";
import { composeStoreSlices } from "../store/composeStoreSlices.ts";
import {
  CHAT_MODEL_OPTIONS,
  DEFAULT_CHAT_MODELS,
  LEGACY_CHAT_MODEL_IDS,
  resolveDefaultChatModels,
  resolveSelectedChatModel,
} from "./chatModels.ts";
import { MODEL_DESCRIPTIONS } from "./modelDescriptions.ts";
import { type ModelPresets, modelPresetsSlice, modelPresetsStore, readModelPresetsState } from "./modelPresetsSlice.ts";
import { effectivePresetChoice, withoutPresetOverride, withPresetEffort, withPresetModel } from "./presetOverrides.ts";

// These counts change with the contract package's tables, so adding or retiring a model means
// adjusting them here.
it("knows each model once, with its provider, description and effort", () => {
  const offered = CHAT_MODEL_OPTIONS.map(({ value }) => value);
  const all = [...offered, ...LEGACY_CHAT_MODEL_IDS];
  // Of the 61 distinct ids 17 are offered, which leaves 44 that are known only as legacy models.
  expect([offered.length, new Set(all).size]).toEqual([17, 61]);
  expect(all.filter((id) => !findModelProvider(id))).toEqual([]);
  // The one model without a description explains why the next count is 60 and not 61.
  expect(all.filter((id) => !MODEL_DESCRIPTIONS[id])).toEqual(["xai/grok-4.1-fast-reasoning"]);
  expect(Object.keys(MODEL_DESCRIPTIONS)).toHaveLength(60);
  expect(Object.keys(MODEL_EFFORT).filter((id) => !all.includes(id))).toEqual([]);
});

it("chooses only models that can be used", () => {
  for (const setting of [null, [], ["openai/unknown"]]) {
    expect(resolveDefaultChatModels(setting)).toEqual(DEFAULT_CHAT_MODELS);
  }
  // The repeated id is folded into one, and the last is dropped because the menus don't offer it.
  const setting = ["openai/gpt-6-luna", "openai/gpt-6-luna", "zai/glm-5"];
  expect(resolveDefaultChatModels(setting)).toEqual(["openai/gpt-6-luna"]);
  // A legacy id is replaced by its canonical one. The empty string and null are turned away before
  // they are looked up.
  expect(["openai/gpt-5.2", "openai/unknown", "", null].map(resolveSelectedChatModel)).toEqual([
    "openai/gpt-5.4",
    undefined,
    undefined,
    undefined,
  ]);
});

it("changes a preset's model and effort, and nothing when there is nothing to change", () => {
  const low = withPresetEffort(null, "quick", "openai/gpt-6-luna", "low");
  expect(low).toEqual({ quick: { model: "openai/gpt-6-luna", effort: "low" } });
  // Low is carried over because the new model accepts it too; medium, below, is not.
  expect(withPresetModel(low, "quick", "zai/glm-5.3")).toEqual({ quick: { model: "zai/glm-5.3", effort: "low" } });
  const medium = withPresetEffort(low, "quick", "openai/gpt-6-luna", "medium");
  expect(withPresetModel(medium, "quick", "zai/glm-5.3")).toEqual({ quick: { model: "zai/glm-5.3" } });
  // A model that isn't offered leaves the map untouched, so the same object comes back.
  expect(withPresetModel(low, "quick", "zai/glm-5")).toBe(low);
  // Max is this model's default, and a default is not written into the override.
  expect(withPresetEffort(low, "quick", "zai/glm-5.3", "max")).toEqual({ quick: { model: "zai/glm-5.3" } });
  expect(withoutPresetOverride(low, "deep")).toBe(low);
  expect(withoutPresetOverride(low, "quick")).toBeNull();
  const preset = { model: "zai/glm-5.3", effort: "low", defaultModel: "openai/gpt-6-luna" };
  // The preset's own low belongs to its own model and isn't used with defaultModel. No
  // defaultEffort is given, so the level comes from the model.
  expect(effectivePresetChoice(preset, undefined)).toEqual({ model: "openai/gpt-6-luna", effort: "xhigh" });
  expect(effectivePresetChoice(preset, low?.quick)).toEqual({ model: "openai/gpt-6-luna", effort: "low" });
});

describe("the presets of the service", () => {
  // The slice gets this service from the holder, so a spy on its method decides what a fetch
  // receives.
  const service = createAgentApiService("http://service.invalid", () => null);
  const presets: ModelPresets = { defaultPreset: "quick", presets: [] };
  const status = () => modelPresetsStore.getState().modelPresetsStatus;
  let close: () => void;
  beforeEach(() => {
    vi.spyOn(console, "warn").mockReturnValue();
    // Binding comes before the sign-in, so that the slice is already listening when the user
    // changes.
    close = composeStoreSlices(modelPresetsSlice).bind();
    setAuthenticatedUserId("ann");
  });
  afterEach(() => {
    // Closing voids the latest request, so a retry left over from one test can't reach into the
    // next.
    close();
    vi.useRealTimers();
    vi.restoreAllMocks();
  });

  it("stay when they can't be fetched again, and go when the service has none", async () => {
    const ask = vi.spyOn(service, "getModelPresets").mockResolvedValueOnce(presets);
    const { fetchModelPresets } = modelPresetsStore.getState();
    expect(await fetchModelPresets("ann")).toBe(presets);
    ask.mockRejectedValueOnce(new AgentApiError("", { status: 500 }));
    expect(await fetchModelPresets("ann")).toBeNull();
    expect([status(), readModelPresetsState()]).toEqual(["stale", { presets, presetsUnavailable: false }]);
    ask.mockRejectedValueOnce(new AgentApiError("", { status: 404 }));
    await fetchModelPresets("ann");
    expect(readModelPresetsState()).toEqual({ presets: null, presetsUnavailable: true });
  });

  it("are asked for until the service can be reached, for the same user", async () => {
    vi.useFakeTimers();
    const ask = vi.spyOn(service, "getModelPresets").mockRejectedValue(new TypeError("Failed to fetch"));
    await modelPresetsStore.getState().fetchModelPresets("ann");
    // The retry after five seconds still fails and plans another; the one at ten seconds gets the
    // answer.
    await vi.advanceTimersByTimeAsync(5000);
    ask.mockResolvedValue(presets);
    await vi.advanceTimersByTimeAsync(5000);
    expect([status(), readModelPresetsState().presets]).toEqual(["ready", presets]);

    ask.mockClear().mockRejectedValue(new TypeError("Failed to fetch"));
    await modelPresetsStore.getState().fetchModelPresets("ann");
    setAuthenticatedUserId("bob");
    // A minute would have room for twelve retries. The single call counted is the first fetch,
    // made before the user changed.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(ask).toHaveBeenCalledOnce();
  });

  it("are those of the latest request, and never another user's", async () => {
    // The slow answer belongs to the first request and arrives after the second has finished.
    const [slow, late] = [Promise.withResolvers<ModelPresets>(), Promise.withResolvers<ModelPresets>()];
    const ask = vi.spyOn(service, "getModelPresets").mockReturnValueOnce(slow.promise).mockResolvedValueOnce(presets);
    const { fetchModelPresets } = modelPresetsStore.getState();
    const overtaken = fetchModelPresets("ann");
    await fetchModelPresets("ann");
    // A copy, so that the toBe below can tell the overtaken answer from the one that was kept.
    slow.resolve({ ...presets });
    expect(await overtaken).toBeNull();
    expect(readModelPresetsState().presets).toBe(presets);

    ask.mockReturnValueOnce(late.promise);
    const forAnn = fetchModelPresets("ann");
    setAuthenticatedUserId("bob");
    // The presets go at the change of user itself, before the late answer has arrived.
    expect([status(), readModelPresetsState().presets]).toEqual(["idle", null]);
    late.resolve(presets);
    expect(await forAnn).toBeNull();
    expect(status()).toBe("idle");
  });
});
