/*
 * Tests what parseUserPresetEnvelope accepts, what it changes on the way, and which error it gives
 * for each kind of bad input. Each refused case starts from a valid envelope and overrides a few
 * fields, so the overridden fields alone cause the error. The helpers for names and revisions are
 * tested at their limits.
 */
import { expect, test } from "vitest";
import { LEGACY_SYNTH_PATCH_VERSION } from "../synth/model/synthPatch.ts";
import { embedded, envelope, hashA, patchPlaying, projectAsset } from "./testing/userPresets.ts";
import { nextUserPresetRevision, normalizeUserPresetName, parseUserPresetEnvelope } from "./userPresetEnvelope.ts";

test("an envelope comes back with its name trimmed and its patch in the current version", () => {
  // 2097152 bytes is the size limit for an embedded sample, and a length equal to it must pass.
  const preset = envelope({ payload: { patch: patchPlaying(embedded(hashA, 2097152)) } });
  const stored = {
    ...preset,
    name: " Mine ",
    payload: { patch: { ...preset.payload.patch, version: LEGACY_SYNTH_PATCH_VERSION } },
  };
  expect(parseUserPresetEnvelope(stored)).toStrictEqual(preset);
  const { category, lineage, ...plain } = preset;
  // toStrictEqual also tells a missing key from one set to undefined, so the optional fields must
  // be absent from the result. An empty lineage, in contrast, has to survive as an empty object.
  expect(parseUserPresetEnvelope(plain)).toStrictEqual(plain);
  expect(parseUserPresetEnvelope({ ...plain, lineage: {} })).toStrictEqual({ ...plain, lineage: {} });
});

const schema = expect.any(String);

// Several rows break two rules at once to pin the order of the checks. A name of 81 characters is
// reported before the device, the device before the version, the version before the category, and
// an unknown lineage id before the missing patch.
test.each<[string, string, Record<string, unknown>]>([
  ["UNSUPPORTED_SCHEMA", schema, { name: "x".repeat(81), deviceKind: "sampler" }],
  ["UNSUPPORTED_SCHEMA", schema, { revision: "01" }],
  ["UNSUPPORTED_SCHEMA", schema, { schemaVersion: 1.5 }],
  ["UNSUPPORTED_SCHEMA", schema, { updatedAt: "2025-03-01T12:00:00+01:00" }],
  ["UNSUPPORTED_SCHEMA", schema, { lineage: { factoryPresetId: "" } }],
  ["UNSUPPORTED_SCHEMA", schema, { color: "red" }],
  ["UNSUPPORTED_DEVICE", "Unsupported user preset device kind: sampler", { deviceKind: "sampler", schemaVersion: 2 }],
  ["UNSUPPORTED_SCHEMA", "Unsupported user preset schema version: 2", { schemaVersion: 2, category: "Keys" }],
  ["UNSUPPORTED_CATEGORY", "Unsupported user preset category: Keys", { category: "Keys", lineage: undefined }],
  ["UNSUPPORTED_SCHEMA", "Unknown factory lineage id: x", { lineage: { factoryPresetId: "x" }, payload: {} }],
  ["INVALID_PATCH", "User presets require a complete canonical Synth patch.", { payload: {} }],
  [
    "PROJECT_ASSET_UNSUPPORTED",
    "Library presets store copied sample bytes as embedded refs, not project assets.",
    { payload: { patch: patchPlaying(projectAsset(hashA)) } },
  ],
])("refused: %s, %s", (code, message, changes) => {
  expect(() => parseUserPresetEnvelope({ ...envelope(), ...changes })).toThrow(
    expect.objectContaining({ name: "UserPresetError", code, message }),
  );
});

test("names and revisions", () => {
  // The input has 82 characters with its spaces, so it passes only if trimming comes before the
  // length check.
  expect(normalizeUserPresetName(` ${"x".repeat(80)} `)).toBe("x".repeat(80));
  for (const name of ["  ", "x".repeat(81)]) {
    expect(() => normalizeUserPresetName(name)).toThrow("User preset name must be 1–80 characters.");
  }
  expect(nextUserPresetRevision("9")).toBe("10");
  // Number() would read "01", "+1" and "1e3" as whole numbers, so these need the pattern to refuse
  // them. 9007199254740992 fits the pattern but is 2^53, one more than the largest safe integer.
  for (const revision of ["0", "01", "1.5", "+1", "1e3", "x", "9007199254740992"]) {
    expect(() => nextUserPresetRevision(revision)).toThrow(`Invalid user preset revision: ${revision}`);
  }
});
