/*
 * Plays two devices that both paste a clip at beats 16 to 32 of the same track, where the other
 * one is brought in step first. This device then finds the place taken and keeps its own work, so
 * its copy goes to a new track. The first test checks that all that was arranged around the copy
 * before keeps its places; the second goes on editing after the decision.
 */
import { buildClearSpanOps, type ClipRecord, type ProjectOperation } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { bringInStep, connectDevices, keepLocal, type SyncedDevice } from "../../testing/syncedDevice.ts";

const NOTES = "N: C4 @1:1 → 1\nN: D4 @2:1 → 1\nN: E4 @3:1 → 1\nN: F4 @4:1 → 1";
const [COPY, HALF, OVER] = [testId(60), testId(61), testId(62)];
const drums = testClip({ name: "Drums", startBeat: 0, lengthBeats: 16, ravoscript: NOTES });

/** As the user pastes a clip: what lies there makes room. */
function pasting(
  { state }: SyncedDevice,
  id: string,
  startBeat: number,
  lengthBeats: number,
  trackId = drums.trackId,
): readonly ProjectOperation[] {
  const clip = { id, trackId, name: id.slice(-2), startBeat, lengthBeats, ravoscript: NOTES };
  // One fixed id will do, as each paste here cuts at most one clip in its middle.
  const options = { tempo: 120, normalize: String, createClipId: () => testId(300) };
  return [...buildClearSpanOps(state.workingSnapshot.clips, clip, options), { type: "clip.create", clip }];
}

/**
 * Room is made by the snapshot at the time of the call, so a later paste sees what an earlier one
 * has cut.
 */
const paste = (device: SyncedDevice, id: string, startBeat: number, lengthBeats: number) =>
  device.edit(pasting(device, id, startBeat, lengthBeats), "latest");

const cut = (device: SyncedDevice, clipId: string, splitBeat: number) =>
  device.edit([{ type: "clip.split", clipId, splitBeat, createdClipId: HALF }], "latest");

/**
 * The track is left out, since that is what changes when a copy has to move.
 */
const placesIn = ({ state }: SyncedDevice) =>
  state.workingSnapshot.clips
    .map(({ id, startBeat, lengthBeats, contentOffsetBeats }: ClipRecord) => [
      startBeat,
      lengthBeats,
      contentOffsetBeats,
      id,
    ])
    .sort(([one], [other]) => Number(one) - Number(other));

it.each<[string, (here: SyncedDevice) => void]>([
  ["its front is covered", (here) => paste(here, OVER, 12, 12)],
  ["something lies in its middle", (here) => paste(here, OVER, 20, 4)],
  [
    "it was cut in two, and the front of its end is covered",
    (here) => {
      // The copy keeps 16 to 20 and HALF gets 20 to 32, of which the paste leaves 24 to 32.
      cut(here, COPY, 20);
      paste(here, OVER, 20, 4);
    },
  ],
  [
    "what had covered its end was deleted",
    (here) => {
      // The paste cuts the copy back to 16 to 24, and deleting it leaves that cut in place.
      paste(here, OVER, 24, 12);
      here.edit([{ type: "clip.delete", clipId: OVER }], "latest");
    },
  ],
  [
    "the agent has copied it once more, and the end of that is covered",
    (here) => {
      // The second copy lies at 32 to 48, and the paste leaves 32 to 40 of it.
      here.edit([{ type: "clip.duplicate", sourceClipId: COPY, newClipId: HALF, startBeat: 32 }], "latest");
      paste(here, OVER, 40, 12);
    },
  ],
  [
    "something lies in the middle of the half of another clip",
    (here) => {
      // HALF takes 4 to 16 of the drums. The paste leaves 4 to 8 of it, and a new piece at 12 to
      // 16.
      cut(here, drums.id, 4);
      paste(here, OVER, 8, 4);
    },
  ],
])("a copy whose place others have taken goes to a new track with all as it was arranged: %s", (_, arrange) => {
  const { devices } = connectDevices([openTestStore(), openTestStore()], testSnapshot({ clips: [drums] }));
  const [here, there] = devices as [SyncedDevice, SyncedDevice];
  paste(here, COPY, 16, 16);
  arrange(here);
  const arranged = placesIn(here);
  const theirs = testId(70);
  paste(there, theirs, 16, 16);
  bringInStep([there]);
  let decisions = 0;
  // What was kept is sent one by one: the first is confirmed while the others wait.
  bringInStep(devices, {
    // Counted before the choice is made; the sum of 1 below means that the user is asked just
    // once, however many entries wait.
    decide(device) {
      decisions += Number(device.isInConflict);
      keepLocal(device);
    },
  });
  expect(decisions).toBe(1);
  for (const device of devices) {
    expect(placesIn(device).filter(([, , , id]) => id !== theirs)).toEqual(arranged);
    // It holds the same notes, but is no part of what was copied here.
    expect(placesIn(device)).toContainEqual([16, 16, 0, theirs]);
    expect(device.state.workingSnapshot.tracks).toHaveLength(2);
  }
});

it("what was pasted over such a copy on its new track stays there, also when others move what was covered together with it", () => {
  const [lead, pad] = [testId(40), testId(41)];
  const tracks = [testTrack(), testTrack({ id: lead, name: "Lead" }), testTrack({ id: pad, name: "Pad" })];
  const melody = { ...drums, id: HALF, name: "Melody", trackId: lead };
  const { devices } = connectDevices(
    [openTestStore(), openTestStore()],
    testSnapshot({ tracks, clips: [drums, melody] }),
  );
  const [here, there] = devices as [SyncedDevice, SyncedDevice];
  paste(here, COPY, 16, 16);
  paste(there, testId(70), 16, 16);
  bringInStep([there]);
  here.send();
  here.receive();
  here.catchUp();
  keepLocal(here);
  const own = here.state.workingSnapshot.clips.find(({ id }) => id === COPY)!.trackId;
  expect(own).not.toBe(drums.trackId);
  // Both pastes are worked out from the same snapshot, which does no harm as they lie on different
  // tracks. In one edit, the melody is cut to 0 to 8 and the copy to 16 to 24.
  here.edit([...pasting(here, OVER, 8, 8, lead), ...pasting(here, testId(63), 24, 8, own)], "latest");
  there.edit([{ type: "clip.move", clipId: HALF, trackId: pad, startBeat: 0 }], "latest");
  bringInStep([there]);
  bringInStep(devices);
  // The copy is still cut to 8 beats, although the melody that was cut in the same edit has gone
  // to another track.
  expect(placesIn(there)).toContainEqual([16, 8, 0, COPY]);
  // The three from the start, and the one that the copy got.
  expect(there.state.workingSnapshot.tracks).toHaveLength(4);
});
