/*
 * Runs the flags' slice in a bound store, with a spied service, a storage in memory and a faked
 * clock. The tests follow one value, "clips-view", through its three sources: what was stored for
 * the user, what the service answers and what is forced on.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createAgentApiService } from "../api/agentApiServiceHolder.ts";
import { memoryStorage } from "../appState/testing/memoryStorage.ts";
import { composeStoreSlices } from "../store/composeStoreSlices.ts";
import { parseFeatureFlagOverrides } from "./featureFlagOverrides.ts";
import { featureFlagsSlice, featureFlagsState, isFeatureFlagEnabled } from "./featureFlagsSlice.ts";

/**
 * The slice gets its service from the same holder, so spying on this object reaches its requests.
 */
const service = createAgentApiService("http://service.invalid", () => null);
const answer = (on: boolean) => ({ flags: { "clips-view": on } });
const stored = "ravo.featureFlags:ann";
let close: () => void;
let storage: ReturnType<typeof memoryStorage>;

beforeEach(() => {
  // Date.now is faked too, so the minute between two requests passes only when a test advances it.
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockReturnValue();
  // Bob's entry is valid JSON but a list, which has to count as nothing stored.
  storage = memoryStorage({ [stored]: '{"clips-view":true,"old":true}', "ravo.featureFlags:bob": "[true]" });
  vi.stubGlobal("localStorage", storage);
  close = composeStoreSlices(featureFlagsSlice).bind();
});
afterEach(() => {
  close();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const isOn = () => isFeatureFlagEnabled("clips-view");

it("shows what was last known of a user until the service answers, at most once a minute", async () => {
  const { setFeatureFlagsUser, refreshFeatureFlags } = featureFlagsState.getState();
  const ask = vi.spyOn(service, "getFeatureFlags").mockRejectedValueOnce(new Error("offline"));
  ask.mockResolvedValue(answer(false));
  // Nobody is signed in yet, so this asks nothing and the prepared failure is left for Ann's first
  // request.
  await refreshFeatureFlags();
  setFeatureFlagsUser("bob");
  expect(isOn()).toBe(false);
  setFeatureFlagsUser("ann");
  expect(isOn()).toBe(true);
  await refreshFeatureFlags();
  expect(isOn()).toBe(true);
  // The failure has reset the time of the last fetch, so this asks again without any wait.
  await refreshFeatureFlags();
  // The answer replaces the whole entry, so "old" is gone from it.
  expect([isOn(), storage.getItem(stored)]).toEqual([false, '{"clips-view":false}']);
  // 59,000 ms is below the limit of 60,000 and asks nothing; the further 1,000 reach it exactly,
  // which is enough.
  vi.advanceTimersByTime(59_000);
  await refreshFeatureFlags();
  expect(ask).toHaveBeenCalledTimes(2);
  vi.advanceTimersByTime(1_000);
  await refreshFeatureFlags();
  expect(ask).toHaveBeenCalledTimes(3);
});

it("drops an answer for a user who has gone", async () => {
  const { setFeatureFlagsUser, refreshFeatureFlags } = featureFlagsState.getState();
  const late = Promise.withResolvers<ReturnType<typeof answer>>();
  vi.spyOn(service, "getFeatureFlags").mockReturnValueOnce(late.promise);
  setFeatureFlagsUser("bob");
  const refreshed = refreshFeatureFlags();
  // The change of user raises the generation, so Bob's answer is dropped before it is stored or
  // shown.
  setFeatureFlagsUser("carl");
  late.resolve(answer(true));
  await refreshed;
  expect([isOn(), storage.getItem("ravo.featureFlags:carl")]).toEqual([false, null]);
});

it("keeps on what a developer forces on, whoever is signed in", async () => {
  const forced = parseFeatureFlagOverrides("clips-view, nothing ,, clips-view ");
  expect(forced).toEqual(["clips-view"]);
  expect(vi.mocked(console.warn).mock.calls).toEqual([
    ["[FeatureFlags] RAVO_FEATURE_FLAGS names an unknown flag, ignored: nothing"],
  ]);
  featureFlagsState.getState().forceFeatureFlags(forced);
  expect(isOn()).toBe(true);
  // The service says off, but forced names are laid over its answer at each publishing.
  vi.spyOn(service, "getFeatureFlags").mockResolvedValue(answer(false));
  featureFlagsState.getState().setFeatureFlagsUser("ann");
  await featureFlagsState.getState().refreshFeatureFlags();
  expect(isOn()).toBe(true);
});
