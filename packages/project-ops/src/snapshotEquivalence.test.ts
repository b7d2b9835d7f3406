/*
 * Checks the direct comparison of snapshots against their canonical text on random values, then
 * the comparison that leaves revisions aside. The two ways are written separately and must agree,
 * so a change to one needs the other.
 */
import * as fc from "fast-check";
import { expect, it } from "vitest";
import type { EngineProjectSnapshot } from "./records.ts";
import { canonicalSnapshotJson, snapshotsEquivalent, workingContentEquivalent } from "./snapshotEquivalence.ts";
import { testSnapshot } from "./testing/project.ts";

it("finds two snapshots equivalent exactly when their canonical texts are equal", async () => {
  // Picked for where JSON blurs or keeps differences: -0 is written as 0, NaN as null, and
  // undefined as null in an array but dropped as a member, while the text "null" keeps its quotes.
  const leaf = fc.constantFrom(null, undefined, 0, -0, 1, Number.NaN, "", "null", "a", true);
  const { value } = fc.letrec((tie) => ({
    value: fc.oneof(
      { maxDepth: 4 },
      leaf,
      fc.array(tie("value"), { maxLength: 3 }),
      fc.dictionary(fc.constantFrom("a", "b", "toString"), tie("value"), { noNullPrototype: true }),
    ),
  }));
  const snapshot = value.map((project) => ({ project }) as unknown as EngineProjectSnapshot);
  await fc.assert(
    fc.property(snapshot, snapshot, (left, right) => {
      expect(snapshotsEquivalent(left, right)).toBe(canonicalSnapshotJson(left) === canonicalSnapshotJson(right));
    }),
    { numRuns: 3000 },
  );
});

it("compares the working content whatever the revisions", () => {
  const { project, ...rest } = testSnapshot();
  // The revision stands in two places and both differ here. The undefined `key` must count as
  // absent.
  const later = { project: { ...project, revision: 9, key: undefined }, ...rest, revision: 9 };
  expect(snapshotsEquivalent(testSnapshot(), later)).toBe(false);
  expect(workingContentEquivalent(testSnapshot(), later)).toBe(true);
  expect(workingContentEquivalent(testSnapshot(), testSnapshot({}, { updatedAt: "2026-01-01T00:00:00.000Z" }))).toBe(
    false,
  );
});
