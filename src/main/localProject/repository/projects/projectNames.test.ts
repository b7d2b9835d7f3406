/*
 * Checks with tables of names in use how a requested name is made free and how a project without
 * one is numbered.
 */
import { expect, it } from "vitest";
import { resolveAutoProjectName, resolveConflictFreeName } from "./projectNames.ts";

// A number is added only when the name itself is in use, so a free "Song" stays beside "Song
// (2)". "Song (0)" would give 1, which is raised to 2. In the last row a plain number plus one
// would stay the same, while a BigInt moves on.
it.each<[used: string[], requested: string, expected: string]>([
  [["Song "], " Song", "Song (2)"],
  [["song", "Song  (2)"], "Song", "Song"],
  [["Song", "Song (2)"], "Song", "Song (3)"],
  [["Song (5)"], "Song (5)", "Song (6)"],
  [["Song (0)"], "Song (0)", "Song (2)"],
  [["A (2) (3)"], "A (2) (3)", "A (2) (4)"],
  [["Song"], "  ", ""],
  [["Song (9007199254740992)"], "Song (9007199254740992)", "Song (9007199254740993)"],
])("with %j in use, makes of %j %j", (used, requested, expected) => {
  expect(resolveConflictFreeName(requested, used)).toBe(expected);
});

// " Untitled 003 " counts as 3, so with 1 taken the next is 2. In the last row no name takes 1:
// the others differ in case, suffix or spacing, and 0 lies below the start of the search.
it.each<[used: string[], expected: string]>([
  [[], "Untitled 1"],
  [["Untitled 1", " Untitled 003 "], "Untitled 2"],
  [["Untitled 0", "untitled 1", "Untitled 1 (2)", "Untitled  1"], "Untitled 1"],
])("numbers a project without a name beside %j", (used, expected) => {
  expect(resolveAutoProjectName(used, undefined)).toBe(expected);
  expect(resolveAutoProjectName(used, " \t")).toBe(expected);
});
