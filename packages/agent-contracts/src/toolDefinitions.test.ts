/*
 * Guards the tool catalogue as a whole: its names and order, how many tools have each strategy,
 * write scope and card, and which other tools the descriptions mention. A property test then turns
 * each tool's JSON schema into random inputs and feeds them to the tool's full input schema. It
 * fails when a model could follow the schema it was shown and still be refused for anything but a
 * custom rule. The generator at the end of the code translates JSON schema into fast-check
 * arbitraries for that test.
 */
import * as fc from "fast-check";
import { describe, expect, it } from "vitest";
import { z } from "zod";
import { getToolDefinition, isTurnEndingTool, TOOL_DEFINITIONS } from "./toolDefinitions.ts";
import { type AgentToolFeatures, resolveToolStrategy, type ToolDefinition, toolWritesDurableState } from "./toolKit.ts";
import { isRetiredToolName, isToolName, TOOL, TOOL_NAMES, type ToolName } from "./toolNames.ts";

const definitions: ToolDefinition[] = Object.values(TOOL_DEFINITIONS);
const count = (test: (definition: ToolDefinition) => boolean) => definitions.filter(test).length;

describe("the tool catalogue", () => {
  it("lists every definition once, by its order, under its own name", () => {
    expect(definitions.toSorted((a, b) => a.order - b.order).map(({ name }) => name)).toEqual([...TOOL_NAMES]);
    // Distinct orders matter because with a tie the sort above would fall back on the order of the
    // object's keys.
    expect(new Set(definitions.map(({ order }) => order)).size).toBe(27);
    expect(Object.entries(TOOL_DEFINITIONS).every(([name, { name: own }]) => name === own)).toBe(true);
    expect(TOOL.edit_device).toBe("edit_device");
  });

  it("has the strategies, scopes and cards that the registry relies on", () => {
    // The four counts add up to 26 of 27 tools. The one left over is edit_device, whose strategy
    // is a record by variant and so equals none of these strings.
    expect(count(({ strategy }) => strategy === "unqueued")).toBe(14);
    expect(count(({ strategy }) => strategy === "queued")).toBe(8);
    expect(count(({ strategy }) => strategy === "prepare-then-queue")).toBe(2);
    expect(count(({ strategy }) => strategy === "user-mediated")).toBe(2);
    // Durable means project or library. Together with the 14 that write nothing this makes 26,
    // which leaves one tool with the ephemeral scope.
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
    // A strategy given as a plain string applies to every call, so the variant's kind is not
    // looked at.
    expect(resolveToolStrategy(inspect_project, { kind: "anything", input: {} })).toBe("unqueued");
    expect(() => resolveToolStrategy(edit_device, { kind: "default", input: {} })).toThrow(
      "edit_device has no strategy for variant default",
    );
    // Every plain object inherits "constructor", so a bare lookup would find a function here; the
    // own-key check makes it throw like any other unknown variant.
    expect(() => resolveToolStrategy(edit_device, { kind: "constructor", input: {} })).toThrow("no strategy");
  });

  it("knows its names from retired and inherited ones", () => {
    expect(isToolName("read_clip")).toBe(false);
    expect(isRetiredToolName("read_clip")).toBe(true);
    expect(isToolName(7)).toBe(false);
    // The name is looked up in a set before the object is indexed, so an inherited property is not
    // mistaken for a tool.
    expect(getToolDefinition("constructor")).toBeUndefined();
  });
});

const everything: AgentToolFeatures = {
  soundGenerationEnabled: true,
  audioTrackSoundGenerationEnabled: true,
  chatAttachments: true,
  audioAttachments: true,
};
const nothing: AgentToolFeatures = {
  soundGenerationEnabled: false,
  audioTrackSoundGenerationEnabled: false,
  chatAttachments: false,
  audioAttachments: false,
};

describe("a description", () => {
  // Descriptions that depend on features are rendered with all of them on.
  const textOf = ({ description }: ToolDefinition) =>
    typeof description === "string" ? description : description(everything);

  it.each<[ToolName, ToolName[]]>([
    ["edit_device", ["inspect_device", "edit_user_preset"]],
    ["edit_effect_chain", ["inspect_effect_chain", "edit_automation"]],
    ["edit_automation", ["inspect_automation", "edit_tracks"]],
    ["edit_user_preset", ["edit_device"]],
    ["generate_audio", ["inspect_tracks", "edit_tracks", "generate_audio", "edit_device"]],
  ])("of %s points to the right tools", (name, named) => {
    const text = textOf(TOOL_DEFINITIONS[name]);
    // An underscore counts as a word character, so a name does not match inside a longer one
    // joined by underscores. The result follows the order of TOOL_NAMES, not the order of mention,
    // and the expected lists must do the same.
    expect(TOOL_NAMES.filter((tool) => new RegExp(`\\b${tool}\\b`).test(text))).toEqual(named);
  });

  it("sends no model to retarget an automation lane, which no operation does", () => {
    const text = textOf(TOOL_DEFINITIONS.edit_automation);
    expect(text).not.toMatch(/retarget/i);
    expect(text).toContain("target in create_lane");
  });
});

describe("the JSON schema that a model sees lets through only what", () => {
  it.each(definitions)("$name refuses for no more than its rules across fields", async (tool) => {
    // Both extremes of the feature switches are tried, and the optional call skips tools without a
    // schema of their own for the model.
    for (const schema of [tool.inputSchema, tool.modelInputSchema?.(everything), tool.modelInputSchema?.(nothing)]) {
      if (!schema) continue;
      // The input side describes what a caller may send, before any defaults or transforms are
      // applied.
      const inputs = valuesOf(z.toJSONSchema(schema, { io: "input" }));
      await fc.assert(
        fc.property(inputs, (input) => {
          // Whichever schema produced the value, the full one judges it, so a model schema may be
          // narrower but not wider.
          const issues = tool.inputSchema.safeParse(input).error?.issues ?? [];
          expect(issues.filter(({ code }) => code !== "custom")).toEqual([]);
        }),
      );
    }
  });
});

type JsonSchema = z.core.JSONSchema.BaseSchema;

/** Values that a JSON schema lets through, with keys that nobody listed where it allows them. */
function valuesOf(schema: JsonSchema): fc.Arbitrary<unknown> {
  // An empty schema allows any value, and one fixed string stands in for them all.
  if (Object.keys(schema).length === 0) return fc.constant("anything");
  const choices = schema.anyOf ?? schema.oneOf;
  if (choices) return fc.oneof(...choices.map(valuesOf));
  // Tests for the key itself, so a constant of null or false is honoured too.
  if ("const" in schema) return fc.constant(schema.const);
  if (schema.enum) return fc.constantFrom(...schema.enum);
  // A list of types becomes one generator per type, each keeping the other limits of the schema.
  if (Array.isArray(schema.type)) return fc.oneof(...schema.type.map((type) => valuesOf({ ...schema, type })));
  switch (schema.type) {
    case "null":
      return fc.constant(null);
    case "boolean":
      return fc.boolean();
    case "integer":
      // Clamps both ends to a billion either way: a minimum of 0 without a maximum gives 0 to 1e9.
      return fc.integer({ min: Math.max(schema.minimum ?? -1e9, -1e9), max: Math.min(schema.maximum ?? 1e9, 1e9) });
    case "number": {
      const above = schema.exclusiveMinimum as number | undefined;
      const below = schema.exclusiveMaximum as number | undefined;
      // An exclusive limit takes precedence and is passed with its excluded flag, so "greater than
      // 0" never yields 0 itself. NaN is ruled out because JSON cannot carry it.
      return fc.double({
        min: above ?? schema.minimum ?? -1e9,
        max: below ?? schema.maximum ?? 1e9,
        minExcluded: above !== undefined,
        maxExcluded: below !== undefined,
        noNaN: true,
      });
    }
    case "string": {
      const { minLength = 0, maxLength, pattern } = schema;
      // The alphabet has no whitespace, so any string of at least one character also passes checks
      // for blank text.
      if (!pattern) return fc.string({ unit: fc.constantFrom("a", "Z", "7"), minLength, maxLength });
      // Without a maximum the length is compared with itself, which always holds.
      const fits = ({ length }: string) => length >= minLength && length <= (maxLength ?? length);
      return fc.stringMatching(new RegExp(pattern)).filter(fits);
    }
    case "array":
      return fc.array(valuesOf(schema.items as JsonSchema), { minLength: schema.minItems, maxLength: schema.maxItems });
    case "object": {
      const fields: Record<string, fc.Arbitrary<unknown>> = {};
      for (const [key, field] of Object.entries(schema.properties ?? {})) fields[key] = valuesOf(field as JsonSchema);
      // Absent means that extra keys are allowed, so it becomes the empty schema. False is not an
      // object and adds no key below. Schemas that restrict their key names are skipped, as
      // "unlisted" might not fit them.
      const unlisted = schema.additionalProperties ?? {};
      if (typeof unlisted === "object" && !schema.propertyNames) fields.unlisted = valuesOf(unlisted);
      // Keys that are not required are left out of some records, so missing optional fields get
      // tested as well.
      return fc.record(fields, { requiredKeys: schema.required ?? [] });
    }
    // Fails loudly on a type it cannot generate, so that no part of a schema goes untested
    // unnoticed.
    default:
      throw new Error(`No values for ${JSON.stringify(schema)}`);
  }
}
