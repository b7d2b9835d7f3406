/*
 * Checks how a requested effort is resolved against the model table, and that the table's specs
 * are consistent.
 */
import { describe, expect, it } from "vitest";
import type { EffortLevel } from "./effortLevels.ts";
import {
  canonicalModelId,
  getModelEffortSpec,
  MODEL_EFFORT,
  modelAcceptsAudioInput,
  resolveModelEffort,
} from "./modelEffort.ts";

describe("model effort", () => {
  // The first row goes through an alias: gpt-5.2 is read as gpt-5.4, which accepts only "low", so
  // "high" becomes "low". Undefined results come from a spec without a default or from no spec at
  // all.
  it.each<[string, EffortLevel | undefined, EffortLevel | undefined]>([
    ["openai/gpt-5.2", "high", "low"],
    ["google/gemini-4-argon", "xhigh", "high"],
    ["moonshotai/kimi-k3", "medium", "max"],
    ["anthropic/claude-fable-5.1", "max", "max"],
    ["anthropic/claude-fable-5.1", "minimal", undefined],
    ["anthropic/claude-fable-5.1", undefined, undefined],
    ["anthropic/claude-opus-5.5", undefined, "medium"],
    ["google/gemini-3.7-flash", "high", undefined],
    ["unheard/of", "high", undefined],
    ["constructor", "high", undefined],
  ])("%s asked for %s runs at %s", (model, requested, effective) => {
    expect(resolveModelEffort(model, requested)).toBe(effective);
  });

  it("gives every model a default that it accepts, or leaves it to the provider", () => {
    const specs = Object.values(MODEL_EFFORT);
    // 17 offered models and 4 legacy ones have a spec; adding or removing one means changing this
    // number.
    expect(specs).toHaveLength(21);
    expect(specs.filter((spec) => !spec.default)).toEqual([getModelEffortSpec("anthropic/claude-fable-5.1")]);
    expect(specs.every((spec) => !spec.default || spec.levels.includes(spec.default))).toBe(true);
    // The two that take the whole of `EFFORT_LEVELS`; `FULL_RANGE` starts at "low".
    expect(specs.filter(({ levels }) => levels.includes("minimal"))).toHaveLength(2);
  });

  it("knows which models listen, and reads inherited names as unknown models", () => {
    expect(modelAcceptsAudioInput("google/gemini-3.7-flash")).toBe(true);
    expect(modelAcceptsAudioInput("openai/gpt-6.1-sol")).toBe(false);
    expect(canonicalModelId("constructor")).toBe("constructor");
  });
});
