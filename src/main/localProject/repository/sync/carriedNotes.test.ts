/*
 * Sets local edits of one device against operations that arrive from another, and checks what
 * becomes of both. A test seeds a song with one clip, applies local mutations, feeds remote
 * revisions in through `catchUp` and reads the working snapshot, often as beats. The user's edits
 * go in under the policy "latest", while the agent's name the version that they are based on. For
 * these, a `replayConflict` in the outcome means that somebody has to be asked, and the tests draw
 * the line between what merges quietly and what doesn't.
 */
import type { RemoteCatchUpOperation } from "@corvane/agent";
import { parseRavoScript } from "@corvane/midi-shared";
import { confirmedRevision, entityVersion, type ProjectOperation } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { PROJECT_ID, TRACK_ID, testClip, testId, testSnapshot } from "../../testing/projects.ts";
import { openSeededStore } from "../../testing/seededStore.ts";
import { applyCoalescedLocalMutation } from "../edits/coalescedMutation.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import { applyResolvedCommand } from "../edits/resolvedCommand.ts";
import { getProjectState } from "../projectState.ts";
import type { LocalProjectStore } from "../store.ts";
import { resolveConflict } from "./conflictResolution.ts";
import { listOutboxEntries } from "./outboxRows.ts";
import { applyRemoteCatchUp } from "./remoteCatchUp.ts";

const clipId = testClip().id;
/**
 * The patch holds the text alone, so it claims nothing about the clip's place, name or length.
 */
const write = (ravoscript: string, id = clipId): ProjectOperation => ({
  type: "clip.update",
  clipId: id,
  patch: { ravoscript },
});
/**
 * The number is both id and start beat. At eight beats a clip, two of them lie side by side only
 * if their numbers are at least 8 apart, as 20 and 30 are.
 */
const newClip = (number: number, ravoscript: string): ProjectOperation => ({
  type: "clip.create",
  clip: {
    id: testId(number),
    trackId: TRACK_ID,
    name: `Clip ${number}`,
    ravoscript,
    startBeat: number,
    lengthBeats: 8,
  },
});

/** With notes at beats 0 and 4. */
const openSong = () =>
  openSeededStore(
    "cloud_backed",
    testSnapshot({ clips: [testClip({ ravoscript: "N: C4 @1:1 → 1\nN: C4 @2:1 → 1" })] }),
  );

/**
 * Stands for what a user does by hand. The agent's mutations below leave the policy out and name
 * versions instead.
 */
const edit = (store: LocalProjectStore, clientOpId: string, ...ops: ProjectOperation[]) =>
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId, ops, guardPolicy: "latest" });
/**
 * The signature doubles as the operation's id, so a second change to the same meter in one store
 * would repeat that id.
 */
const changeMeter = (store: LocalProjectStore, timeSignature: string) =>
  applyResolvedCommand(store, {
    projectId: PROJECT_ID,
    clientOpId: timeSignature,
    command: { kind: "meter.change", timeSignature },
  });

/** What another device has done in the meantime, each list a revision. */
function catchUp(store: LocalProjectStore, ...remote: ProjectOperation[][]) {
  // Revisions count on from the confirmed one: after 5, two lists become 6 and 7.
  const { confirmedRevision: revision } = getProjectState(store, PROJECT_ID)!;
  const operations = remote.map(
    (ops, index): RemoteCatchUpOperation => ({
      revision: confirmedRevision(revision + 1 + index),
      ops,
      source: "http",
    }),
  );
  return applyRemoteCatchUp(store, { projectId: PROJECT_ID, operations });
}

/** Where the notes sound, clip by clip, in beats from the clip's start. */
function beats(store: LocalProjectStore) {
  const { project, clips } = getProjectState(store, PROJECT_ID)!.workingSnapshot;
  const startsOf = (text: string) =>
    parseRavoScript(text, project.timeSignature ?? "4/4").notes.map((note) => note.startBeats);
  return { meter: project.timeSignature, clips: clips.map(({ ravoscript }) => startsOf(ravoscript)) };
}

it("writes notes that were drawn while another device's cut wasn't shown yet also into the part that this cut off", () => {
  const store = openSong();
  // Read before the cut arrives, since this is what the user has in view while drawing.
  const { confirmedRevision: revision, workingSnapshot } = getProjectState(store, PROJECT_ID)!;
  const { ravoscript } = workingSnapshot.clips[0]!;
  catchUp(store, [{ type: "clip.split", clipId, splitBeat: 2, createdClipId: testId(300) }]);
  const ops = [write(`${ravoscript}\nN: E4 @1:4 → 1`)];
  // Tells the mutation that the drawing was based on the former revision, with the clip still
  // whole. E4 lies at beat 3, behind the cut at 2, so written to `clipId` alone it would be in the
  // wrong piece.
  const shown = { revision, meter: "4/4", notes: { [clipId]: ravoscript }, points: {}, settings: {} };
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "drawn", ops, shown, guardPolicy: "latest" });
  const { clips } = getProjectState(store, PROJECT_ID)!.workingSnapshot;
  expect(clips.map((clip) => clip.ravoscript.includes("E4"))).toEqual([true, true]);
});

describe("notes that wait to be sent", () => {
  it("don't take away what others have written in the same clip", () => {
    const store = openSong();
    edit(store, "move", write("N: C4 @1:2 → 1\nN: C4 @2:1 → 1"));
    edit(store, "add", write("N: C4 @1:2 → 1\nN: C4 @2:1 → 1\nN: D4 @2:2 → 1"));
    catchUp(store, [write("N: C4 @1:1 → 1\nN: C4 @2:1 → 1\nN: G4 @3:1 → 1")]);
    // Beat 1 is the note moved here, 5 the one added here and 8 theirs; nobody has touched the one
    // at 4.
    expect(beats(store).clips).toEqual([[1, 4, 5, 8]]);
    // Their text has the first note at beat 0 again, as they don't know of the move. It has to
    // hold a second time, on top of entries that were already carried over once.
    catchUp(store, [write("N: C4 @1:1 → 1\nN: C4 @2:1 → 1\nN: G4 @3:1 → 1\nN: G4 @4:1 → 1")]);
    expect(beats(store).clips).toEqual([[1, 4, 5, 8, 12]]);
    // An entry writes the whole text of the clip, so one without their latest note would delete it
    // on being sent. That goes for the earlier entry as much as for the later one.
    const sent = listOutboxEntries(store, PROJECT_ID).map(({ operation }) => JSON.stringify(operation.ops));
    expect(sent.every((ops) => ops.includes("G4 @4:1"))).toBe(true);
  });

  it("in a copy follow what others write in its original, and take back", () => {
    const store = openSong();
    edit(store, "copy", { type: "clip.duplicate", sourceClipId: clipId, newClipId: testId(20), startBeat: 40 });
    edit(store, "add", write("N: C4 @1:1 → 1\nN: C4 @2:1 → 1\nN: D4 @2:2 → 1", testId(20)));
    // They write in the original, yet G4 at beat 8 has to turn up in the copy as well, because the
    // copying itself still waits here.
    catchUp(store, [write("N: C4 @1:1 → 1\nN: C4 @2:1 → 1\nN: G4 @3:1 → 1")]);
    expect(beats(store).clips).toEqual([
      [0, 4, 8],
      [0, 4, 5, 8],
    ]);
    // Without G4 now: it has to leave the copy too, while D4 at beat 5 stays, being written in the
    // copy itself.
    catchUp(store, [write("N: C4 @1:1 → 1\nN: C4 @2:1 → 1")]);
    expect(beats(store).clips).toEqual([
      [0, 4],
      [0, 4, 5],
    ]);
  });

  it("stay where they are when others change the meter, and change it back", () => {
    const store = openSong();
    edit(store, "new", newClip(20, "N: C4 @2:3 → 1"));
    const typed = { projectId: PROJECT_ID, guardPolicy: "latest", coalesceKey: "clip" } as const;
    for (const beat of [3, 4]) {
      const ops = [write(`N: C4 @1:1 → 1\nN: C4 @2:${beat} → 1`)];
      applyCoalescedLocalMutation(store, { ...typed, clientOpId: `typed ${beat}`, ops });
    }
    const mine = [[0, 7], [6]];
    expect(beats(store)).toEqual({ meter: "4/4", clips: mine });
    const inThree = [
      { type: "project.update", updates: { timeSignature: "3/4" } },
      write("N: C4 @1:1 → 1\nN: C4 @2:2 → 1"),
    ];
    catchUp(store, inThree as ProjectOperation[]);
    expect(beats(store)).toEqual({ meter: "3/4", clips: mine });
    const inFour = [
      { type: "project.update", updates: { timeSignature: "4/4" } },
      write("N: C4 @1:1 → 1\nN: C4 @2:1 → 1"),
    ];
    catchUp(store, inFour as ProjectOperation[]);
    expect(beats(store)).toEqual({ meter: "4/4", clips: mine });
  });

  it("stay where they are in others' piece when others change the meter, and the user keeps them after a conflict", () => {
    const store = openSong();
    // Adds a note at beat 5 and an empty clip on beats 20 to 28, which theirs will run into.
    edit(store, "mine", write("N: C4 @1:1 → 1\nN: C4 @2:1 → 1\nN: C4 @2:2 → 1"), newClip(20, ""));
    catchUp(store, [{ type: "clip.split", clipId, splitBeat: 2, createdClipId: testId(300) }]);
    // Both pieces hold the full text, also the notes outside their own part, hence two equal rows.
    const pieces = [
      [0, 4, 5],
      [0, 4, 5],
    ];
    expect(beats(store)).toEqual({ meter: "4/4", clips: [...pieces, []] });
    const inThree = [clipId, testId(300)].map((id) => write("N: C4 @1:1 → 1\nN: C4 @2:2 → 1", id));
    const toThree: ProjectOperation = { type: "project.update", updates: { timeSignature: "3/4" } };
    // Takes the same eight beats of the same track as the empty clip made here, so that there is
    // something to decide.
    const inItsPlace = { id: testId(21), trackId: TRACK_ID, name: "Theirs", startBeat: 20, lengthBeats: 8 };
    catchUp(store, [toThree, ...inThree, { type: "clip.create", clip: inItsPlace }]);
    const kept = resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key" });
    expect(kept.status).toBe("resolved");
    // Keeping the local work doesn't throw theirs away: their meter, their cut and their clip
    // stand beside what was made here.
    expect(beats(store)).toEqual({ meter: "3/4", clips: [...pieces, [], []] });
  });
});

describe("notes that an agent writes in a clip as it has read it", () => {
  const [first, second] = ["N: C4 @1:1 → 1", "N: C4 @2:1 → 1"];
  /** Versions have to match. */
  function insist(store: LocalProjectStore, clientOpId: string, ...notes: string[]): void {
    // Read anew at each call, so a second edit names the version that the first one has left.
    const { version: expectedVersion } = getProjectState(store, PROJECT_ID)!.workingSnapshot.clips[0]!;
    const ravoscript = notes.join("\n");
    const ops = [{ type: "clip.content.replace", clipId, expectedVersion, ravoscript } as const];
    applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId, ops });
  }
  // Sorted, as the order of lines in a merged text has no bearing on when the notes sound.
  const lines = (store: LocalProjectStore) =>
    getProjectState(store, PROJECT_ID)!.workingSnapshot.clips[0]!.ravoscript.split("\n").sort();

  it("go together with other notes that somebody else changes in it, without a question", () => {
    const store = openSong();
    insist(store, "move", "N: C4 @1:2 → 1", second);
    insist(store, "add", "N: C4 @1:2 → 1", second, "N: D4 @2:2 → 1");
    expect(catchUp(store, [write(`${first}\n${second}\nN: G4 @3:1 → 1`)])).not.toHaveProperty("replayConflict");
    // Now they have deleted the second note. The agent's texts contain it but didn't change it, so
    // it has to go instead of coming back with them.
    expect(catchUp(store, [write(`${first}\nN: G4 @3:1 → 1`)])).not.toHaveProperty("replayConflict");
    expect(lines(store)).toEqual(["N: C4 @1:2 → 1", "N: D4 @2:2 → 1", "N: G4 @3:1 → 1"]);
  });

  it("stay at their beats when somebody else changes the meter, without a question", () => {
    const store = openSong();
    insist(store, "add", first, second, "N: D4 @2:2 → 1");
    const toThree: ProjectOperation = { type: "project.update", updates: { timeSignature: "3/4" } };
    expect(catchUp(store, [toThree, write(`${first}\nN: C4 @2:2 → 1`)])).not.toHaveProperty("replayConflict");
    expect(beats(store)).toEqual({ meter: "3/4", clips: [[0, 4, 5]] });
  });

  it("go along when somebody else moves and renames the clip, without a question", () => {
    const store = openSong();
    insist(store, "add", first, second, "N: D4 @2:2 → 1");
    const moved: ProjectOperation = { type: "clip.update", clipId, patch: { startBeat: 20, name: "Theirs" } };
    expect(catchUp(store, [moved])).not.toHaveProperty("replayConflict");
    expect(getProjectState(store, PROJECT_ID)!.workingSnapshot.clips[0]).toMatchObject({
      startBeat: 20,
      name: "Theirs",
    });
    // Counted from the clip's start, so the move to 20 mustn't show here.
    expect(beats(store).clips).toEqual([[0, 4, 5]]);
  });

  // Each row touches something that the agent's edit rests on: the note it moved, the place it
  // moved that to (theirs begins half a beat later, at 1.5), or the length, which at 2 leaves the
  // second note at beat 4 outside.
  it.each<[string, ProjectOperation]>([
    ["changes the same note", write(`N: C4 @1:3 → 1\n${second}`)],
    ["writes one over it", write(`${first}\n${second}\nN: C4 @1:2.5 → 1`)],
    ["makes the clip shorter", { type: "clip.update", clipId, patch: { lengthBeats: 2 } }],
  ])("are a question when somebody else %s", (_, theirs) => {
    const store = openSong();
    insist(store, "move", "N: C4 @1:2 → 1", second);
    expect(catchUp(store, [theirs])).toHaveProperty("replayConflict");
  });
});

it("moves a clip for the agent in which somebody else writes meanwhile, without a question", () => {
  const store = openSong();
  const { version: expectedVersion } = getProjectState(store, PROJECT_ID)!.workingSnapshot.clips[0]!;
  // The operation says nothing about notes, so a changed text alone is no reason to ask, even
  // though it names the version from before.
  const ops = [{ type: "clip.move", clipId, expectedVersion, startBeat: 20 } as const];
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "agent", ops });
  expect(catchUp(store, [write("N: C4 @1:1 → 1\nN: G4 @2:3 → 1")])).not.toHaveProperty("replayConflict");
  expect(getProjectState(store, PROJECT_ID)!.workingSnapshot.clips[0]!.startBeat).toBe(20);
  expect(beats(store).clips).toEqual([[0, 6]]);
});

/**
 * The version that `openSong` seeds the clip with. The agent's operations spread it in, so they
 * are based on the clip as it was before others' change.
 */
const guarded = { clipId, expectedVersion: testClip().version };
const agentMoves: ProjectOperation = { type: "clip.move", ...guarded, startBeat: 20 };
const agentCuts: ProjectOperation = { type: "clip.split", ...guarded, splitBeat: 2, createdClipId: testId(60) };
const theyRename: ProjectOperation = { type: "clip.update", clipId, patch: { name: "Theirs" } };
const theyMove: ProjectOperation = { type: "clip.update", clipId, patch: { startBeat: 40 } };
const theyTrim: ProjectOperation = { type: "clip.update", clipId, patch: { lengthBeats: 3 } };

// The two sides want different things of the clip here, so both can have their way. A cut goes by
// the clip's own beats: moved to 40, the pieces start at 40 and 42. G4 at beat 3 lies behind the
// cut at 2 and has to be in the second piece; in the last row it is at beat 2, still within the
// three beats that remain.
it.each<[string, ProjectOperation, ProjectOperation, object[]]>([
  ["moves a clip that others rename", agentMoves, theyRename, [{ startBeat: 20, name: "Theirs" }]],
  ["moves a clip whose end others trim", agentMoves, theyTrim, [{ startBeat: 20, lengthBeats: 3 }]],
  [
    "renames a clip that others move",
    { type: "clip.update", clipId, patch: { expectedVersion: guarded.expectedVersion, name: "Verse" } },
    theyMove,
    [{ startBeat: 40, name: "Verse" }],
  ],
  ["cuts a clip that others rename", agentCuts, theyRename, [{ lengthBeats: 2, name: "Theirs" }, { lengthBeats: 2 }]],
  ["cuts a clip that others move", agentCuts, theyMove, [{ startBeat: 40 }, { startBeat: 42 }]],
  [
    "cuts a clip in which others write",
    agentCuts,
    write("N: C4 @1:1 → 1\nN: G4 @1:4 → 1"),
    [{ lengthBeats: 2 }, { ravoscript: expect.stringContaining("G4") }],
  ],
  [
    "shortens a clip in which others write before that",
    { type: "clip.resize", ...guarded, lengthBeats: 3 },
    write("N: C4 @1:1 → 1\nN: G4 @1:3 → 1"),
    [{ lengthBeats: 3, ravoscript: expect.stringContaining("G4") }],
  ],
])("asks nobody when the agent %s meanwhile", (_, agents, theirs, clips) => {
  const store = openSong();
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "agent", ops: [agents] });
  expect(catchUp(store, [theirs])).not.toHaveProperty("replayConflict");
  // Matching a list also compares its length, so a clip too many or too few fails as well.
  expect(getProjectState(store, PROJECT_ID)!.workingSnapshot.clips).toMatchObject(clips);
});

// Here one side's wish would undo the other's. The rename differs from the one above just in that
// it names the old start, which insists on that place against their 40. In the last row G4 at beat
// 3 would fall outside the two beats that remain.
it.each<[string, ProjectOperation, ProjectOperation]>([
  ["moves a clip that others move", agentMoves, theyMove],
  ["cuts a clip whose end others trim", agentCuts, theyTrim],
  [
    "renames a clip where it was before others move it",
    {
      type: "clip.update",
      clipId,
      patch: { expectedVersion: guarded.expectedVersion, name: "Verse", startBeat: testClip().startBeat },
    },
    theyMove,
  ],
  [
    "cuts off what others write in a clip",
    { type: "clip.resize", ...guarded, lengthBeats: 2 },
    write("N: C4 @1:1 → 1\nN: G4 @1:4 → 1"),
  ],
])("asks when the agent %s meanwhile", (_, agents, theirs) => {
  const store = openSong();
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "agent", ops: [agents] });
  expect(catchUp(store, [theirs])).toHaveProperty("replayConflict");
});

it("copies a clip for the agent in which somebody else writes meanwhile, without a question", () => {
  const store = openSong();
  const { version: expectedVersion } = getProjectState(store, PROJECT_ID)!.workingSnapshot.clips[0]!;
  const copy = { type: "clip.duplicate", sourceClipId: clipId, expectedVersion } as const;
  // Both copies can name the same version, since copying leaves the original as it is.
  const ops = [20, 40].map((startBeat) => ({ ...copy, newClipId: testId(startBeat), startBeat }));
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "agent", ops });
  expect(catchUp(store, [write("N: C4 @1:1 → 1\nN: G4 @2:3 → 1")])).not.toHaveProperty("replayConflict");
  // G4 at beat 6 reaches the copies too, although the agent hadn't read it.
  expect(beats(store).clips).toEqual([
    [0, 6],
    [0, 6],
    [0, 6],
  ]);
});

it("moves a clip and copies it at once for the agent while somebody else renames it, without a question", () => {
  const store = openSong();
  const copy = { type: "clip.duplicate", sourceClipId: clipId, newClipId: testId(40), startBeat: 40 } as const;
  // The move before it in the same list has raised the clip's version by one, so the copy names
  // the next. After their rename neither number fits any longer, and still the two have to go
  // through together.
  const ops = [agentMoves, { ...copy, expectedVersion: entityVersion(testClip().version + 1) }];
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "agent", ops });
  expect(catchUp(store, [theyRename])).not.toHaveProperty("replayConflict");
  const { clips } = getProjectState(store, PROJECT_ID)!.workingSnapshot;
  expect(clips).toMatchObject([{ startBeat: 20, name: "Theirs" }, { startBeat: 40 }]);
});

it("moves a clip and shortens it at once for the agent while somebody else renames it, without a question", () => {
  const store = openSong();
  // As with the copy, the second operation counts on the first one's version, but this time it
  // changes the moved clip itself.
  const expectedVersion = entityVersion(testClip().version + 1);
  const ops: ProjectOperation[] = [agentMoves, { type: "clip.resize", clipId, lengthBeats: 3, expectedVersion }];
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "agent", ops });
  expect(catchUp(store, [theyRename])).not.toHaveProperty("replayConflict");
  const { clips } = getProjectState(store, PROJECT_ID)!.workingSnapshot;
  expect(clips).toMatchObject([{ startBeat: 20, lengthBeats: 3, name: "Theirs" }]);
});

it("asks before the agent cuts off what somebody else writes in a clip's end meanwhile", () => {
  const store = openSong();
  const { version: expectedVersion } = getProjectState(store, PROJECT_ID)!.workingSnapshot.clips[0]!;
  // Text and length belong together: the note at beat 4 is left out because the clip is to end at
  // 2. The agent never read their G4 at beat 3, which would vanish along with it, so this can't
  // pass quietly.
  const shorter = { type: "clip.content.replace", clipId, expectedVersion, lengthBeats: 2 } as const;
  const ops = [{ ...shorter, ravoscript: "N: C4 @1:1 → 1" }];
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "agent", ops });
  const theirs = write("N: C4 @1:1 → 1\nN: C4 @2:1 → 1\nN: G4 @1:4 → 1");
  expect(catchUp(store, [theirs])).toHaveProperty("replayConflict");
});

it("plans a change of meter that waits anew, with what others have written since", () => {
  const store = openSong();
  changeMeter(store, "3/4");
  edit(store, "later", newClip(30, "N: C4 @2:1 → 1"));
  const outcome = catchUp(store, [write("N: C4 @1:1 → 1\nN: G4 @2:3 → 1")], [newClip(20, "N: C4 @2:1 → 1")]);
  expect(outcome).not.toHaveProperty("replayConflict");
  expect(beats(store)).toEqual({ meter: "3/4", clips: [[0, 6], [4], [3]] });
  // In the clip that somebody else has made, they go on writing.
  catchUp(store, [write("N: C4 @2:1 → 1\nN: G4 @2:3 → 1", testId(20))]);
  // Their texts still count in 4/4, so the notes land on 4 and 6, and the clip made here stays at
  // 3.
  expect(beats(store)).toEqual({ meter: "3/4", clips: [[0, 6], [4, 6], [3]] });
});

it("keeps what the agent wrote in a clip that another device has cut meanwhile, and the cut", () => {
  const song = testClip({ lengthBeats: 8, ravoscript: "N: C4 @1:1 → 1\nN: C4 @2:1 → 1" });
  const store = openSeededStore("cloud_backed", testSnapshot({ clips: [song] }));
  const ravoscript = "N: D4 @1:1 → 1\nN: D4 @2:1 → 1";
  // Its edits name the version and the length that it has read.
  const { version: expectedVersion, lengthBeats } = song;
  // Names the length as read, 8 beats, though nothing about it is to change. Their cut makes that
  // untrue, which leads to the question below.
  const ops = [{ type: "clip.content.replace", clipId, expectedVersion, ravoscript, lengthBeats } as const];
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: "agent", ops });
  const piece = testId(61);
  expect(catchUp(store, [{ type: "clip.split", clipId, splitBeat: 4, createdClipId: piece }])).toHaveProperty(
    "replayConflict",
  );
  const outcome = resolveConflict(store, { projectId: PROJECT_ID, action: "keep-local", requestKey: "key" });
  expect(outcome).toMatchObject({ status: "resolved" });
  // Both pieces take the agent's whole text, and the 8 beats it named don't come back: stretched
  // to that, the first piece would lie over the second.
  expect(getProjectState(store, PROJECT_ID)!.workingSnapshot.clips).toMatchObject([
    { id: clipId, startBeat: 0, lengthBeats: 4, ravoscript },
    { id: piece, startBeat: 4, lengthBeats: 4, ravoscript },
  ]);
});
