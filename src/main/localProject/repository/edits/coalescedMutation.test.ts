/*
 * Checks when the requests of one gesture share a log entry and what that entry then holds. The
 * first tests send several requests under one coalesce key and look at the snapshot, the pending
 * log and the answers to repeated requests. A property test then plays random requests into two
 * stores, one merging and one appending, and expects equal projects. The last group changes one
 * condition between two requests and expects the second edit to survive apart from the first
 * entry.
 */
import { dirname } from "node:path";
import { confirmedRevision, entityVersion, type ProjectOperation } from "@corvane/project-ops";
import * as fc from "fast-check";
import { describe, expect, it } from "vitest";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import {
  insertLogEntry,
  PROJECT_ID,
  TRACK_ID,
  testAsset,
  testClip,
  testId,
  testSnapshot,
  testTrack,
} from "../../testing/projects.ts";
import { openSeededStore, storedRows } from "../../testing/seededStore.ts";
import { close } from "../openStore.ts";
import { loadPendingOperations } from "../operationLog.ts";
import { getProjectState } from "../projectState.ts";
import { setReplayBasis } from "../replayBasis.ts";
import type { LocalProjectStore } from "../store.ts";
import { confirmOperation } from "../sync/confirmation.ts";
import { markOutboxConflict } from "../sync/outboxReports.ts";
import { applyCoalescedLocalMutation, type CoalescedLocalMutationInput } from "./coalescedMutation.ts";
import { applyLocalMutation } from "./localMutation.ts";
import { getLocalMutationByClientOpId } from "./repeatedMutation.ts";

const tempo = (bpm: number): ProjectOperation => ({ type: "project.update", updates: { tempo: bpm } });
/**
 * The number stands for a clip through testId, so the same number always reaches the same clip.
 */
const move = (number: number, startBeat: number): ProjectOperation => ({
  type: "clip.update",
  clipId: testId(number),
  patch: { startBeat },
});

/**
 * Requests sent through here share the key "gesture" and so are candidates for merging, unless the
 * input overrides the key. The spread comes last for that reason.
 */
function applyGesture(
  store: LocalProjectStore,
  clientOpId: string,
  ops: readonly ProjectOperation[],
  input: Partial<CoalescedLocalMutationInput> = {},
) {
  return applyCoalescedLocalMutation(store, {
    projectId: PROJECT_ID,
    clientOpId,
    coalesceKey: "gesture",
    ops,
    ...input,
  });
}

describe("the requests of one gesture", () => {
  it("become one entry, each with a step and an answer of its own", () => {
    const clips = [testClip({ version: entityVersion(3) })];
    const store = openSeededStore("cloud_backed", testSnapshot({ clips }));
    const write = (ravoscript: string, fields: object = {}): ProjectOperation[] => [
      { type: "clip.update", clipId: clips[0]!.id, patch: { ravoscript, ...fields } },
    ];
    // The first write raises the clip from version 3 to 4, which is why the second one expects 4.
    const first = applyGesture(store, "first", write("one", { name: "Verse", expectedVersion: 3 }));
    const second = applyGesture(store, "second", write("two", { expectedVersion: 4 }));
    // The merged patch is applied to the clip as it was before the gesture, so it keeps the guard
    // of 3, not 4. The name survives although the second request doesn't mention it.
    const expected = { ravoscript: "two", name: "Verse", expectedVersion: 3 };
    // Receipt and step reach back to different points: reverting the entry restores the empty text
    // from before the gesture, while the step of the second request goes back to "one". The
    // working generation still rises with each request, here from 2 to 3, though the entry stays
    // the same.
    expect(second).toMatchObject({
      transition: { baseWorkingGeneration: 2, resultingWorkingGeneration: 3 },
      operation: { id: first.operation.id, clientOpId: "first", ops: [{ patch: expected }] },
      outbox: first.outbox,
      receiptBasis: { revert: { beforeSnapshots: { clips: { [clips[0]!.id]: { ravoscript: "" } } } } },
      step: { before: { clips: { [clips[0]!.id]: { ravoscript: "one" } } }, meter: { before: "4/4", after: "4/4" } },
      idempotent: false,
    });
    expect(second.operation.metadata).not.toHaveProperty("__historyMeter");
    expect(loadPendingOperations(store, PROJECT_ID)).toEqual([second.operation]);
    expect(getProjectState(store, PROJECT_ID)).toEqual(second.state);

    // Both requests are sent again with another text. They are recognised by their client ids, so
    // "three" must not get in and the stored rows must stay as they are.
    const before = storedRows(store);
    for (const [clientOpId, ravoscript] of [
      ["first", ""],
      ["second", "one"],
    ] as const) {
      const { step, operation, idempotent } = applyGesture(store, clientOpId, write("three"));
      expect({ operation, idempotent }).toEqual({ operation: second.operation, idempotent: true });
      // Each repeated request gets its own step back, even though the entry now holds both:
      // "first" started from the empty text, "second" from "one".
      expect(step).toMatchObject({ before: { clips: { [clips[0]!.id]: { ravoscript } } } });
      const record = getLocalMutationByClientOpId(store, PROJECT_ID, clientOpId);
      // The absorbed id leads to the entry as well, which goes on under the id of the request that
      // made it.
      expect(record).toMatchObject({ canonicalClientOpId: "first", ops: second.operation.ops });
    }
    expect(storedRows(store)).toEqual(before);
  });

  it("lose nothing when they change several things at once", () => {
    const tracks = [1, 2, 3].map((number) =>
      testTrack({ id: testId(number), name: `Track ${number}`, recordArmed: true }),
    );
    const arm = (number: number, recordArmed: boolean): ProjectOperation => ({
      type: "track.update",
      trackId: testId(number),
      updates: { recordArmed },
    });
    const store = openSeededStore("cloud_backed", testSnapshot({ tracks }));
    applyGesture(store, "first", [arm(1, false), arm(2, false)]);
    // Track 2 is in both requests and its later value wins. Track 1 has no partner in the second
    // request and track 3 none in the first, so both must be carried along, giving false, true,
    // false.
    const { state } = applyGesture(store, "second", [arm(2, true), arm(3, false)]);
    expect(state.workingSnapshot.tracks.map(({ recordArmed }) => recordArmed)).toEqual([false, true, false]);
    expect(loadPendingOperations(store, PROJECT_ID)).toHaveLength(1);
  });

  it("stay one entry while many clips are dragged", () => {
    const clips = [10, 11, 12].map((number, place) =>
      testClip({ id: testId(number), name: `Clip ${number}`, startBeat: 20 + place * 4 }),
    );
    const store = openSeededStore("local_only", testSnapshot({ clips }));
    // The block starts at 20, 24 and 28 and changes direction on the way. Going to 12, the clips
    // end at 12, 16 and 20: moved last clip first, as the entry had them, clip 12 would land on 20
    // while clip 10 is still there. The merge therefore has to try the order of the newest request
    // too.
    for (const start of [24, 22, 12, 16, 28]) {
      const ops = clips.map((_, place) => move(10 + place, start + place * 4));
      // Within a request, the clip at the front of the movement goes first, so that it leaves its
      // place before its neighbour arrives. To the right that is the last clip, hence the
      // reversal.
      const isToTheRight = start > getProjectState(store, PROJECT_ID)!.workingSnapshot.clips[0]!.startBeat;
      applyGesture(store, `drag to ${start}`, isToTheRight ? ops.reverse() : ops);
    }
    const state = getProjectState(store, PROJECT_ID);
    expect(state?.workingSnapshot.clips.map(({ startBeat }) => startBeat)).toEqual([28, 32, 36]);
    expect(loadPendingOperations(store, PROJECT_ID)).toHaveLength(1);
  });
});

it("keeps the crossfades that a tempo on the way would have broken", () => {
  const clipWith = (number: number, startBeat: number, audioState: object) => {
    const clip = testAudioClip(9, { id: testId(number), name: `Take ${number}`, startBeat, lengthBeats: 4 });
    // The window lasts two seconds, which is exactly four beats at 120 bpm. At 121 the same four
    // beats take about 1.98 seconds, so the clip no longer fits its window.
    const window = { sourceStartSeconds: 1, sourceDurationSeconds: 2 };
    return { ...clip, audioState: { ...clip.audioState!, ...window, ...audioState } };
  };
  const crossfadeToNext = { nextClipId: testId(11), durationSeconds: 0.5 };
  const clips = [clipWith(10, 0, { crossfadeToNext }), clipWith(11, 4, {})];
  const tracks = [testTrack({ trackKind: "audio" })];
  const store = openSeededStore("cloud_backed", testSnapshot({ tracks, clips }));
  const drag = (bpm: number) => applyGesture(store, `${bpm}`, [tempo(bpm)]).state.workingSnapshot.clips;
  expect(drag(121)[0]?.audioState).not.toHaveProperty("crossfadeToNext");
  // The merged entry sets 120 on the project from before the gesture, where the crossfade still
  // exists. Played one after the other, the requests would have lost it at 121 for good.
  expect(drag(120)).toEqual(clips);
  expect(loadPendingOperations(store, PROJECT_ID)).toHaveLength(1);
});

it("gives the same project as one request after the other, whatever they ask for", async () => {
  const clipIds = [10, 11, 12];
  const pad = { asset: testAsset(9), label: "Kick" };
  const instrumentSource = { drumPads: { 40: pad } };
  const drums = testTrack({
    id: testId(20),
    name: "Drums",
    deviceKind: "drums",
    instrumentId: "Tr808",
    instrumentSource,
  });
  // The choices are few and close together on purpose of the check: requests then often hit the
  // same clip, track or tempo, and clips moved in steps of two beats run into each other.
  const operation = fc.oneof(
    fc.record({ id: fc.constantFrom(...clipIds), beat: fc.nat(8) }).map(({ id, beat }) => move(id, beat * 2)),
    fc
      .record({ id: fc.constantFrom(...clipIds), name: fc.constantFrom("A", "B") })
      .map(({ id, name }): ProjectOperation => ({ type: "clip.update", clipId: testId(id), patch: { name } })),
    // A kit takes the samples with it that were put on another's pads.
    fc.constantFrom("Tr808", "Tr909").map((instrumentId): ProjectOperation => {
      return { type: "track.update", trackId: drums.id, updates: { instrumentId } };
    }),
    fc.constantFrom(36, 38).map((note): ProjectOperation => {
      const instrumentSource = { drumPads: { [note]: pad } };
      return { type: "track.update", trackId: drums.id, updates: { instrumentSource } };
    }),
    fc.nat(3).map((volume): ProjectOperation => ({ type: "track.update", trackId: TRACK_ID, updates: { volume } })),
    fc.integer({ min: 60, max: 70 }).map(tempo),
  );
  // At least two requests, since the first one of a gesture has nothing to merge into.
  const requests = fc.array(fc.array(operation, { minLength: 1, maxLength: 3 }), { minLength: 2, maxLength: 5 });
  const clips = clipIds.map((id) => testClip({ id: testId(id), name: `Clip ${id}`, startBeat: (id - 10) * 4 }));
  const project = testSnapshot({ tracks: [testTrack(), drums], clips });
  // Versions and the update time are blanked because they may differ rightly: a merged entry
  // counts as one change where separate entries count as several, and the two stores write at
  // different moments.
  const versionless = ({ project, tracks, clips }: ReturnType<typeof testSnapshot>) => [
    { ...project, updatedAt: null },
    [...tracks, ...clips].map((entity) => ({ ...entity, version: null })),
  ];

  const [merging, appending] = [1, 2].map(() => openSeededStore("cloud_backed", project));
  // A refusal counts as an outcome too, so both stores must refuse the same requests with the same
  // message.
  const outcome = (apply: () => { state: { workingSnapshot: ReturnType<typeof testSnapshot> } }) => {
    try {
      return versionless(apply().state.workingSnapshot);
    } catch (error) {
      return (error as Error).message;
    }
  };
  // Goes up with each run, including those made while shrinking a failure. It keeps client ids
  // from being taken for repeats of an earlier run, and gives each run a gesture of its own.
  let number = 0;
  await fc.assert(
    fc.property(requests, (lists) => {
      number += 1;
      lists.forEach((ops, index) => {
        const clientOpId = `${number}.${index}`;
        const merged = outcome(() => applyGesture(merging!, clientOpId, ops, { coalesceKey: `${number}` }));
        const input = { projectId: PROJECT_ID, clientOpId, ops };
        // Compared after each request, so a difference shows at the step that caused it and can't
        // be covered by a later edit.
        expect(merged).toEqual(outcome(() => applyLocalMutation(appending!, input)));
      });
      // The stores are shared by the runs, so both go back to the confirmed snapshot with no
      // pending work.
      for (const { db } of [merging!, appending!]) {
        db.exec(`DELETE FROM sync_outbox; DELETE FROM project_operation_log;
          UPDATE project_state SET working_snapshot_json = confirmed_snapshot_json`);
      }
    }),
    { numRuns: 40 },
  );
});

describe("a request gets an entry of its own", () => {
  // Fences entries up to local sequence 1, which has to take in the gesture's first entry for the
  // case to hold.
  const fence = `INSERT INTO publication_attempts (
      attempt_id, project_id, state, fenced_working_generation, fenced_local_sequence, fenced_snapshot_json,
      required_asset_ids_json, created_at, updated_at
    ) VALUES ('attempt', '${PROJECT_ID}', 'uploading', 1, 1, '{}', '[]', 1, 1)`;

  // Each case names a condition, a change made between the two requests, and fields that override
  // the second request. Cases without such fields send it under the same key and the default
  // policy, so the change alone must prevent the merge.
  it.each<[string, (store: LocalProjectStore) => unknown, Partial<CoalescedLocalMutationInput>?]>([
    ["has been sent", ({ db }) => db.exec("UPDATE sync_outbox SET claimed_at = 1")],
    ["is no longer the newest", (store) => insertLogEntry(store, { ops: [tempo(110)], queued: true })],
    ["is part of a publication", ({ db }) => db.exec(fence)],
    ["was made under another guard policy", () => {}, { guardPolicy: "latest" }],
    ["belongs to another gesture", () => {}, { coalesceKey: "another" }],
    ["stands on a snapshot of its own", (store) => setReplayBasis(store, PROJECT_ID, "stored_snapshot")],
    [
      "does what can't be merged",
      ({ db }) =>
        db
          .prepare("UPDATE project_operation_log SET ops_json = ?")
          .run(JSON.stringify([{ type: "automation.mode.set", trackId: TRACK_ID, mode: "touch" }])),
    ],
  ])("when the gesture's entry %s", (_, prepare, input) => {
    const store = openSeededStore("publishing");
    // Leaves the gesture's entry as the one queued row, so that the claim below can do without a
    // WHERE.
    store.db.exec("DELETE FROM sync_outbox");
    const first = applyGesture(store, "first", [tempo(100)]);
    prepare(store);
    const second = applyGesture(store, "second", [tempo(101)], input);
    expect(second.operation.id).not.toBe(first.operation.id);
    // The new entry carries the key itself, so the gesture can go on growing there.
    expect(second.outbox?.coalesceKey).toBe(input?.coalesceKey ?? "gesture");
    expect(second.state.workingSnapshot.project.tempo).toBe(101);
  });

  it("when the gesture's entry is from an earlier start, since a copy of the data may have sent it", () => {
    const copied = openSeededStore();
    applyGesture(copied, "first", [tempo(100)]);
    close(copied);
    // Opens the same data directory again, as a restart would. The entry is still pending in the
    // database, but this store hasn't made it itself.
    const store = openTestStore(dirname(copied.db.name));
    applyGesture(store, "second", [tempo(101)]);
    const remoteRevision = confirmedRevision(getProjectState(store, PROJECT_ID)!.confirmedRevision + 1);
    // The service confirms "first" with tempo 100 alone. Had 101 been merged into that entry, this
    // confirmation would settle it without the newer tempo.
    confirmOperation(store, {
      projectId: PROJECT_ID,
      clientOpId: "first",
      remoteRevision,
      ops: [tempo(100)],
      source: "http",
    });
    expect(getProjectState(store, PROJECT_ID)?.workingSnapshot.project.tempo).toBe(101);
  });

  it("when what the gesture builds on is in conflict", () => {
    const store = openSeededStore();
    const edit = (clientOpId: string, op: ProjectOperation) =>
      applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId, ops: [op] });
    const clipId = testId(10);
    const name = (text: string): ProjectOperation => ({ type: "clip.update", clipId, patch: { name: text } });
    // The clip comes from this pending creation, not from the confirmed snapshot. Once the
    // creation is in conflict, the later edits build on something that replaying from the
    // confirmed state may not provide.
    edit("new", { type: "clip.create", clip: { id: clipId, trackId: TRACK_ID, startBeat: 0, lengthBeats: 4 } });
    markOutboxConflict(store, "new", "refused");
    edit("moved", move(10, 8));
    applyGesture(store, "first", [name("V")]);
    const { state } = applyGesture(store, "second", [name("Verse")]);
    // Both the earlier move to beat 8 and the gesture's last name have to remain.
    expect(state.workingSnapshot.clips).toMatchObject([{ name: "Verse", startBeat: 8 }]);
  });
});
