import { describe, expect, it } from "vitest";
import { getToolDefinition, isTurnEndingTool, TOOL_DEFINITIONS } from "./toolDefinitions.ts";
import { resolveToolStrategy, type ToolDefinition, toolWritesDurableState } from "./toolKit.ts";
import { isRetiredToolName, isToolName, TOOL, TOOL_NAMES } from "./toolNames.ts";

const definitions: ToolDefinition[] = Object.values(TOOL_DEFINITIONS);
const count = (test: (definition: ToolDefinition) => boolean) => definitions.filter(test).length;

describe("the tool catalogue", () => {
  it("lists every definition once, by its order, under its own name", () => {
    expect(definitions.toSorted((a, b) => a.order - b.order).map(({ name }) => name)).toEqual([...TOOL_NAMES]);
    expect(new Set(definitions.map(({ order }) => order)).size).toBe(27);
    expect(Object.entries(TOOL_DEFINITIONS).every(([name, { name: own }]) => name === own)).toBe(true);
    expect(TOOL.edit_device).toBe("edit_device");
  });

  it("has the strategies, scopes and cards that the registry relies on", () => {
    expect(count(({ strategy }) => strategy === "unqueued")).toBe(14);
    expect(count(({ strategy }) => strategy === "queued")).toBe(8);
    expect(count(({ strategy }) => strategy === "prepare-then-queue")).toBe(2);
    expect(count(({ strategy }) => strategy === "user-mediated")).toBe(2);
    expect(count(toolWritesDurableState)).toBe(12);
    expect(count(({ writes }) => writes === "none")).toBe(14);
    expect(count(({ card }) => card.kind === "inspect")).toBe(11);
    expect(count(({ card }) => card.kind === "mutation")).toBe(10);
    expect(TOOL_NAMES.filter(isTurnEndingTool)).toEqual(["suggest_follow_ups"]);
  });

  it("resolves a call's strategy by its variant", () => {
    const { edit_device, inspect_project } = TOOL_DEFINITIONS;
    expect(resolveToolStrategy(edit_device, { kind: "mutation", input: {} })).toBe("queued");
    expect(resolveToolStrategy(edit_device, { kind: "mutation-workflow", input: {} })).toBe("prepare-then-queue");
    expect(resolveToolStrategy(inspect_project, { kind: "anything", input: {} })).toBe("unqueued");
    expect(() => resolveToolStrategy(edit_device, { kind: "default", input: {} })).toThrow(
      "edit_device has no strategy for variant default",
    );
    expect(() => resolveToolStrategy(edit_device, { kind: "constructor", input: {} })).toThrow("no strategy");
  });

  it("knows its names from retired and inherited ones", () => {
    expect(isToolName("read_clip")).toBe(false);
    expect(isRetiredToolName("read_clip")).toBe(true);
    expect(isToolName(7)).toBe(false);
    expect(getToolDefinition("constructor")).toBeUndefined();
  });
});
