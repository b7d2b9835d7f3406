/*
 * Tests how pending operations are replayed on a confirmed snapshot: the result itself, the reuse
 * of an earlier replay, the carrying over to a later confirmed snapshot, and what happens when an
 * entry fails or lacks an id. Reuse is looked up by the confirmed snapshot object, so tests of it
 * keep one such object across calls.
 */
import type { LocalProjectOperation, OperationStatus } from "@corvane/agent";
import { confirmedRevision, type ProjectOperation } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { testId, testSnapshot } from "../testing/projects.ts";
import {
  applyOpsToSnapshot,
  carryReplayOver,
  pinSnapshotRevision,
  ReplayGeneratedIdError,
  rebuildWorkingSnapshot,
  tryReplayPendingOps,
} from "./replay.ts";

const tempo = (bpm: number): ProjectOperation => ({ type: "project.update", updates: { tempo: bpm } });

function entry(
  localSequence: number,
  op: ProjectOperation,
  status: OperationStatus = "pending",
): LocalProjectOperation {
  return {
    id: testId(localSequence),
    projectId: testId(1),
    localSequence,
    baseRevision: confirmedRevision(5),
    source: "local",
    status,
    ops: [op],
    createdAt: 1,
    operationTime: localSequence * 1000,
  };
}

it("applies the pending entries at their own times and keeps the revision", () => {
  // Entry 2 is the last pending one and its time is 2 × 1000 ms, hence `00:00:02` below. The
  // tombstoned entry changes neither the tempo nor the time.
  const entries = [entry(1, tempo(90)), entry(2, tempo(100)), entry(3, tempo(200), "tombstoned")];
  expect(rebuildWorkingSnapshot(testSnapshot(), entries)).toEqual(
    testSnapshot({}, { tempo: 100, updatedAt: "1970-01-01T00:00:02.000Z" }),
  );
});

it("goes on from the last replay, unless an entry before it has changed", () => {
  const confirmed = testSnapshot();
  const replay = (...ops: ProjectOperation[]) => {
    // Entries are read anew from the database each time.
    const entries = ops.map((op, index) => entry(index + 1, structuredClone(op)));
    return rebuildWorkingSnapshot(confirmed, entries);
  };
  const [first, second, third] = [90, 100, 110].map(tempo);
  const named: ProjectOperation = { type: "project.update", updates: { name: "Other" } };
  const whole = replay(first!, second!);
  // The cloned entries are equal by value, so none is left to apply and the very same object comes
  // back.
  expect(replay(first!, second!)).toBe(whole);
  expect(replay(first!, second!, third!).project).toMatchObject({ name: "Song", tempo: 110 });
  // A changed first entry means that the known replay no longer matches, so all three are applied
  // again from `confirmed`.
  expect(replay(named, second!, third!).project).toMatchObject({ name: "Other", tempo: 110 });
  // Fewer entries than the known replay has can't continue it either: the tempo is back at the
  // confirmed 120, not 110.
  expect(replay(named).project).toMatchObject({ name: "Other", tempo: 120 });
  expect(replay()).toEqual(confirmed);
});

it("goes on when the first entry was confirmed, and only then", () => {
  const confirmed = testSnapshot();
  const [first, second] = [entry(1, tempo(90)), entry(2, tempo(100))];
  const whole = rebuildWorkingSnapshot(confirmed, [first, second]);
  // Stands for the confirmed snapshot after the first entry was accepted: its effect, at revision
  // 6.
  const taken = pinSnapshotRevision(applyOpsToSnapshot(confirmed, first.ops, first.operationTime).snapshot, 6);
  carryReplayOver(confirmed, taken, first);
  // Pinning the revision copies only the snapshot and its `project`, so a carried replay keeps the
  // same `tracks` array.
  expect(rebuildWorkingSnapshot(taken, [second]).tracks).toBe(whole.tracks);
  // This one is at revision 6 too but lacks the first entry's tempo of 90. Nothing is carried
  // over, and the second entry is applied to it afresh.
  const others = testSnapshot({ revision: 6 }, { name: "Other" });
  carryReplayOver(confirmed, others, first);
  expect(rebuildWorkingSnapshot(others, [second]).project).toMatchObject({ name: "Other", tempo: 100, revision: 6 });
});

it("stops before the first entry that no longer applies", () => {
  const failing = entry(2, { type: "clip.delete", clipId: testId(77) });
  const entries = [entry(1, tempo(90)), failing, entry(3, tempo(200))];
  expect(() => rebuildWorkingSnapshot(testSnapshot(), entries)).toThrow();
  const { workingSnapshot, failed } = tryReplayPendingOps(testSnapshot(), entries);
  // The third entry would apply, but nothing after the failure is tried, so the tempo stays 90 and
  // not 200.
  expect(workingSnapshot).toMatchObject({ revision: 5, project: { revision: 5, tempo: 90 } });
  expect(failed).toEqual({ operation: failing, message: expect.stringMatching(/clip/i) });
});

it("never makes up an id", () => {
  const create: ProjectOperation = { type: "track.create", track: { name: "Drums" } };
  expect(() => applyOpsToSnapshot(testSnapshot(), [create], 1)).toThrow(ReplayGeneratedIdError);
  // With its id given, the same operation needs no `generateId`, which throws during replay.
  const named = { ...create, track: { ...create.track, id: testId(9) } };
  expect(applyOpsToSnapshot(testSnapshot(), [named], 1).snapshot.tracks).toHaveLength(2);
});
