/*
 * Checks which ids materializeGeneratedIds fills in, with a counter in place of random ids.
 */
import { expect, it } from "vitest";
import { materializeGeneratedIds } from "./generatedIds.ts";
import { uuid } from "./testing/project.ts";

it.each([
  [{ ravoscript: "@1:1 C4" }, { id: "1", initialClipId: "2" }],
  [{ ravoscript: "  " }, { id: "1" }],
  [{ trackKind: "audio", ravoscript: "@1:1 C4" } as const, { id: "1" }],
  [{ id: uuid("a", 1), initialClipLengthBars: 2 }, { initialClipId: "1" }],
  [{ id: uuid("a", 1) }, {}],
])("gives a new track with %j the ids %j", (fields, ids) => {
  const track = { name: "Bass", ...fields };
  // Starts anew for each case. The track's id is drawn before the clip's, hence "1" and "2" when
  // both are missing.
  let count = 0;
  const operations = materializeGeneratedIds([{ type: "track.create", track }], () => String(++count));
  expect(operations).toStrictEqual([{ type: "track.create", track: { ...track, ...ids } }]);
});
