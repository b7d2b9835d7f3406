/*
 * Two devices, `here` and `there`, edit the same clip without knowing of each other's edits, and
 * the tests check that both end up with each part of it once, in its place and with its notes.
 * `openDevices` seeds both stores alike and joins them through one `HostedService`. An edit goes
 * out with `send`, its answer comes with `receive`, and `catchUp` fetches what the service has
 * confirmed. The order of these calls decides whose edit comes first, which is what many cases
 * turn on. `cutBoth` and `exchange` sync until both are in step, and fail as soon as one is in
 * conflict.
 */
import type { ClipRecord, ProjectOperation } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { testAudioClip } from "../../testing/audioClips.ts";
import { HostedService } from "../../testing/hostedService.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { bringInStep, SyncedDevice } from "../../testing/syncedDevice.ts";
import { seedProjectState } from "../projectSeed.ts";

// Two devices cut one clip in several places.

const take = testAudioClip(1, { name: "Take", startBeat: 0 });
/**
 * Both clips have to span beats 0 to 8, as the same parts are expected of either. The verse has a
 * note at its very beginning only, so a note written later can be told from it.
 */
const verse = testClip({ name: "Verse", ravoscript: "N: C4 @1:1 → 1", lengthBeats: 8 });

/** Cuts of a clip that begins at beat 0, each with the ids of its pieces, which begin with the device's number. */
type Cuts = (clipId: string, device: number) => ProjectOperation[];
/**
 * A split leaves the clip's id with the front and gives the new id to the rest. From the left,
 * each cut after the first therefore has to name the piece made just before; from the right, the
 * clip itself is always the front that is cut next. For device 2 and beats 2, 4 and 6, the pieces
 * 200, 201 and 202 begin at 2, 4 and 6 from the left, but at 6, 4 and 2 from the right.
 */
const cutAt =
  (direction: "left to right" | "right to left", ...beats: number[]): Cuts =>
  (clipId, device) => {
    const inOrder = direction === "left to right" ? beats : beats.toReversed();
    return inOrder.map((splitBeat, index): ProjectOperation => {
      const from = direction === "left to right" && index > 0 ? testId(device * 100 + index - 1) : clipId;
      return { type: "clip.split", clipId: from, splitBeat, createdClipId: testId(device * 100 + index) };
    });
  };

/**
 * All clips go on one track, whose kind follows from the first clip, so the others have to be of
 * that kind too. Tempo 120 makes a second of a recording two beats long.
 */
function openDevices(clip: ClipRecord, ...others: ClipRecord[]) {
  const tracks = [testTrack({ trackKind: clip.asset ? "audio" : "midi" })];
  const seed = testSnapshot({ tracks, clips: [clip, ...others] }, { tempo: 120 });
  const service = new HostedService(seed);
  const [here, there] = ["here", "there"].map((name) => {
    const store = openTestStore();
    seedProjectState(store, seed);
    return new SyncedDevice(name, store, service);
  }) as [SyncedDevice, SyncedDevice];
  return { here, there, service };
}

/**
 * Each inner array is one edit, so the same cuts can be made in one go or one by one. With a
 * `pageSize`, a device catches up in portions. The result has the parts as pairs of first and last
 * beat.
 */
function cutBoth(clip: ClipRecord, mine: ProjectOperation[][], theirs: ProjectOperation[][], pageSize?: number) {
  const { here, there, service } = openDevices(clip);
  for (const ops of mine) here.edit(ops, "latest");
  for (const ops of theirs) there.edit(ops, "latest");
  const sendAll = (device: SyncedDevice) => {
    // The bound ends the loop for a device that never gets in step.
    for (let sent = 0; sent < 12 && !device.isInStep; sent += 1) {
      device.catchUp(pageSize);
      expect(device.isInConflict).toBe(false);
      // After a portion, the device may still be behind the service. It goes on catching up then
      // and sends nothing, so its edits are always sent from the newest revision.
      if (device.state.confirmedRevision < service.snapshot.revision) continue;
      device.send();
      device.receive();
    }
  };
  // The edits of `there` are confirmed first, so those of `here` have to fit in with them. The
  // last turn lets `there` fetch what came of that.
  for (const device of [there, here, there]) sendAll(device);
  // The clips of a snapshot needn't be in the order of their beats, and sums of fractions may
  // differ slightly, so the parts are rounded and sorted before they are compared.
  const parts = ({ state }: SyncedDevice) =>
    state.workingSnapshot.clips
      .map(({ startBeat, lengthBeats }) => [startBeat, startBeat + lengthBeats].map((beat) => Number(beat.toFixed(3))))
      .sort(([one], [other]) => one! - other!);
  expect(parts(here)).toEqual(parts(there));
  return { here, there, parts: parts(here) };
}

const [ltr, rtl] = [cutAt("left to right", 2, 4, 6), cutAt("right to left", 2, 4, 6)];
/**
 * One edit for each operation, where `[ops]` would make a single edit of them all.
 */
const apart = (ops: ProjectOperation[]) => ops.map((op) => [op]);
const QUARTERS = [
  [0, 2],
  [2, 4],
  [4, 6],
  [6, 8],
];

describe.each([verse, take])("a clip that two devices cut in several places: $name", (clip) => {
  // Taken together, the cuts of both devices are at 2, 4 and 6 in each row, hence the same four
  // parts throughout. A cut that both have made must count once, although its pieces have
  // different ids and may have been cut from different pieces.
  it.each<[string, Cuts, Cuts]>([
    ["both from the left", ltr, ltr],
    ["both from the right", rtl, rtl],
    ["one from the left", ltr, rtl],
    ["the other from the left", rtl, ltr],
    ["one with a cut more", ltr, cutAt("left to right", 2, 6)],
    ["the other with a cut more", cutAt("left to right", 2, 6), ltr],
    ["each with one of its own", cutAt("left to right", 2, 4), cutAt("left to right", 2, 6)],
  ])("has each of its parts once: %s", (_, mine, theirs) => {
    // Either device makes its cuts one by one or in one edit, and they arrive all together or one
    // revision at a time: eight runs for each row.
    for (const here of [apart(mine(clip.id, 2)), [mine(clip.id, 2)]]) {
      for (const there of [apart(theirs(clip.id, 3)), [theirs(clip.id, 3)]]) {
        for (const pageSize of [undefined, 1]) {
          expect(cutBoth(clip, here, there, pageSize).parts).toEqual(QUARTERS);
        }
      }
    }
  });

  // Piece 200 covers beats 2 to 8 when it is moved to 40, so it has to arrive there as 6 beats in
  // one. The cuts of `there` at 4 and 6 lie within what was moved, and mustn't leave parts behind
  // at the old place.
  it("moves the whole end of a clip also when the other device has cut that again", () => {
    const cutAndMove = [...cutAt("left to right", 2)(clip.id, 2)];
    const move: ProjectOperation = { type: "clip.move", clipId: testId(200), startBeat: 40 };
    for (const here of [apart([...cutAndMove, move]), [[...cutAndMove, move]]]) {
      expect(cutBoth(clip, here, apart(ltr(clip.id, 3))).parts).toEqual([
        [0, 2],
        [40, 46],
      ]);
    }
  });
});

/** One edit of each at a time. */
function exchange(...devices: SyncedDevice[]): void {
  // The first device given gets its edit to the service first. Each catches up before it sends, so
  // its edit is fitted to what the others have sent by then. Four rounds are enough for the edits
  // that the tests leave waiting.
  for (const device of [...devices, ...devices, ...devices, ...devices]) {
    device.catchUp();
    expect(device.isInConflict).toBe(false);
    device.send();
    device.receive();
  }
  // Nothing may be left to send or to fetch after the rounds. A test with more edits waiting than
  // rounds would fail here.
  for (const device of devices) {
    device.catchUp();
    expect(device.isInStep).toBe(true);
  }
}

/**
 * Start, offset into the content, and length, in the snapshot's order. The offset shows which part
 * of the clip is played wherever it has been moved: `[40, 2, 2]` plays content beats 2 to 4 at
 * beat 40.
 */
const partsOf = ({ state }: SyncedDevice) =>
  state.workingSnapshot.clips.map((clip) => [clip.startBeat, clip.contentOffsetBeats, clip.lengthBeats]);

// With four beats to a bar, the note at 2:2 is on beat 5. It was written in piece 300, which
// covers 2 to 8, and has to turn up in the part from 4 to 6 that `here` has made of it, the third
// clip.
it("lets one write in the end that the other has cut again", () => {
  const { here, there } = openDevices(verse);
  here.edit(ltr(verse.id, 2), "latest");
  const [piece, ravoscript] = [testId(300), `${verse.ravoscript}\nN: E4 @2:2 → 1`];
  there.edit([{ type: "clip.split", clipId: verse.id, splitBeat: 2, createdClipId: piece }], "latest");
  there.edit([{ type: "clip.update", clipId: piece, patch: { ravoscript } }], "latest");
  exchange(there, here);
  for (const { state } of [here, there]) {
    const { clips } = state.workingSnapshot;
    expect(clips.map(({ contentOffsetBeats }) => contentOffsetBeats)).toEqual([0, 2, 4, 6]);
    expect(clips[2]?.ravoscript).toContain("E4");
  }
});

// The end that `there` deletes covers beats 2 to 8. Of that, `here` has moved 2 to 4 and written
// in 4 to 6, and both survive the deletion. The part from 6 to 8 was merely cut off, and goes with
// it.
it("plays each part once when one has cut the end again, moved some of it and written in the next, and the other has deleted it", () => {
  const { here, there } = openDevices(verse);
  const [end, next, piece] = [testId(200), testId(201), testId(300)];
  here.edit(ltr(verse.id, 2), "latest");
  here.edit([{ type: "clip.update", clipId: next, patch: { ravoscript: "N: E4 @2:1 → 1" } }], "latest");
  here.edit([{ type: "clip.move", clipId: end, startBeat: 40 }], "latest");
  there.edit([{ type: "clip.split", clipId: verse.id, splitBeat: 2, createdClipId: piece }], "latest");
  there.edit([{ type: "clip.delete", clipId: piece }], "latest");
  // All three edits of `here` are confirmed before `there` sends its cut and deletion, so the
  // deletion meets pieces that have been changed already.
  for (const _ of "123") {
    here.send();
    here.receive();
    there.catchUp();
  }
  exchange(there, here);
  // Sorted by offset, since the moved part comes last by its place but second by its content.
  expect(partsOf(here).toSorted(([, one], [, other]) => one! - other!)).toEqual([
    [0, 0, 2],
    [40, 2, 2],
    [4, 4, 2],
  ]);
});

// The clip was made to end at beat 7 while it was whole. Its end now belongs to the piece that
// begins at 2, which becomes 7 - 2 = 5 beats long. The front keeps its 2 beats and goes to 20.
it("makes the end shorter that others have cut off", () => {
  const { here, there } = openDevices(verse);
  here.edit([{ type: "clip.resize", clipId: verse.id, lengthBeats: 7 }], "latest");
  there.edit(
    [...cutAt("left to right", 2)(verse.id, 3), { type: "clip.move", clipId: verse.id, startBeat: 20 }],
    "latest",
  );
  exchange(there, here);
  expect(partsOf(here)).toEqual([
    [20, 0, 2],
    [2, 2, 5],
  ]);
});

// Beat 3, where `here` lets the clip end, falls into the piece from 2 to 6, which is deleted.
// Shortening applies to nothing then: the front ends at 2 already, and the piece from 6 on isn't
// to be taken away for it.
it("leaves the end that others have cut off when its front, to which the clip was made shorter, is gone", () => {
  const { here, there } = openDevices(verse);
  here.edit([{ type: "clip.resize", clipId: verse.id, lengthBeats: 3 }], "latest");
  there.edit(
    [split(verse.id, 2, 300), split(testId(300), 6, 301), { type: "clip.delete", clipId: testId(300) }],
    "latest",
  );
  exchange(there, here);
  expect(partsOf(here)).toEqual([
    [0, 0, 2],
    [6, 6, 2],
  ]);
});

// Both cut at 4 and move the end to 60, and each writes a note of its own there. `there` undoes
// its edit as a whole. The piece has to stay because `here` has cut it as well, but of the two
// notes only the one from `here` may be left.
it("brings a piece back without the notes that were undone along with its cut", () => {
  const { here, there } = openDevices(verse);
  const cut = (id: string): ProjectOperation[] => [
    { type: "clip.split", clipId: verse.id, splitBeat: 4, createdClipId: id },
    { type: "clip.move", clipId: id, startBeat: 60 },
  ];
  const write = (clipId: string, ravoscript: string): ProjectOperation => {
    return { type: "clip.update", clipId, patch: { ravoscript } };
  };
  const [piece, other] = [testId(300), testId(400)];
  here.edit(cut(piece), "latest");
  here.edit([write(piece, `${verse.ravoscript}\nN: E4 @2:2 → 1`)], "latest");
  there.edit([...cut(other), write(other, `${verse.ravoscript}\nN: G4 @2:3 → 1`)], "latest");
  there.takeBack("undo");
  // One turn each before the full exchange puts the first edit of `here` between two turns of
  // `there`.
  for (const device of [there, here, there]) {
    device.catchUp();
    device.send();
    device.receive();
  }
  exchange(here, there);
  const notes = there.state.workingSnapshot.clips.map(({ ravoscript }) => ravoscript).join();
  expect(notes).toContain("E4");
  expect(notes).not.toContain("G4");
});

// Piece 300, which the note was written in, is gone once the cut is undone. The note has to end up
// in the whole clip, whether it is confirmed before the undo or after it.
it.each(["notes", "cut"])(
  "keeps notes that one writes in the end while the other undoes the cut (first: the %s)",
  (first) => {
    const { here, there } = openDevices(verse);
    there.edit(cutAt("left to right", 2)(verse.id, 3), "latest");
    there.send();
    there.receive();
    here.catchUp();
    const ravoscript = `${verse.ravoscript}\nN: E4 @2:2 → 1`;
    here.edit([{ type: "clip.update", clipId: testId(300), patch: { ravoscript } }], "latest");
    there.takeBack("undo");
    exchange(...(first === "notes" ? [here, there, here] : [there, here]));
    expect(partsOf(there)).toEqual([[0, 0, 8]]);
    expect(there.state.workingSnapshot.clips[0]?.ravoscript).toBe(ravoscript);
    // Undoing the note has to find it in the whole clip too, although it was written in a piece
    // with another id.
    here.takeBack("undo");
    exchange(here, there);
    expect(there.state.workingSnapshot.clips.map((clip) => clip.ravoscript)).toEqual([verse.ravoscript]);
  },
);

// The piece begins at beat 2, so a length of 4 lets the clip end at 6 when it is whole again, and
// a length of 8 at 10. The end may thus lie before or beyond the clip's old end at 8.
it.each([4, 8])(
  "puts the end of a piece where the agent has put it while others undo the cut: %d beats",
  (lengthBeats) => {
    const { here, there } = openDevices(verse);
    there.edit(cutAt("left to right", 2)(verse.id, 3), "latest");
    there.send();
    there.receive();
    here.catchUp();
    const ravoscript = `${verse.ravoscript}\nN: E4 @2:2 → 1`;
    here.edit([{ type: "clip.content.replace", clipId: testId(300), ravoscript, lengthBeats }], "latest");
    there.takeBack("undo");
    exchange(there, here);
    expect(partsOf(there)).toEqual([[0, 0, 2 + lengthBeats]]);
  },
);

/**
 * `splitBeat` counts from the project's beginning and not the clip's: a clip moved to 40 is cut 2
 * beats in at 42.
 */
const split = (clipId: string, splitBeat: number, created: number): ProjectOperation => {
  return { type: "clip.split", clipId, splitBeat, createdClipId: testId(created) };
};
/**
 * The patch replaces the whole text, so the verse's own note is repeated in it. The new note at
 * 2:2 is on beat 5 of the content, behind a cut at 2 or 4.
 */
const writeLate = (clipId: string): ProjectOperation => {
  return { type: "clip.update", clipId, patch: { ravoscript: `${verse.ravoscript}\nN: E4 @2:2 → 1` } };
};

/**
 * The quarters of a clip that ends at beat 7: only the last is shorter, from 6 to 7.
 */
const WITH_SHORTER_END = [
  [0, 0, 2],
  [2, 2, 2],
  [4, 4, 2],
  [6, 6, 1],
];

// Redoing the cuts mustn't bring back the old end at 8. The clip was shortened to 7 in the
// meantime, so the last piece gets 1 beat instead of 2.
it("makes the end shorter that others have cut off again after an undo", () => {
  const { here, there } = openDevices(verse);
  there.edit(ltr(verse.id, 3), "latest");
  there.takeBack("undo");
  exchange(there, here);
  here.edit([{ type: "clip.resize", clipId: verse.id, lengthBeats: 7 }], "latest");
  there.takeBack("redo");
  exchange(there, here);
  expect(partsOf(here)).toEqual(WITH_SHORTER_END);
});

// The cut is at 4. A shorter end of 3 beats makes the whole 7 long, and a front that begins at 1
// makes it 7 long from there. In the third row the front ends at 3, which leaves a gap before the
// end at 4. The two can't be joined without bringing back beat 3 to 4, so the cut stays.
it.each<[string, ProjectOperation, number[][]]>([
  ["the end", { type: "clip.resize", clipId: testId(300), lengthBeats: 3 }, [[0, 0, 7]]],
  [
    "the beginning",
    { type: "clip.update", clipId: verse.id, patch: { startBeat: 1, contentOffsetBeats: 1, lengthBeats: 3 } },
    [[1, 1, 7]],
  ],
  [
    "what lay before the cut",
    { type: "clip.resize", clipId: verse.id, lengthBeats: 3 },
    [
      [0, 0, 3],
      [4, 4, 4],
    ],
  ],
])("loses nothing when a cut is undone after others have trimmed %s", (_, trim, parts) => {
  const { here, there } = openDevices(verse);
  there.edit([split(verse.id, 4, 300)], "latest");
  exchange(there, here);
  here.edit([trim], "latest");
  // `there` knows of the trim before it undoes the cut, so the undo itself has to take account of
  // it.
  exchange(here, there);
  there.takeBack("undo");
  exchange(there, here);
  expect(partsOf(here)).toEqual(parts);
});

// The original fade of 1 second doesn't fit into an end of half a second, and mustn't come back as
// the end's own. The cut at beat 4 is 2 seconds into the recording, and half a second is 1 beat,
// which makes the joined clip 4 + 1 = 5 beats long.
it("undoes the cut of a recording after others have made its end shorter than the fade there", () => {
  const faded = { ...take, audioState: { ...take.audioState!, fadeOutSeconds: 1 } };
  const { here, there } = openDevices(faded);
  there.edit([split(take.id, 4, 300)], "latest");
  exchange(there, here);
  const audioState = { ...faded.audioState, sourceStartSeconds: 2, sourceDurationSeconds: 0.5, fadeOutSeconds: 0.5 };
  here.edit([{ type: "clip.update", clipId: testId(300), patch: { lengthBeats: 1, audioState } }], "latest");
  exchange(here, there);
  there.takeBack("undo");
  // Checked right after the undo and before it is sent, as the undo already has to work on the
  // device itself.
  expect(partsOf(there)).toEqual([[0, 0, 5]]);
});

// The loop grows at the same time as `end` is deleted, and it then covers the stretch of the
// recording that `end` showed. That looks like a clip joined with its end again, but `end` stood
// behind the copy. Its cut at 18 therefore mustn't be made in the loop, and comes to nothing.
it("leaves a loop as others have made it longer when they have also deleted the end of its copy, which is cut here", () => {
  const showing = (sourceStartSeconds: number) => ({
    ...take.audioState!,
    sourceStartSeconds,
    sourceDurationSeconds: 2,
  });
  const loop = { ...take, lengthBeats: 4, audioState: showing(0) };
  const copy = { ...loop, id: testId(4), name: "Copy", startBeat: 12 };
  const end = { ...loop, id: testId(5), name: "End", startBeat: 16, audioState: showing(2) };
  const { here, there } = openDevices(loop, copy, end);
  const longer = { lengthBeats: 8, audioState: take.audioState! };
  there.edit(
    [
      { type: "clip.delete", clipId: end.id },
      { type: "clip.update", clipId: loop.id, patch: longer },
    ],
    "latest",
  );
  here.edit([split(end.id, 18, 300)], "latest");
  exchange(there, here);
  expect(partsOf(here).map(([start, , length]) => [start, length])).toEqual([
    [0, 8],
    [12, 4],
  ]);
});

// One redo cuts both clips again, but only the verse has changed since. Its end gets 7 - 2 = 5
// beats, while the chorus is halved into 4 and 4 as at first.
it("leaves a clip as short as others have made it when it is cut again along with another one", () => {
  const chorus = testClip({ id: testId(4), name: "Chorus", startBeat: 8, lengthBeats: 8 });
  const { here, there } = openDevices(verse, chorus);
  there.edit([split(verse.id, 2, 300), split(chorus.id, 12, 301)], "latest");
  there.takeBack("undo");
  here.edit([{ type: "clip.resize", clipId: verse.id, lengthBeats: 7 }], "latest");
  exchange(here, there);
  there.takeBack("redo");
  exchange(there, here);
  expect(partsOf(here)).toEqual([
    [0, 0, 2],
    [8, 0, 4],
    [2, 2, 5],
    [12, 4, 4],
  ]);
});

// `here` writes in the whole verse before it cuts the end off, so its note on beat 5 comes to lie
// in the very piece that `there` deletes. What was written there has to outlive the deletion. The
// edits of the chorus stand before and after those of the verse in the queue of `here`.
it("keeps notes in the end that both have cut off, and the other has deleted then", () => {
  const chorus = testClip({ id: testId(4), name: "Chorus", startBeat: 8 });
  const { here, there } = openDevices(verse, chorus);
  there.edit([split(verse.id, 2, 300)], "latest");
  there.edit([{ type: "clip.delete", clipId: testId(300) }], "latest");
  here.edit([write(chorus.id)], "latest");
  here.edit([writeLate(verse.id)], "latest");
  here.edit([split(verse.id, 2, 200)], "latest");
  here.edit([writeLate(chorus.id)], "latest");
  // One `send` takes one edit, so `here` learns of the cut first and of the deletion only during
  // the exchange.
  there.send();
  there.receive();
  here.catchUp();
  exchange(there, here);
  const end = there.state.workingSnapshot.clips.find(({ startBeat }) => startBeat === 2);
  expect(end?.ravoscript).toContain("E4");
});

// In the first row `here` makes the same cuts without having seen those of `there`, in the second
// it goes on in one of their pieces. Either way the undo has to leave one clip of 8 beats that has
// all the notes.
it.each<[string, (device: SyncedDevice) => void, string[]]>([
  ["cut it as well", (device) => device.edit(ltr(verse.id, 2), "latest"), ["E4"]],
  [
    "written in a piece",
    (device) => {
      // Piece 301 exists on this device only once it has caught up. As an update replaces the
      // text, the earlier note is repeated in it.
      device.catchUp();
      const ravoscript = `${verse.ravoscript}\nN: E4 @2:2 → 1\nN: F4 @2:2 → 1`;
      device.edit([{ type: "clip.update", clipId: testId(301), patch: { ravoscript } }], "latest");
    },
    ["E4", "F4"],
  ],
])("has a clip once when its cut is undone while the other device has written in it and %s", (_, goOn, notes) => {
  const { here, there } = openDevices(verse);
  there.edit(ltr(verse.id, 3), "latest");
  there.send();
  there.receive();
  here.edit([writeLate(verse.id)], "latest");
  goOn(here);
  here.catchUp();
  there.takeBack("undo");
  exchange(there, here);
  expect(partsOf(there)).toEqual([[0, 0, 8]]);
  for (const note of notes) expect(there.state.workingSnapshot.clips[0]?.ravoscript).toContain(note);
});

const remove = (clipId: string): ProjectOperation => ({ type: "clip.delete", clipId });

/** There it was cut, and here its end was deleted. */
function openWithDeletedEnd(clip: ClipRecord) {
  const { here, there } = openDevices(clip);
  there.edit([split(clip.id, 2, 300)], "latest");
  there.send();
  there.receive();
  here.catchUp();
  here.edit([remove(testId(300))], "latest");
  // The deletion is confirmed, but `there` doesn't fetch it. When `there` undoes the cut next, it
  // still has the end.
  here.send();
  here.receive();
  return { here, there };
}

// An end that was deleted and brought back joins the front as if nothing had happened. An end cut
// again at 4 doesn't: the undo only takes away the cut at 2, so the front grows to 4 and the newer
// cut stays.
it.each<[string, (here: SyncedDevice) => void, number[][]]>([
  ["has deleted the end and undone that", (here) => { here.edit([remove(testId(300))], "latest"); here.takeBack("undo"); }, [[0, 0, 8]]], // biome-ignore format: a row
  ["has cut the end again", (here) => here.edit([split(testId(300), 4, 200)], "latest"), [[0, 0, 4], [4, 4, 4]]], // biome-ignore format: a row
])("asks nothing when a cut is undone and the other device %s", (_, goOn, expected) => {
  const { here, there } = openDevices(verse);
  there.edit([split(verse.id, 2, 300)], "latest");
  there.send();
  there.receive();
  here.catchUp();
  goOn(here);
  there.takeBack("undo");
  exchange(there, here);
  expect(partsOf(there)).toEqual(expected);
});

describe.each([verse, take])("an undone cut: $name", (clip) => {
  // `here` undoes the cut at 2 without knowing of the one at 4. The front mustn't grow to its old
  // end at 8, since beats 4 to 8 are in piece 300 by now and would sound twice.
  it("doesn't grow over what the other device has cut off the end since", () => {
    const { here, there } = openDevices(clip);
    here.edit([split(clip.id, 2, 200)], "latest");
    here.send();
    here.receive();
    there.catchUp();
    there.edit([split(testId(200), 4, 300)], "latest");
    there.send();
    there.receive();
    here.takeBack("undo");
    exchange(here, there);
    expect(partsOf(there).map(([startBeat, , lengthBeats]) => [startBeat, lengthBeats])).toEqual([
      [0, 4],
      [4, 4],
    ]);
  });

  // Each device takes something back: `there` its cut, `here` its deletion of the piece. The end
  // may come back through either of them, and must not come twice.
  it.each(["before", "after"])(
    "shows the end once when the other device takes back that it has deleted it, %s the undone cut comes in",
    (order) => {
      const { here, there } = openWithDeletedEnd(clip);
      there.takeBack("undo");
      if (order === "after") exchange(there, here);
      here.takeBack("undo");
      exchange(there, here);
      expect(partsOf(there)).toEqual([[0, 0, 8]]);
    },
  );
});

const shorten = (clipId: string, lengthBeats: number): ProjectOperation => ({
  type: "clip.resize",
  clipId,
  lengthBeats,
});

// `there` undoes the cut before it knows what `here` has shortened. A new end at 7 is kept,
// whether it was given as 7 beats of the whole clip or as 5 beats of the piece from 2 on. A
// shorter front doesn't change where the clip ends, so the whole has 8 beats again, and so it has
// when the shortening was undone.
it.each<[string, (here: SyncedDevice) => void, number]>([
  ["before it came in", (here) => { here.edit([shorten(verse.id, 7)], "latest"); here.catchUp(); }, 7], // biome-ignore format: a row
  ["after it came in", (here) => { here.catchUp(); here.edit([shorten(testId(300), 5)], "latest"); }, 7], // biome-ignore format: a row
  ["in front of the cut", (here) => { here.catchUp(); here.edit([shorten(verse.id, 1)], "latest"); }, 8], // biome-ignore format: a row
  ["and undone that", (here) => { here.catchUp(); here.edit([write(testId(300))], "latest"); here.edit([shorten(testId(300), 5)], "latest"); here.takeBack("undo"); }, 8], // biome-ignore format: a row
])("shows the end again when its cut is undone and the other device has made it shorter %s", (_, goOn, lengthBeats) => {
  const { here, there } = openDevices(verse);
  there.edit([split(verse.id, 2, 300)], "latest");
  there.send();
  there.receive();
  goOn(here);
  there.takeBack("undo");
  exchange(there, here);
  expect(partsOf(there)).toEqual([[0, 0, lengthBeats]]);
  // Nor is `here` told that any of its operations were dropped.
  expect(here.news.flatMap(({ droppedOperations = [] }) => droppedOperations)).toEqual([]);
});

// The front is cut down from 2 seconds to 1, and that gives way to the undo. The recording's
// window has to come back along with the length, or the clip would be 8 beats long and play the
// wrong stretch.
it("plays the end of a recording again when its cut is undone and the other device has made the front shorter", () => {
  const { here, there } = openDevices(take);
  // Read before the cut, to compare the joined clip with.
  const [{ lengthBeats, audioState }] = here.state.workingSnapshot.clips as [ClipRecord];
  there.edit([split(take.id, 4, 300)], "latest");
  there.send();
  there.receive();
  here.catchUp();
  const shorter = { ...audioState!, sourceDurationSeconds: 1 };
  here.edit([{ type: "clip.update", clipId: take.id, patch: { lengthBeats: 2, audioState: shorter } }], "latest");
  there.takeBack("undo");
  exchange(there, here);
  expect(there.state.workingSnapshot.clips).toMatchObject([{ lengthBeats, audioState }]);
});

// `here` has deleted the end, brought it back and then gone on editing. The undo mustn't join the
// parts in this case: the front stays as long as `here` has made it, and the end keeps its 6 beats
// from beat 2 on.
it.each<[string, ProjectOperation, number]>([
  ["makes the front shorter", shorten(verse.id, 1), 1],
  ["writes in the end", writeLate(testId(300)), 2],
])("keeps both parts when a cut is undone while the other device has the deleted end back and %s", (_, edit, front) => {
  const { here, there } = openWithDeletedEnd(verse);
  here.takeBack("undo");
  here.edit([edit], "latest");
  // Read before the undo comes in, as the notes of both parts have to stay just as they are.
  const { clips } = here.state.workingSnapshot;
  there.takeBack("undo");
  exchange(there, here);
  expect(partsOf(there)).toEqual([
    [0, 0, front],
    [2, 2, 6],
  ]);
  const notesOf = ({ ravoscript }: ClipRecord) => ravoscript;
  expect(there.state.workingSnapshot.clips.map(notesOf)).toEqual(clips.map(notesOf));
});

// The two pieces are deleted in separate edits and come back in the opposite order. Whichever
// comes first, neither may be joined to the other or to the front, which ends at 1 by then.
it.each([
  [300, 301],
  [301, 300],
])("keeps two parts that have come back one after the other, when others undo the cuts: %i, %i", (first, second) => {
  const { here, there } = openDevices(verse);
  there.edit(cutAt("left to right", 2, 4)(verse.id, 3), "latest");
  there.send();
  there.receive();
  here.catchUp();
  for (const id of [first, second]) {
    here.edit([remove(testId(id))], "latest");
    here.send();
    here.receive();
  }
  for (const _ of "12") here.takeBack("undo");
  here.edit([shorten(verse.id, 1)], "latest");
  there.takeBack("undo");
  exchange(there, here);
  const parts = [
    [0, 0, 1],
    [2, 2, 2],
    [4, 4, 4],
  ];
  // As sets, because the order in which the pieces came back may show in the snapshot.
  expect(new Set(partsOf(there))).toEqual(new Set(parts));
});

// The service may have taken the first cut although `here` never hears of it. The second cut has
// ids of its own, beginning with 4, so that its pieces can't be mistaken for the first ones. The
// clip must still come out in four parts.
it("cuts a clip again after an undo also when the answer to the first cut was lost", () => {
  const { here } = openDevices(verse);
  here.edit(ltr(verse.id, 2), "latest");
  here.takeBack("undo");
  here.edit([write(verse.id)], "latest");
  here.edit(ltr(verse.id, 4), "latest");
  here.send();
  here.loseAnswer();
  exchange(here);
  expect(partsOf(here)).toEqual([
    [0, 0, 2],
    [2, 2, 2],
    [4, 4, 2],
    [6, 6, 2],
  ]);
});

// Both first cuts are 2 beats into their clip: 2 - 0 in the verse and 10 - 8 in the chorus.
// Neither clip is given notes of its own, so the cut has to be told apart by the clip it was made
// in. The chorus is deleted here, and its piece from 10 on goes with it.
it("cuts a clip again after an undo, and not another one that the other device has cut at the same beat of its notes", () => {
  const chorus = testClip({ id: testId(4), name: "Chorus", startBeat: 8, lengthBeats: 8 });
  const { here, there } = openDevices(testClip({ lengthBeats: 8 }), chorus);
  there.edit([split(chorus.id, 10, 300)], "latest");
  here.edit([split(verse.id, 2, 200)], "latest");
  here.takeBack("undo");
  here.send();
  here.edit(cutAt("left to right", 2, 4)(verse.id, 4), "latest");
  here.edit([remove(chorus.id)], "latest");
  there.catchUp();
  there.send();
  // The answer to what was sent before the second cut arrives only now, after `there` has sent its
  // own cut.
  here.receive();
  exchange(here, there);
  expect(partsOf(there)).toEqual([
    [0, 0, 2],
    [2, 2, 2],
    [4, 4, 4],
  ]);
});

// The end covered 6 beats when it was cut off and when the cut was redone, and only then became 5
// long. Fitting the edits to the news again mustn't end with the 6 beats of the redo.
it("leaves a clip as short as it was made after its cut was undone and done again", () => {
  const { here, there } = openDevices(verse);
  here.edit([split(verse.id, 2, 200)], "latest");
  here.takeBack("undo");
  here.takeBack("redo");
  here.edit([{ type: "clip.resize", clipId: testId(200), lengthBeats: 5 }], "latest");
  here.send();
  here.receive();
  here.send();
  // `here` can't tell whether its second edit has arrived, and the edit of `there` comes on top of
  // that before `here` catches up again.
  here.loseAnswer();
  there.catchUp();
  there.edit([write(verse.id)], "latest");
  there.send();
  there.receive();
  exchange(here);
  expect(partsOf(here)).toEqual([
    [0, 0, 2],
    [2, 2, 5],
  ]);
});

// `here` wrote in the whole clip, but undoes that when the clip is in two pieces, and then the cut
// is undone as well. Both undos have to go through without a question and leave the clip as it was
// at first.
it("asks nothing when one undoes what they wrote in a clip that others have cut since, and they undo the cut", () => {
  const { here, there } = openDevices(verse);
  here.edit([write(verse.id)], "latest");
  there.edit([split(verse.id, 4, 300)], "latest");
  exchange(there);
  here.catchUp();
  here.takeBack("undo");
  there.takeBack("undo");
  exchange(there, here);
  expect(partsOf(there)).toEqual([[0, 0, 8]]);
  expect(there.state.workingSnapshot.clips[0]?.ravoscript).toBe(verse.ravoscript);
});

// The cut, the move and the new name are one edit, and so is its undo. The name has nowhere to go
// back to once the chorus is deleted, but that mustn't keep the end from returning to the verse.
it("undoes a cut though another device has deleted a clip that was renamed with it", () => {
  const chorus = testClip({ id: testId(4), name: "Chorus", startBeat: 8 });
  const { here, there } = openDevices(verse, chorus);
  const rename: ProjectOperation = { type: "clip.update", clipId: chorus.id, patch: { name: "Bridge" } };
  here.edit([split(verse.id, 2, 200), move(testId(200)), rename], "latest");
  exchange(here, there);
  there.edit([remove(chorus.id)], "latest");
  here.takeBack("undo");
  exchange(there, here);
  expect(partsOf(here)).toEqual([[0, 0, 8]]);
});

// The undo of `here` covers the cut, the move and the note. The piece has to stay, since `there`
// has cut it off as well, but it goes back to beat 2 and loses only the note from `here`.
it("takes a note back that was written in a piece as it was cut off, though another device has the same piece", () => {
  const { here, there } = openDevices(verse);
  there.edit([split(verse.id, 2, 300), write(testId(300))], "latest");
  exchange(there);
  here.edit([split(verse.id, 2, 200), move(testId(200)), writeLate(testId(200))], "latest");
  here.catchUp();
  here.takeBack("undo");
  exchange(here, there);
  const [, end, ...others] = there.state.workingSnapshot.clips;
  expect([end?.startBeat, others]).toEqual([2, []]);
  expect(end?.ravoscript).toContain("D4");
  expect(end?.ravoscript).not.toContain("E4");
});

// To `there`, the end is piece 300, and the service has it as 200 at first. `here` then undoes
// that cut and makes it again as 201. The cut at 4, which `there` made in 300, has to go into 201
// and not into a piece that is gone.
it("goes on in the new piece when others undo a cut that both have made, and make it again", () => {
  const { here, there } = openDevices(verse);
  here.edit([split(verse.id, 2, 200)], "latest");
  here.send();
  here.receive();
  here.takeBack("undo");
  here.edit([split(verse.id, 2, 201)], "latest");
  there.edit([split(verse.id, 2, 300), split(testId(300), 4, 301)], "latest");
  there.catchUp();
  exchange(here);
  exchange(there, here);
  expect(partsOf(there)).toEqual([
    [0, 0, 2],
    [2, 2, 2],
    [4, 4, 4],
  ]);
});

// The first edit of `here` is the only one made without "latest", and it ends in a conflict. The
// second one depends on it, as it cuts piece 200. Its note on beat 5 has to be in the last part
// after the user has decided.
it("keeps notes in a piece that both have cut off again when the user has to decide about the first cut", () => {
  const { here, there } = openDevices(verse);
  // The piece from beat 2 stands at 40 when it is cut at 42, so that cut is at beat 4 of the
  // verse's content.
  for (const ops of [[split(verse.id, 2, 300), move(testId(300))], [split(testId(300), 42, 301)]]) {
    there.edit(ops, "latest");
  }
  here.edit([split(verse.id, 2, 200), move(testId(200)), write(testId(200))]);
  here.edit([split(testId(200), 42, 201), writeLate(testId(201))], "latest");
  exchange(there);
  here.catchUp();
  expect(here.isInConflict).toBe(true);
  // The project changes once more between question and answer, so the edits that are kept have to
  // fit a newer revision than the one in question.
  there.edit([write(verse.id)], "latest");
  exchange(there);
  here.catchUp();
  here.keepLocal(true);
  exchange(here, there);
  const [, , end] = there.state.workingSnapshot.clips;
  expect(end?.ravoscript).toContain("E4");
});

// Deleting the piece and making the clip 8 long again joins the two, and the split in the same
// edit cuts off the same end as 300. `here` writes in 200 without knowing that, and the note has
// to reach 300.
it("goes on in the new piece when others join a clip that was cut here, and cut it again", () => {
  const { here, there } = openDevices(verse);
  here.edit([split(verse.id, 2, 200)], "latest");
  exchange(here, there);
  const join: ProjectOperation[] = [remove(testId(200)), { type: "clip.resize", clipId: verse.id, lengthBeats: 8 }];
  there.edit([...join, split(verse.id, 2, 300)], "latest");
  there.send();
  there.receive();
  here.edit([writeLate(testId(200))], "latest");
  exchange(here, there);
  expect(partsOf(there)).toEqual([
    [0, 0, 2],
    [2, 2, 6],
  ]);
  expect(there.state.workingSnapshot.clips.find(({ id }) => id === testId(300))?.ravoscript).toContain("E4");
});

// When the cut of `here` arrives, the front ends at 1, and beat 2 isn't inside it any more. The
// cut still has to be recognized as the one that made piece 300, and mustn't fail or add a part.
it("takes the same cut for one also when the clip was made shorter then", () => {
  const { here, there } = openDevices(verse);
  there.edit([split(verse.id, 2, 300)], "latest");
  there.edit([{ type: "clip.resize", clipId: verse.id, lengthBeats: 1 }], "latest");
  for (const _ of "12") {
    there.send();
    there.receive();
  }
  here.edit([writeLate(verse.id)], "latest");
  here.edit([split(verse.id, 2, 200)], "latest");
  exchange(here, there);
  expect(partsOf(there)).toEqual([
    [0, 0, 1],
    [2, 2, 6],
  ]);
});

// `here` moves the clip's end from 8 to 10, while `there` moves its beginning to 2 and gives 6
// beats as its length. The end at 10 counts, so the clip becomes 10 - 2 = 8 beats long.
it("leaves the end where it was put when others move the front", () => {
  const { here, there } = openDevices(verse);
  here.edit([{ type: "clip.resize", clipId: verse.id, lengthBeats: 10 }], "latest");
  const patch = { startBeat: 2, contentOffsetBeats: 2, lengthBeats: 6 };
  there.edit([{ type: "clip.update", clipId: verse.id, patch }], "latest");
  exchange(there, here);
  expect(partsOf(there)).toEqual([[2, 2, 8]]);
});

/**
 * Tests further up use this helper and `move` as well. That works because their callbacks run
 * after the whole module has loaded. A table for `it.each` is built while it loads, so rows that
 * call a helper directly have to stand below it.
 */
const write = (clipId: string): ProjectOperation => {
  return { type: "clip.update", clipId, patch: { ravoscript: `${verse.ravoscript}\nN: D4 @1:2 → 1` } };
};
const move = (clipId: string): ProjectOperation => ({ type: "clip.move", clipId, startBeat: 40 });

// In the first row both cut at 2, so the one end goes to 40 with all its 6 beats. In the second,
// `here` cuts the verse at 4, but that id now belongs to the front of 2 beats, which has gone to
// 40. The cut has to be made in piece 300, which becomes 2 to 4 and 4 to 8.
it.each<[string, ProjectOperation, ProjectOperation[], number[][]]>([
  ["the end", split(verse.id, 2, 200), [write(testId(300)), move(testId(300))], [[0, 2], [40, 46]]], // biome-ignore format: a row of parts
  ["the front", split(verse.id, 4, 200), [write(verse.id), move(verse.id)], [[2, 4], [4, 8], [40, 42]]], // biome-ignore format: a row of parts
])(
  "finds the place of a cut also where the other device has cut before it, and then written in %s and moved it",
  (_, mine, theirs, expected) => {
    expect(cutBoth(verse, [[mine]], apart([split(verse.id, 2, 300), ...theirs])).parts).toEqual(expected);
  },
);

it("lets both go on writing in the piece that both have cut off", () => {
  const { here, there } = openDevices(verse);
  // Both notes are on the same beat of the same end, so neither text may simply replace the other.
  for (const [device, id, note] of [
    [here, 200, "N: D4 @1:4 → 1"],
    [there, 300, "N: E4 @1:4 → 1"],
  ] as const) {
    device.edit([{ type: "clip.split", clipId: verse.id, splitBeat: 2, createdClipId: testId(id) }], "latest");
    device.edit(
      [{ type: "clip.update", clipId: testId(id), patch: { ravoscript: `${verse.ravoscript}\n${note}` } }],
      "latest",
    );
  }
  exchange(there, here);
  // Just two clips on either device, and both notes in the end: the two pieces have become one.
  for (const device of [here, there]) {
    const [front, end, ...others] = device.state.workingSnapshot.clips;
    expect([front?.lengthBeats, end?.lengthBeats, others]).toEqual([2, 6, []]);
    expect(end?.ravoscript).toContain("D4");
    expect(end?.ravoscript).toContain("E4");
  }
  // The latest edit of `there` is its note. Its undo has to find the note in a text that holds the
  // other one, too.
  there.takeBack("undo");
  expect(there.state.workingSnapshot.clips[1]?.ravoscript).not.toContain("E4");
});

// The end from `here` begins at 2 and is 5 long, so the clip ends at 7. In the pieces of `there`,
// this only affects the last one, from 6 to 7.
it("leaves the pieces of the other device, with what is written there, when the same end was cut off and shortened here", () => {
  const { here, there } = openDevices(verse);
  there.edit(ltr(verse.id, 3), "latest");
  here.edit([split(verse.id, 2, 200)], "latest");
  here.edit([shorten(testId(200), 5)], "latest");
  there.edit([write(testId(301))], "latest");
  exchange(there, here);
  expect(partsOf(here)).toEqual(WITH_SHORTER_END);
});

// An undone cut lets the front grow over the end again, but the front is deleted here. The end has
// to stay as a clip of its own then, or the note in it would be lost.
it.each(["after", "before"])(
  "keeps the end in which one writes %s deleting the front, while the other undoes the cut",
  (time) => {
    const { here, there } = openDevices({ ...verse, ravoscript: "" });
    there.edit([split(verse.id, 2, 300)], "latest");
    there.send();
    there.receive();
    here.catchUp();
    const edits = [remove(verse.id), writeLate(testId(300))];
    for (const edit of time === "after" ? edits : edits.toReversed()) here.edit([edit], "latest");
    there.takeBack("undo");
    exchange(there, here);
    expect(partsOf(there)).toEqual([[2, 2, 6]]);
    expect(there.state.workingSnapshot.clips[0]?.ravoscript).toContain("E4");
  },
);

// To `there`, the clip is whole again when it goes to 20, while `here` has only its end left. That
// end has to move along, and lands at 20 + 2 = 22.
it("keeps only the end when one deletes the front, while the other undoes the cut and moves the clip", () => {
  const { here, there } = openDevices(verse);
  there.edit([split(verse.id, 2, 300)], "latest");
  there.send();
  there.receive();
  here.catchUp();
  here.edit([remove(verse.id)], "latest");
  there.takeBack("undo");
  there.edit([{ type: "clip.move", clipId: verse.id, startBeat: 20 }], "latest");
  there.send();
  there.receive();
  exchange(there, here);
  expect(partsOf(there)).toEqual([[22, 2, 6]]);
});

// The note was written before both deletions, and only `there` knew of it. When the two undos
// meet, the clip mustn't come back with the text that it had when `here` deleted it.
it.each(["at once", "after more"])(
  "keeps what was written in a clip that both have deleted and brought back again, %s",
  (time) => {
    const chorus = testClip({ id: testId(4), name: "Chorus", startBeat: 8 });
    const { here, there } = openDevices(verse, chorus);
    here.edit([remove(verse.id)], "latest");
    here.send();
    here.receive();
    there.edit([write(verse.id)], "latest");
    // The deletion is in one edit with a note in the chorus, so its undo takes back more than the
    // deletion.
    there.edit([write(chorus.id), remove(verse.id)], "latest");
    there.takeBack("undo");
    there.catchUp();
    here.takeBack("undo");
    // Here the clip is back on both devices and has been changed again before the note comes in.
    if (time === "after more") {
      here.send();
      here.receive();
      there.catchUp();
      here.edit([move(verse.id)], "latest");
    }
    exchange(here, there);
    const clip = here.state.workingSnapshot.clips.find(({ id }) => id === verse.id);
    expect(clip?.ravoscript).toContain("D4");
  },
);

// `here` deletes beats 2 to 6, and the note on beat 5 is in there. That part stays, where `there`
// has moved the end: at 40, with 4 beats up to the cut at 6.
it("keeps what one has written in a piece that the other has cut off as well, and deleted at once", () => {
  const { here, there } = openDevices(verse);
  there.edit([split(verse.id, 2, 300), move(testId(300)), writeLate(testId(300))], "latest");
  here.edit([split(verse.id, 2, 200), split(testId(200), 6, 201), remove(testId(200))], "latest");
  exchange(there, here);
  expect(partsOf(there)).toContainEqual([40, 2, 4]);
});

it.each(["before", "after"])("shows the end again when the front is moved %s others' cut, which they undo", (order) => {
  const { here, there } = openDevices(verse);
  // The clip's beginning goes from 0 to 1, and its end stays. The length is therefore 7 for the
  // whole clip and 3 for the front that was cut at 4.
  const trim = (lengthBeats: number) => {
    const patch = { startBeat: 1, contentOffsetBeats: 1, lengthBeats };
    here.edit([{ type: "clip.update", clipId: verse.id, patch }], "latest");
  };
  if (order === "before") trim(7);
  there.edit([split(verse.id, 4, 300)], "latest");
  there.send();
  there.receive();
  here.catchUp();
  if (order === "after") trim(3);
  there.takeBack("undo");
  exchange(there, here);
  expect(partsOf(there)).toEqual([[1, 1, 7]]);
});

// The clip stands at 20 for `here` and at 0 for `there`, so the cuts at 24 and 4 are the same one,
// 4 beats into the content. When it is undone, the clip has to be whole at its new place, with the
// note that was written before the cut.
it("sounds a note once that went along into an end that both have cut off, when the other undoes that cut of a moved clip", () => {
  const { here, there } = openDevices(verse);
  here.edit([{ type: "clip.move", clipId: verse.id, startBeat: 20 }], "latest");
  here.edit([writeLate(verse.id)], "latest");
  here.edit([split(verse.id, 24, 200)], "latest");
  there.edit([split(verse.id, 4, 300)], "latest");
  there.send();
  there.receive();
  here.catchUp();
  // Only the move goes out now. The note and the cut follow after `there` has undone its own cut.
  here.send();
  here.receive();
  there.takeBack("undo");
  exchange(there, here);
  expect(partsOf(there)).toEqual([[20, 0, 8]]);
  expect(there.state.workingSnapshot.clips[0]?.ravoscript).toContain("E4");
});

// The end stands at 40 with a note in it, so the undo can't simply let the front grow over it.
// Both parts stay where `here` has them, with the cut that both had made.
it.each([
  [0, 2],
  // In triplets, a clip's parts aren't quite as long as the clip.
  [7 / 6, 5.5],
])(
  "leaves a clip cut when one has moved its end and written there, while the other undoes that cut: from %d, at %d",
  (startBeat, splitBeat) => {
    const { here, there } = openDevices({ ...verse, startBeat });
    there.edit([split(verse.id, splitBeat, 300)], "latest");
    there.send();
    there.receive();
    here.edit([split(verse.id, splitBeat, 200), move(testId(200))], "latest");
    here.edit([writeLate(testId(200))], "latest");
    here.catchUp();
    there.takeBack("undo");
    exchange(there, here);
    // In the second row the front is 5.5 - 7/6, about 4.33 beats long, and the end about 3.67.
    // Such lengths can't be compared exactly, hence `closeTo`.
    const beats = splitBeat - startBeat;
    expect(partsOf(there)).toEqual([
      [startBeat, 0, expect.closeTo(beats)],
      [40, expect.closeTo(beats), expect.closeTo(8 - beats)],
    ]);
  },
);

// `here` has written in the clip before cutting it, so the front survives the deletion by `there`
// and all four quarters are left. Without such a note, the front goes, as the next cases show.
it("takes the same cut for one also when the other device has deleted the front then", () => {
  const theirs = [split(verse.id, 2, 300), remove(verse.id)];
  const { parts } = cutBoth(verse, [[writeLate(verse.id)], ltr(verse.id, 2)], apart(theirs));
  expect(parts).toEqual(QUARTERS);
});

describe.each([verse, take])(
  "a clip that one device cuts while the other one cuts it and deletes its front: $name",
  (clip) => {
    // In each row the parts from beat 2 on stay, and only 0 to 2 is deleted. Where `here` cuts at
    // 2 and `there` at 4, the deleted front reached to 4 on `there`, but the part from 2 to 4 has
    // become a piece of its own and is kept.
    it.each([
      [
        [2],
        [4],
        [
          [2, 4],
          [4, 8],
        ],
      ],
      [
        [4],
        [2],
        [
          [2, 4],
          [4, 8],
        ],
      ],
      [
        [2],
        [4, 6],
        [
          [2, 4],
          [4, 6],
          [6, 8],
        ],
      ],
      [
        [6],
        [2, 4],
        [
          [2, 4],
          [4, 6],
          [6, 8],
        ],
      ],
    ])("at %j and %j", (mine, theirs, expected) => {
      // The deletion comes after the cuts. The clip's id is with the foremost piece by then, so
      // nothing behind the first cut goes with it on `there`.
      const cuts = cutAt("left to right", ...theirs)(clip.id, 3);
      const { parts } = cutBoth(clip, [cutAt("left to right", ...mine)(clip.id, 2)], apart([...cuts, remove(clip.id)]));
      expect(parts).toEqual(expected);
    });
  },
);

// Both clips have the same notes and are cut 2 beats in, at 2 and at 8 + 2 = 10, so their ends
// look alike except for their place. The undo has to give the chorus its 8 beats back, but the
// verse only 4, because `there` has cut it at 4.
it("gives each clip back its own end when two are cut in one edit and that is undone, and others have cut one of them", () => {
  const chorus = testClip({ ...verse, id: testId(9), name: "Chorus", startBeat: 8 });
  const { here, there } = openDevices(verse, chorus);
  const cut = ({ id: clipId }: ClipRecord, splitBeat: number, number: number): ProjectOperation => {
    return { type: "clip.split", clipId, splitBeat, createdClipId: testId(number) };
  };
  here.edit([cut(verse, 2, 200), cut(chorus, 10, 201)], "latest");
  here.takeBack("undo");
  here.send();
  there.edit([cut(verse, 4, 300)], "latest");
  there.catchUp();
  there.send();
  bringInStep([there, here]);
  const lengths = here.state.workingSnapshot.clips.map(({ name, lengthBeats }) => [name, lengthBeats]);
  // The third clip is the piece that `there` has cut off. Its name doesn't matter here, only its 4
  // beats.
  expect(lengths).toEqual([
    ["Verse", 4],
    ["Chorus", 8],
    [expect.any(String), 4],
  ]);
});
