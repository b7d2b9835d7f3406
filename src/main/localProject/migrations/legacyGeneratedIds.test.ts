/*
 * Plays through how pending entries came to lack ids: operations are applied with generated ids,
 * but the entries keep the operations without them. The recovery then gets only the confirmed
 * snapshot, those entries and the stored result, and has to find the same ids again.
 */
import type { LocalProjectOperation } from "@corvane/agent";
import { applyProjectOperations, type ProjectOperation } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { testId, testSnapshot } from "../testing/projects.ts";
import { recoverLegacyGeneratedIds } from "./legacyGeneratedIds.ts";

const confirmed = testSnapshot();
const create = (name: string, track: object = {}): ProjectOperation => ({
  type: "track.create",
  track: { name, ...track },
});
const rename = (number: number, name: string): ProjectOperation => ({
  type: "track.update",
  trackId: testId(number),
  updates: { name },
});

/** Lets an older program apply the operations, each as an entry, with ids from 100 on; then they are looked for. */
function recover(operations: readonly ProjectOperation[], changeStored = (stored: typeof confirmed) => stored) {
  // One counter serves all operations, so the ids tell the order in which they were made.
  let number = 100;
  const generateId = () => testId(number++);
  const stored = operations.reduce(
    (snapshot, operation) => applyProjectOperations(snapshot, [operation], { generateId }).snapshot,
    confirmed,
  );
  const entries = operations.map((operation) => ({ status: "pending", ops: [operation], operationTime: 1000 }));
  const recovery = recoverLegacyGeneratedIds(
    confirmed,
    entries as unknown as LocalProjectOperation[],
    changeStored(stored),
    new Map(),
  );
  // Anything but a success is returned whole, so that a test can compare its status and details.
  if (recovery.status !== "verified") return recovery;
  const created = recovery.entries.flatMap(({ ops }) => ops).filter((op) => op.type === "track.create");
  return created.map(({ track }) => [track.id, track.initialClipId].filter((id) => id !== undefined));
}

// The renamed track needs references first: by name, the first "A" would get 101, which belongs to
// the second. The one referred to late needs names first: by reference, "A" would get 101, and the
// replay would rename the wrong track. The deleted one is no longer in the stored snapshot, so
// only its deletion still tells its id.
it.each<[string, ProjectOperation[], string[][]]>([
  ["the only new track", [create("A")], [[testId(100)]]],
  ["a track and its clip", [create("A", { ravoscript: "@1:1 C4" })], [[testId(100), testId(101)]]],
  ["only the clip", [create("A", { id: testId(50), initialClipLengthBars: 1 })], [[testId(50), testId(100)]]],
  ["tracks that stand in another order", [create("A"), create("B", { orderIndex: 0 })], [[testId(100)], [testId(101)]]],
  ["a track that was renamed", [create("A"), rename(100, "B"), create("A")], [[testId(100)], [testId(101)]]],
  ["a track that is referred to late", [create("A"), create("B"), rename(101, "C")], [[testId(100)], [testId(101)]]],
  ["a track that was deleted", [create("A"), { type: "track.delete", trackId: testId(100) }], [[testId(100)]]],
])("finds the ids of %s", (_, operations, expected) => {
  expect(recover(operations)).toEqual(expected);
});

// The same mismatch has two outcomes: with an id missing, no assignment fits; with none missing,
// the replay itself is at fault.
it("finds nothing when the entries don't give what was stored", () => {
  const renamed = (stored: typeof confirmed) => ({ ...stored, project: { ...stored.project, name: "Other" } });
  expect(recover([create("A")], renamed)).toEqual({ status: "ambiguous", slots: 1 });
  const reason = "deterministic replay differs from the stored working snapshot";
  expect(recover([create("A", { id: testId(50) })], renamed)).toEqual({ status: "divergent", reason });
});

it("goes by the content, not by revisions and the time of the last change", () => {
  const update: ProjectOperation = { type: "project.update", updates: { key: "C" } };
  expect(recover([update, create("A")])).toEqual([[testId(100)]]);
});
