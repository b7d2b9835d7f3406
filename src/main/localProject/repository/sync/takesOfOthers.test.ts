/*
 * Runs unsent local edits against operations that another device got in first, and checks what is
 * left of both, above all of new clips whose track is gone or whose place is taken. A store is
 * seeded, local edits are queued under client operation ids, and catchUp then brings in the remote
 * operations. Its outcome either shows that the edits were replayed or carries a replayConflict,
 * which resolveConflict settles with keep-local. The resulting project is read through present and
 * the queue through sentTypes or listOutboxEntries, while the outcome tells what the user hears
 * of. The order of the edits is part of each case, since later ones build on earlier ones.
 */
import { entityVersion, type OperationOf, type ProjectOperation, validateOps } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { insertTestAsset } from "../../testing/assets.ts";
import { testAudioClip } from "../../testing/audioClips.ts";
import { catchUp, edit, present, sentTypes } from "../../testing/otherDevice.ts";
import {
  PROJECT_ID,
  playingSample,
  TRACK_ID,
  testAsset,
  testClip,
  testId,
  testSnapshot,
  testTrack,
} from "../../testing/projects.ts";
import { openSeededStore } from "../../testing/seededStore.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import { applyResolvedCommand } from "../edits/resolvedCommand.ts";
import type { LocalProjectStore } from "../store.ts";
import { resolveConflict } from "./conflictResolution.ts";
import { claimNextOutboxEntry } from "./outboxClaim.ts";
import { markOutboxConflict } from "./outboxReports.ts";
import { listOutboxEntries } from "./outboxRows.ts";

/**
 * Overrides of start or length leave this id alone, so the operations below reach the seeded clip
 * in whatever shape a test gives it.
 */
const clipId = testClip().id;
/**
 * The number is used for both the id and the name. With 8 beats each, newClip(60, 0) covers beats
 * 0 to 8, so newClip(61, 0) collides with it on the same track, while clips at 16 and 32 leave
 * each other room.
 */
const newClip = (number: number, startBeat: number): ProjectOperation => ({
  type: "clip.create",
  clip: { id: testId(number), trackId: TRACK_ID, name: `Clip ${number}`, startBeat, lengthBeats: 8 },
});
const deleteTrack: ProjectOperation = { type: "track.delete", trackId: TRACK_ID };

/**
 * Keeps the order in which the project lists its clips. The tests compare it with toEqual, so they
 * check that order as well as which clips are left.
 */
const clipIds = (store: LocalProjectStore) => present(store).clips.map(({ id }) => id);

const asset = testAsset(9, { durationSeconds: 4 });
/**
 * No length is given. The sound lasts 4 seconds, so its length in beats depends on the tempo: 4 ×
 * tempo / 60, which is 8 beats at 120.
 */
const takeAt = (startBeat: number): ProjectOperation => ({
  type: "clip.create",
  clip: {
    id: testId(60),
    trackId: TRACK_ID,
    name: "Take",
    startBeat,
    asset,
    audioState: testAudioClip(9).audioState!,
  },
});
/**
 * Enters the sound that takeAt uses, with the same content hash, as present here and available
 * remotely. The tests that place such a take call this first. A row that is there already is left
 * as it is.
 */
const knowSound = (store: LocalProjectStore) =>
  store.db.exec(`INSERT OR IGNORE INTO project_assets (
    asset_id, project_id, content_hash, byte_length, storage_mode, local_relative_path, local_state, remote_state, created_at, updated_at
  ) VALUES ('${asset.assetId}', '${PROJECT_ID}', '${asset.contentHash}', 1000, 'collected', 'assets/a', 'present', 'available', 1, 1)`);

describe("a take on a track that another device has deleted", () => {
  // The track's settings were changed before the take, and the take was renamed after it. All of
  // that has to be there when the track returns, though the remote deletion knew nothing of it.
  it("is kept, and the track comes back for it, empty but for that", () => {
    const tracks = [
      testTrack({ name: "Voice", trackKind: "audio" }),
      testTrack({ id: testId(4), name: "Other", orderIndex: 1 }),
    ];
    const store = openSeededStore("cloud_backed", testSnapshot({ tracks, clips: [testAudioClip(8)] }));
    knowSound(store);
    // The track is back with both.
    edit(store, "arm", { type: "track.update", trackId: TRACK_ID, updates: { recordArmed: true } });
    edit(store, "effect", { type: "effect.add", trackId: TRACK_ID, kind: "reverb", effectInstanceId: "reverb" });
    // Recording makes room for itself first.
    edit(store, "take", { type: "clip.delete", clipId }, takeAt(2));
    edit(store, "name", { type: "clip.update", clipId: testId(60), patch: { name: "Best" } });
    // The second operation gives the name Voice to the other track. The returning track therefore
    // can't have its old name back and becomes "Voice 2".
    const remote: ProjectOperation[] = [
      { type: "track.delete", trackId: TRACK_ID },
      { type: "track.update", trackId: testId(4), updates: { name: "Voice" } },
    ];
    const outcome = catchUp(store, ...remote);
    expect(outcome.returnedTracks).toEqual([{ id: TRACK_ID, name: "Voice 2" }]);
    expect(outcome).not.toHaveProperty("droppedOperations");
    const { tracks: standing, clips } = present(store);
    const voice = standing.find(({ id }) => id === TRACK_ID);
    expect(voice).toMatchObject({ name: "Voice 2", trackKind: "audio", recordArmed: true });
    expect(voice?.effects?.insertOrder).toEqual(["reverb"]);
    // toMatchObject also compares the length of an array, so this fails if the seeded clip comes
    // back with the track. The rename was queued as a later edit and has to follow the take.
    expect(clips).toMatchObject([{ name: "Best", trackId: TRACK_ID }]);
    // The track is created in the take's own entry and ahead of the clip, which couldn't be placed
    // without it. The clip.delete that made room has dropped out, because that clip went with the
    // track.
    expect(sentTypes(store, "take")).toEqual(["track.create", "clip.create"]);
  });

  it("is kept with the track's automation, also with points that were set before it", () => {
    const target = { kind: "track", trackId: TRACK_ID, param: "volume" } as const;
    const lane = { id: testId(50), trackId: TRACK_ID, target, points: [{ timeBeats: 0, value: -12 }], enabled: true };
    const points = [{ timeBeats: 4, value: -20 }];
    const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip()], automationLanes: [lane] }));
    // This edit needs a lane that the remote deletion removes with the track. The lane has to
    // return too, and with these points: the value at beat 4 and not the seeded one at beat 0.
    edit(store, "points", { type: "automation.points.replace", laneId: lane.id, points });
    edit(store, "take", newClip(60, 32));
    // The points count as kept, so nothing may be reported as dropped.
    expect(catchUp(store, deleteTrack)).not.toHaveProperty("droppedOperations");
    expect(present(store).automationLanes).toEqual([{ ...lane, points }]);
  });

  it.each(["before", "after"])("is kept with automation that was new %s it", (when) => {
    const target = { kind: "track", trackId: TRACK_ID, param: "volume" } as const;
    const lane = { id: testId(50), trackId: TRACK_ID, target, points: [{ timeBeats: 0, value: -12 }], enabled: true };
    const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip()] }));
    const points = [{ timeBeats: 4, value: -20 }];
    const drawn: ProjectOperation[] = [
      { type: "automation.lane.create", lane },
      { type: "automation.points.replace", laneId: lane.id, points },
    ];
    const take = newClip(60, 32);
    // Each operation is an edit of its own, with its type as the id, which is unique among the
    // three. The lane is thus queued ahead of the clip that brings the track back in one run and
    // behind it in the other.
    for (const op of when === "before" ? [...drawn, take] : [take, ...drawn]) edit(store, op.type, op);
    expect(catchUp(store, deleteTrack)).not.toHaveProperty("droppedOperations");
    expect(present(store).automationLanes).toEqual([{ ...lane, points }]);
  });

  it("is kept when the track comes back by another way, too", () => {
    const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip()] }));
    // The take replaces the seeded clip, so the edit depends on whether that clip exists. It does
    // at first, not after the track's deletion, and again once the others have undone that.
    edit(store, "take", { type: "clip.delete", clipId }, newClip(60, 0));
    catchUp(store, deleteTrack);
    expect(sentTypes(store, "take")).toContain("track.create");
    // Its deletion was undone.
    const { id, name, startBeat } = testClip();
    const outcome = catchUp(
      store,
      { type: "track.create", track: { id: TRACK_ID, name: "Back" } },
      { type: "clip.create", clip: { id, name, startBeat, trackId: TRACK_ID } },
    );
    // The track now exists under the id that the entry was about to create. That must not count as
    // a clash.
    expect(outcome).not.toHaveProperty("replayConflict");
    expect(present(store)).toMatchObject({ tracks: [{ name: "Back" }], clips: [{ id: testId(60) }] });
    // The track.create of the first round has to go, since the others' track is there, and the
    // clip.delete has to be in, since the clip is back where the take was recorded. What is sent
    // thus follows the state that the others have left, not the form that the entry had last.
    expect(sentTypes(store, "take")).toEqual(["clip.delete", "clip.create"]);
  });

  it("is kept when it was the second one there and went to a new track, also after the user had to decide", () => {
    const store = openSeededStore(
      "cloud_backed",
      testSnapshot({ tracks: [testTrack({ trackKind: "audio" })], clips: [] }),
    );
    knowSound(store);
    // Both come from takeAt(2) and so have the same id and place. The first gets another id below,
    // or the second could not be told from it.
    const [first, second] = [takeAt(2), takeAt(2)] as OperationOf<"clip.create">[];
    edit(store, "first", { ...first!, clip: { ...first!.clip, id: testId(59) } });
    // The second take replaces the first, which the others never get to see.
    edit(store, "second", { type: "clip.delete", clipId: testId(59) }, second!);
    const track = { id: testId(50), name: "Mine", trackKind: "audio" } as const;
    const move: ProjectOperation = { type: "clip.transfer", clipId: testId(60), trackId: track.id };
    // The order within this edit matters: the new track has to exist before the take can go there,
    // and the take has to leave the old track before that is deleted.
    edit(store, "track", { type: "track.create", track }, move, deleteTrack);
    expect(catchUp(store, deleteTrack)).toHaveProperty("replayConflict");
    resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
    // Only the new track may be left. The old one, which both sides have deleted, must not come
    // back for the sake of the takes that once lay on it.
    expect(present(store)).toMatchObject({
      tracks: [{ id: track.id }],
      clips: [{ id: testId(60), trackId: track.id }],
    });
  });

  it("isn't told of when the track is in conflict", () => {
    const store = openSeededStore();
    const trackId = testId(50);
    edit(store, "track", { type: "track.create", track: { id: trackId, name: "Mine" } });
    // From here on the track's creation is in conflict, so the clip that is queued next lies on a
    // track that the others don't have, although nobody has deleted it.
    markOutboxConflict(store, "track", "refused");
    const clip = { id: testId(51), trackId, name: "Verse", startBeat: 8, lengthBeats: 8 };
    edit(store, "clip", { type: "clip.create", clip });
    // The remote change has nothing to do with the track. A returned track in the outcome would
    // tell the user of a deletion that never happened.
    expect(catchUp(store, { type: "project.update", updates: { key: "D" } })).not.toHaveProperty("returnedTracks");
    resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "a" });
    // The empty object stands for whatever track the store was seeded with. The clip was queued
    // behind the conflict and has to arrive together with its track.
    expect(present(store)).toMatchObject({ tracks: [{}, { id: trackId }], clips: [clip] });
  });
});

describe("a deleted track on which somebody else has recorded since", () => {
  // The local deletion was made when only the seeded clip lay on the track. It may therefore
  // remove that clip but not the one that arrived since, nor the track under it.
  it("stays for that, and only for that", () => {
    const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip()] }));
    edit(store, "delete", deleteTrack);
    const outcome = catchUp(store, newClip(60, 16));
    expect(outcome).toMatchObject({ keptTracks: [{ id: TRACK_ID }] });
    expect(clipIds(store)).toEqual([testId(60)]);
    // The deletion of the track has turned into the deletion of the clip that the user knew of. If
    // track.delete were still sent, the other device would lose its recording.
    expect(sentTypes(store, "delete")).toEqual(["clip.delete"]);
    // The user has been told once that the track stays. Another clip on it is no news, so it isn't
    // reported a second time.
    expect(catchUp(store, newClip(61, 32))).not.toHaveProperty("keptTracks");
    expect(clipIds(store)).toEqual([testId(60), testId(61)]);
  });

  it("stays also when it was empty, and its deletion can have been undone", () => {
    const target = { kind: "track", trackId: TRACK_ID, param: "volume" } as const;
    const lane = { id: testId(6), trackId: TRACK_ID, target, points: [] };
    // With no clip on the track, the deletion has none to delete in the track's stead when the
    // track has to stay.
    const store = openSeededStore("cloud_backed", testSnapshot({ clips: [], automationLanes: [lane] }));
    const { name } = present(store).tracks[0]!;
    edit(store, "delete", deleteTrack);
    const track = { id: TRACK_ID, name };
    // Both the deletion and its undoing are still unsent when the remote clip arrives. If the
    // track stays for that clip, creating it again under the same id, and its lane with it, must
    // not end as a conflict.
    edit(store, "undo", { type: "track.create", track }, { type: "automation.lane.create", lane });
    expect(catchUp(store, newClip(60, 0))).not.toHaveProperty("replayConflict");
    expect(present(store)).toMatchObject({ clips: [{ id: testId(60) }], automationLanes: [{ id: lane.id }] });
  });
});

it("two takes that cut into the same clip can both be kept", () => {
  // The clip is 12 beats long, so each side can cut it and record over the remainder.
  const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip({ lengthBeats: 12 })] }));
  const cut = (patch: object): ProjectOperation => ({ type: "clip.update", clipId, patch });
  // The user keeps beats 0 to 4 of the clip and records over 4 to 12.
  edit(store, "take", cut({ startBeat: 0, lengthBeats: 4 }), newClip(60, 4));
  // The others keep beats 8 to 12 and record over 0 to 8. The offset of 8 matches the later start,
  // so the notes left over stay at their beats. The takes overlap from 4 to 8, and what each side
  // has left of the clip lies under the other's take.
  catchUp(store, cut({ startBeat: 8, lengthBeats: 4, contentOffsetBeats: 8 }), newClip(61, 0));
  const forced = resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
  // Forcing may give things up, but here it has no need to: both takes are there, and the clip is
  // still there once.
  expect(forced).not.toHaveProperty("droppedOperations");
  expect(clipIds(store)).toEqual([clipId, testId(61), testId(60)]);
});

it("a take is kept without a loss also when it has replaced an earlier one that was never sent", () => {
  const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip({ lengthBeats: 12 })] }));
  // Start, length and offset change together so that the clip still ends at beat 12 and its notes
  // stay in place: cut(8) gives start 8, length 4, offset 8, and cut(9) gives 9, 3 and 9.
  const cut = (startBeat: number): ProjectOperation => {
    const patch = { startBeat, lengthBeats: 12 - startBeat, contentOffsetBeats: startBeat };
    return { type: "clip.update", clipId, patch };
  };
  edit(store, "first", cut(8), newClip(60, 0));
  // This removes the first take before it was sent and cuts the clip once more. Only take 61 is
  // left to be kept, though the queue still holds the edit that made take 60.
  edit(store, "second", { type: "clip.delete", clipId: testId(60) }, cut(9), newClip(61, 0));
  catchUp(store, cut(8), newClip(62, 0));
  // A key without ":force" is enough here, so the user doesn't have to agree to a loss.
  const kept = resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key" });
  expect(kept.status).toBe("resolved");
  expect(kept).not.toHaveProperty("droppedOperations");
  // Take 60 must not return, although its creation was still in the queue when the others' take
  // arrived.
  expect(clipIds(store)).toEqual([clipId, testId(62), testId(61)]);
});

// A take in the middle splits the clip into a front and a rest. When both sides do that there are
// two rests with the same notes, and only one is wanted unless the user has changed theirs.
it("two takes in the middle of the same clip leave one end of it, unless somebody has worked in the other", () => {
  const ravoscript = "N: C4 @1:1 → 1";
  const [left, write] = [testClip({ lengthBeats: 12, ravoscript }), "N: D4 @3:2 → 1"];
  // Hides the takeAt above. With startBeat 4 the clip keeps beats 0 to 4, the take has 4 to 6, and
  // the rest starts at 6 with 6 beats. With 5 it is 0 to 5, 5 to 7, and 7 with 5 beats. The rest
  // ends at beat 12 in both cases, as the whole clip did.
  const takeAt = (startBeat: number, take: number, rest: number): ProjectOperation[] => [
    { type: "clip.update", clipId, patch: { lengthBeats: startBeat } },
    {
      type: "clip.create",
      clip: {
        id: testId(rest),
        trackId: TRACK_ID,
        name: `Rest ${rest}`,
        ravoscript,
        startBeat: startBeat + 2,
        lengthBeats: 10 - startBeat,
        contentOffsetBeats: startBeat + 2,
      },
    },
    { type: "clip.create", clip: { id: testId(take), trackId: TRACK_ID, name: "Take", startBeat, lengthBeats: 2 } },
  ];
  for (const isUsed of [false, true]) {
    const store = openSeededStore("cloud_backed", testSnapshot({ clips: [left] }));
    edit(store, "take", ...takeAt(4, 60, 61));
    // Once the user has written notes into their rest, it is no longer a mere repeat of what the
    // others' rest holds.
    if (isUsed) edit(store, "write", { type: "clip.content.replace", clipId: testId(61), ravoscript: write });
    // The others' take at 5 to 7 overlaps the user's at 4 to 6, and their rest at 7 to 12 overlaps
    // the user's at 6 to 12.
    catchUp(store, ...takeAt(5, 70, 71));
    const forced = resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
    expect(forced).not.toHaveProperty("droppedOperations");
    const others = [clipId, testId(71), testId(70)];
    // The others' three clips come first. The user's rest, 61, joins them only if it was written
    // in, while the user's take, 60, is kept either way.
    expect(clipIds(store)).toEqual([...others, ...(isUsed ? [testId(61)] : []), testId(60)]);
  }
});

// The second value is what both devices do before they record. In the second case both delete the
// same clip, so the two agree about that and differ only about the take.
it.each([
  ["an empty place", []],
  ["the place of the same clip", [{ type: "clip.delete", clipId } as const]],
])("two takes at %s can both be kept", (_, room) => {
  // A clip is seeded only if there is one to delete, so that the first case really starts from an
  // empty place.
  const store = openSeededStore("cloud_backed", testSnapshot({ clips: room.length > 0 ? [testClip()] : [] }));
  edit(store, "take", ...room, newClip(60, 0));
  edit(store, "name", { type: "clip.update", clipId: testId(60), patch: { name: "Best" } });
  expect(catchUp(store, ...room, newClip(61, 0))).toHaveProperty("replayConflict");
  const kept = resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key" });
  expect(kept.status).toBe("resolved");
  expect(kept).not.toHaveProperty("droppedOperations");
  const { tracks, clips } = present(store);
  // The others' take stays on the old track, as it was there first, and the user's goes to a
  // second one. Its name was given by a later edit, which has to find the take on the new track.
  expect(clips).toMatchObject([
    { id: testId(61), trackId: TRACK_ID },
    { name: "Best", trackId: tracks[1]!.id },
  ]);
  // It has to be told where the take is.
  expect(kept).toMatchObject({ ownTracks: [{ id: tracks[1]!.id, name: tracks[1]!.name }] });
});

// The user's deletions have nothing left to do once the others have made the same ones. They must
// not turn a simple move to a new track into a question about losses.
it("a take whose place others have taken is kept without a question also beside deletions that they have made as well", () => {
  const beside = testClip({ id: testId(41), name: "Beside", startBeat: 20 });
  const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip({ startBeat: 32 }), beside] }));
  const deletions = [clipId, beside.id].map((id) => ({ type: "clip.delete", clipId: id }) as const);
  edit(store, "take", newClip(60, 0));
  edit(store, "delete", deletions[0]!);
  // The second deletion shares its edit with a rename. The edit can't be passed over as a whole
  // just because its deletion is already done.
  edit(store, "delete more", deletions[1]!, { type: "track.update", trackId: TRACK_ID, updates: { name: "Voice" } });
  // The conflict comes from the two takes, which both lie at beats 0 to 8. The deleted clips
  // started at 20 and 32, away from them.
  expect(catchUp(store, newClip(61, 0), ...deletions)).toHaveProperty("replayConflict");
  const kept = resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key" });
  expect(kept.status).toBe("resolved");
  expect(clipIds(store)).toEqual([testId(61), testId(60)]);
  // The rename has survived the edit whose other half had become needless.
  expect(present(store).tracks[0]).toMatchObject({ name: "Voice" });
});

describe("a take whose place others have taken", () => {
  // The others' split puts a clip of their own, 61, from beat 6 to the end at 12. That collides
  // with the user's take at 4 to 12 and changes the clip that the user has cut.
  const split: ProjectOperation = { type: "clip.split", clipId, splitBeat: 6, createdClipId: testId(61) };
  function openWithTake(): LocalProjectStore {
    const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip({ lengthBeats: 12 })] }));
    // The cut names the version of the clip that it was made on, so the edit is tied to the clip
    // as it was before the others changed it.
    const patch = { lengthBeats: 4, expectedVersion: entityVersion(1) };
    edit(store, "take", { type: "clip.update", clipId, patch }, newClip(60, 4));
    edit(store, "name", { type: "clip.update", clipId: testId(60), patch: { name: "Best" } });
    return store;
  }

  it("is no question when it was undone before it was sent", () => {
    const store = openWithTake();
    // Undone from the newest edit to the oldest: the rename needs the take, which the undoing of
    // the first edit removes.
    for (const edited of ["name", "take"]) {
      // The recorded step of an edit tells the undo command what to restore, so it has to be
      // recalled before the command is built.
      const bases = [store.historySteps.recall(PROJECT_ID, edited)!];
      const command = { kind: "history.restore", direction: "undo", bases } as const;
      applyResolvedCommand(store, { projectId: PROJECT_ID, clientOpId: `undo ${edited}`, command });
    }
    edit(store, "tempo", { type: "project.update", updates: { tempo: 90 } });
    const outcome = catchUp(store, split);
    expect(outcome).not.toHaveProperty("replayConflict");
    expect(outcome).not.toHaveProperty("droppedOperations");
    expect(clipIds(store)).toEqual([clipId, testId(61)]);
    // The two edits and their undoings have cancelled out and left the queue. If one of them were
    // still there, its replay would meet the split. The tempo shows that unrelated edits stay.
    expect(listOutboxEntries(store, PROJECT_ID).map(({ outbox }) => outbox.clientOpId)).toEqual(["tempo"]);
  });

  it("stays away when it was deleted since", () => {
    const store = openWithTake();
    // The creation of the take is still queued ahead of its deletion, so the replay meets the
    // others' clip at beat 4 before it gets to the deletion.
    edit(store, "delete", { type: "clip.delete", clipId: testId(60) });
    const room: ProjectOperation = { type: "clip.update", clipId, patch: { lengthBeats: 4 } };
    // Others have changed the clip, too, but that isn't why.
    const reason = "Clip overlaps an existing clip on this track.";
    expect(catchUp(store, room, newClip(61, 4))).toMatchObject({ replayConflict: { reason } });
    resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
    // Keeping the local side means keeping the deletion too. The take must not be given a track of
    // its own only because its creation had no room.
    expect(clipIds(store)).toEqual([clipId, testId(61)]);
    expect(present(store).tracks).toHaveLength(1);
  });
});

it.each([false, true])(
  "a copy with notes of its own is kept when others have taken its place (and deleted another clip: %s)",
  (isDeleted) => {
    const beside = testClip({ id: testId(41), name: "Beside", startBeat: 20 });
    const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip(), beside] }));
    const copy = testId(60);
    // The order within the edit matters: the copy needs its source, which the last operation
    // deletes. Once the edit is done the copy can't be made from that clip again, so its notes
    // would be lost with it.
    edit(
      store,
      "copy",
      { type: "clip.duplicate", sourceClipId: clipId, newClipId: copy, startBeat: 40 },
      { type: "clip.content.replace", clipId: copy, ravoscript: "N: C4 @1:1 → 1" },
      { type: "clip.update", clipId: beside.id, patch: { name: "Verse" } },
      { type: "clip.delete", clipId },
    );
    // In this case the edit has a second obstacle: it also renames the clip that the others have
    // deleted.
    const deletion: ProjectOperation[] = isDeleted ? [{ type: "clip.delete", clipId: beside.id }] : [];
    expect(catchUp(store, newClip(61, 40), ...deletion)).toHaveProperty("replayConflict");
    resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
    // Looks for the notes and not for an id or a track, since it only matters that the user's work
    // is still there.
    expect(present(store).clips.map(({ ravoscript }) => ravoscript)).toContain("N: C4 @1:1 → 1");
  },
);

it("a copy with notes of its own is kept also when it was made of a clip that the service hasn't got yet", () => {
  const beside = testClip({ id: testId(41), name: "Beside", startBeat: 20 });
  const store = openSeededStore("cloud_backed", testSnapshot({ clips: [beside] }));
  const [copy, ravoscript] = [testId(61), "N: C4 @1:1 → 1"];
  // The copy's source exists only in this earlier, unsent edit, so the copy depends on an entry
  // ahead of it in the queue as well as on its own.
  edit(store, "new", newClip(60, 0));
  edit(
    store,
    "copy",
    { type: "clip.duplicate", sourceClipId: testId(60), newClipId: copy, startBeat: 40 },
    { type: "clip.content.replace", clipId: copy, ravoscript },
    { type: "clip.update", clipId: beside.id, patch: { name: "Verse" } },
  );
  // Both obstacles at once: the place at beat 40 is taken, and the clip that the same edit renames
  // is gone. Neither may cost the user the notes in the copy.
  expect(catchUp(store, newClip(62, 40), { type: "clip.delete", clipId: beside.id })).toHaveProperty("replayConflict");
  resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
  expect(present(store).clips.map((clip) => clip.ravoscript)).toContain(ravoscript);
});

it("a copy that was cut to a shorter one at once is kept without a question when others have taken its place", () => {
  const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip()] }));
  const [copy, end] = [testId(60), testId(61)];
  // What is left of this edit is a clip from beat 40 to 42. The end piece is made and deleted
  // within it, so nobody else ever needs to see it.
  edit(
    store,
    "copy",
    { type: "clip.duplicate", sourceClipId: clipId, newClipId: copy, startBeat: 40 },
    { type: "clip.split", clipId: copy, splitBeat: 42, createdClipId: end },
    { type: "clip.delete", clipId: end },
  );
  expect(catchUp(store, newClip(62, 40))).toHaveProperty("replayConflict");
  // The edit contains a deletion, but of a piece that it has made itself. That is no loss to ask
  // about, so the key without ":force" has to do.
  const kept = resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key" });
  expect(kept.status).toBe("resolved");
  // The length is 42 − 40 = 2. The copy has to stay as it was cut and not return in the length of
  // its source.
  expect(present(store).clips.find(({ id }) => id === copy)).toMatchObject({ startBeat: 40, lengthBeats: 2 });
});

describe("a piece that was moved away, when others have taken its place and deleted another clip", () => {
  const [piece, ravoscript] = [testId(60), "N: C4 @1:1 → 1"];
  const [beside, voice] = [
    testClip({ id: testId(41), name: "Beside", startBeat: 20 }),
    testTrack({ id: testId(70), name: "Voice", orderIndex: 1 }),
  ];
  const write: ProjectOperation = { type: "clip.content.replace", clipId: piece, ravoscript };

  // Splits the first clip at beat 4, so that the piece covers 4 to 8, and takes it away by the
  // given operation in the same edit. The rename of the other clip is there to fail once the
  // others have deleted that one. Further operations join the same edit.
  function movePieceAway(way: ProjectOperation, ...more: ProjectOperation[]): LocalProjectStore {
    const clips = [testClip({ lengthBeats: 8 }), beside, testClip({ id: testId(42), trackId: voice.id })];
    const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack(), voice], clips }));
    edit(
      store,
      "cut",
      { type: "clip.split", clipId, splitBeat: 4, createdClipId: piece },
      way,
      { type: "clip.update", clipId: beside.id, patch: { name: "Verse" } },
      ...more,
    );
    return store;
  }
  // Blocks both ways at once. Clip 61 takes beat 40 on the first track, where the move goes, and
  // clip 42 goes to beat 4 on the second one, where a transferred piece would lie, since the
  // transfer names no beat.
  const takePlace = (store: LocalProjectStore) =>
    catchUp(
      store,
      newClip(61, 40),
      { type: "clip.move", clipId: testId(42), startBeat: 4 },
      { type: "clip.delete", clipId: beside.id },
    );
  const later: ProjectOperation = { type: "clip.move", clipId: piece, startBeat: 40 };
  const elsewhere: ProjectOperation = { type: "clip.transfer", clipId: piece, trackId: voice.id };

  // Crosses the two ways with the two times at which notes can be written. Notes of the same edit
  // stand or fall with the split, while later ones sit in an entry that needs the piece to exist.
  it.each([
    { notes: "later notes", way: later, isOneEdit: false },
    { notes: "notes of the same edit", way: later, isOneEdit: true },
    { notes: "later notes on another track", way: elsewhere, isOneEdit: false },
    { notes: "notes of the same edit on another track", way: elsewhere, isOneEdit: true },
  ])("is kept with $notes", ({ way, isOneEdit }) => {
    const store = movePieceAway(way, ...(isOneEdit ? [write] : []));
    if (!isOneEdit) edit(store, "notes", write);
    expect(takePlace(store)).toHaveProperty("replayConflict");
    resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
    expect(present(store).clips.map((clip) => clip.ravoscript)).toContain(ravoscript);
  });

  // Such a piece holds nothing that the whole clip doesn't have. Giving the edit up costs only an
  // arrangement, so the user is told of it but not asked.
  it("is no question without notes of its own", () => {
    const outcome = takePlace(movePieceAway(later));
    expect(outcome).not.toHaveProperty("replayConflict");
    expect(outcome).toMatchObject({ droppedOperations: [{ clientOpId: "cut" }] });
  });
});

it("a copy that goes to a track of its own isn't sent before the sample that the track has got since", () => {
  const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip()] }));
  // Queued before the track has its sample, so this edit by itself refers to no sound at all.
  edit(store, "copy", { type: "clip.duplicate", sourceClipId: clipId, newClipId: testId(60), startBeat: 40 });
  insertTestAsset(store, asset.assetId, { content_hash: asset.contentHash });
  const instrumentSource = playingSample(asset);
  edit(store, "fill", { type: "track.update", trackId: TRACK_ID, updates: { instrumentSource } });
  expect(catchUp(store, newClip(61, 40))).toHaveProperty("replayConflict");
  resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
  // The copy's new track plays the same sample as the old one, though the sample was chosen after
  // the copy was made.
  expect(present(store).tracks).toMatchObject([{ instrumentSource }, { instrumentSource }]);
  // Null means that no entry may be sent now. The copy's entry comes first and has to create a
  // track with the sample, so it has to wait as the edit that filled the old track does.
  expect(claimNextOutboxEntry(store, PROJECT_ID)).toBeNull();
});

it("a copy with notes of its own brings the track back to which it was copied", () => {
  const other = testTrack({ id: testId(70), name: "Other", orderIndex: 1 });
  const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack(), other], clips: [testClip()] }));
  const [copy, ravoscript] = [testId(60), "N: C4 @1:1 → 1"];
  // The copy lies on the other track while its source stays on the first, so the remote deletion
  // of the other track takes away only the place of the copy.
  edit(store, "copy", { type: "clip.duplicate", sourceClipId: clipId, newClipId: copy, trackId: other.id });
  edit(store, "notes", { type: "clip.content.replace", clipId: copy, ravoscript });
  expect(catchUp(store, { type: "track.delete", trackId: other.id })).toMatchObject({
    returnedTracks: [{ id: other.id }],
  });
  // The notes were written by a separate edit, which has to find the copy again after its track
  // has returned.
  expect(present(store).clips).toMatchObject([{ id: clipId }, { id: copy, trackId: other.id, ravoscript }]);
});

it("a new clip is kept that was made on a new track and then left that, though other clips can't be moved there", () => {
  const [voice, group] = [testTrack({ id: testId(70), name: "Voice", orderIndex: 1 }), testId(71)];
  const beside = testClip({ id: testId(41), trackId: voice.id, name: "Beside", startBeat: 20 });
  const store = openSeededStore(
    "cloud_backed",
    testSnapshot({ tracks: [testTrack(), voice], clips: [testClip(), beside] }),
  );
  const moves = [clipId, beside.id].map((id) => ({ type: "clip.transfer", clipId: id, trackId: group }) as const);
  // The track and the two transfers are one edit. If a transfer fails, the track that the same
  // edit creates is at stake, and with it what was put there later.
  edit(store, "group", { type: "track.create", track: { id: group, name: "Group" } }, ...moves);
  edit(store, "new", { type: "clip.create", clip: { id: testId(60), trackId: group, name: "New", startBeat: 40 } });
  const later = testId(72);
  // The new clip leaves the group before that is deleted. In the end it needs only the later
  // track, but its creation in the queue still names the group.
  edit(
    store,
    "later",
    { type: "track.create", track: { id: later, name: "Later" } },
    { type: "clip.transfer", clipId: testId(60), trackId: later },
    { type: "track.delete", trackId: group },
  );
  // At beat 0 the second clip gets in the way of the first one in the group, so the two can no
  // longer both be moved there.
  expect(catchUp(store, { type: "clip.move", clipId: beside.id, startBeat: 0 })).toHaveProperty("replayConflict");
  const forced = resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
  // Only the edit with the transfers is reported. The new clip and its later move don't count as
  // lost.
  expect(forced).toMatchObject({ droppedOperations: [{ clientOpId: "group" }] });
  expect(present(store).clips.find(({ id }) => id === testId(60))).toMatchObject({ name: "New" });
});

it("a new track stays with a clip and a curve that came there later, though other clips can't be moved there", () => {
  const [voice, group] = [testTrack({ id: testId(70), name: "Voice", orderIndex: 1 }), testId(71)];
  // Gives clips 42 and 43 at beats 20 and 30, both on the second track. Only the first of them is
  // moved by the edit that fails, and the other follows later by an edit of its own.
  const [beside, solo] = [2, 3].map((number) =>
    testClip({ id: testId(40 + number), trackId: voice.id, name: `Clip ${number}`, startBeat: number * 10 }),
  );
  const snapshot = testSnapshot({ tracks: [testTrack(), voice], clips: [testClip(), beside!, solo!] });
  const store = openSeededStore("cloud_backed", snapshot);
  const moves = [clipId, beside!.id].map((id) => ({ type: "clip.transfer", clipId: id, trackId: group }) as const);
  edit(store, "group", { type: "track.create", track: { id: group, name: "Group" } }, ...moves);
  const target = { kind: "track", trackId: group, param: "volume" } as const;
  const points = [{ timeBeats: 3, value: 0.5, curveToNext: "linear" as const }];
  edit(store, "curve", { type: "automation.lane.create", lane: { id: testId(80), trackId: group, target, points } });
  // One update both moves and renames the clip. If the group didn't survive, the move would have
  // no goal and the name would be lost with it.
  edit(store, "solo", { type: "clip.update", clipId: solo!.id, patch: { trackId: group, name: "Solo" } });
  expect(catchUp(store, { type: "clip.move", clipId: beside!.id, startBeat: 0 })).toHaveProperty("replayConflict");
  const forced = resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
  // The edit is reported because its transfers are given up, even though the track that it created
  // stays.
  expect(forced).toMatchObject({ droppedOperations: [{ clientOpId: "group" }] });
  expect(present(store).clips.find(({ id }) => id === solo!.id)).toMatchObject({ name: "Solo", trackId: group });
  // The curve belongs to the group itself and not to a clip, so it shows that the track was kept
  // with what was set on it.
  expect(present(store).automationLanes).toMatchObject([{ trackId: group, points }]);
});

describe("what was done together with a new clip", () => {
  const [moved, renamed, deleted] = [41, 42, 43].map((number) =>
    testClip({ id: testId(number), name: `Clip ${number}` }),
  );
  const clips = [
    { ...moved!, startBeat: 12 },
    { ...renamed!, startBeat: 22 },
    { ...deleted!, startBeat: 30 },
  ];
  // Takes undefined as well, because the clips come from a destructured array, and spares the
  // callers a check of their own.
  const update = (clip: { id: string } | undefined, patch: object): ProjectOperation => ({
    type: "clip.update",
    clipId: clip!.id,
    patch,
  });

  const clipsOf = (store: LocalProjectStore) => present(store).clips.map(({ name, startBeat }) => [name, startBeat]);

  it("stays where it can when one part of it has no room, and the user hears of the rest", () => {
    const store = openSeededStore("cloud_backed", testSnapshot({ clips }));
    const deletion: ProjectOperation = { type: "clip.delete", clipId: deleted!.id };
    // Beats 0 to 8 are free for the new clip. Only the move to beat 40 meets the others' clip
    // there, yet it shares its edit with three operations that have no such trouble.
    edit(store, "all", newClip(60, 0), update(moved, { startBeat: 40 }), update(renamed, { name: "Verse" }), deletion);
    expect(catchUp(store, newClip(61, 40))).toHaveProperty("replayConflict");
    const forced = resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
    expect(forced).toMatchObject({ droppedOperations: [{ clientOpId: "all", entityKinds: ["clip"] }] });
    // The new clip and the rename stand. The move is given up, so clip 41 is still at 12, and the
    // deletion isn't carried out either, so clip 43 is still at 30. The report above covers these
    // two.
    expect(clipsOf(store)).toEqual([
      ["Clip 41", 12],
      ["Verse", 22],
      ["Clip 43", 30],
      ["Clip 61", 40],
      ["Clip 60", 0],
    ]);
    // The new clip has room on the old track, so the trouble of another part of its edit must not
    // send it to a new one.
    expect(present(store).tracks).toHaveLength(1);
  });

  it("is told of also when the new clip has to go to another track first", () => {
    const store = openSeededStore("cloud_backed", testSnapshot({ clips }));
    const deletion: ProjectOperation = { type: "clip.delete", clipId: deleted!.id };
    edit(store, "all", newClip(60, 0), deletion);
    // The others have written in the clip that the user's edit deletes. Deleting it anyway would
    // destroy notes that the user has never seen.
    const write: ProjectOperation = { type: "clip.content.replace", clipId: deleted!.id, ravoscript: "N: C4 @1:1 → 1" };
    expect(catchUp(store, newClip(61, 0), write)).toHaveProperty("replayConflict");
    const forced = resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
    // The clip is kept for those notes, and the user is told so by name. That report must not get
    // lost while the new clip is sent to another track.
    expect(forced).toMatchObject({ keptClips: [{ id: deleted!.id, name: "Clip 43" }] });
  });

  it("isn't given up without a word where a clip was moved away for the new one", () => {
    const store = openSeededStore("cloud_backed", testSnapshot({ clips }));
    // The new clip covers beats 10 to 18, and clip 41 starts at 12. It therefore needs the move to
    // beat 40, which the others' clip then blocks.
    edit(store, "all", update(moved, { startBeat: 40, lengthBeats: 3 }), newClip(60, 10));
    expect(catchUp(store, newClip(61, 40))).toHaveProperty("replayConflict");
    const forced = resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
    expect(forced).toMatchObject({ droppedOperations: [{ clientOpId: "all" }] });
    // The new clip is still at its beat though the room for it could not be made. Only name and
    // beat are checked here, not the track.
    expect(clipsOf(store)).toContainEqual(["Clip 60", 10]);
  });

  it("stays when the new clip goes to a track of its own, which needs no room there", () => {
    const store = openSeededStore("cloud_backed", testSnapshot({ clips }));
    // The clip starts 3 beats later, at 15 instead of 12, and the offset of 3 keeps its notes in
    // place. That makes room for the new clip, which covers 7 to 15.
    const room = update(moved, { startBeat: 15, lengthBeats: 1, contentOffsetBeats: 3 });
    edit(store, "all", room, newClip(60, 7), update(renamed, { name: "Verse" }));
    // The others leave the clip only beats 12 to 13 and fill 13 to 21. The user's version of it at
    // 15 would lie in the middle of that.
    const cut = update(moved, { startBeat: 12, lengthBeats: 1 });
    expect(catchUp(store, cut, newClip(61, 13))).toHaveProperty("replayConflict");
    const forced = resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key:force" });
    // On a track of its own the new clip needs no room, so the cut that was made for it has no
    // purpose any more. Leaving it out is no loss and isn't reported.
    expect(forced).not.toHaveProperty("droppedOperations");
    expect(clipsOf(store)).toEqual([
      ["Clip 41", 12],
      ["Verse", 22],
      ["Clip 43", 30],
      ["Clip 61", 13],
      ["Clip 60", 7],
    ]);
  });
});

it.each<[string, ProjectOperation]>([
  ["recorded behind another one", takeAt(8)],
  [
    "moved there",
    { type: "clip.update", clipId: testId(60), patch: { startBeat: 8, expectedVersion: testClip().version } },
  ],
])("a sound that was %s stays there when another device chooses a faster tempo", (_, placing) => {
  // Seeded only in the case where an existing sound is moved. In the other one the operation
  // itself creates the clip with this id.
  const moved = testAudioClip(9, { id: testId(60), name: "Take", startBeat: 40 });
  const clips = [testAudioClip(8), ...(placing.type === "clip.update" ? [moved] : [])];
  const tracks = [testTrack({ trackKind: "audio" })];
  // Older projects can have such a tempo. No operation may set it.
  const store = openSeededStore("cloud_backed", testSnapshot({ tracks, clips }, { tempo: 119.5 }));
  knowSound(store);
  // As the page sends it: versions have to match.
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "place", ops: [placing] });
  // The first edit has created or changed the clip, so the version has to be read after it. In
  // both cases the clip is the second of two.
  const { version: expectedVersion } = present(store).clips[1]!;
  const rename: ProjectOperation = {
    type: "clip.update",
    clipId: testId(60),
    patch: { name: "Best", expectedVersion },
  };
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "name", ops: [rename] });
  // At tempo 119.5 a sound of 4 seconds is about 7.97 beats long and ends just before beat 8. At
  // 180 it has 12 beats and at 240 it has 16, so the first sound now reaches into the second.
  // Still, neither may move or raise a conflict.
  for (const tempo of [180, 240]) {
    expect(catchUp(store, { type: "project.update", updates: { tempo } })).not.toHaveProperty("replayConflict");
    expect(present(store)).toMatchObject({
      project: { tempo },
      clips: [
        { startBeat: 0, lengthBeats: tempo / 15 },
        { startBeat: 8, lengthBeats: tempo / 15, name: "Best" },
      ],
    });
    // The queued operations have to be valid after each change of tempo. The result isn't used, so
    // the check can only fail the test by throwing.
    for (const { operation } of listOutboxEntries(store, PROJECT_ID)) validateOps(operation.ops);
  }
});

it.each(["before", "after"])(
  "a new track for a clip is named as the user calls the track, who named it %s the clip",
  (when) => {
    const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack({ name: "Keys" })], clips: [] }));
    const rename = (name: string): ProjectOperation => ({ type: "track.update", trackId: TRACK_ID, updates: { name } });
    if (when === "before") edit(store, "name", rename("Solo"));
    edit(store, "clip", newClip(60, 0));
    if (when === "after") edit(store, "name", rename("Solo"));
    // The others have renamed the same track, so there are three names to choose from: Keys, Solo
    // and Piano.
    expect(catchUp(store, rename("Piano"), newClip(61, 0))).toHaveProperty("replayConflict");
    resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key" });
    // The user's name wins on the old track and is also the one that the new track takes up with a
    // number. This holds even when the clip was queued while the track was still called Keys.
    expect(present(store).tracks.map(({ name }) => name)).toEqual(["Solo", "Solo 2"]);
  },
);

it("who has recorded over a moved half is asked before it comes back where it was, and is told", () => {
  const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip({ startBeat: 0, lengthBeats: 16 })] }));
  const half = testId(60);
  // The half covers beats 8 to 16. The next edit puts it at 12 to 20, and the take then replaces
  // it there.
  edit(store, "split", { type: "clip.split", clipId, splitBeat: 8, createdClipId: half });
  edit(store, "move", { type: "clip.move", clipId: half, startBeat: 12 });
  edit(store, "take", { type: "clip.delete", clipId: half }, newClip(61, 12));
  // The others' clip covers 16 to 24, so there is no room for the moved half or for the take that
  // was recorded in its place.
  catchUp(store, newClip(70, 16));
  const keepLocal = (requestKey: string) =>
    resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey });
  // Without ":force" the conflict stays, because going on would give up an edit that the user has
  // made. The second call goes through and names the move as that edit.
  expect(keepLocal("key")).toMatchObject({ status: "conflict" });
  expect(keepLocal("key:force")).toMatchObject({ droppedOperations: [{ clientOpId: "move" }] });
  // With its move given up, the half is back at the beat where the split had left it.
  expect(present(store).clips).toContainEqual(expect.objectContaining({ id: half, startBeat: 8 }));
});

it.each([
  ["a part of it", 14, { type: "clip.update", clipId, patch: { lengthBeats: 6 } }],
  ["all of it", 8, { type: "clip.delete", clipId }],
] as const)(
  "a clip that others have moved stays whole when what was put over %s went to a new track",
  (_, beat, room) => {
    const verse = testClip({ startBeat: 8, lengthBeats: 8 });
    const store = openSeededStore("cloud_backed", testSnapshot({ clips: [verse] }));
    edit(store, "copy", { type: "clip.duplicate", sourceClipId: clipId, newClipId: testId(60), startBeat: 16 });
    // The clip first makes room and the copy then goes there. In the first case the clip is cut to
    // 8 to 14 and the copy starts at 14, and in the second the clip is deleted and the copy takes
    // its start at 8.
    edit(store, "back", room, { type: "clip.update", clipId: testId(60), patch: { startBeat: beat } });
    // Moved to 12, the clip covers 12 to 20, which collides with the copy's first place at 16 as
    // well as with where it was put later.
    expect(catchUp(store, { type: "clip.move", clipId, startBeat: 12 })).toHaveProperty("replayConflict");
    const kept = resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key" });
    expect(kept).not.toHaveProperty("droppedOperations");
    const { tracks, clips } = present(store);
    // The cut or deletion served only to make room for the copy. As the copy lies on another
    // track, the clip keeps its full 8 beats at the others' place, while the copy still starts at
    // the beat that the user chose.
    expect(clips).toMatchObject([
      { id: clipId, startBeat: 12, lengthBeats: 8 },
      { id: testId(60), trackId: tracks[1]!.id, startBeat: beat },
    ]);
  },
);

it("what was arranged lies on one new track when another device has filled the whole place meanwhile", () => {
  const store = openSeededStore(
    "cloud_backed",
    testSnapshot({ tracks: [testTrack({ name: "Keys" })], clips: [testClip({ startBeat: 40, lengthBeats: 8 })] }),
  );
  edit(store, "verse", newClip(60, 0));
  edit(store, "chorus", newClip(61, 8));
  // The first verse is replaced before it was sent. It must not show up on the new track beside
  // the second one, as both cover beats 0 to 8.
  edit(store, "other verse", { type: "clip.delete", clipId: testId(60) }, newClip(62, 0));
  // What it cuts has gone elsewhere there.
  const cut = { startBeat: 44, lengthBeats: 4, contentOffsetBeats: 4 };
  // The clip at 40 to 48 is cut to 44 to 48, since the new one covers 36 to 44.
  edit(store, "bridge", { type: "clip.update", clipId, patch: cut }, newClip(64, 36));
  // Copies a clip that is itself unsent, so both have to end up on the same new track.
  edit(store, "end", { type: "clip.duplicate", sourceClipId: testId(61), newClipId: testId(63), startBeat: 16 });
  // With 64 beats from 0 on, this covers the place of each new clip here, the last of which ends
  // at 44.
  const theirs = { id: testId(70), trackId: TRACK_ID, name: "Theirs", startBeat: 0, lengthBeats: 64 };
  const moved: ProjectOperation = { type: "clip.move", clipId, startBeat: 100 };
  expect(catchUp(store, moved, { type: "clip.create", clip: theirs })).toHaveProperty("replayConflict");
  const outcome = resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key" });
  const { tracks, clips } = present(store);
  // A single new track for all of them. One for each clip would keep the clips but tear the
  // arrangement apart.
  expect(tracks.map(({ name }) => name)).toEqual(["Keys", "Keys 2"]);
  const { id: trackId } = tracks[1]!;
  expect(outcome).toMatchObject({ status: "resolved", ownTracks: [{ id: trackId, name: "Keys 2" }] });
  expect(outcome).not.toHaveProperty("droppedOperations");
  // The moved clip is uncut, the first verse is missing, and each of the others is at the beat
  // where the user put it. The list isn't sorted by beat: 63 at 16 comes after 64 at 36.
  expect(clips).toMatchObject([
    { id: clipId, startBeat: 100, lengthBeats: 8 },
    { id: theirs.id },
    { id: testId(61), trackId, startBeat: 8 },
    { id: testId(62), trackId, startBeat: 0 },
    { id: testId(64), trackId, startBeat: 36 },
    { id: testId(63), trackId, startBeat: 16 },
  ]);
});

it("a new track for a clip sounds as the user has set the old one, before and after the clip, and moves as that does", () => {
  const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack({ name: "Keys" })], clips: [] }));
  // The target names the track as well as the lane does. A copy of the lane for the new track has
  // to change both, or it would go on moving the old one.
  const target = { kind: "effectInstance", trackId: TRACK_ID, effectInstanceId: "reverb", param: "wet" } as const;
  const lane = { id: testId(50), trackId: TRACK_ID, target, points: [{ timeBeats: 0, value: 0.4 }], enabled: true };
  edit(store, "sound", { type: "track.update", trackId: TRACK_ID, updates: { presetId: "Piano", pan: -0.5 } });
  edit(store, "effect", { type: "effect.add", trackId: TRACK_ID, kind: "reverb", effectInstanceId: "reverb" });
  edit(store, "clip", newClip(60, 0));
  // Set after the clip was queued. The new track has to take it up all the same, and not the
  // volume of 1 that the others choose below.
  edit(store, "volume", { type: "track.update", trackId: TRACK_ID, updates: { volume: 0.3 } });
  edit(store, "lane", { type: "automation.lane.create", lane });
  const louder: ProjectOperation = { type: "track.update", trackId: TRACK_ID, updates: { volume: 1 } };
  expect(catchUp(store, louder, newClip(61, 0))).toHaveProperty("replayConflict");
  resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key" });
  const { tracks, automationLanes } = present(store);
  const { id: trackId } = tracks[1]!;
  expect(tracks[1]).toMatchObject({ name: "Keys 2", presetId: "Piano", pan: -0.5, volume: 0.3 });
  expect(tracks[1]?.effects).toEqual(tracks[0]?.effects);
  // The copied lane needs an id of its own, as two lanes can't share one, but keeps the points and
  // the effect instance. The instance id can stay because the effects of both tracks are compared
  // as equal above.
  const own = { ...lane, id: expect.any(String), trackId, target: { ...target, trackId } };
  expect(automationLanes).toEqual([own, lane]);
  const bases = [store.historySteps.recall(PROJECT_ID, "clip")!];
  // Undoes the edit that made the clip, even though later edits of the track stand behind it and
  // the clip now lies on a track that the edit didn't mention.
  const command = { kind: "history.restore", direction: "undo", bases, clientOpIds: ["clip"] } as const;
  expect(applyResolvedCommand(store, { projectId: PROJECT_ID, clientOpId: "undo", command })).toMatchObject({
    skipped: 0,
  });
  // The new track and its copied lane existed only for the clip and go with it. The old track and
  // the lane that the user drew are still there.
  expect(present(store)).toMatchObject({ tracks: [{ name: "Keys" }], automationLanes: [lane] });
});
