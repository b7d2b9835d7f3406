/*
 * Runs undo, redo and meter commands against real stores and checks the tally, the resulting
 * project and sometimes the stored rows. A typical case seeds a snapshot, applies edits, turns
 * their results into step bases with basisOf and passes these to a command; in the cloud-backed
 * cases, catchUp brings in what another device did in between. A clientOpId that is used again
 * asks for the earlier answer, so each new edit or command in a store needs its own, and the cases
 * that repeat one do so on purpose.
 */
import { join } from "node:path";
import type { LocalMutationResult } from "@corvane/agent";
import {
  type AutomationLaneRecord,
  type HistoryStepBasis,
  type ProjectOperation,
  swapStepSides,
} from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { catchUp, edit as editBeside, present } from "../../testing/otherDevice.ts";
import { PROJECT_ID, TRACK_ID, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { openSeededStore, storedRows } from "../../testing/seededStore.ts";
import { close } from "../openStore.ts";
import type { LocalProjectStore } from "../store.ts";
import { applyLocalMutation } from "./localMutation.ts";
import {
  type AskedCommand,
  applyResolvedCommand,
  REMEMBERED_OUTCOMES,
  type ResolvedCommand,
} from "./resolvedCommand.ts";
import { readTally } from "./resolvedCommandTally.ts";

const tempo = (bpm: number): ProjectOperation => ({ type: "project.update", updates: { tempo: bpm } });
/**
 * All operations of one call go into one mutation, and so make one step to undo.
 */
const edit = (store: LocalProjectStore, clientOpId: string, ...ops: ProjectOperation[]) =>
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId, ops });
const command = (store: LocalProjectStore, clientOpId: string, given: AskedCommand) =>
  applyResolvedCommand(store, { projectId: PROJECT_ID, clientOpId, command: given });

/** As the page keeps it for its undo. */
function basisOf({ step, receiptBasis }: LocalMutationResult): HistoryStepBasis {
  // Only a step marked with receipt has its snapshots in the receipt basis. Any other goes on as
  // it is, such as { keptFor: "deletion", isTurned: false } for a deleted track.
  if (!step || !("receipt" in step)) return step as HistoryStepBasis;
  return { before: receiptBasis.revert.beforeSnapshots, after: receiptBasis.revert.afterSnapshots, meter: step.meter };
}

type Point = AutomationLaneRecord["points"][number];

/**
 * Takes the results in the order in which the edits were made, and names no clientOpIds, unlike
 * restore.
 */
const undo = (...results: LocalMutationResult[]): ResolvedCommand => ({
  kind: "history.restore",
  direction: "undo",
  bases: results.map(basisOf),
});

/**
 * The name is that of the mutation being taken back: the edit's for an undo, the undo's for a
 * redo.
 */
const restore = (direction: "undo" | "redo", basis: HistoryStepBasis, of: string): ResolvedCommand => ({
  kind: "history.restore",
  direction,
  bases: [basis],
  clientOpIds: [of],
});

describe("an undo", () => {
  it("is one more edit, and answers alike when it is asked again, also after a restart", () => {
    const store = openSeededStore("local_only");
    const done = edit(store, "edit", tempo(99));
    const { applied, ...tally } = command(store, "undo", undo(done));
    expect(tally).toEqual({ restored: 1, skipped: 0, meterSkipped: 0 });
    // The undo counts as a further mutation on top of the edit, so the generation goes on rising
    // while the tempo returns to 120.
    expect(applied).toMatchObject({ idempotent: false, state: { workingGeneration: 3 } });
    expect(applied?.state.workingSnapshot.project.tempo).toBe(120);

    close(store);
    // The parent of the database file's path is its folder, so this opens the same data with none
    // of the first store's memory. The repeated answer has to come from the logged entry and the
    // tally in its metadata.
    const later = openTestStore(join(store.db.name, ".."));
    const repeated = command(later, "undo", undo(done));
    expect(repeated).toMatchObject({ ...tally, applied: { idempotent: true, operation: applied?.operation } });
  });

  it("finds the step that it is only told the name of, also after a restart", () => {
    const store = openSeededStore("local_only", testSnapshot({ clips: [testClip()] }));
    const { step } = edit(store, "deletion", { type: "track.delete", trackId: TRACK_ID });
    // The answer to this deletion carries no snapshots, only the name under which the store can
    // find the step again.
    expect(step).toEqual({ keptFor: "deletion", isTurned: false });
    close(store);
    const later = openTestStore(join(store.db.name, ".."));
    const named = (keptFor: string) =>
      ({ kind: "history.restore", direction: "undo", bases: [{ keptFor, isTurned: false }] }) as const;
    // Both commands use the clientOpId "undo". A step that is gone is not remembered as an
    // outcome, so the second command is resolved afresh and can still succeed.
    expect(command(later, "undo", named("other"))).toMatchObject({ applied: null, isStepGone: true });
    expect(command(later, "undo", named("deletion")).applied?.state.workingSnapshot.clips).toHaveLength(1);
  });

  it("writes nothing when there is nothing to take back, and remembers that", () => {
    const store = openSeededStore();
    const done = edit(store, "edit", tempo(99));
    // The tempo is back at 120 by hand, so the undo finds its goal already met: it counts as
    // restored, yet has no operation to store.
    edit(store, "back", tempo(120));
    const before = storedRows(store);
    const expected = { applied: null, restored: 1, skipped: 0, meterSkipped: 0 };
    expect(command(store, "undo", undo(done))).toEqual(expected);
    expect(storedRows(store)).toEqual(before);
    // Now an undo would have something to change from 99 to 120. Getting the same answer as before
    // shows that it was remembered and not worked out again.
    edit(store, "again", tempo(99));
    expect(command(store, "undo", undo(done))).toEqual(expected);
  });

  it("takes its own notes out of a clip in which another device writes, and puts them back", () => {
    // Gives C4, E4 and G4 on beats 1, 2 and 3 of the first bar, so that no two notes share a
    // place.
    const [first, mine, theirs] = ["C4", "E4", "G4"].map((pitch, beat) => `N: ${pitch} @1:${beat + 1} → 1`);
    const store = openSeededStore("cloud_backed", testSnapshot({ clips: [testClip({ ravoscript: first! })] }));
    const write = (...notes: unknown[]): ProjectOperation => ({
      type: "clip.update",
      clipId: testClip().id,
      patch: { ravoscript: notes.join("\n") },
    });
    // Sorted, because the order of the lines in the merged text is not what is tested.
    const notes = () => present(store).clips[0]?.ravoscript.split("\n").sort();
    const done = editBeside(store, "draw", write(first, mine));
    // The other device's text has no E4, as it never saw that note. Merging must keep both
    // additions instead of letting the later text win.
    catchUp(store, write(first, theirs));
    expect(notes()).toEqual([first, mine, theirs]);
    expect(command(store, "undo", undo(done))).toMatchObject({ restored: 1, skipped: 0 });
    expect(notes()).toEqual([first, theirs]);
    // The edit's own basis serves both ways: undo goes from its after side to its before side, and
    // redo the other way round.
    expect(command(store, "redo", { ...undo(done), direction: "redo" } as ResolvedCommand)).toMatchObject({
      restored: 1,
    });
    expect(notes()).toEqual([first, mine, theirs]);
  });

  it("changes the notes back also in the parts that the agent has cut off since, and there again", () => {
    const note = (pitch: string, bar: number) => `N: ${pitch} @${bar}:1 → 1`;
    const clip = testClip({ lengthBeats: 16, ravoscript: [note("C4", 1), note("C4", 3)].join("\n") });
    const store = openSeededStore("local_only", testSnapshot({ clips: [clip] }));
    const transposed = [note("D4", 1), note("D4", 3)].join("\n");
    const done = edit(store, "edit", { type: "clip.content.replace", clipId: clip.id, ravoscript: transposed });
    const createdClipId = testId(9);
    // The cut at beat 8 lies between the two notes, and the basis of the edit knows only the one
    // clip that existed before it.
    edit(store, "cut", { type: "clip.split", clipId: clip.id, splitBeat: 8, createdClipId });
    const texts = ({ applied }: ReturnType<typeof command>) =>
      applied?.state.workingSnapshot.clips.map(({ ravoscript }) => ravoscript);

    const undone = command(store, "undo", restore("undo", basisOf(done), "edit"));
    // Each part is expected to hold the whole two-note text, not just the note that falls within
    // it.
    expect(texts(undone)).toEqual([clip.ravoscript, clip.ravoscript]);
    // The undo's own result has the transposed text as its before side. Its sides are swapped so
    // that a redo, which goes towards the after side, leads to the transposed text again.
    const redone = command(store, "redo", restore("redo", swapStepSides(basisOf(undone.applied!)), "undo"));
    expect(texts(redone)).toEqual([transposed, transposed]);
  });

  it.each([
    ["all of its text", ["G4 @1:1"], 2],
    ["what it shows", ["G4 @1:1", "C4 @3:1"], 1],
  ])(
    "keeps the notes of a clip's end when its cut is undone after the agent has written the front anew: %s",
    (_, notes, left) => {
      const write = (...all: string[]) => all.map((note) => `N: ${note} → 1`).join("\n");
      const clip = testClip({ lengthBeats: 16, ravoscript: write("C4 @1:1", "C4 @3:1") });
      const store = openSeededStore("local_only", testSnapshot({ clips: [clip] }));
      const done = edit(store, "cut", { type: "clip.split", clipId: clip.id, splitBeat: 8, createdClipId: testId(9) });
      edit(store, "agent", { type: "clip.content.replace", clipId: clip.id, ravoscript: write(...notes) });
      const { skipped } = command(store, "undo", restore("undo", basisOf(done), "cut"));
      const { clips } = present(store);
      expect(clips).toHaveLength(left);
      expect(skipped).toBe(left - 1);
      // The last clip is the end part in the first case and the rejoined clip in the second; the
      // note has to be in it either way.
      expect(clips.at(-1)!.ravoscript).toContain("C4 @3:1");
    },
  );

  it("moves all parts back of a clip that the agent has cut since, and there again", () => {
    const clip = testClip({ startBeat: 0, lengthBeats: 16 });
    const store = openSeededStore("local_only", testSnapshot({ clips: [clip] }));
    const done = edit(store, "move", { type: "clip.move", clipId: clip.id, startBeat: 8 });
    // The clip reaches from 8 to 24 after the move, so the cut at 12 leaves parts of 4 and 12
    // beats. The undo shifts each by 8, to 0 and 4, and the redo shifts them back to 8 and 12.
    edit(store, "cut", { type: "clip.split", clipId: clip.id, splitBeat: 12, createdClipId: testId(9) });
    const places = () => present(store).clips.map(({ startBeat, lengthBeats }) => [startBeat, lengthBeats]);
    const undone = command(store, "undo", restore("undo", basisOf(done), "move"));
    expect(places()).toEqual([
      [0, 4],
      [4, 12],
    ]);
    expect(undone.skipped).toBe(0);
    command(store, "redo", restore("redo", swapStepSides(basisOf(undone.applied!)), "undo"));
    expect(places()).toEqual([
      [8, 4],
      [12, 12],
    ]);
  });

  it("takes its own points out of a lane in which another device draws, and puts them back", () => {
    const lane = { id: testId(6), trackId: TRACK_ID, target: { kind: "track", trackId: TRACK_ID, param: "volume" } };
    // The points differ only in their time, at beats 0, 4 and 8, so the time alone shows whose
    // point is whose.
    const [first, mine, theirs] = [0, 4, 8].map((timeBeats) => ({ timeBeats, value: 0.5 })) as [Point, Point, Point];
    const automationLanes = [{ ...lane, points: [first] }] as AutomationLaneRecord[];
    const store = openSeededStore("cloud_backed", testSnapshot({ automationLanes }));
    const draw = (...points: Point[]): ProjectOperation => ({
      type: "automation.points.replace",
      laneId: lane.id,
      points,
    });
    const points = () => present(store).automationLanes?.[0]?.points;
    const done = editBeside(store, "draw", draw(first, mine));
    // Replaces the lane's points without the one at beat 4, which the other device has not seen;
    // it must survive until the undo takes it out.
    catchUp(store, draw(first, theirs));
    expect(command(store, "undo", undo(done))).toMatchObject({ restored: 1, skipped: 0 });
    expect(points()).toEqual([first, theirs]);
    const redo = { ...undo(done), direction: "redo" } as ResolvedCommand;
    expect(command(store, "redo", redo)).toMatchObject({ restored: 1, skipped: 0 });
    expect(points()).toEqual([first, mine, theirs]);
  });

  it("lays a recording under another one as a faster tempo had done, and leaves the tempo to the other device", () => {
    const { asset, audioState, ...long } = testAudioClip(9, { lengthBeats: 30 });
    // A recording of 10 seconds lasts 30 beats at tempo 180, so it runs over the clip that starts
    // at beat 20. Such an overlap is what the undo has to bring back as it was.
    const clips = [
      { ...long, asset: { ...asset!, durationSeconds: 10 }, audioState: { ...audioState!, sourceDurationSeconds: 10 } },
      testAudioClip(10, { id: testId(30), name: "Covered", startBeat: 20, lengthBeats: 12 }),
    ];
    const tracks = [testTrack({ trackKind: "audio" })];
    const store = openSeededStore("cloud_backed", testSnapshot({ tracks, clips }, { tempo: 180 }));
    const places = () => present(store).clips.map(({ startBeat, lengthBeats }) => [startBeat, lengthBeats]);
    const done = edit(store, "delete", { type: "clip.delete", clipId: testId(30) });
    expect(command(store, "undo", undo(done))).toMatchObject({ restored: 1, skipped: 0 });
    expect([present(store).project.tempo, places()]).toEqual([
      180,
      [
        [0, 30],
        [20, 12],
      ],
    ]);

    // Another device may be about to send an edit of it.
    expect(present(store).clips[0]!.version).toBe(long.version);
    // Edits the long clip that the undo left alone. The undo must not raise that clip's version,
    // or this edit could clash with it.
    const theirs: ProjectOperation = { type: "clip.update", clipId: long.id, patch: { name: "Theirs" } };
    expect(catchUp(store, tempo(150), theirs)).not.toHaveProperty("replayConflict");
    // At 150 the 10 seconds take 25 beats. The covered clip keeps its start at 20, and its 12
    // beats, 4 seconds at 180, become 10.
    expect([present(store).project.tempo, places()]).toEqual([
      150,
      [
        [0, 25],
        [20, 10],
      ],
    ]);
    expect(present(store).clips[0]!.name).toBe("Theirs");
    catchUp(store, tempo(90));
    expect(present(store).project.tempo).toBe(90);
  });

  it("ends with an answer when the automation that it would bring back has no parameter any more", () => {
    const tracks = [testTrack({ deviceKind: "synth", presetId: "Saw Wave", instrumentId: "Saw Wave" })];
    const target = { kind: "instrument", trackId: TRACK_ID, param: "filter.cutoffHz" } as const;
    const automationLanes = [{ id: "cutoff", trackId: TRACK_ID, target, points: [] }];
    const store = openSeededStore("local_only", testSnapshot({ tracks, automationLanes }));
    const done = edit(store, "delete", { type: "automation.lane.delete", laneId: "cutoff" });
    // A sampler has no such cutoff parameter, so the deleted lane has nothing left to control when
    // the undo wants it back.
    edit(store, "sampler", { type: "track.update", trackId: TRACK_ID, updates: { deviceKind: "sampler" } });
    expect(command(store, "undo", undo(done))).toMatchObject({ applied: null, restored: 0, skipped: 1 });
    // A later command under another name still goes through, so the skipped undo blocks nothing.
    expect(command(store, "undo 2", undo(edit(store, "tempo", tempo(99))))).toMatchObject({ restored: 1 });
  });

  it("brings back a clip whose recording the project has no record of", () => {
    const clips = [testAudioClip(9)];
    const tracks = [testTrack({ trackKind: "audio" })];
    const store = openSeededStore("local_only", testSnapshot({ tracks, clips }));
    // Empties the asset tables before the deletion, so the undo cannot lean on a record of the
    // recording and must take it from the step.
    store.db.exec("DELETE FROM asset_transfers; DELETE FROM project_assets");
    const done = edit(store, "delete", { type: "clip.delete", clipId: clips[0]!.id });
    for (const bpm of [98, 99]) edit(store, `tempo ${bpm}`, tempo(bpm));
    expect(command(store, "undo", undo(done)).applied?.state.workingSnapshot.clips).toMatchObject([
      { id: clips[0]!.id, asset: clips[0]!.asset },
    ]);
  });

  it("leaves out a clip whose recording has been deleted, here and on the service", () => {
    // The first clip fades into the second, which will not come back, so the undo also has to cope
    // with a crossfade whose partner is missing.
    const crossfadeToNext = { nextClipId: testId(30), durationSeconds: 0.5 };
    const first = testAudioClip(9);
    const clips = [
      { ...first, audioState: { ...first.audioState!, sourceDurationSeconds: 3, crossfadeToNext }, lengthBeats: 6 },
      testAudioClip(10, { id: testId(30), name: "Lost", startBeat: 6 }),
    ];
    const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack({ trackKind: "audio" })], clips }));
    // Both deletions form one step, so the undo has to bring back part of a step and leave out the
    // rest.
    const done = edit(
      store,
      "delete",
      ...clips.map(({ id }): ProjectOperation => ({ type: "clip.delete", clipId: id })),
    );
    // Marks one recording as deleted on both sides; the tally then counts the clip that plays it
    // as skipped.
    const gone = "UPDATE project_assets SET local_state = 'deleted', remote_state = 'deleted' WHERE asset_id = ?";
    store.db.prepare(gone).run(testId(10));
    const { applied, ...tally } = command(store, "undo", undo(done));
    expect(tally).toEqual({ restored: 1, skipped: 1, meterSkipped: 0 });
    expect(applied?.state.workingSnapshot.clips.map(({ name }) => name)).toEqual(["Clip"]);
  });

  it("misses no deleted recording of a clip that the steps have made themselves", () => {
    const clip = testAudioClip(9);
    const tracks = [testTrack({ trackKind: "audio" })];
    const store = openSeededStore("cloud_backed", testSnapshot({ tracks, clips: [clip] }));
    const removal: ProjectOperation = { type: "clip.delete", clipId: clip.id };
    // Undoing the removal creates the clip anew, which gives a step whose own undo is to remove
    // it.
    const { applied: made } = command(store, "make", undo(edit(store, "removal", removal)));
    const moved = edit(store, "move", { type: "clip.move", clipId: clip.id, startBeat: 8 });
    edit(store, "delete", removal);
    store.db.exec("UPDATE project_assets SET local_state = 'deleted', remote_state = 'deleted'");
    // With the making undone as well, the clip is not wanted in the end. Neither its absence nor
    // its deleted recording may therefore count as something skipped.
    expect(command(store, "undo", undo(made!, moved))).toMatchObject({ skipped: 0 });
  });
});

it("does a clip's move and cut again that are undone together", () => {
  const store = openSeededStore("local_only", testSnapshot({ clips: [testClip({ lengthBeats: 8 })] }));
  const clipId = testClip().id;
  const moved = edit(store, "move", { type: "clip.move", clipId, startBeat: 40 });
  // After the move the clip covers beats 40 to 48, so the cut at 44 leaves two parts of 4 beats.
  const made = edit(store, "cut", { type: "clip.split", clipId, splitBeat: 44, createdClipId: testId(70) });
  command(store, "undo", undo(moved, made));
  // Uses the bases of the edits themselves, in their first order. The redo has to bring back both
  // the move and the cut, with the same id for the second part.
  command(store, "redo", { ...undo(moved, made), direction: "redo" } as ResolvedCommand);
  const places = present(store).clips.map(({ id, startBeat, lengthBeats }) => [id, startBeat, lengthBeats]);
  expect(places).toEqual([[clipId, 40, 4], [testId(70), 44, 4]]); // biome-ignore format: a row
});

describe("a change of meter", () => {
  it("keeps the notes where they are and does what follows it", () => {
    // Bar 2, beat 1 in 4/4 comes four beats after the start. In 3/4 one bar takes three of these,
    // so the same moment is written 2:2. The loop keeps its bars instead: 4 to 12 becomes 3 to 9.
    const clips = [testClip({ ravoscript: "N: C4 @2:1 → 1" })];
    const store = openSeededStore("cloud_backed", testSnapshot({ clips }, { loopStart: 4, loopEnd: 12 }));
    const outcome = command(store, "3/4", { kind: "meter.change", timeSignature: "3/4", followedBy: [tempo(99)] });
    expect(outcome).toMatchObject({
      restored: 1,
      applied: {
        state: {
          workingSnapshot: {
            project: { timeSignature: "3/4", loopStart: 3, loopEnd: 9, tempo: 99 },
            clips: [{ ravoscript: "N: C4 @2:2 → 1" }],
          },
        },
      },
    });
    const same: ResolvedCommand = { kind: "meter.change", timeSignature: "3/8" };
    // No operations come out of this change and none follow it, so nothing is stored and even
    // restored stays 0.
    expect(command(store, "3/8", same)).toEqual({ applied: null, restored: 0, skipped: 0, meterSkipped: 0 });
  });

  const target = { kind: "instrument", trackId: TRACK_ID, param: "filter.cutoffHz" } as const;
  // The first row is refused because the clip does not exist, the second because the sampler has
  // no such parameter. The last column is the exact message that the tally carries as rejected.
  it.each<[string, ProjectOperation, string]>([
    ["the engine", { type: "clip.delete", clipId: testId(70) }, "Clip not found"],
    [
      "the sound catalog",
      { type: "automation.lane.create", lane: { id: "lane", trackId: TRACK_ID, target, points: [] } },
      "automation target is outside the ParamSpec allowlist",
    ],
  ])("that %s refuses changes nothing, and is refused again", (_, operation, rejected) => {
    const store = openSeededStore("cloud_backed", testSnapshot({ tracks: [testTrack({ deviceKind: "sampler" })] }));
    const before = storedRows(store);
    const change: ResolvedCommand = { kind: "meter.change", timeSignature: "3/4", followedBy: [operation] };
    // The change of meter alone would have been fine, but it stands or falls with what follows it:
    // the 1 that was planned as restored moves over to skipped.
    const refused = { applied: null, restored: 0, skipped: 1, meterSkipped: 0, rejected };
    // The second round uses the same clientOpId and is answered from the remembered outcomes.
    for (const _ of [1, 2]) expect(command(store, "change", change)).toEqual(refused);
    expect(storedRows(store)).toEqual(before);
  });

  it("takes no operations that aren't valid", () => {
    // The cast gets a deletion without clipId past the type check. Malformed operations are
    // checked before the command is resolved, so they throw instead of ending up as a refusal in
    // the tally.
    const followedBy = [{ type: "clip.delete" }] as never;
    const change: ResolvedCommand = { kind: "meter.change", timeSignature: "3/4", followedBy };
    expect(() => command(openSeededStore(), "change", change)).toThrow("Invalid project operations: 0.clipId");
  });

  it("is forgotten after a thousand others", () => {
    const store = openSeededStore();
    // The tests take the seeded project to be in 4/4, so this plans no operations, and its outcome
    // is kept only in the store's map.
    const nothing: ResolvedCommand = { kind: "meter.change", timeSignature: "4/4" };
    // Running from 0 up to and including the limit gives 1001 commands, one more than is kept. A
    // Map iterates in the order of insertion, so number 0 is the one dropped.
    for (let number = 0; number <= REMEMBERED_OUTCOMES; number += 1) command(store, `${number}`, nothing);
    expect(store.resolvedCommandOutcomes.size).toBe(REMEMBERED_OUTCOMES);
    expect(store.resolvedCommandOutcomes.has(`${PROJECT_ID}:0`)).toBe(false);
  });
});

it("reads a stored tally, whatever is there", () => {
  // A count that is not a number, like the text "1", reads as 0, and so does a missing one.
  // Without any metadata the whole tally is zero.
  expect(readTally({ __resolvedCommand: { restored: 2, skipped: "1" } })).toEqual({
    restored: 2,
    skipped: 0,
    meterSkipped: 0,
  });
  expect(readTally(undefined)).toEqual({ restored: 0, skipped: 0, meterSkipped: 0 });
});
