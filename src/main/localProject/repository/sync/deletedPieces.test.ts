/*
 * Plays two devices against each other: one cuts a clip at beat 4 while the other, which has not
 * seen that yet, deletes the clip or its track. openDevices() gives both the same project and
 * makes the cut, still unsent. The tests add further edits and mostly hand both devices to
 * exchange(), which passes the edits back and forth and compares the results. The device named
 * first there gets its edits in first, which decides whether the cut or the deletion comes too
 * late. What a user is told is read from the device's news.
 */
import type { ProjectOperation } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { TRACK_ID, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { connectDevices, keepLocal, type SyncedDevice } from "../../testing/syncedDevice.ts";

// One device cuts a clip in two, and the other one deletes it.

const notes = "N: C4 @1:1 → 1";
const verse = testClip({ name: "Verse", lengthBeats: 8, ravoscript: notes });
const take = testAudioClip(1, { name: "Take", startBeat: 0 });
/**
 * Fixed beforehand, so that later operations can name the end that the cut creates.
 */
const endId = testId(300);
const write: ProjectOperation = {
  type: "clip.update",
  clipId: endId,
  patch: { ravoscript: `${notes}\nN: E4 @2:3 → 1` },
};
const deleteTrack: ProjectOperation = { type: "track.delete", trackId: TRACK_ID };

function openDevices(clip: typeof verse, alongWithCut: ProjectOperation[] = [], by: "user" | "agent" = "user") {
  const tracks = [testTrack({ trackKind: clip.asset ? "audio" : "midi" })];
  const seed = testSnapshot({ tracks, clips: [clip] }, { tempo: 120 });
  const [cutter, deleter] = connectDevices([openTestStore(), openTestStore()], seed).devices as [
    SyncedDevice,
    SyncedDevice,
  ];
  // The front keeps the clip's id and the end gets a new one, so a deletion made without knowledge
  // of the cut names just the front.
  const cut: ProjectOperation = { type: "clip.split", clipId: clip.id, splitBeat: 4, createdClipId: endId };
  cutter.edit([cut, ...alongWithCut], by === "user" ? "latest" : undefined);
  return { cutter, deleter, deleteClip: { type: "clip.delete", clipId: clip.id } as const };
}

/** What each device has in the end, the first one having sent all of its edits first. */
function exchange(...devices: readonly SyncedDevice[]) {
  // Two rounds: in the first, the device at the front sends before the other one has, so it needs
  // a second turn to learn of the other's edits.
  for (const device of [...devices, ...devices]) {
    do {
      device.catchUp();
      // These cases must settle by themselves, without a conflict to decide on.
      expect(device.isInConflict).toBe(false);
      device.send();
      device.receive();
    } while (!device.isInStep);
  }
  const starts = devices.map(({ state }) => state.workingSnapshot.clips.map(({ startBeat }) => startBeat).sort());
  // From here on one list stands for both devices: 0 is the front, 4 the end that was cut off.
  expect(starts[0]).toEqual(starts[1]);
  return starts[0];
}

describe.each([verse, take])("a clip that one device cuts while the other deletes it: $name", (clip) => {
  it("is gone, and is back when that is undone", () => {
    const { cutter, deleter, deleteClip } = openDevices(clip);
    deleter.edit([deleteClip], "latest");
    expect(exchange(cutter, deleter)).toEqual([]);
    // Told once, under the id of the whole clip, though two pieces went.
    expect(deleter.news).toContainEqual(expect.objectContaining({ goneClips: [{ id: clip.id, name: clip.name }] }));
    deleter.takeBack("undo");
    expect(exchange(cutter, deleter)).toEqual([0, 4]);
  });

  it("is gone as a whole when its cut was undone before, and the answer to that was lost", () => {
    const { cutter, deleter, deleteClip } = openDevices(clip);
    exchange(cutter, deleter);
    cutter.takeBack("undo");
    cutter.edit([deleteClip], "latest");
    cutter.send();
    // The edits have gone out, but their answer has not come in. Sorting that out must not bring
    // the end back.
    cutter.loseAnswer();
    expect(exchange(cutter, deleter)).toEqual([]);
  });

  it("comes back up to what the first one has kept of it, when the other had cut its front off", () => {
    const { cutter, deleter, deleteClip } = openDevices(clip);
    const cut = { type: "clip.split", clipId: clip.id, splitBeat: 6, createdClipId: testId(301) } as const;
    // Cuts the 8 beats into 0 to 6 and 6 to 8 and deletes the front, so the part from 6 stays.
    deleter.edit([cut, deleteClip], "latest");
    // One turn for each, the deletion first. The deleter then undoes before it has had another
    // turn to catch up with the cut at 4.
    for (const device of [deleter, cutter]) {
      device.catchUp();
      device.send();
      device.receive();
    }
    deleter.takeBack("undo");
    expect(exchange(deleter, cutter)).toEqual([0, 4, 6]);
  });

  it("is gone with its track", () => {
    const { cutter, deleter } = openDevices(clip);
    deleter.edit([deleteTrack], "latest");
    expect(exchange(cutter, deleter)).toEqual([]);
    expect(cutter.state.workingSnapshot.tracks).toEqual([]);
    expect(deleter.news).toContainEqual(expect.objectContaining({ goneClips: [{ id: clip.id, name: clip.name }] }));
  });

  it("is gone also where the cut comes later, and who made that is told", () => {
    const { cutter, deleter, deleteClip } = openDevices(clip);
    deleter.edit([deleteClip], "latest");
    expect(exchange(deleter, cutter)).toEqual([]);
    // Nothing was left to cut, so the cut is given up. That is why the undo below brings back one
    // clip at 0 and not two.
    expect(cutter.news).toContainEqual(expect.objectContaining({ droppedOperations: [expect.anything()] }));
    deleter.takeBack("undo");
    expect(exchange(deleter, cutter)).toEqual([0]);
  });
});

it("leaves the end when the agent has made the cut: what the agent did is never given up without a question", () => {
  const { cutter, deleter, deleteClip } = openDevices(verse, [], "agent");
  deleter.edit([deleteClip], "latest");
  // After a user's cut the same order of edits leaves nothing.
  expect(exchange(deleter, cutter)).toEqual([4]);
});

it("leaves a copy of the end that was made along with the cut", () => {
  const copy: ProjectOperation = { type: "clip.duplicate", sourceClipId: endId, newClipId: testId(301), startBeat: 20 };
  const { cutter, deleter, deleteClip } = openDevices(verse, [copy]);
  deleter.edit([deleteClip], "latest");
  expect(exchange(deleter, cutter)).toEqual([20]);
});

it("stays whole when its end was written in", () => {
  const { cutter, deleter, deleteClip } = openDevices(verse);
  cutter.edit([write], "latest");
  deleter.edit([deleteClip], "latest");
  // The deletion would take the E4 with it, so it gives way even though it came later.
  expect(exchange(cutter, deleter)).toEqual([0, 4]);
  expect(deleter.news).toContainEqual(expect.objectContaining({ keptClips: [{ id: verse.id, name: "Verse" }] }));
});

it.each<[string, ProjectOperation[], ProjectOperation]>([
  ["the cut", [], { type: "clip.delete", clipId: verse.id }],
  ["the cut along with that", [write], { type: "clip.delete", clipId: verse.id }],
  ["the cut, and the deletion is of the track", [], deleteTrack],
])(
  "is back as a whole when its end was written in and the deletion was first: after %s",
  (_, alongWithCut, deletion) => {
    const { cutter, deleter } = openDevices(verse, alongWithCut);
    // In the second case the writing is already part of the cut's own edit.
    if (alongWithCut.length === 0) cutter.edit([write], "latest");
    deleter.edit([deletion], "latest");
    expect(exchange(deleter, cutter)).toEqual([0, 4]);
    expect(cutter.news).toContainEqual(expect.objectContaining({ returnedClips: [{ id: verse.id, name: "Verse" }] }));
    // The front comes back without the E4, which was written into the end.
    expect(deleter.state.workingSnapshot.clips.map(({ ravoscript }) => ravoscript)).toEqual([
      notes,
      `${notes}\nN: E4 @2:3 → 1`,
    ]);
  },
);

it("is back as a whole, too, when the other device had cut it elsewhere before it deleted all parts", () => {
  const { cutter, deleter, deleteClip } = openDevices(verse);
  cutter.edit([write], "latest");
  const partId = testId(301);
  deleter.edit([{ type: "clip.split", clipId: verse.id, splitBeat: 2, createdClipId: partId }], "latest");
  // Both parts, 0 to 2 and 2 to 8, so that nothing of the clip is left on this device.
  deleter.edit([deleteClip, { type: "clip.delete", clipId: partId }], "latest");
  expect(exchange(deleter, cutter)).toEqual([0, 4]);
  // Pieces of 4 and 4 beats: the deleter's own cut at 2 has left no trace.
  expect(deleter.state.workingSnapshot.clips.map(({ lengthBeats }) => lengthBeats)).toEqual([4, 4]);
  expect(cutter.news).toContainEqual(expect.objectContaining({ returnedClips: [{ id: verse.id, name: "Verse" }] }));
});

it("leaves at least the end that was written in where the deletion was first, also when others have taken its place", () => {
  const move: ProjectOperation = { type: "clip.move", clipId: endId, startBeat: 20 };
  const { cutter, deleter, deleteClip } = openDevices(verse, [move, write]);
  deleter.edit([deleteClip], "latest");
  const inItsPlace = { id: testId(400), trackId: TRACK_ID, name: "New", startBeat: 20, lengthBeats: 4 };
  deleter.edit([{ type: "clip.create", clip: inItsPlace }], "latest");
  for (const _ of "12") {
    deleter.send();
    deleter.receive();
  }
  cutter.catchUp();
  // exchange() would fail on a conflict, and one is possible here: the new clip takes beats 20 to
  // 24, just where the end was moved.
  keepLocal(cutter);
  expect(cutter.state.workingSnapshot.clips.map(({ ravoscript }) => ravoscript).join()).toContain("E4");
});

it("is there once more when its track was deleted and brought back, and the other device has brought the clip back", () => {
  const { cutter, deleter, deleteClip } = openDevices(verse);
  cutter.edit([deleteTrack], "latest");
  cutter.takeBack("undo");
  deleter.edit([deleteClip], "latest");
  deleter.send();
  deleter.receive();
  cutter.catchUp();
  cutter.edit([write], "latest");
  deleter.takeBack("undo");
  expect(exchange(deleter, cutter)).toEqual([0, 4]);
  expect(deleter.state.workingSnapshot.clips.map(({ ravoscript }) => ravoscript).join()).toContain("E4");
});

it("keeps notes written in a clip that was joined to another one, which is undone, while the other device replaces both", () => {
  const other = testClip({ id: testId(4), name: "Other", startBeat: 8 });
  const seed = testSnapshot({ clips: [testClip(), other] });
  const [here, there] = connectDevices([openTestStore(), openTestStore()], seed).devices as [
    SyncedDevice,
    SyncedDevice,
  ];
  const clipId = testClip().id;
  const deleteClip: ProjectOperation = { type: "clip.delete", clipId };
  there.edit(
    [
      { type: "clip.delete", clipId: other.id },
      { type: "clip.update", clipId, patch: { startBeat: 8 } },
    ],
    "latest",
  );
  there.send();
  here.edit([{ type: "clip.content.replace", clipId, ravoscript: notes }], "latest");
  // The join: one edit that fills one clip and deletes the other. A deletion that comes with
  // another change is not searched for pieces, as the content goes on elsewhere.
  here.edit([{ type: "clip.content.replace", clipId: other.id, ravoscript: notes }, deleteClip], "latest");
  here.catchUp();
  here.takeBack("undo");
  there.receive();
  // Now neither clip is left there, and the notes depend on what the undo has brought back here.
  there.edit([deleteClip], "latest");
  there.send();
  keepLocal(here);
  expect(here.state.workingSnapshot.clips.map(({ ravoscript }) => ravoscript)).toContain(notes);
});
