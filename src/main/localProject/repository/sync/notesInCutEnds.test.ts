/*
 * Checks that two devices which edit the same clip apart end up with the same notes on the same
 * beats, and that undo, redo and news fit what became of them. Edits wait on a `SyncedDevice` and
 * reach the other one by way of a shared `HostedService`, so the order of `catchUp`, `send` and
 * `receive` decides who knew what at the time. `heard` turns a snapshot into beats per clip name,
 * which expectations can compare. The first group runs its cases with either device going first;
 * the tests after it play through longer exchanges.
 */
import { parseRavoScript } from "@corvane/midi-shared";
import { buildClearSpanOps, type EngineProjectSnapshot, findClip, type ProjectOperation } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { HostedService } from "../../testing/hostedService.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { TRACK_ID, testClip, testId, testSnapshot } from "../../testing/projects.ts";
import { SyncedDevice } from "../../testing/syncedDevice.ts";
import { seedProjectState } from "../projectSeed.ts";

// One device writes in the end of a clip while another one cuts that off.

const [C, D, E] = ["N: C4 @1:1 → 1", "N: D4 @2:3 → 1", "N: E4 @2:4 → 1"] as const;
const clip = testClip({ name: "Verse", ravoscript: C, lengthBeats: 8 });
const seed = testSnapshot({ clips: [clip] });
const endId = testId(60);

/**
 * Both stores start from the same seed, so whatever differs later comes from the edits. Each call
 * makes a new service and a new pair, and no device state carries over from one test to the next.
 */
function openDevices(): readonly [writer: SyncedDevice, cutter: SyncedDevice] {
  const service = new HostedService(seed);
  const open = (name: string) => {
    const store = openTestStore();
    seedProjectState(store, seed);
    return new SyncedDevice(name, store, service);
  };
  return [open("writer"), open("cutter")];
}

/**
 * Does a fixed four rounds, and doesn't wait until nothing is left. Where the devices have to be
 * in step for certain, a test loops on `isInStep` instead.
 */
function sendAll(device: SyncedDevice): void {
  device.catchUp();
  for (let sent = 0; sent < 4; sent += 1) {
    device.send();
    device.receive();
  }
}

/**
 * Replaces the whole text, so notes that are to stay must be passed again, and without any the
 * text becomes empty. A piece has its text counted from the same beginning as the clip:
 * `write(endId, C, D)` names C, too, though that lies at beat 0, ahead of the piece's window from
 * 4 on.
 */
const write = (clipId: string, ...notes: string[]): ProjectOperation => {
  return { type: "clip.update", clipId, patch: { ravoscript: notes.join("\n") } };
};
/**
 * The clip covers beats 0 to 8, so a cut at 4 leaves D (beat 6) and E (beat 7) to the new piece.
 * Its id is fixed here so that later operations, and the other device, can name it.
 */
const split: ProjectOperation = {
  type: "clip.split",
  clipId: clip.id,
  splitBeat: 4,
  createdClipId: endId,
  rightClipName: "End",
};
/**
 * The piece then starts at 40 instead of 4, and D sounds at 40 + 6 - 4 = 42.
 */
const move: ProjectOperation = { type: "clip.move", clipId: endId, startBeat: 40 };
const deleteEnd: ProjectOperation = { type: "clip.delete", clipId: endId };

/** As it is recorded over the clip. */
function take(startBeat: number, lengthBeats: number): ProjectOperation[] {
  const span = { trackId: TRACK_ID, startBeat, lengthBeats };
  const options = { tempo: 120, normalize: String, createClipId: () => endId };
  // The creation of the take must stay last: other tests use `slice(0, -1)` for the clearing alone
  // and `at(-1)` for the take alone. With `take(3, 2)`, Verse keeps beats 0 to 3, and what lies
  // behind the take, from 5 to 8, becomes a piece with `endId` that is called "Verse 2" in the
  // results.
  return [
    ...buildClearSpanOps([clip], span, options),
    { type: "clip.create", clip: { ...span, id: testId(70), name: "Take" } },
  ];
}

/** The beats at which each clip sounds. */
const heard = ({ clips }: EngineProjectSnapshot) =>
  Object.fromEntries(
    clips.map(({ name, startBeat, lengthBeats, contentOffsetBeats: from, ravoscript }) => {
      // Counted from the start of the window: D in End is at 6 - 4 = 2, and sounds at 4 + 2 = 6.
      // No meter is passed, so the text is read in the same way whatever meter the project has.
      const beats = parseRavoScript(ravoscript).notes.map((note) => note.startBeats - from);
      // Counts a note by where it begins, so one that starts ahead of the window is left out even
      // if it lasts into it. The names become keys: clips in a test need different ones to show up
      // separately.
      return [name, beats.filter((beat) => beat >= 0 && beat < lengthBeats).map((beat) => startBeat + beat)];
    }),
  );

const WRITTEN = { Verse: [0, 6] };

describe.each(["writer", "cutter"])("notes in a clip's end that another device cuts off (first: %s)", (first) => {
  // Each array in `cuts` becomes an edit of its own, and so a step of its own for undo. Both
  // devices edit before either sends, so neither knows of the other's change.
  function meet(...cuts: ProjectOperation[][]) {
    const [writer, cutter] = openDevices();
    writer.edit([write(clip.id, C, D)], "latest");
    for (const ops of cuts) cutter.edit(ops, "latest");
    const order = first === "writer" ? [writer, cutter] : [cutter, writer];
    const exchange = () => {
      // Goes through the order twice, since the device that goes first can't have what the second
      // one sends before its next turn.
      for (const device of [...order, ...order]) sendAll(device);
      expect(writer.isInConflict || cutter.isInConflict).toBe(false);
      expect(heard(writer.state.workingSnapshot)).toEqual(heard(cutter.state.workingSnapshot));
      return heard(writer.state.workingSnapshot);
    };
    return { writer, cutter, exchange };
  }

  it.each<[string, ProjectOperation[][], object]>([
    ["by a split", [[split]], { Verse: [0], End: [6] }],
    ["and moves", [[split], [move]], { Verse: [0], End: [42] }],
    ["and moves at once", [[split, move]], { Verse: [0], End: [42] }],
    [
      "and cuts again",
      [[split], [{ ...split, clipId: endId, splitBeat: 5, createdClipId: testId(61), rightClipName: "Rest" }]],
      { Verse: [0], End: [], Rest: [6] },
    ],
    [
      "and renames",
      [[split], [{ type: "clip.update", clipId: endId, patch: { name: "Bridge" } }]],
      { Verse: [0], Bridge: [6] },
    ],
    ["for a take before it", [take(3, 2)], { Verse: [0], "Verse 2": [6], Take: [] }],
  ])("go along with it: %s", (_, cuts, expected) => {
    const { writer, exchange } = meet(...cuts);
    expect(exchange()).toEqual(expected);
    writer.takeBack("undo");
    // Taking the notes back leaves C, but the cuts stay. The names of the pieces differ from case
    // to case, so the beats alone are compared.
    expect(Object.values(exchange()).flat()).toEqual([0]);
    writer.takeBack("redo");
    expect(exchange()).toEqual(expected);
    const uncut = meet(...cuts);
    uncut.exchange();
    // Some cases have two edits to undo, so this goes on until no step is left. It needs a new
    // pair, because the writer's undo and redo above would be part of the history otherwise.
    while (uncut.cutter.nextStep("undo")) uncut.cutter.takeBack("undo");
    expect(uncut.exchange()).toEqual(WRITTEN);
  });

  it.each<[string, ProjectOperation[]]>([
    ["makes the clip shorter", [{ type: "clip.resize", clipId: clip.id, lengthBeats: 4 }]],
    ["deletes it at once", [split, deleteEnd]],
    ["records over it", take(4, 4)],
  ])("are told of when nothing shows them any more: it %s", (_, cut) => {
    // In all three cases the cut leaves D, at beat 6, without a clip that plays it: Verse ends at
    // 4, and no piece behind it is left.
    const { writer, cutter, exchange } = meet(cut);
    // Matches loosely because the last case also has the Take.
    expect(exchange()).toMatchObject({ Verse: [0] });
    const told = [...writer.news, ...cutter.news].flatMap(({ hiddenNotes = [], hiddenNotesOfOthers = [] }) => [
      ...hiddenNotes.map(({ name }) => `writer: ${name}`),
      ...hiddenNotesOfOthers.map(({ name }) => `cutter: ${name}`),
    ]);
    // Exactly one device is told, the one that goes second, since the first one sends before the
    // other's change is there. With the writer first, the cutter hears of others' notes; with the
    // cutter first, the writer hears of its own.
    expect(told).toEqual([`${first === "writer" ? "cutter" : "writer"}: Verse`]);
    cutter.takeBack("undo");
    expect(exchange()).toEqual(WRITTEN);
  });
});

it("tells of others' notes that nothing shows also when the user had to settle a conflict first", () => {
  const [writer, cutter] = openDevices();
  const make = (id: string): ProjectOperation => {
    return { type: "clip.create", clip: { id, trackId: TRACK_ID, name: "New", startBeat: 40, lengthBeats: 4 } };
  };
  writer.edit([write(clip.id, C, D), make(testId(70))], "latest");
  sendAll(writer);
  cutter.edit([{ type: "clip.resize", clipId: clip.id, lengthBeats: 4 }], "latest");
  // Both devices have now made a clip at beats 40 to 44 of the same track, under different ids,
  // which brings about the conflict. The resize before it hides D at beat 6, and that must still
  // be told once the conflict is settled.
  cutter.edit([make(testId(71))], "latest");
  cutter.catchUp();
  expect(cutter.isInConflict).toBe(true);
  cutter.keepLocal(true);
  expect(cutter.news.at(-1)).toMatchObject({ hiddenNotesOfOthers: [{ id: clip.id, name: "Verse" }] });
});

it.each([0, 1])("says nothing of new notes when others have only brought another meter", (first) => {
  const [writer, cutter] = openDevices();
  writer.edit([write(clip.id, C, D)], "latest");
  // Both devices have D before the clip is made shorter, so hiding it concerns no notes that are
  // new to either. What crosses the resize afterwards is the change of meter alone.
  for (const device of [writer, cutter]) sendAll(device);
  writer.changeMeter("3/4");
  cutter.edit([{ type: "clip.resize", clipId: clip.id, lengthBeats: 4 }], "latest");
  const inTurns = first === 0 ? [writer, cutter] : [cutter, writer];
  for (const device of [...inTurns, ...inTurns]) sendAll(device);
  const news = inTurns.flatMap((device) => device.news);
  const hidden = news.flatMap(({ hiddenNotes = [], hiddenNotesOfOthers = [] }) => [hiddenNotes, hiddenNotesOfOthers]);
  expect(hidden.flat()).toEqual([]);
});

it("keeps an end that was cut off and then deleted, when others have written in it before", () => {
  const [writer, cutter] = openDevices();
  writer.edit([write(clip.id, C, D)], "latest");
  sendAll(writer);
  cutter.edit([split], "latest");
  // An edit apart from the split, unlike `[split, deleteEnd]` above, where the notes end up
  // hidden. Here the piece stays for the sake of D, and the cutter is told of a kept clip instead.
  cutter.edit([deleteEnd], "latest");
  sendAll(cutter);
  expect(cutter.news).toContainEqual(expect.objectContaining({ keptClips: [{ id: endId, name: "End" }] }));
  expect(heard(cutter.state.workingSnapshot)).toEqual({ Verse: [0], End: [6] });
});

it("puts notes that still wait together with those that others write in the end later, and goes on when that is gone", () => {
  const [writer, cutter] = openDevices();
  writer.edit([write(clip.id, C, D)], "latest");
  cutter.edit([split], "latest");
  sendAll(cutter);
  // The writer catches up but doesn't send, so D goes on waiting and has to be put on top of each
  // state that arrives.
  writer.catchUp();
  cutter.edit([write(endId, C, E)], "latest");
  sendAll(cutter);
  writer.catchUp();
  // D comes from the entry that waits and E from the cutter's text, which doesn't have D. Neither
  // may replace the other.
  expect(heard(writer.state.workingSnapshot)).toEqual({ Verse: [0], End: [6, 7] });
  cutter.edit([deleteEnd], "latest");
  sendAll(cutter);
  writer.catchUp();
  // The news names Verse, the clip that the writer wrote in, and not the piece that the notes had
  // gone to since.
  expect(writer.news).toContainEqual(expect.objectContaining({ hiddenNotes: [{ id: clip.id, name: "Verse" }] }));
  expect(heard(writer.state.workingSnapshot)).toEqual({ Verse: [0] });
});

// The writer's Part covers beats 2 to 8 and the cutter's End 4 to 8, so D at 6 could sound in
// both. Expected is Part with the added E at 3, and D in End alone. In the second case the writer
// has also moved the clip by 20, and the cutter's piece must follow: 3 becomes 23 and 6 becomes
// 26.
it.each<[string, ProjectOperation[][], object, number?]>([
  ["what lay before it", [[split], [{ type: "clip.delete", clipId: clip.id }]], { Part: [3], End: [6] }],
  [
    "that, in a clip that was moved",
    [[split], [{ type: "clip.delete", clipId: clip.id }]],
    { Part: [23], End: [26] },
    20,
  ],
  [
    "its own beginning",
    [
      [{ ...split, splitBeat: 2, createdClipId: testId(61), rightClipName: "Part" }],
      [{ ...split, clipId: testId(61) }],
      [{ type: "clip.delete", clipId: testId(61) }],
    ],
    { Verse: [0], Part: [3], End: [6] },
  ],
])("has the end of a piece once where others have cut it off and deleted %s", (_, cuts, expected, place = 0) => {
  const [writer, cutter] = openDevices();
  const pieceId = testId(62);
  writer.edit([write(clip.id, C, D)], "latest");
  if (place > 0) writer.edit([{ type: "clip.move", clipId: clip.id, startBeat: place }], "latest");
  writer.edit([{ ...split, splitBeat: place + 2, createdClipId: pieceId, rightClipName: "Part" }], "latest");
  writer.edit([write(pieceId, C, "N: E4 @1:4 → 1", D)], "latest");
  for (const ops of cuts) cutter.edit(ops, "latest");
  // One send and one receive for each device in turn, so that their entries mix at the service
  // instead of arriving in blocks. A conflict is looked for after each turn, since a later one
  // could cover it up.
  while (!(writer.isInStep && cutter.isInStep)) {
    for (const device of [cutter, writer]) {
      device.catchUp();
      device.send();
      device.receive();
      expect(device.isInConflict).toBe(false);
    }
  }
  for (const { state } of [writer, cutter]) expect(heard(state.workingSnapshot)).toEqual(expected);
});

it("undoes a cut also when another device has gone on writing in the clip, before it knew of the cut", () => {
  const [writer, cutter] = openDevices();
  cutter.edit([split], "latest");
  writer.edit([write(clip.id, C, D)], "latest");
  sendAll(writer);
  // Made after D was sent but before the writer has heard of the cut, which still waits on the
  // cutter. So the service gets D, then the cut, then E, and the undo has to bring both notes back
  // into one clip.
  writer.edit([write(clip.id, C, D, E)], "latest");
  for (const device of [cutter, writer, cutter]) sendAll(device);
  cutter.takeBack("undo");
  expect(heard(cutter.state.workingSnapshot)).toEqual({ Verse: [0, 6, 7] });
});

it("puts notes that others write in the end into the whole clip when the cut was undone before they came", () => {
  const [writer, cutter] = openDevices();
  cutter.edit([split], "latest");
  for (const device of [cutter, writer]) sendAll(device);
  writer.edit([write(endId, C, D)], "latest");
  sendAll(writer);
  // The cutter undoes its cut before it has received the notes. These name `endId`, a piece that
  // is gone when they arrive, and must find their way into Verse.
  cutter.takeBack("undo");
  for (const device of [cutter, writer]) sendAll(device);
  for (const { isInConflict, state } of [cutter, writer]) {
    expect(isInConflict).toBe(false);
    expect(heard(state.workingSnapshot)).toEqual(WRITTEN);
  }
});

it("goes on in an end that another device had cut off and deleted, too, and has brought back since", () => {
  const [writer, cutter] = openDevices();
  cutter.edit([split], "latest");
  cutter.edit([deleteEnd], "latest");
  writer.edit([write(clip.id, C, D)], "latest");
  writer.edit([{ ...split, createdClipId: testId(61) }], "latest");
  writer.edit([{ type: "clip.delete", clipId: clip.id }], "latest");
  sendAll(cutter);
  writer.catchUp();
  // Takes back the deletion but not the split, for these were two edits. The writer has by then
  // cut at the same beat under another id and deleted the front, so D has to be heard at 6 and C
  // nowhere.
  cutter.takeBack("undo");
  for (const device of [cutter, writer, cutter]) sendAll(device);
  for (const { isInConflict, state } of [cutter, writer]) {
    expect(isInConflict).toBe(false);
    expect(heard(state.workingSnapshot)).toEqual({ End: [6] });
  }
});

it("undoes notes that were written along with a cut also where the piece stays for others, and writes them again", () => {
  const [writer, cutter] = openDevices();
  // Cut, move and notes are one edit, so a single undo is about all three. The writer's E keeps
  // the piece in place, though: D goes, and E stays at 40 + 7 - 4 = 43. The redo adds D at 42
  // again and must leave E alone.
  cutter.edit([split, move, write(endId, C, D)], "latest");
  for (const device of [cutter, writer]) sendAll(device);
  writer.edit([write(endId, C, D, E)], "latest");
  sendAll(writer);
  cutter.takeBack("undo");
  sendAll(cutter);
  expect(heard(cutter.state.workingSnapshot)).toEqual({ Verse: [0], End: [43] });
  cutter.takeBack("redo");
  expect(heard(cutter.state.workingSnapshot)).toEqual({ Verse: [0], End: [42, 43] });
});

it("says nothing of notes that stayed when others have undone the cut between them and their undo", () => {
  const [writer, cutter] = openDevices();
  cutter.edit([split], "latest");
  writer.edit([write(clip.id, C, D)], "latest");
  for (const device of [cutter, writer, cutter]) sendAll(device);
  cutter.takeBack("undo");
  for (const device of [cutter, writer]) sendAll(device);
  // The answer tells whether something stayed as it was, and 0 says that the undo did all of its
  // work. D went into the end and back into the whole clip meanwhile, and is still found there.
  expect(writer.takeBack("undo")).toBe(0);
  expect(heard(writer.state.workingSnapshot)).toEqual({ Verse: [0] });
});

it("says that something stayed as it is when others have deleted one of two equal clips that were changed alike", () => {
  const [writer, other] = openDevices();
  const copyId = testId(80);
  writer.edit([{ type: "clip.duplicate", sourceClipId: clip.id, newClipId: copyId, startBeat: 20 }], "latest");
  writer.edit([write(clip.id, D), write(copyId, D)], "latest");
  for (const device of [writer, other]) sendAll(device);
  other.edit([{ type: "clip.delete", clipId: copyId }], "latest");
  for (const device of [other, writer]) sendAll(device);
  // One edit changed both clips, and one of them is gone. The undo can still give Verse its former
  // text, but must own up to the one that it couldn't reach.
  expect(writer.takeBack("undo")).toBe(1);
});

it.each([
  ["and is moved away again", [[move]]],
  ["and stays there", []],
])("keeps an end and its clip apart when the notes are undone for which that has come back: %s", (_, later) => {
  const [writer, cutter] = openDevices();
  const exchange = () => {
    for (const device of [cutter, writer, cutter]) sendAll(device);
  };
  for (const ops of [[split], [move]]) cutter.edit(ops, "latest");
  exchange();
  // Moves the front by one beat on all three counts, so the notes stay in place: D was at 40 + 6 -
  // 4 = 42 and is at 41 + 6 - 5 = 42.
  const trimFront = { startBeat: 41, lengthBeats: 3, contentOffsetBeats: 5 };
  writer.edit([write(endId, C, D)], "latest");
  writer.edit([{ type: "clip.update", clipId: endId, patch: trimFront }], "latest");
  // Takes back first the move and then the split, before the cutter knows of the writer's notes.
  // These bring the end back in the exchange that follows.
  for (let undone = 0; undone < 2; undone += 1) cutter.takeBack("undo");
  exchange();
  for (const ops of later) cutter.edit(ops, "latest");
  exchange();
  expect([writer.takeBack("undo"), writer.takeBack("undo")]).toEqual([0, 0]);
  exchange();
  const lengths = cutter.state.workingSnapshot.clips.map(({ name, lengthBeats }) => [name, lengthBeats]);
  // Undoing the trim gives End its 4 beats again, up from 3. Were it joined with its clip once the
  // notes are gone, Verse would have 8 beats and End would be missing.
  expect(Object.fromEntries(lengths)).toEqual({ Verse: 4, End: 4 });
});

it("leaves notes on their beat in an end that is made anew, when the other device changes the meter and undoes that", () => {
  const [here, there] = openDevices();
  here.edit([write(clip.id, C, D)], "latest");
  const trackId = testId(80);
  const track = { id: trackId, name: "Other" };
  here.edit(
    [
      { type: "track.create", track },
      { type: "clip.transfer", clipId: clip.id, trackId },
    ],
    "latest",
  );
  // Cut at 5 this time, not at 4 as on the other device, so D lies one beat into the piece and
  // sounds at 40 + 6 - 5 = 41. A result of 42 would mean that the other device's cut had been
  // taken for this one.
  here.edit([{ ...split, splitBeat: 5 }, move], "latest");
  there.edit([{ ...split, createdClipId: testId(61) }], "latest");
  there.changeMeter("3/4");
  sendAll(there);
  here.reseed(false);
  there.takeBack("undo");
  sendAll(there);
  sendAll(here);
  expect(heard(here.state.workingSnapshot)).toMatchObject({ End: [41] });
});

it("leaves notes on their beat in an end that comes back for them in another meter, when others change that back", () => {
  const [here, there] = openDevices();
  there.edit([split, move], "latest");
  sendAll(there);
  here.edit([write(clip.id, C, D)], "latest");
  here.catchUp();
  here.edit([{ type: "clip.update", clipId: endId, patch: { name: "End" } }], "latest");
  there.edit([deleteEnd], "latest");
  // The writer's side catches up after each change but doesn't send, so its waiting entries go
  // through both meters.
  for (const meter of ["3/4", "4/4"]) {
    there.changeMeter(meter);
    sendAll(there);
    here.catchUp();
  }
  // Compares the text itself, since beat 6 is written 2:3 in 4/4 but 3:1 in 3/4. Converted once
  // too often, or once too few, it would differ from what was typed.
  expect(findClip(here.state.workingSnapshot, endId)?.ravoscript).toBe([C, D].join("\n"));
});

it("takes notes that were written one after the other back one by one, also in an end that others had cut off by then", () => {
  const [writer, cutter] = openDevices();
  writer.goOnWith([write(clip.id, C, D)], "notes");
  writer.goOnWith([write(clip.id, C, D, E)], "notes");
  cutter.edit([split], "latest");
  for (const device of [cutter, writer]) sendAll(device);
  // The first undo takes back E alone and leaves D at 6, the second one D as well. The notes were
  // written into Verse, but their undo has to reach End, where the cut has put them.
  for (const beats of [[6], []]) {
    writer.takeBack("undo");
    for (const device of [writer, cutter]) sendAll(device);
    expect(heard(cutter.state.workingSnapshot)).toEqual({ Verse: [0], End: beats });
  }
});

it("has what others write in the end that a clip cuts off where it is moved to, also when that was undone and done again", () => {
  const [writer, cutter] = openDevices();
  const refrain = { id: testId(62), trackId: TRACK_ID, name: "Refrain", startBeat: 20, lengthBeats: 2 };
  writer.edit([{ type: "clip.create", clip: refrain }], "latest");
  for (const device of [writer, cutter]) sendAll(device);
  // Leaves out the take, so this clears beats 3 to 5 for the Refrain, which is moved there from 20
  // in the same edit. After undo and redo, the piece behind it must still be known as a part of
  // Verse, or D at 6 would be lost.
  const makeRoom = take(3, 2).slice(0, -1);
  cutter.edit([...makeRoom, { type: "clip.update", clipId: refrain.id, patch: { startBeat: 3 } }], "latest");
  cutter.takeBack("undo");
  cutter.takeBack("redo");
  writer.edit([write(clip.id, C, D)], "latest");
  for (const device of [writer, cutter, writer]) sendAll(device);
  expect(heard(writer.state.workingSnapshot)).toEqual({ Verse: [0], "Verse 2": [6], Refrain: [] });
});

it.each<[string, ProjectOperation, object]>([
  ["a note behind it", write(endId, C, E), { Verse: [0], "Verse 2": [7] }],
  ["what lies before it", { type: "clip.delete", clipId: clip.id }, { "Verse 2": [6, 7] }],
])("leaves only that deleted which others have deleted beside a take when that is undone: %s", (_, deletion, left) => {
  const [writer, cutter] = openDevices();
  writer.edit([write(clip.id, C, D, E)], "latest");
  for (const device of [writer, cutter]) sendAll(device);
  const [verse] = cutter.state.workingSnapshot.clips;
  const options = { tempo: 120, normalize: String, createClipId: () => endId };
  const span = { trackId: TRACK_ID, startBeat: 3, lengthBeats: 2 };
  // Built from the clip as it is now, with D and E, for `clip` still has C alone.
  cutter.edit([...buildClearSpanOps([verse!], span, options), take(3, 2).at(-1)!], "latest");
  for (const device of [cutter, writer]) sendAll(device);
  writer.edit([deletion], "latest");
  for (const device of [writer, cutter]) sendAll(device);
  // One thing stays as it was: the clip can't be made whole again without bringing back what the
  // writer has deleted. The take itself is gone, and what is left of Verse stays in its pieces.
  expect(cutter.takeBack("undo")).toBe(1);
  for (const device of [cutter, writer]) sendAll(device);
  expect(heard(writer.state.workingSnapshot)).toEqual(left);
});

it.each([
  ["deletes all in the end", endId, [], [C]],
  ["deletes all in the front", clip.id, [], [D, E]],
  [
    "transposes all in the end",
    endId,
    [C, D, E].map((note) => note.replace("4", "5")),
    [C, "N: D5 @2:3 → 1", "N: E5 @2:4 → 1"],
  ],
] as const)("keeps what is heard when a cut is undone while another person %s", (_, part, written, left) => {
  // When apart, the writer's change and the undo of the cut are made without knowledge of each
  // other; otherwise the cutter has the change before it undoes. Both ways must lead to the same
  // text.
  for (const isApart of [false, true]) {
    const [writer, cutter] = openDevices();
    writer.edit([write(clip.id, C, D, E)], "latest");
    for (const device of [writer, cutter]) sendAll(device);
    cutter.edit([split], "latest");
    for (const device of [cutter, writer]) sendAll(device);
    writer.edit([write(part, ...written)], "latest");
    if (!isApart) for (const device of [writer, cutter]) sendAll(device);
    cutter.takeBack("undo");
    for (const device of [cutter, writer, cutter]) sendAll(device);
    const { clips } = writer.state.workingSnapshot;
    // Expects exactly one clip, so the parts must have been joined. Lines are sorted because their
    // order in the text may differ.
    expect(clips.map(({ ravoscript }) => ravoscript.split("\n").sort())).toEqual([[...left].sort()]);
    expect(heard(cutter.state.workingSnapshot)).toEqual(heard(writer.state.workingSnapshot));
    // What the undo of another person has put together is left, and that is told.
    if (writer.takeBack("undo") > 0) continue;
    const [whole] = writer.state.workingSnapshot.clips;
    expect(whole!.ravoscript.split("\n").sort()).toEqual([C, D, E]);
  }
});

it("keeps what is written behind a shortened clip's notes while another person makes the clip longer still", () => {
  const [writer, other] = openDevices();
  const resize = (lengthBeats: number) => [{ type: "clip.resize", clipId: clip.id, lengthBeats }] as const;
  // Verse ends at 4 from here on, which hides E at beat 7 but leaves it in the text.
  writer.edit([write(clip.id, C, E), ...resize(4)], "latest");
  for (const device of [writer, other]) sendAll(device);
  writer.edit([{ type: "clip.content.replace", clipId: clip.id, ravoscript: D, lengthBeats: 7 }], "latest");
  other.edit(resize(8), "latest");
  for (const device of [other, writer]) sendAll(device);
  // With 8 beats the clip reaches past 7, so E would be heard again if it had survived the new
  // text. D alone may sound.
  expect(heard(writer.state.workingSnapshot)).toEqual({ Verse: [6] });
});

it.each(["apart", "in turn"])("takes a part's new key back alone where its cut was undone since: %s", (how) => {
  const [writer, cutter] = openDevices();
  // Writes one bar per octave, with C, D, E and F on its beats: `scale([5, 4])` has bar 1 in
  // octave 5 and bar 2 in octave 4. The cut at beat 4 falls right between the two bars.
  const scale = (octaves: readonly number[]) =>
    octaves.flatMap((octave, bar) =>
      [1, 2, 3, 4].map((beat) => `N: ${"CDEF"[beat - 1]}${octave} @${bar + 1}:${beat} → 1`),
    );
  const exchange = () => {
    for (const device of [cutter, writer, cutter]) sendAll(device);
    const { clips } = writer.state.workingSnapshot;
    return clips.map(({ ravoscript }) => ravoscript.split("\n").sort());
  };
  writer.edit([write(clip.id, ...scale([4, 4]))], "latest");
  exchange();
  cutter.edit([split], "latest");
  exchange();
  writer.edit([write(clip.id, ...scale([5, 5]))], "latest");
  writer.edit([write(clip.id, ...scale([6, 6]))], "latest");
  if (how === "in turn") exchange();
  cutter.takeBack("undo");
  // The writer changed both bars in the text of Verse, but that showed just the first by then. So
  // bar 1 arrives in octave 6, and bar 2 keeps the 4 that the cut-off end has.
  expect(exchange()).toEqual([scale([6, 4]).sort()]);
  // Each undo goes back one key in bar 1, from 6 to 5 and then to 4, and the redo returns to 5.
  // Bar 2 must stay in octave 4 throughout, though the texts that are taken back had it in 5 and
  // 6.
  writer.takeBack("undo");
  expect(exchange()).toEqual([scale([5, 4]).sort()]);
  writer.takeBack("undo");
  expect(exchange()).toEqual([scale([4, 4]).sort()]);
  writer.takeBack("redo");
  expect(exchange()).toEqual([scale([5, 4]).sort()]);
});
