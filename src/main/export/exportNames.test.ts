/*
 * Checks how titles become file names and which names are refused, as tables of input and expected
 * result. The platform is passed in, so the Windows cases run on every system. Lengths count UTF-8
 * bytes: 255 less 7 for a counter leaves 248, so 82 characters of three bytes fit, or 81 before
 * .wav.
 */
import { expect, it } from "vitest";
import { assertBatchFileName, assertRelativeExportName, sanitizeExportDisplayName } from "./exportNames.ts";

it.each([
  ["My:Song?.mid", "MySong.mid"],
  [" a\u00a0 \t b ", "a b"],
  ["Wait...", "Wait"],
  ["... And Then.mp3", "And Then.mp3"],
  ['<>:"/\\|?* ..', "fallback"],
  [undefined, "fallback"],
  ["音".repeat(90), "音".repeat(82)],
  [`${"音".repeat(90)}.wav`, `${"音".repeat(81)}.wav`],
  [`No. 5 ${"x".repeat(300)}`, `No. 5 ${"x".repeat(242)}`],
  ["Aux", "Aux"],
])("makes %j the file name %j", (text, name) => {
  expect(sanitizeExportDisplayName(text, "fallback", "linux")).toBe(name);
});

it.each([
  ["Aux", "Aux_"],
  ["con.tar.gz", "con_.tar.gz"],
  ["LPT9.wav", "LPT9_.wav"],
  ["Console", "Console"],
])("keeps %s from being a device on Windows", (text, name) => {
  expect(sanitizeExportDisplayName(text, "", "win32")).toBe(name);
});

it.each([
  ["", "The export file name is invalid."],
  ["..", "The export file name is invalid."],
  ["a\0", "The selected export destination is invalid."],
  ["/a", "The export file name must be relative."],
  ["\\a", "The export file name must be relative."],
  ["C:song.mid", "The export file name must be relative."],
  ["a/../b", "The export file name escaped the selected destination."],
])("refuses the name %j", (name, message) => {
  expect(() => assertRelativeExportName(name)).toThrow(message);
});

// Empty parts fall away before the check for a folder, so a.b/ still passes as one name, while a\b
// turns into a/b and is refused.
it("takes names of one part in a transaction, of several elsewhere", () => {
  expect(assertRelativeExportName("a//b\\c/")).toBe("a/b/c");
  expect(() => assertBatchFileName("a\\b")).toThrow("Transaction file names must be basenames.");
  expect(assertBatchFileName("a.b/")).toBe("a.b");
});
