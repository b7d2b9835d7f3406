/*
 * Runs patches from the text and the raw operations to the final answer, and compares that answer
 * as plain text. `patch` turns a refusal into strings of code, path and message, so one comparison
 * covers the wording, the place and the order of issues. The cases follow the stages of a patch:
 * exact replacement, malformed operations, places that can't be settled, results that don't read,
 * and limits on both sides of the change.
 */
import { expect, test } from "vitest";
import { applyRavoScriptPatch } from "./ravoscriptPatch.ts";

/**
 * Has mixed line ends, a comment and a blank line, so that any tidying of untouched text would
 * show in the expected strings.
 */
const source = "// verse\r\nN: C4 @1:1 → 1\n\nC: Am @1:1 → 4";

/** The patched text, or the issues. */
function patch(operations: unknown, text = source, toolName?: string): string | string[] {
  const result = applyRavoScriptPatch(text, operations, { toolName });
  if (result.ok) return result.source;
  return result.errors.map(({ code, path, message }) => `${code} ${path}: ${message}`);
}

const replace = (oldText: string, newText: string) => ({ op: "replace", oldText, newText });
const rewrite = (text: string) => ({ op: "replace_all", text });

test("replaces what it is told to and nothing else", () => {
  // The edits are listed from the end of the text to its start, so their order in the call must
  // not matter. `$&` has to arrive as written: `String.prototype.replace` would put the matched
  // text in its place.
  expect(
    patch([replace("→ 4", "→ 2"), replace("C4", "D4"), replace(" @1:1 → 1\n", " @1:2 → 1\nN: E4 @1:1 → 1 $&\n")]),
  ).toBe("// verse\r\nN: D4 @1:2 → 1\nN: E4 @1:1 → 1 $&\n\nC: Am @1:1 → 2");
  expect(patch([rewrite("")])).toBe("");
  // The line "zz" can't be read as a script, yet the text is accepted, since the patch itself
  // takes the error away.
  expect(patch([replace("zz", "N: C4 @1:1 → 1")], "zz\nN: D4 @1:1 → 1")).toBe("N: C4 @1:1 → 1\nN: D4 @1:1 → 1");
});

test("refuses operations that are wrong in themselves", () => {
  const whole = "replace_all must be the only operation in the call";
  // Validation goes on after a bad entry: the call with five wrong entries expects five issues,
  // each with its index in the call.
  const cases: [operations: unknown, issues: string[]][] = [
    [{}, ["invalid_operation operations: Operations must be an array"]],
    [[], ["invalid_operation operations: Operations must contain at least one entry"]],
    [Array(65).fill(0), ["invalid_operation operations: Operations must contain at most 64 entries"]],
    [
      [[], { op: "replace", oldText: "" }, { op: "replace", oldText: "a" }, replace("a", "a"), { op: "replace_all" }],
      [
        "invalid_operation operations[0]: Operation must be an object with an op discriminator",
        "invalid_operation operations[1].oldText: replace.oldText must be a non-empty string",
        "invalid_operation operations[2].newText: replace.newText must be a string",
        "no_op operations[3]: replace is a no-op when oldText equals newText",
        "invalid_operation operations[4].text: replace_all.text must be a string",
      ],
    ],
    [[replace("a", "b"), rewrite("")], [`invalid_operation operations[1]: ${whole} (exclusive full-document rewrite)`]],
    [
      [rewrite(""), rewrite("")],
      [
        `invalid_operation operations[0]: ${whole} (exclusive full-document rewrite)`,
        `invalid_operation operations[1]: ${whole}`,
      ],
    ],
    [[{ op: "cut" }], ['invalid_operation operations[0].op: Unknown op "cut"; expected replace or replace_all']],
  ];
  for (const [operations, issues] of cases) expect(patch(operations)).toEqual(issues);
  // The tool's name appears in the message only when the caller gives one.
  expect(patch([{ op: "cut" }], source, "edit_ravoscript")).toEqual([
    'invalid_operation operations[0].op: Unknown edit_ravoscript op "cut"; expected replace or replace_all',
  ]);
});

test("refuses replacements without one clear place", () => {
  const widen = "regions of the original source; widen the anchor until unique";
  // "aa" is found at 0 and at 1 of "aaa", hence 2 matches. The second operation is still looked
  // up, so both issues come back at once.
  expect(patch([replace("aa", "b"), replace("x", "y")], "aaa")).toEqual([
    `ambiguous_match operations[0].oldText: oldText matches 2 ${widen}`,
    "missing_match operations[1].oldText: oldText does not match any region of the original source",
  ]);
  // Both pieces contain the same "C". The issue names the piece that begins later in the text,
  // here the first operation.
  expect(patch([replace("C4 @1", "D4 @1"), replace("N: C", "N: D")])).toEqual([
    "overlapping_edit operations[0]: Replacement overlaps or nests with operations[1]",
  ]);
  // Each replacement changes something, but "a" and "bc" join to the "abc" that was there before.
  expect(patch([replace("ab", "a"), replace("c", "bc")], "// abc")).toEqual([
    "no_op operations: Patch produces a byte-identical source",
  ]);
  expect(patch([rewrite(source)])).toEqual([
    "no_op operations[0]: replace_all is a no-op when text equals the current source",
  ]);
});

test("refuses a result that doesn't read or has impossible values", () => {
  // The indexes count notes by their start, not by line: G#9 on beat 1 is `playback[0]` though it
  // is written second. The chord's issue comes first because issues are sorted, while the notes
  // are validated before the chords.
  const cases: [text: string, issues: string[]][] = [
    ["N: C4 @1:1 → ..", ["parse_error source.errors[0]: Invalid note line format: N: C4 @1:1 → .."]],
    [
      "N: C4 @1:2 → 1 ~200\nN: G#9 @1:1 → 1\nC: Am @0:1 → 1",
      [
        "invalid_start source.chords[0].startBeats: startBeats must be a finite number in 0..9000000000",
        "invalid_pitch source.playback[0].pitch: Pitch must be an integer in 0..127",
        "invalid_velocity source.playback[1].velocity: Velocity must be an integer in 0..127",
      ],
    ],
  ];
  for (const [text, issues] of cases) expect(patch([rewrite(text)])).toEqual(issues);
  // Seven decimals are too fine for a duration, and the message has to offer the nearest value
  // that is allowed.
  expect(patch([rewrite("N: C4 @1:1 → 0.3333333")])).toEqual([
    expect.stringMatching(/^invalid_duration source\.playback\[0]\.durationBeats: .* nearest 0\.333333 beats/),
  ]);
});

test("holds texts to their limits before and after", () => {
  const notes = (count: number) => Array.from({ length: count }, (_, bar) => `N: C4 @${bar + 1}:1 → 1`).join("\n");
  const many = notes(8193);
  // The operations aren't even an array, but the issue is about the source, which is checked
  // first.
  expect(patch("not looked at", many)).toEqual(["invalid_operation source: Source projects to 8193 events (max 8192)"]);
  // With the unreadable last line the source gets past the event limit; once that line is gone,
  // the check of the result counts 8193.
  expect(patch([replace("zz", "")], `${many}\nzz`)).toEqual([
    "invalid_operation source: Final source projects to 8193 events (max 8192)",
  ]);
  expect(patch([rewrite(notes(8192))])).toBe(notes(8192));

  // The two slashes and 511,998 spaces make exactly 512,000 characters, the longest text allowed,
  // so one more character on either side of the patch is refused.
  const long = `//${" ".repeat(511_998)}`;
  expect(patch([], `${long} `)).toEqual(["invalid_operation source: Source exceeds 512000 characters"]);
  expect(patch([rewrite(`${long} `)])).toEqual([
    "invalid_operation operations[0].text: replace_all text exceeds 512000 characters",
  ]);
  expect(patch([replace("//", "///")], long)).toEqual([
    "invalid_operation source: Final source exceeds 512000 characters",
  ]);
});
