/*
 * Covers both directions of the preset tool: which inputs are accepted, and what a result may
 * reveal. The second half runs stored presets through the summary and then tries the key check on
 * results with something extra inside.
 */
import { describe, expect, it } from "vitest";
import { editUserPresetInputSchema } from "./userPresetEdits.ts";
import { assertUserPresetResultKeys, toUserPresetSummary } from "./userPresetResult.ts";

const id = "0B8FF7A2-1C1D-4E1F-A211-0B8FF7A20000";

describe("edit_user_preset", () => {
  it.each([
    { op: "list" },
    { op: "save", trackId: "t1", name: "x".repeat(80), category: "fx" },
    { op: "overwrite", id, trackId: "t1" },
    { op: "rename", id, name: "Glass" },
    { op: "duplicate", id },
    { op: "delete", id },
  ])("accepts %j", (input) => {
    expect(editUserPresetInputSchema.parse(input)).toEqual(input);
  });

  it("trims names before it measures them", () => {
    // The name sent is 82 characters long with its blanks and fits the limit of 80 only once
    // trimmed.
    const name = "x".repeat(80);
    expect(editUserPresetInputSchema.parse({ op: "rename", id, name: ` ${name} ` })).toMatchObject({ name });
  });

  // Each row breaks one rule, and the path shows which field was blamed. The 41 emoji take 82
  // UTF-16 units, over the limit of 80. Replacing "-4" changes the version digit of the UUID from
  // 4 to 1.
  it.each([
    [{ op: "list", id }, []],
    [{ op: "rename", id, name: "   " }, ["name"]],
    [{ op: "rename", id, name: "x".repeat(81) }, ["name"]],
    [{ op: "rename", id, name: "🎹".repeat(41) }, ["name"]],
    [{ op: "delete", id: id.replace("-4", "-1") }, ["id"]],
    [{ op: "delete", id: "factory-bass" }, ["id"]],
    [{ op: "save", trackId: "t1", name: "Kit", category: "drums" }, ["category"]],
  ])("refuses %j", (input, path) => {
    expect(editUserPresetInputSchema.safeParse(input).error?.issues.map((issue) => issue.path)).toEqual([path]);
  });
});

describe("a preset that leaves the library", () => {
  // The name equals a key that must not leave the library, which shows that the check looks at
  // keys and not at values.
  const preset = { id, name: "payload", deviceKind: "synth", schemaVersion: 1 } as const;

  it("shows its summary alone", () => {
    const stored = { ...preset, revision: "1", payload: { patch: {} } };
    // `toStrictEqual` tells a missing key from an undefined one, so `category` has to be absent
    // here.
    expect(toUserPresetSummary(stored)).toStrictEqual(preset);
    expect(toUserPresetSummary({ ...stored, category: "" as "fx" })).toStrictEqual(preset);
    expect(toUserPresetSummary({ ...stored, category: "fx" })).toStrictEqual({ ...preset, category: "fx" });
  });

  it("is held back when any part of it says more", () => {
    expect(() => assertUserPresetResultKeys({ op: "list", presets: [preset, preset] })).not.toThrow();
    // The second case hides an unknown key under a known one, so only recursion finds it.
    // `JSON.parse` makes `__proto__` an own key; an object literal would set the prototype, and
    // `Object.keys` would see nothing.
    for (const more of [{ revision: "1" }, { category: { path: "/" } }, JSON.parse('{"__proto__": 1}')]) {
      expect(() => assertUserPresetResultKeys({ op: "list", presets: [preset, more] })).toThrow(
        new Error("User preset result leaked library internals."),
      );
    }
  });
});
