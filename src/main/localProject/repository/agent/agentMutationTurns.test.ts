/*
 * Plays agent turns, user edits and reverts into a seeded store, then checks what
 * listAgentMutationTurns says of each agent change: available, conflict or reverted. Most cases
 * read the list through `statuses`, which keys the answers by receipt reference, so each case
 * gives its changes names that don't repeat. Some go on to damage or tombstone log rows with SQL,
 * or undo and redo a revert, and list again. The last case runs generated stories and compares a
 * list built on remembered judgements with one judged afresh.
 */
import { operationRefusal, type ProjectOperation } from "@corvane/project-ops";
import * as fc from "fast-check";
import { describe, expect, it, vi } from "vitest";
import { playAgentTurn } from "../../testing/agentWork.ts";
import { testAudioClip } from "../../testing/audioClips.ts";
import { editWishes, makeEdit } from "../../testing/generatedEdits.ts";
import { PROJECT_ID, TRACK_ID, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { openSeededStore } from "../../testing/seededStore.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import { getLocalMutationByClientOpId } from "../edits/repeatedMutation.ts";
import { applyResolvedCommand } from "../edits/resolvedCommand.ts";
import { seedProjectState } from "../projectSeed.ts";
import { getProjectState } from "../projectState.ts";
import type { LocalProjectStore } from "../store.ts";
import { markOutboxConflict } from "../sync/outboxReports.ts";
import { AgentRevertRejectedError } from "./agentRevertError.ts";
import { revertAgentMutations } from "./agentReverts.ts";
import { listAgentMutationTurns } from "./agentRuns.ts";

/**
 * CLIP_ID has to be the id that testClip() gives by default, since openSong passes none and
 * `change` aims at it.
 */
const [CLIP_ID, VOICE_ID, AUDIO_CLIP_ID, NEW_TRACK_ID] = [3, 4, 5, 50].map(testId) as [string, string, string, string];

const tempo = (bpm: number): ProjectOperation => ({ type: "project.update", updates: { tempo: bpm } });
const meter = (timeSignature: string): ProjectOperation => ({ type: "project.update", updates: { timeSignature } });
const change = (patch: object, clipId = CLIP_ID): ProjectOperation => ({ type: "clip.update", clipId, patch });
const createTrack: ProjectOperation = { type: "track.create", track: { id: NEW_TRACK_ID, name: "Pad" } };
/**
 * Needs the track of `createTrack` to be there first; the case about changes that go together
 * rests on this.
 */
const assignDrums: ProjectOperation = {
  type: "device.assign",
  trackId: NEW_TRACK_ID,
  instrumentId: "Tr808",
  presetId: "Tr808:default",
};

/** A project with a clip of notes and one of audio, each on a track of its own. */
function openSong() {
  const tracks = [testTrack(), testTrack({ id: VOICE_ID, name: "Voice", trackKind: "audio", orderIndex: 1 })];
  const clips = [testClip(), testAudioClip(9, { id: AUDIO_CLIP_ID, trackId: VOICE_ID })];
  return openSeededStore("cloud_backed", testSnapshot({ tracks, clips }));
}

const edit = (store: LocalProjectStore, clientOpId: string, ...ops: ProjectOperation[]) =>
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId, ops });

/**
 * The entry is always logged as "revert", and cases look it up by that id. A case that needs
 * another revert in the same store gives it an id of its own.
 */
const revert = (store: LocalProjectStore, ...canonicalReceiptReferences: string[]) =>
  revertAgentMutations(store, {
    projectId: PROJECT_ID,
    clientOpId: "revert",
    canonicalReceiptReferences,
    mode: "guarded",
  });

/**
 * Flattening loses the order of turns and mutations; cases about order read the list itself.
 */
function statuses(store: LocalProjectStore) {
  const mutations = listAgentMutationTurns(store, PROJECT_ID).flatMap((turn) => turn.mutations);
  return Object.fromEntries(mutations.map(({ receiptReference, revertStatus }) => [receiptReference, revertStatus]));
}

describe("what can be taken back of a turn", () => {
  it("is judged with the later changes gone", () => {
    const store = openSong();
    // Four mutations of one turn, in this order. `more` overwrites `notes`, yet both count as
    // available, because each is judged as if the later ones had been taken back already.
    playAgentTurn(store, "run", {
      changes: {
        notes: [change({ ravoscript: "N: C4 @1:1 → 1" })],
        more: [change({ ravoscript: "N: C4 @1:1 → 2" })],
        same: [tempo(120)],
        gone: [{ type: "track.delete", trackId: VOICE_ID }],
      },
    });
    const [turn] = listAgentMutationTurns(store, PROJECT_ID);
    expect(turn).toMatchObject({ assistantMessageId: "run-answer", runId: "run", terminalAt: expect.any(Number) });
    expect(turn?.mutations[0]).toMatchObject({
      receiptReference: "notes",
      ordinal: 0,
      toolName: "edit_project",
      baseWorkingGeneration: 1,
      resultingWorkingGeneration: 2,
      changes: expect.arrayContaining([{ path: `clips.${CLIP_ID}.ravoscript`, before: "", after: "N: C4 @1:1 → 1" }]),
    });
    const all = { notes: "available", more: "available", same: "available", gone: "available" };
    expect(statuses(store)).toEqual(all);

    // What changed nothing stays out of the way of the user's own work.
    edit(store, "user", { type: "project.update", updates: { key: "D" } });
    expect(statuses(store)).toEqual(all);
    // Taking either back would cost the length that the user has given the note.
    edit(store, "user-notes", change({ ravoscript: "N: C4 @1:1 → 0.5" }));
    // `same` and `gone` keep their answer: a conflict stays with the mutations whose notes the
    // user touched.
    expect(statuses(store)).toEqual({ ...all, notes: "conflict", more: "conflict" });
  });

  it("tells beforehand that the user has written another part in the place of the agent's", () => {
    const store = openSong();
    // Each call replaces the whole text of the clip. The three parts below have no note in common
    // by pitch and place, so nothing of the agent's part is left once "own" is written.
    const part = (...notes: string[]) => change({ ravoscript: notes.map((note) => `N: ${note} → 0.5`).join("\n") });
    edit(store, "first", part("A1 @1:1", "A1 @1:3", "G1 @2:1", "G1 @2:3"));
    const anew = part("E3 @1:1.5", "C4 @1:2.5", "A3 @1:4", "F3 @2:1.5", "D4 @2:4");
    playAgentTurn(store, "run", { changes: { anew: [anew], name: [change({ name: "Verse" })] } });
    edit(store, "own", part("G4 @1:2", "A4 @1:2.5", "B4 @1:3.5", "D5 @2:2", "E5 @2:3.5"));
    // The new name is on the same clip and can still go: the judgement is finer than the clip.
    expect(statuses(store)).toEqual({ anew: "conflict", name: "available" });
  });

  it("follows a revert, and what becomes of that", () => {
    const store = openSong();
    playAgentTurn(store, "run", { changes: { tempo: [tempo(90)], notes: [change({ name: "Verse" })] } });
    revert(store, "tempo");
    expect(statuses(store)).toEqual({ tempo: "reverted", notes: "available" });
    // Tombstoning the revert's log entry is enough to make the tempo change available again; the
    // status follows the log.
    store.db.exec("UPDATE project_operation_log SET status = 'tombstoned' WHERE client_op_id = 'revert'");
    expect(statuses(store)).toMatchObject({ tempo: "available" });
    // A tombstoned change is no longer listed at all, so the exact comparison below finds only
    // `notes`.
    store.db.exec("UPDATE project_operation_log SET status = 'tombstoned' WHERE client_op_id = 'tempo'");
    expect(statuses(store)).toEqual({ notes: "available" });
  });

  it("holds also what is in a sync conflict, which the song still has", () => {
    const store = openSong();
    playAgentTurn(store, "run", { changes: { notes: [change({ name: "Verse" })], tempo: [tempo(90)] } });
    // A conflict in the outbox is about sync, not about reverting: the change is still in the
    // working snapshot, so it stays listed and can be taken back.
    markOutboxConflict(store, "notes", "refused");
    expect(statuses(store)).toEqual({ notes: "available", tempo: "available" });
    revert(store, "tempo", "notes");
    expect(statuses(store)).toEqual({ notes: "reverted", tempo: "reverted" });
    expect(getProjectState(store, PROJECT_ID)!.workingSnapshot.clips[0]).toMatchObject({ name: testClip().name });
  });

  it("is nothing more once the revert of an earlier one has overwritten it", () => {
    const store = openSong();
    playAgentTurn(store, "one", { changes: { slow: [tempo(90)] } });
    playAgentTurn(store, "two", { changes: { fast: [tempo(150)], notes: [change({ name: "Verse" })] } });
    const request = { projectId: PROJECT_ID, clientOpId: "force", mode: "force" } as const;
    // Only `slow` is named, but its revert also writes over the 150 that `fast` had set, so `fast`
    // counts as reverted too. `notes`, from the same turn as `fast`, is untouched: each mutation
    // has its own status.
    revertAgentMutations(store, { ...request, canonicalReceiptReferences: ["slow"] });
    expect(statuses(store)).toEqual({ slow: "reverted", fast: "reverted", notes: "available" });
  });

  it("can be taken back again once the revert has been undone", () => {
    const store = openSong();
    playAgentTurn(store, "run", { changes: { tempo: [tempo(90)] } });
    revert(store, "tempo");
    // The receipt of the revert holds the snapshots on both sides of it. They serve as the base
    // for going back and forth over it.
    const { beforeSnapshots: before, afterSnapshots: after } = getLocalMutationByClientOpId(
      store,
      PROJECT_ID,
      "revert",
    )!.receiptBasis.revert;
    // Only the tempo was reverted, so the meter is the same on both sides.
    const bases = [{ before, after, meter: { before: "4/4", after: "4/4" } }];
    // `agentRevert` names the revert being undone or redone, which lets the listing tell that its
    // changes are back or gone again. The direction doubles as the operation id, so each can be
    // used once per store.
    const restore = (direction: "undo" | "redo") =>
      applyResolvedCommand(store, {
        projectId: PROJECT_ID,
        clientOpId: direction,
        command: { kind: "history.restore", bases, direction, agentRevert: "revert" },
      });
    restore("undo");
    expect(statuses(store)).toMatchObject({ tempo: "available" });
    restore("redo");
    expect(statuses(store)).toMatchObject({ tempo: "reverted" });
  });

  it("is all there also after an earlier turn, which was gone when it was made, has come back and gone again", () => {
    const store = openSong();
    // The length goes 8 by the user, 4 by the agent's split, 8 again by the revert, then 7 by turn
    // two. Turn two was therefore made on the uncut clip.
    edit(store, "user", change({ lengthBeats: 8 }));
    const lengthOf = () => getProjectState(store, PROJECT_ID)!.workingSnapshot.clips[0]?.lengthBeats;
    const cut = { type: "clip.split", clipId: CLIP_ID, splitBeat: 4, createdClipId: testId(60) } as const;
    playAgentTurn(store, "one", { changes: { cut: [cut, tempo(90)] } });
    revert(store, "cut");
    playAgentTurn(store, "two", { changes: { shorter: [change({ lengthBeats: 7 })] } });
    // The base comes from the remembered history step here, not from the receipt as in the case
    // above.
    const bases = [store.historySteps.recall(PROJECT_ID, "revert")!];
    // Undo brings the split back beneath turn two, and redo takes it away again. The order
    // matters: the redo needs the undo before it.
    for (const direction of ["undo", "redo"] as const) {
      const command = { kind: "history.restore", bases, direction, agentRevert: "revert" } as const;
      applyResolvedCommand(store, { projectId: PROJECT_ID, clientOpId: direction, command });
    }
    expect(statuses(store)).toEqual({ cut: "reverted", shorter: "available" });
    const request = { projectId: PROJECT_ID, clientOpId: "second", mode: "guarded" } as const;
    revertAgentMutations(store, { ...request, canonicalReceiptReferences: ["shorter"] });
    // 8 is what turn two had found. A 4 here would mean that the split was counted as present when
    // `shorter` was made.
    expect(lengthOf()).toBe(8);
  });

  it("can be taken back again once a revert that had found everything deleted has been undone", () => {
    const store = openSong();
    playAgentTurn(store, "run", { changes: { notes: [change({ ravoscript: "N: C4 @1:1 → 1" })] } });
    edit(store, "user", { type: "clip.delete", clipId: CLIP_ID });
    // The clip is already deleted, so this revert has nothing left to change, but it is logged and
    // its target counts as reverted.
    revertAgentMutations(store, {
      projectId: PROJECT_ID,
      clientOpId: "revert",
      canonicalReceiptReferences: ["notes"],
      mode: "force",
    });
    expect(statuses(store)).toEqual({ notes: "reverted" });

    // The same entry is undone more than once below, so a counter gives every request a fresh id.
    let requests = 0;
    // Without `agentRevert` it is the plain undo of an ordinary edit, as for the user's deletion.
    // With "redo" the same bases are walked forwards.
    const undo = (of: string, agentRevert?: string, direction: "undo" | "redo" = "undo") => {
      const { receiptBasis, step } = getLocalMutationByClientOpId(store, PROJECT_ID, of)!;
      const { beforeSnapshots: before, afterSnapshots: after } = receiptBasis.revert;
      const bases = [{ before, after, meter: step!.meter }];
      const command = { kind: "history.restore", bases, direction, agentRevert } as const;
      requests += 1;
      return applyResolvedCommand(store, { projectId: PROJECT_ID, clientOpId: `request ${requests}`, command });
    };
    // Nothing is applied, as the revert had changed nothing, yet the undo still counts: `notes` is
    // no longer reverted. It is in conflict because its clip is still deleted.
    expect(undo("revert", "revert")).toMatchObject({ applied: null, skipped: 0 });
    expect(statuses(store)).toEqual({ notes: "conflict" });
    undo("revert", "revert", "redo");
    expect(statuses(store)).toEqual({ notes: "reverted" });
    undo("revert", "revert");
    // Once the deletion is undone too, the clip is back with the agent's notes, and these can be
    // taken back as usual.
    undo("user");
    expect(statuses(store)).toEqual({ notes: "available" });
  });

  it("names the changes that go only together", () => {
    const store = openSong();
    playAgentTurn(store, "run", { changes: { track: [createTrack], drums: [assignDrums], tempo: [tempo(90)] } });
    const mutations = () => listAgentMutationTurns(store, PROJECT_ID)[0]?.mutations;
    // The drums sit on the track that the first change made, so neither can go alone, and each
    // names the other. The tempo depends on neither.
    expect(mutations()).toMatchObject([
      { receiptReference: "track", revertStatus: "available", revertsOnlyWith: ["drums"] },
      { receiptReference: "drums", revertStatus: "available", revertsOnlyWith: ["track"] },
      { receiptReference: "tempo", revertStatus: "available" },
    ]);
    // toMatchObject passes over extra keys, so the absence has to be checked by itself.
    expect(mutations()?.[2]).not.toHaveProperty("revertsOnlyWith");
    edit(store, "user", { type: "track.delete", trackId: NEW_TRACK_ID });
    expect(statuses(store)).toEqual({ track: "conflict", drums: "conflict", tempo: "available" });
    // This writes the revert record by hand onto an ordinary tempo edit and names only `track`.
    // That `drums` is reverted as well shows that the bond between the two also holds when
    // recorded reverts are read.
    const metadata = { __agentRevert: { version: 1, canonicalReceiptReferences: ["track"], mode: "force" } };
    applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "force", ops: [tempo(91)], metadata });
    expect(statuses(store)).toMatchObject({ track: "reverted", drums: "reverted" });
  });
});

describe("the turns", () => {
  it("come with the newest first, also when the clock was set back, and only when they have ended", () => {
    const store = openSong();
    playAgentTurn(store, "one", { changes: { a: [tempo(90)] }, terminalAt: 1000 });
    playAgentTurn(store, "two", { changes: { b: [tempo(91)] }, terminalAt: 2000 });
    // This run answers the same message as "one", so both land in one turn. It made the latest
    // change of the ended runs, so that turn comes first and takes its run id and end time,
    // although 500 is the earliest time here.
    playAgentTurn(store, "again", { changes: { c: [tempo(92)] }, terminalAt: 500, assistantMessageId: "one-answer" });
    playAgentTurn(store, "open", { changes: { d: [tempo(93)] } });
    // A run without an end time is left out, even though its change is the newest of all.
    store.db.exec("UPDATE agent_runs SET terminal_at = NULL, lifecycle = 'running' WHERE run_id = 'open'");
    const turns = listAgentMutationTurns(store, PROJECT_ID);
    const outlines = turns.map(({ mutations, ...turn }) => [turn, mutations.map((one) => one.receiptReference)]);
    expect(outlines).toEqual([
      [{ assistantMessageId: "one-answer", runId: "again", terminalAt: 500 }, ["c", "a"]],
      [{ assistantMessageId: "two-answer", runId: "two", terminalAt: 2000 }, ["b"]],
    ]);
    // An unknown project is an error, not an empty list.
    expect(() => listAgentMutationTurns(store, "none")).toThrow('Project state not found for project "none"');
  });

  it("leave out what is damaged, and say so once", () => {
    const store = openSong();
    playAgentTurn(store, "run", { changes: { a: [tempo(90)], b: [tempo(91)], c: [tempo(92)], d: [tempo(93)] } });
    // The revert comes before the damage, while every receipt can still be read.
    revert(store, "d");
    const damage = store.db.prepare("UPDATE project_operation_log SET metadata_json = ? WHERE client_op_id = ?");
    // One kind of damage for each reason: text that doesn't parse, JSON that is no object, and an
    // object without a receipt. The listing goes on with `d` and gathers all three in one warning.
    damage.run("{", "a");
    damage.run("[]", "b");
    damage.run("{}", "c");
    const warn = vi.spyOn(console, "warn").mockReturnValue();
    expect(statuses(store)).toEqual({ d: "reverted" });
    const reasons = "a: metadata is not valid JSON; b: metadata is not an object; c: receipt failed validation";
    expect(warn.mock.calls).toEqual([[`[local-project] Skipping 3 unreadable mutation receipt(s): ${reasons}`]]);

    // A revert record cut short mustn't break the listing either. `d` is still listed; its status
    // is left open here, and the warning for revert records is a separate one.
    damage.run('{"__agentRevert":', "revert");
    expect(statuses(store)).toHaveProperty("d");
    expect(warn).toHaveBeenCalledWith(expect.stringContaining("Skipping 1 unreadable revert record(s)"));
    warn.mockRestore();
  });
});

it("shows the notes of changed clips, each in the meter of its time", () => {
  const store = openSong();
  // All runs made with this share the message "answer", while "old" keeps a message of its own, so
  // the list has two turns.
  const turn = (runId: string, terminalAt: number, changes: Record<string, ProjectOperation[]>) =>
    playAgentTurn(store, runId, { changes, terminalAt, assistantMessageId: "answer" });
  playAgentTurn(store, "old", { changes: { first: [change({ ravoscript: "N: C4 @1:1 → 1" })] }, terminalAt: 1000 });
  // Both clips move, but only the clip of notes gives a preview: four come out in all, not five.
  turn("one", 2000, { move: [change({ startBeat: 8 }), change({ startBeat: 16 }, AUDIO_CLIP_ID)] });
  turn("two", 3000, { meter: [meter("3/4"), change({ ravoscript: "N: C4 @2:1 → 1" })] });
  turn("three", 4000, { last: [{ type: "clip.delete", clipId: CLIP_ID }] });

  const turns = listAgentMutationTurns(store, PROJECT_ID);
  const previews = turns.flatMap(({ mutations }) => mutations.flatMap(({ clipPreviews }) => clipPreviews));
  const meters = (of = previews) => of.map((preview) => [preview.beforeTimeSignature, preview.afterTimeSignature]);
  // From newest to oldest: `last` is wholly in 3/4, `meter` goes from 4/4 to 3/4 within one
  // mutation, and `move` and `first` were made while the song was still in 4/4.
  expect(meters()).toEqual([
    ["3/4", "3/4"],
    ["4/4", "3/4"],
    ["4/4", "4/4"],
    ["4/4", "4/4"],
  ]);
  // A deleted clip has null for every value after it. It starts at 8 because `move` had put it
  // there.
  expect(previews[0]).toEqual({
    clipId: CLIP_ID,
    trackId: TRACK_ID,
    name: "Clip",
    beforeRavoscript: "N: C4 @2:1 → 1",
    afterRavoscript: null,
    beforeLengthBeats: 4,
    afterLengthBeats: null,
    beforeStartBeat: 8,
    afterStartBeat: null,
    beforeContentOffsetBeats: 0,
    afterContentOffsetBeats: null,
    beforeTimeSignature: "3/4",
    afterTimeSignature: "3/4",
  });
  expect(previews[2]).toMatchObject({ clipId: CLIP_ID, beforeStartBeat: 0, afterStartBeat: 8 });
  // The song is back in 4/4 now, but the previews keep the meters of their own time, and the
  // revert adds no preview.
  revert(store, "last", "meter");
  const later = listAgentMutationTurns(store, PROJECT_ID).flatMap(({ mutations }) => mutations);
  expect(meters(later.flatMap(({ clipPreviews }) => clipPreviews))).toEqual(meters());
});

it("says the same after each edit as who judges all turns anew", async () => {
  const steps = fc.array(fc.tuple(fc.constantFrom("agent", "user", "revert"), editWishes), {
    minLength: 8,
    maxLength: 16,
  });
  const property = fc.property(steps, (story) => {
    const store = openSong();
    // The second project exists only to be listed in between, which clears what was remembered of
    // the first.
    seedProjectState(store, testSnapshot({ projectId: testId(99) }));
    // New ids start far above those of the seed, so a generated entity can't collide with one of
    // them.
    let ids = 1000;
    const made: string[] = [];
    for (const [index, [who, wish]] of story.entries()) {
      // Read anew at every step, since an edit has to fit the song as the steps before it left it.
      const { workingSnapshot } = getProjectState(store, PROJECT_ID)!;
      const operation = makeEdit(workingSnapshot, wish, () => testId(++ids));
      const name = `${who} ${index}`;
      try {
        // With nothing made yet, a "revert" step falls through to the last branch and becomes a
        // user's edit. Otherwise the wish picks the target: 7 with three changes made gives index
        // 1. Reverted changes stay in `made`, so one may be picked twice.
        if (who === "revert" && made.length > 0) {
          const canonicalReceiptReferences = [made[wish[1] % made.length]!];
          revertAgentMutations(store, {
            projectId: PROJECT_ID,
            clientOpId: name,
            canonicalReceiptReferences,
            mode: "guarded",
          });
        } else if (operation && who === "agent") {
          playAgentTurn(store, name, { changes: { [name]: [operation] } });
          made.push(name);
        } else if (operation) edit(store, name, operation);
      } catch (error) {
        // Refused edits and rejected reverts are normal turns of a story, and the list is compared
        // after them too. Any other error fails the case.
        if (!operationRefusal(error) && !(error instanceof AgentRevertRejectedError)) throw error;
      }
      // This list can build on what was remembered at the end of the step before; the one it is
      // compared with can't.
      const told = listAgentMutationTurns(store, PROJECT_ID);
      // What was judged of a project is forgotten with the next one.
      listAgentMutationTurns(store, testId(99));
      expect(told).toEqual(listAgentMutationTurns(store, PROJECT_ID));
    }
  });
  // The fixed seed gives the same stories on each run; STORIES sets how many, with 40 otherwise.
  await fc.assert(property, { numRuns: Number(process.env.STORIES ?? 40), seed: 1 });
});
