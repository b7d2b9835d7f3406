/*
 * Applies mutations to seeded stores and checks both the answer and what is stored. A refused edit
 * has to leave the stored rows as they were, which is why many tests compare them before and
 * after. A client operation id stands for one mutation: used again after a success it brings back
 * the recorded answer, while after a refusal it is still free. Where it matters that something is
 * on disk and not just in memory, the store is closed and opened again.
 */
import { chmodSync } from "node:fs";
import { join } from "node:path";
import { atSlowestTempo, entityVersion, type ProjectOperation, workingGeneration } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { insertTestAsset } from "../../testing/assets.ts";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import {
  insertLogEntry,
  PROJECT_ID,
  TRACK_ID,
  testAsset,
  testId,
  testSnapshot,
  testTrack,
} from "../../testing/projects.ts";
import { openSeededStore, storedRows } from "../../testing/seededStore.ts";
import { close, openStore } from "../openStore.ts";
import { getProjectState } from "../projectState.ts";
import { requireProjectState } from "../projectStateRows.ts";
import type { LocalProjectStore } from "../store.ts";
import { applyLocalMutation } from "./localMutation.ts";
import { getLocalMutationByClientOpId } from "./repeatedMutation.ts";
import { applyResolvedCommand } from "./resolvedCommand.ts";
import { LocalWorkingGenerationConflictError } from "./workingGenerationConflict.ts";

const tempo = (bpm: number): ProjectOperation => ({ type: "project.update", updates: { tempo: bpm } });
/**
 * Gives no metadata, guard policy or expected generation; tests that need one of these call
 * `applyLocalMutation` themselves.
 */
const apply = (store: LocalProjectStore, clientOpId: string, ...ops: ProjectOperation[]) =>
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId, ops });

/**
 * Opens the same folder again, found from the path of the database file. The store passed in is
 * closed by then, so go on with the one returned.
 */
function reopen(store: LocalProjectStore): LocalProjectStore {
  close(store);
  return openTestStore(join(store.db.name, ".."));
}

describe("a new mutation", () => {
  it("is there with all its records, also for a program that starts anew", () => {
    const store = openSeededStore();
    // The spaces and the empty action are on purpose: both keys stay in the stored metadata, while
    // the tool is read back further down without its spaces.
    const metadata = { __originatingTool: " edit_project ", __originatingAction: "" };
    const result = applyLocalMutation(store, {
      projectId: PROJECT_ID,
      clientOpId: "first",
      ops: [{ type: "project.update", updates: { tempo: 99, timeSignature: "3/4" } }],
      metadata,
    });
    const meter = { before: "4/4", after: "3/4" };
    expect(result).toMatchObject({
      transition: { baseWorkingGeneration: 1, resultingWorkingGeneration: 2 },
      patch: { projectMetadata: { tempo: 99 } },
      operation: { localSequence: 1, baseRevision: 5, status: "pending" },
      outbox: { state: "pending", attemptCount: 0, maxAttempts: 8 },
      projectUpdated: true,
      receiptBasis: { baseWorkingGeneration: 1, resultingWorkingGeneration: 2 },
      step: { receipt: true, meter },
      idempotent: false,
    });
    // The order counts here: the caller's keys come first, then those that the mutation adds.
    expect(Object.keys(result.operation.metadata!)).toEqual([
      ...Object.keys(metadata),
      "__guardPolicy",
      "__historyMeter",
      "__localMutationReceipt",
    ]);

    const later = reopen(store);
    expect(getProjectState(later, PROJECT_ID)).toEqual(result.state);
    // A local edit moves the working generation from 1 to 2, but the revision stays at 5.
    expect(result.state.workingSnapshot).toMatchObject({ revision: 5, project: { revision: 5, tempo: 99 } });
    expect(getLocalMutationByClientOpId(later, PROJECT_ID, "first")).toMatchObject({
      canonicalClientOpId: "first",
      originatingTool: "edit_project",
      step: { receipt: true, meter },
      locallyApplied: true,
    });
  });

  it("is stored as it was applied, so that a replay gives the same tracks and clips", () => {
    const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack({ version: entityVersion(4) })] }));
    const { state, operation } = applyLocalMutation(store, {
      projectId: PROJECT_ID,
      clientOpId: "new track",
      ops: [
        { type: "track.create", track: { name: "Bass", ravoscript: "N: C2 @1:1 → 1" } },
        { type: "track.update", trackId: TRACK_ID, updates: { name: "Lead", version: entityVersion(2) } },
      ],
      guardPolicy: "latest",
    });
    // The update named version 2, but what is stored is version 4, which the track had. Under the
    // "latest" policy the operation is recorded as it was applied, not as it was sent.
    expect(operation.ops[1]).toMatchObject({ updates: { version: 4 } });
    expect(operation.metadata).toMatchObject({ __guardPolicy: "latest" });
    const replayed = reopen(store);
    // Puts the working snapshot back to the confirmed one, so the edit can come back only from the
    // stored operations. The new track was given without an id, so the two states are equal only
    // if the stored operation holds the id it got.
    replayed.db.exec("UPDATE project_state SET working_snapshot_json = confirmed_snapshot_json");
    expect(getProjectState(replayed, PROJECT_ID)?.workingSnapshot).toEqual(state.workingSnapshot);
  });

  it("can't name another file than the project has, as when one grew while it was imported", () => {
    const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack({ trackKind: "audio" })] }));
    const { asset, audioState } = testAudioClip(9);
    // The row has the clip's own content hash, so this shows that an equal hash isn't enough when
    // the byte length differs.
    insertTestAsset(store, testId(9), { content_hash: asset!.contentHash, byte_length: 1001 });
    const clip = { id: testId(60), trackId: TRACK_ID, asset: asset!, audioState: audioState! };
    const before = storedRows(store);
    const message = `Asset "${testId(9)}" is another file in project "${PROJECT_ID}"`;
    expect(() => apply(store, "take", { type: "clip.create", clip })).toThrow(message);
    expect(storedRows(store)).toEqual(before);
  });

  it("that needs another tempo for a moment leaves the one that has come in since it was made", () => {
    const store = openSeededStore();
    apply(store, "others", tempo(140));
    const place: ProjectOperation = { type: "clip.create", clip: { id: testId(60), trackId: TRACK_ID, startBeat: 40 } };
    // The clip was placed while the tempo was 120, and 140 has come in since. The operations that
    // change the tempo for a moment must end at 140, not put 120 back.
    const { state, patch } = apply(store, "placed", ...atSlowestTempo([place], 120));
    expect(state.workingSnapshot.project.tempo).toBe(140);
    expect(patch.upsertedClips.map(({ id }) => id)).toEqual([testId(60)]);
  });

  it("of the tempo tells the page of every recording, but keeps none of them for undo", () => {
    const clips = [0, 1].map((place) =>
      testAudioClip(9, { id: testId(60 + place), name: `${place}`, startBeat: 20 * place }),
    );
    const store = openSeededStore("local_only", testSnapshot({ tracks: [testTrack({ trackKind: "audio" })], clips }));
    const { patch, receiptBasis } = apply(store, "tempo", tempo(60));
    // A recording lasts as long in seconds at any tempo: 8 beats at 120 are 4 seconds, and these
    // are 4 beats at 60.
    expect(patch.upsertedClips.map(({ lengthBeats }) => lengthBeats)).toEqual([4, 4]);
    const { beforeSnapshots: before, afterSnapshots: after } = receiptBasis.revert;
    // The new lengths follow from the tempo, so the undo data needs no clips, however many
    // recordings there are.
    expect([before.clips, after.clips]).toEqual([{}, {}]);
    expect(receiptBasis.changes.map(({ path }) => path)).toEqual(["project.tempo", "project.updatedAt"]);
    const bases = [{ before, after, meter: { before: "4/4", after: "4/4" } }];
    const command = { kind: "history.restore", direction: "undo", bases } as const;
    const { applied } = applyResolvedCommand(store, { projectId: PROJECT_ID, clientOpId: "undo", command });
    // The step given to the undo holds no clips, so the 8 beats are worked out again from the
    // tempo it brings back.
    expect(applied?.state.workingSnapshot.clips.map(({ lengthBeats }) => lengthBeats)).toEqual([8, 8]);
  });

  // Each row replaces part of a valid input. In the second, a valid tempo change comes before the
  // operation that fails, so the test also shows that the first part isn't kept.
  it.each<[string, Partial<Parameters<typeof applyLocalMutation>[1]>, string]>([
    ["without operations", { ops: [] }, "At least one project operation is required"],
    ["that the engine refuses", { ops: [tempo(99), { type: "clip.delete", clipId: testId(70) }] }, "Clip not found"],
    [
      "on another generation",
      { expectedWorkingGeneration: workingGeneration(7) },
      "Working generation conflict: expected 7, found 1",
    ],
    [
      "that needs an unknown asset",
      { requiredAssetIds: [testId(9)] },
      `Unknown asset dependency for project "${PROJECT_ID}"`,
    ],
    ["of an unknown project", { projectId: testId(50) }, `Project state not found for project "${testId(50)}"`],
  ])("%s leaves nothing behind", (_, input, message) => {
    const store = openSeededStore();
    const before = storedRows(store);
    expect(() =>
      applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "new", ops: [tempo(99)], ...input }),
    ).toThrow(message);
    expect(storedRows(store)).toEqual(before);
    // The same id works afterwards with other operations, so the refused attempt hasn't been
    // recorded under it.
    expect(apply(store, "new", tempo(98)).state.workingSnapshot.project.tempo).toBe(98);
  });

  it("says which generations disagree", () => {
    const store = openSeededStore();
    // The cast lets the generation in as the text "0", and the error still has to name 0 as
    // expected and 1 as found.
    const input = { projectId: PROJECT_ID, clientOpId: "a", ops: [tempo(99)], expectedWorkingGeneration: "0" as never };
    expect(() => applyLocalMutation(store, input)).toThrow(
      new LocalWorkingGenerationConflictError(workingGeneration(0), workingGeneration(1)),
    );
  });
});

describe("operations that no engine should get", () => {
  const clip = { id: testId(60), trackId: TRACK_ID, name: "Take", startBeat: 0, lengthBeats: 4, ravoscript: "" };

  // The last value is the path in the message, which starts with the index of the operation.
  // Infinity has no form in JSON, where it would turn into null.
  it.each<[string, unknown, string]>([
    ["a member too many", { ...clip, asset: { ...testAsset(9), loudness: -14 } }, "0.clip.asset"],
    ["a position that can't be stored", { ...clip, startBeat: Number.POSITIVE_INFINITY }, "0.clip.startBeat"],
  ])("are refused for %s", (_, given, place) => {
    const store = openSeededStore();
    const before = storedRows(store);
    expect(() => apply(store, "new", { type: "clip.create", clip: given } as ProjectOperation)).toThrow(
      `Invalid project operations: ${place}`,
    );
    expect(storedRows(store)).toEqual(before);
  });
});

describe("a repeated request", () => {
  it("gets the first answer again and changes nothing, whatever it asks for", () => {
    const store = openSeededStore();
    const { operation, outbox, receiptBasis } = apply(store, "once", tempo(99));
    const before = storedRows(store);
    // Asks for another tempo and expects generation 1, which the first edit has already left
    // behind. Neither matters, since the known id is answered before they are looked at.
    const repeat = () =>
      applyLocalMutation(store, {
        projectId: PROJECT_ID,
        clientOpId: "once",
        ops: [tempo(50)],
        expectedWorkingGeneration: workingGeneration(1),
      });
    const expected = { operation, outbox, receiptBasis, transition: { baseWorkingGeneration: null }, idempotent: true };
    expect(repeat()).toMatchObject(expected);
    // The step comes from the record of the first request: 120 to 99, with no trace of the 50
    // asked for now.
    expect(repeat().step).toMatchObject({ before: { project: { tempo: 120 } }, after: { project: { tempo: 99 } } });
    expect(storedRows(store)).toEqual(before);
  });

  it("fails when what was recorded is gone", () => {
    const store = openSeededStore();
    // These entries are put into the log directly, without the records that a real mutation
    // leaves. The remote one fails for its missing outbox and the confirmed one for its missing
    // receipt basis, while an id that was never used gives null.
    insertLogEntry(store, { clientOpId: "theirs", status: "remote" });
    insertLogEntry(store, { clientOpId: "old", status: "confirmed" });
    const missing = 'Missing sync outbox for existing clientOpId "theirs"';
    expect(() => apply(store, "theirs", tempo(99))).toThrow(missing);
    expect(() => getLocalMutationByClientOpId(store, PROJECT_ID, "theirs")).toThrow(missing);
    expect(() => apply(store, "old", tempo(99))).toThrow(
      'Cannot replay legacy clientOpId "old": durable mutation receipt basis is unavailable',
    );
    expect(getLocalMutationByClientOpId(store, PROJECT_ID, "never")).toBeNull();
  });
});

describe("assets", () => {
  const asset = testAsset(9);
  const sampler = { samplerSample: { asset, label: "Kick", rootMidiNote: 60 } };

  it("that a duplicate plays without a record don't keep it from being edited", () => {
    const store = openSeededStore("local_only", testSnapshot({ tracks: [testTrack({ instrumentSource: sampler })] }));
    // The track still names the sample, but the project no longer has a record of it.
    store.db.exec("DELETE FROM asset_transfers; DELETE FROM project_assets");
    const update = { type: "track.update", trackId: TRACK_ID, updates: { instrumentSource: sampler } };
    const { operation } = apply(store, "edit", update as ProjectOperation);
    expect(operation.metadata).toMatchObject({ requiredAssetIds: [asset.assetId] });
    // The edit makes the record anew from what the instrument says of the asset, and marks the
    // file as missing here.
    expect(store.db.prepare("SELECT * FROM project_assets").all()).toMatchObject([
      { asset_id: asset.assetId, byte_length: 1000, local_state: "missing", remote_state: "local_only" },
    ]);
    expect(store.db.prepare("SELECT operation_id, asset_id FROM operation_asset_dependencies").all()).toEqual([
      { operation_id: operation.id, asset_id: asset.assetId },
    ]);
  });
});

describe("a disk that takes no more", () => {
  it("fails the edit clearly and keeps everything before it", () => {
    const store = openSeededStore("local_only");
    const { state } = apply(store, "before", tempo(99));
    const pages = store.db.pragma("page_count", { simple: true });
    // The database may not grow beyond the pages it has now, so the 750,000 characters of the new
    // track find no room.
    store.db.pragma(`max_page_count = ${pages}`);
    const text = "N: C4 @1:1 → 1\n".repeat(50_000);
    const create: ProjectOperation = { type: "track.create", track: { name: "Long", ravoscript: text } };
    expect(() => apply(store, "too much", create)).toThrow("database or disk is full");
    expect(requireProjectState(store, PROJECT_ID)).toEqual(state);

    // The page limit belongs to the connection and not to the file, so it is gone after reopening.
    // The same id then goes through, and the new track stands beside the seeded one.
    const later = reopen(store);
    expect(getProjectState(later, PROJECT_ID)).toEqual(state);
    expect(apply(later, "too much", create).state.workingSnapshot.tracks).toHaveLength(2);
  });
});

describe("a folder that can't be written in", () => {
  // Windows keeps such a flag only for files.
  it.skipIf(process.platform === "win32")("keeps the project closed, and as it was", () => {
    const store = openSeededStore("local_only");
    const { state } = apply(store, "before", tempo(99));
    close(store);
    const folder = join(store.db.name, "..");
    const isRoot = process.geteuid?.() === 0;
    // Without the right to write in the folder, SQLite can't create its journal files next to the
    // database. This has to come before the change of user, who couldn't change the folder's mode.
    chmodSync(folder, 0o555);
    // Nothing is read-only for root.
    if (isRoot) process.seteuid?.(65_534);
    try {
      // `openStore` is called directly, and the error has to reach the caller as SQLite words it.
      expect(() => openStore(store.db.name)).toThrow("attempt to write a readonly database");
    } finally {
      // Root has to be back before the mode is reset, for the same reason. Without the `finally`,
      // a failed check would leave the process as the other user and the folder locked.
      if (isRoot) process.seteuid?.(0);
      chmodSync(folder, 0o755);
    }
    // The failed opening must not have changed the file, so the earlier edit is there once the
    // folder can be written in again.
    expect(getProjectState(openTestStore(folder), PROJECT_ID)).toEqual(state);
  });
});
