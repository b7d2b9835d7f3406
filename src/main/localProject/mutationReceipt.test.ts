/*
 * Checks the life of a mutation receipt: built from a real edit, stored in metadata, read back
 * after a trip through JSON, and upgraded from the two older versions. One complete receipt serves
 * as the model, and most cases are copies of it with a single part changed, so that a failure
 * points to that part.
 */
import { workingGeneration } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import {
  buildLocalMutationReceipt,
  LOCAL_MUTATION_RECEIPT_METADATA_KEY,
  type LocalMutationReceipt,
  readLocalMutationReceipt,
  toReceiptBasis,
  upgradeLocalMutationReceiptMetadata,
  withLocalMutationReceipt,
} from "./mutationReceipt.ts";
import { applyOpsToSnapshot } from "./repository/replay.ts";
import { TRACK_ID, testClip, testId, testSnapshot, testTrack } from "./testing/projects.ts";

const { project } = testSnapshot();
const clip = testClip();

/**
 * The second change has only a "before", and that is null: a change may have one side alone, and
 * null counts as its value.
 */
const receipt: LocalMutationReceipt = {
  version: 3,
  baseWorkingGeneration: workingGeneration(12),
  resultingWorkingGeneration: workingGeneration(13),
  changes: [
    { path: `clips.${clip.id}.name`, before: "Clip", after: "Verse" },
    { path: "project.key", before: null },
  ],
  revert: {
    supported: true,
    inverseOps: [{ type: "clip.update", clipId: clip.id, patch: { name: "Clip" } }],
    beforeSnapshots: { tracks: { [TRACK_ID]: testTrack() }, clips: { [clip.id]: clip }, automationLanes: {}, project },
    afterSnapshots: { tracks: {}, clips: { [clip.id]: { ...clip, audioState: null } }, automationLanes: {} },
  },
  affectedTrackIds: [TRACK_ID],
  affectedClipIds: [clip.id],
  affectedAutomationLaneIds: [],
  deletedClipIds: [],
  deletedTrackIds: [],
  deletedAutomationLaneIds: [],
  projectUpdated: true,
};

/** As it comes back from the database. */
const read = (stored: unknown) =>
  readLocalMutationReceipt(JSON.parse(JSON.stringify({ [LOCAL_MUTATION_RECEIPT_METADATA_KEY]: stored })));

// Goes full circle: the edit turns "Clip" into "Verse", the receipt is built from the snapshots on
// both sides, and its inverse operations bring "Clip" back.
it("records what an edit did and how to take it back", () => {
  const before = testSnapshot({ clips: [clip] });
  const edit = { type: "clip.update", clipId: clip.id, patch: { name: "Verse" } } as const;
  const result = applyOpsToSnapshot(before, [edit], 1000);
  const built = buildLocalMutationReceipt(before, result, {
    base: workingGeneration(1),
    resulting: workingGeneration(2),
  });
  expect(built).toMatchObject({ baseWorkingGeneration: 1, resultingWorkingGeneration: 2, affectedClipIds: [clip.id] });
  expect(built.changes).toContainEqual(receipt.changes[0]);
  expect(built.revert.afterSnapshots.clips).toEqual({ [clip.id]: result.snapshot.clips[0] });
  // The inverse is applied to the snapshot after the edit, not to the one before, since that is
  // where a revert starts.
  const reverted = applyOpsToSnapshot(result.snapshot, built.revert.inverseOps, 2000);
  expect(reverted.snapshot.clips[0]).toMatchObject({ name: "Clip" });
  // Both sides go through JSON, which drops fields that are undefined; without that the comparison
  // could fail over fields that were never stored.
  expect(read(built)).toEqual(JSON.parse(JSON.stringify(built)));
});

describe("a stored receipt", () => {
  it("reads as it was written, beside other metadata", () => {
    const metadata = withLocalMutationReceipt({ tool: "mixer" }, receipt);
    expect(metadata).toMatchObject({ tool: "mixer" });
    expect(readLocalMutationReceipt(metadata)).toEqual(receipt);
    // A generation stored as the text "12" is decoded to the number 12, so the result equals the
    // model.
    expect(read({ ...receipt, baseWorkingGeneration: "12" })).toEqual(receipt);
    // The lists of affected and deleted ids stay behind; the order of the names counts here too.
    expect(Object.keys(toReceiptBasis(receipt))).toEqual([
      "version",
      "baseWorkingGeneration",
      "resultingWorkingGeneration",
      "changes",
      "revert",
    ]);
  });

  const { revert } = receipt;
  const after = revert.afterSnapshots;
  // Each case spoils one thing in a receipt that could otherwise be read. JSON leaves out keys
  // that are undefined, so "no receipt" arrives as empty metadata, and the missing generation as
  // an absent key, which is not the same as a stored null.
  it.each<[string, unknown]>([
    ["no receipt", undefined],
    ["a list", []],
    ["an unknown version", { ...receipt, version: 4 }],
    ["an impossible generation", { ...receipt, resultingWorkingGeneration: -1 }],
    ["a generation that is missing rather than null", { ...receipt, baseWorkingGeneration: undefined }],
    ["an empty id", { ...receipt, deletedClipIds: [""] }],
    ["a change without a value", { ...receipt, changes: [{ path: "revision" }] }],
    ["a reason that is null", { ...receipt, revert: { ...revert, reason: null } }],
    ["an unknown operation", { ...receipt, revert: { ...revert, inverseOps: [{ type: "clip.explode" }] } }],
    [
      "a clip under another id",
      { ...receipt, revert: { ...revert, afterSnapshots: { ...after, clips: { [testId(50)]: clip } } } },
    ],
    [
      "an incomplete track",
      { ...receipt, revert: { ...revert, afterSnapshots: { ...after, tracks: { [TRACK_ID]: { id: TRACK_ID } } } } },
    ],
    ["a project that is null", { ...receipt, revert: { ...revert, afterSnapshots: { ...after, project: null } } }],
  ])("can't be read with %s", (_, stored) => {
    expect(read(stored)).toBeNull();
  });
});

describe("a receipt of an older program", () => {
  // Takes the generations out, so that the rest can be made into receipts of versions that didn't
  // have them.
  const { baseWorkingGeneration, resultingWorkingGeneration, ...rest } = receipt;
  const second = { ...rest, version: 2, baseRevision: 4, resultingRevision: 5 };
  // Revisions 4 and 5 aren't turned into generations: both become null, while everything else is
  // kept.
  const upgraded = { ...receipt, baseWorkingGeneration: null, resultingWorkingGeneration: null };

  it("reads without generations when it counted revisions", () => {
    expect(read(second)).toEqual(upgraded);
    // The old revision numbers are checked although they don't appear in the result.
    expect(read({ ...second, baseRevision: -1 })).toBeNull();
  });

  it("tells what was done from the two projects that the first version kept", () => {
    // Removes three fields that a track must have today, so that the upgrade has to supply them.
    const { orderIndex, recordArmed, monitorEnabled, ...oldTrack } = testTrack();
    const tracks = [oldTrack, { ...oldTrack, id: testId(50) }];
    // Version 1 has whole projects instead of changes with generations; they differ only in the
    // name of the clip.
    const first = {
      ...rest,
      version: 1,
      beforeSnapshot: { ...testSnapshot({ clips: [clip] }), tracks },
      afterSnapshot: { ...testSnapshot({ clips: [{ ...clip, name: "Verse" }] }), tracks },
    };
    const upgradedFirst = read(first);
    // The list must hold exactly this one change: the fields supplied for the tracks may not show
    // up as edits.
    expect(upgradedFirst).toMatchObject({ version: 3, baseWorkingGeneration: null, changes: [receipt.changes[0]] });
    expect(upgradedFirst?.revert).toMatchObject({
      supported: true,
      inverseOps: [{ type: "clip.update", clipId: clip.id, patch: { name: "Clip" } }],
      beforeSnapshots: { tracks: { [TRACK_ID]: { orderIndex: 0, recordArmed: false, monitorEnabled: false } } },
    });
    // One snapshot that fails its check makes the whole receipt unreadable.
    expect(read({ ...first, afterSnapshot: { ...first.afterSnapshot, revision: -1 } })).toBeNull();
  });

  it("is brought up to date once, with the metadata around it", () => {
    const metadata = { tool: "mixer", [LOCAL_MUTATION_RECEIPT_METADATA_KEY]: second };
    const current = upgradeLocalMutationReceiptMetadata(metadata);
    expect(current).toEqual({ tool: "mixer", [LOCAL_MUTATION_RECEIPT_METADATA_KEY]: upgraded });
    // The second run finds version 3 and answers null, which tells the caller that there is
    // nothing to write.
    expect(upgradeLocalMutationReceiptMetadata(current ?? {})).toBeNull();
    expect(upgradeLocalMutationReceiptMetadata({ tool: "mixer" })).toBeNull();
  });
});
