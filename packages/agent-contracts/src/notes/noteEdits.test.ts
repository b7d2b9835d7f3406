/*
 * Checks the input schemas of both note-editing tools against a valid clip address, varying one
 * part at a time. A helper flattens the issues of a failed parse into short strings, so each test
 * compares what was refused, where and in which order. The address tests go mostly through the
 * text-editing input, and the tests after them take the operations of each tool in turn.
 */
import { describe, expect, it } from "vitest";
import type { z } from "zod";
import { MIDI_MUTATION_FORBIDDEN_PUBLIC_INPUT_KEYS } from "./clipAddress.ts";
import { midiBeatRangeTargetSchema, transformMidiInputSchema } from "./midiTransforms.ts";
import { editRavoScriptInputSchema, editRavoScriptOperationSchema } from "./ravoScriptEdits.ts";

function issuesOf(schema: z.ZodType, input: unknown): string[] {
  // A successful parse has no `error`, so it gives an empty list, and `toEqual([])` means
  // accepted.
  const issues = schema.safeParse(input).error?.issues ?? [];
  // Custom issues share one code, so only their message tells them apart. Built-in ones are shown
  // by code, which keeps the library's wording out of the tests. An issue at the root has an empty
  // path and starts with a bare colon.
  return issues.map(({ code, path, message }) => `${path.join(".")}: ${code === "custom" ? message : code}`);
}

const address = { trackName: "Keys", clipName: "Verse", baseSnapshot: "token" };
const edit = (...operations: unknown[]) => issuesOf(editRavoScriptInputSchema, { ...address, operations });
const transform = (...operations: unknown[]) => issuesOf(transformMidiInputSchema, { ...address, operations });

const all = { kind: "all" };
const range = { kind: "beat_range", startBeat: 0, endBeat: 4, expectedNoteCount: 0 };

describe("the clip's address", () => {
  const operations = [{ op: "replace_all", text: "" }];
  const withAddress = (fields: object) => issuesOf(editRavoScriptInputSchema, { ...address, ...fields, operations });

  it("keeps names as they are, and counts UTF-16 code units", () => {
    // 254 letters and two blanks make 256 units, exactly the limit. Getting the same input back
    // proves that the blanks were neither trimmed nor left out of the count.
    const input = { ...address, trackName: ` ${"x".repeat(254)} `, baseSnapshot: "t".repeat(8192), operations };
    expect(editRavoScriptInputSchema.parse(input)).toEqual(input);
    // The emoji takes two UTF-16 units: 128 of them make 256 and pass, 129 make 258 and fail.
    // Counting code points would let both through.
    expect(withAddress({ trackName: "🎹".repeat(128) })).toEqual([]);
    expect(withAddress({ trackName: "🎹".repeat(129) })).toEqual(["trackName: too_big"]);
    expect(withAddress({ clipName: "   " })).toEqual(["clipName: display name must be non-empty after trim"]);
    expect(withAddress({ baseSnapshot: "" })).toEqual(["baseSnapshot: too_small"]);
    expect(withAddress({ baseSnapshot: "t".repeat(8193) })).toEqual(["baseSnapshot: too_big"]);
  });

  it("takes no ids, revisions or hashes, wherever they stand", () => {
    for (const key of MIDI_MUTATION_FORBIDDEN_PUBLIC_INPUT_KEYS) {
      // A strict object reports an unknown key at the object that holds it, not at the key. Hence
      // the path is empty here, but names the target in the nested case below.
      expect(withAddress({ [key]: 1 })).toEqual([": unrecognized_keys"]);
      expect(transform({ op: "transpose", semitones: 1, target: { ...all, [key]: 1 } })).toEqual([
        "operations.0.target: unrecognized_keys",
      ]);
    }
  });
});

describe("edit_ravoscript", () => {
  const replace = { op: "replace", oldText: "C4", newText: "" };
  const replaceAll = { op: "replace_all", text: "" };
  const EXCLUSIVE = "replace_all must be the only operation in the call (exclusive full-document rewrite)";
  const COMBINED = "replace_all cannot be combined with other operations";

  it("keeps replace_all to itself", () => {
    expect(edit(replaceAll)).toEqual([]);
    expect(edit(...Array(64).fill(replace))).toEqual([]);
    // With no `replace` in the list, only the first of the two messages appears, once for each
    // rewrite.
    expect(edit(replaceAll, replaceAll)).toEqual([`operations.0: ${EXCLUSIVE}`, `operations.1: ${EXCLUSIVE}`]);
    // Issues come grouped by kind, not by position: first the rewrite at 1, then the replacements
    // at 0 and 2.
    expect(edit(replace, replaceAll, replace)).toEqual([
      `operations.1: ${EXCLUSIVE}`,
      `operations.0: ${COMBINED}`,
      `operations.2: ${COMBINED}`,
    ]);
  });

  it("refuses replacements that change nothing or nothing in particular", () => {
    const noOp = "newText: replace is a no-op when oldText equals newText";
    // The valid replacement in front moves the faulty one to index 1, which shows that the path
    // follows the position. The lone schema below reports the same issue without a prefix.
    expect(edit(replace, { ...replace, newText: "C4" })).toEqual([`operations.1.${noOp}`]);
    expect(issuesOf(editRavoScriptOperationSchema, { ...replace, newText: "C4" })).toEqual([noOp]);
    expect(edit({ ...replace, oldText: "" })[0]).toBe("operations.0.oldText: too_small");
  });

  it("bounds the operations and their texts", () => {
    expect(edit()).toEqual(["operations: too_small"]);
    // 64 operations pass in the test above, so 65 is the first count over the limit.
    expect(edit(...Array(65).fill(replace))).toEqual(["operations: too_big"]);
    expect(edit({ ...replaceAll, text: "x".repeat(512_000) })).toEqual([]);
    expect(edit({ ...replaceAll, text: "x".repeat(512_001) })).toEqual(["operations.0.text: too_big"]);
  });
});

describe("transform_midi", () => {
  it("accepts every transform with the values at its ends", () => {
    const operations = [
      { op: "transpose", target: all, semitones: -24 },
      { op: "quantize", target: range, gridBeats: 0.25 },
      { op: "quantize", target: all, gridBeats: 1, strength: 0 },
      { op: "quantize", target: all, gridBeats: 1, strength: 1 },
      { op: "humanize", target: all, seed: -7, timingBeats: 0, velocityAmount: 0 },
      { op: "duplicate_range", target: range, offsetBeats: -4 },
      { op: "delete_range", target: range },
    ];
    // Equality with the input also shows that nothing is coerced or filled in: a default for the
    // missing `strength` of the first quantize would break it.
    expect(transformMidiInputSchema.parse({ ...address, operations })).toEqual({ ...address, operations });
  });

  const HALF_OPEN = "beat_range must be half-open with endBeat > startBeat";

  // Each row pairs an operation with its issue, the path given relative to that operation. Range
  // bounds that are valid one by one but not together yield the custom message; a bound that is
  // invalid by itself yields a built-in code.
  it.each([
    [{ op: "transpose", target: all, semitones: 1.5 }, "semitones: invalid_type"],
    [{ op: "transpose", semitones: 1 }, "target: invalid_type"],
    [{ op: "quantize", target: all, gridBeats: 0 }, "gridBeats: too_small"],
    [{ op: "quantize", target: all, gridBeats: 1, strength: 1.01 }, "strength: too_big"],
    [{ op: "humanize", target: all, timingBeats: 0, velocityAmount: 0 }, "seed: invalid_type"],
    [{ op: "humanize", target: all, seed: 2.5, timingBeats: 0, velocityAmount: 0 }, "seed: invalid_type"],
    [{ op: "delete_range", target: all }, "target.kind: invalid_value"],
    [{ op: "delete_range", target: { ...range, endBeat: 0 } }, `target.endBeat: ${HALF_OPEN}`],
    [{ op: "delete_range", target: { ...range, startBeat: -1 } }, "target.startBeat: too_small"],
    [
      { op: "duplicate_range", target: range, offsetBeats: -0 },
      "offsetBeats: duplicate_range offsetBeats must be non-zero",
    ],
  ])("refuses %j", (operation, issue) => {
    // A valid transpose goes first, so the path must carry index 1. Only the first issue is
    // compared, since a bad value may break more than one rule.
    expect(transform({ op: "transpose", target: all, semitones: 1 }, operation)[0]).toBe(`operations.1.${issue}`);
  });

  it("checks a range alone", () => {
    expect(issuesOf(midiBeatRangeTargetSchema, { ...range, endBeat: 0 })).toEqual([`endBeat: ${HALF_OPEN}`]);
  });
});
