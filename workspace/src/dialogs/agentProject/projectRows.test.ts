/*
 * Checks the order and the limit of the picker's rows, how the selection moves, and how a project
 * is described in short.
 */
import { expect, it } from "vitest";
import { buildPickerRows, describeProject, moveSelection } from "./projectRows.ts";

const NOW = Date.parse("2026-08-20T12:00:00Z");
/**
 * Each project was opened an hour before the one in front of it, so recency follows the index.
 */
const projects = Array.from({ length: 12 }, (_, index) => ({
  id: `p${index}`,
  name: `Song ${index}`,
  openedAt: new Date(NOW - index * 3_600_000).toISOString(),
}));

it("lists the open project, then those used last, and every one that was searched for", () => {
  const ids = (openId: string | null, text = "") =>
    buildPickerRows(projects, openId, text)
      .map(({ id }) => id)
      .join();
  expect(ids("p8")).toBe("p8,p0,p1,p2,p3,new-project");
  // An open id that no project has puts nothing in front, and the five latest remain.
  expect(ids("deleted")).toBe("p0,p1,p2,p3,p4,new-project");
  // Trimmed and in lower case, the text finds songs 1, 10 and 11. The open one leads although it
  // is the oldest.
  expect(ids("p11", " SONG 1")).toBe("p11,p1,p10,new-project");
  expect(ids(null, "nothing")).toBe("new-project");
  const rows = buildPickerRows(projects, "p8", "");
  expect([moveSelection(rows, "p8", -1), moveSelection(rows, "p3", 1), moveSelection(rows, "new-project", 1)]).toEqual([
    "p8",
    "new-project",
    "new-project",
  ]);
});

it("says what music a project is", () => {
  const [{ id, name, openedAt }] = projects.slice(3) as [(typeof projects)[number]];
  const describe = (music: object) => describeProject({ id, name, openedAt, ...music }, NOW);
  expect(describe({ key: "F", scale: "Minor", tempo: 83.6, timeSignature: "6/8" })).toBe("F min · 84 BPM · 6/8 · 3h");
  // A key of "Any" and a tempo of 0 drop out, and the scale is cut to three letters.
  expect(describe({ key: "Any", scale: "Hirajoshi", tempo: 0 })).toBe("hir · 3h");
  expect(describe({ key: "any" })).toBe("3h");
});
