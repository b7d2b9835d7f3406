/*
 * Takes a seeded project into conflict and then out of it by each of the two ways: sending
 * everything again, or giving it up. The local edits and outbox reports go through the functions
 * the program itself uses, so that log, outbox and working snapshot agree before the call.
 * Afterwards the tests look at the rows of all tables concerned, since a half-done recovery would
 * show there and not in the returned state.
 */
import { buildClipRestoreOps, type ProjectOperation } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { assetRow, insertTestAsset, insertTestTransfer, transferRow } from "../../testing/assets.ts";
import { testAudioClip } from "../../testing/audioClips.ts";
import { insertLogEntry, PROJECT_ID, testAsset, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { openSeededStore, storedRows } from "../../testing/seededStore.ts";
import { insertOperationAssetDependencies } from "../assets/operationAssetDependencies.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import type { LocalProjectStore } from "../store.ts";
import { blockProjectSync, readConflictContext, setConflictContext } from "./conflictContext.ts";
import { discardConflictedOperations, restoreConflictedOperationsToPending } from "./conflictedOperations.ts";
import { markOutboxConflict, markOutboxDead, scheduleOutboxRetry } from "./outboxReports.ts";
import { listOutboxEntries } from "./outboxRows.ts";

const context = { conflictedClientOpIds: ["a"], reason: "refused", occurredAt: 1 };
const tempo = (bpm: number): ProjectOperation => ({ type: "project.update", updates: { tempo: bpm } });

/** With the edits "a", in conflict, and "b", dead. */
function openInConflict(): LocalProjectStore {
  const store = openSeededStore();
  for (const [clientOpId, bpm] of [
    ["a", 90],
    ["b", 91],
  ] as const) {
    applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId, ops: [tempo(bpm)] });
  }
  // Counts one attempt for "a" before it goes into conflict, which tells below whether the count
  // outlives the restore.
  scheduleOutboxRetry(store, "a", "offline", 5);
  markOutboxConflict(store, "a", "refused");
  markOutboxDead(store, "b", "refused");
  setConflictContext(store, PROJECT_ID, context);
  return store;
}

it("has everything sent again", () => {
  const store = openInConflict();
  const uploaded = insertTestAsset(store, testId(9));
  const transfer = insertTestTransfer(store, uploaded);
  const [{ operation }] = listOutboxEntries(store, PROJECT_ID);
  // The upload is found only through this dependency; without it, the failed transfer would stay
  // as it is.
  insertOperationAssetDependencies(store, operation.id, PROJECT_ID, [uploaded], 1);
  store.db.exec("UPDATE asset_transfers SET state = 'failed', attempt_count = 8, last_error = 'offline'");

  // The two edits and the restore bring the generation to 4. The tempo is 91 because "b" is
  // replayed after "a".
  expect(restoreConflictedOperationsToPending(store, PROJECT_ID)).toMatchObject({
    workingGeneration: 4,
    workingSnapshot: { project: { tempo: 91 } },
  });
  const entries = listOutboxEntries(store, PROJECT_ID);
  // The error is cleared but the attempts are kept: 1 for "a", 0 for "b". The transfer below, in
  // contrast, starts again from 0.
  expect(entries.map(({ outbox }) => [outbox.state, outbox.attemptCount, outbox.lastError])).toEqual([
    ["pending", 1, undefined],
    ["pending", 0, undefined],
  ]);
  expect(entries.map(({ operation: { status } }) => status)).toEqual(["pending", "pending"]);
  expect(transferRow(store, transfer)).toMatchObject({ state: "pending", attempt_count: 0, last_error: null });
  expect(readConflictContext(store, PROJECT_ID)).toBeNull();
});

it("leaves a conflict as it is when an entry still doesn't apply", () => {
  const store = openInConflict();
  // Deletes a clip that the project doesn't have, so the replay fails after the statuses have
  // already been changed.
  insertLogEntry(store, { ops: [{ type: "clip.delete", clipId: testId(70) }], status: "conflict", queued: true });
  const before = storedRows(store);
  expect(() => restoreConflictedOperationsToPending(store, PROJECT_ID)).toThrow(
    `Cannot restore conflicted operations for project "${PROJECT_ID}": Clip not found`,
  );
  // Equal rows show that those changes were rolled back with the error.
  expect(storedRows(store)).toEqual(before);
  expect(readConflictContext(store, PROJECT_ID)).toEqual(context);
});

it("gives up all local work, with its uploads but no others", () => {
  const tracks = [testTrack({ trackKind: "audio" })];
  const store = openSeededStore("cloud_backed", testSnapshot({ tracks, clips: [testAudioClip(7)] }));
  // Two assets with an upload each: the first goes with the take that is given up, the second is
  // held by a chat attachment.
  const [discarded, attached] = [testAsset(8), testAsset(9)].map(({ assetId, contentHash }) =>
    insertTestAsset(store, assetId, { content_hash: contentHash }),
  );
  for (const assetId of [discarded, attached]) insertTestTransfer(store, assetId);
  store.db
    .prepare("INSERT INTO chat_attachments VALUES (?, 'a', ?, 'chat', 'audio', 'bound', NULL, 1, 1)")
    .run(PROJECT_ID, attached);
  const { ops } = buildClipRestoreOps(testAudioClip(8, { id: testId(40), name: "Take", startBeat: 16 }), undefined);
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "take", ops });
  // Adds a block to see that giving up the work doesn't lift it.
  blockProjectSync(store, PROJECT_ID, 5);

  const state = discardConflictedOperations(store, PROJECT_ID);
  expect(state.workingSnapshot).toEqual(state.confirmedSnapshot);
  expect(state.workingGeneration).toBe(3);
  expect(listOutboxEntries(store, PROJECT_ID)).toEqual([]);
  // The log keeps the entry as a tombstone, while its outbox row is gone.
  expect(store.db.prepare("SELECT status FROM project_operation_log").pluck().all()).toEqual(["tombstoned"]);
  expect(transferRow(store, `upload-${discarded}`)).toMatchObject({ state: "cancelled", last_error: "restore_cloud" });
  expect(transferRow(store, `upload-${attached}`).state).toBe("pending");
  // The local copy isn't due for removal at once: at least 23 hours have to be left.
  expect(assetRow(store, discarded).local_gc_after).toBeGreaterThan(Date.now() + 23 * 60 * 60 * 1000);
  expect(readConflictContext(store, PROJECT_ID)).toMatchObject({ occurredAt: 5, syncBlocked: expect.any(String) });
});
