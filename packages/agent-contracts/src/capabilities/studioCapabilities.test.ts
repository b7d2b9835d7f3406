/*
 * Pins the capability table: its totals, its cover of the tool names, the rows without notes and
 * the freezing of all its levels.
 */
import { expect, it } from "vitest";
import { TOOL_NAMES } from "../toolNames.ts";
import { STUDIO_CAPABILITY_CLASSIFICATIONS as rows } from "./studioCapabilities.ts";

it("classifies what the studio can do, and leaves no tool out", () => {
  expect(new Set(rows.map(({ id }) => id)).size).toBe(39);
  const count = (value: string) =>
    rows.filter((row) => row.controlClass === value || row.implementationStatus === value).length;
  // Each triple adds up to 39, so with the 39 distinct ids above no id can occur twice.
  expect(["agent-controlled", "user-mediated", "user-only"].map(count)).toEqual([28, 8, 3]);
  expect(["current", "partial", "deferred"].map(count)).toEqual([31, 7, 1]);
  // Works both ways: a tool without a row fails, and so does a covered name that isn't in the
  // list.
  expect(new Set(rows.flatMap(({ coveredByTools }) => coveredByTools))).toEqual(new Set(TOOL_NAMES));
  expect(rows.filter(({ notes }) => !notes).map(({ id }) => id)).toEqual([
    "device.assign",
    "effects.static-subset",
    "chat.follow-ups",
  ]);
  expect(rows.find(({ id }) => id === "media.import_audio")).toMatchObject({
    label: "Import audio via request_media_action.import_audio",
    targetSurfaces: ["request_media_action", "request_media_action.import_audio"],
  });
});

it("refuses changes at every level", () => {
  expect(
    [rows, ...rows, ...rows.flatMap((row) => [row.coveredByTools, row.targetSurfaces])].every(Object.isFrozen),
  ).toBe(true);
});
