import { buildClearSpanOps, type ClipRecord } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testClip, testId, testSnapshot } from "../../testing/projects.ts";
import { bringInStep, connectDevices, keepLocal, type SyncedDevice } from "../../testing/syncedDevice.ts";

const NOTES = "N: C4 @1:1 → 1\nN: D4 @2:1 → 1\nN: E4 @3:1 → 1\nN: F4 @4:1 → 1";
const [COPY, HALF, OVER] = [testId(60), testId(61), testId(62)];
const drums = testClip({ name: "Drums", startBeat: 0, lengthBeats: 16, ravoscript: NOTES });

/** As the user pastes a clip: what lies there makes room. */
function paste(device: SyncedDevice, id: string, startBeat: number, lengthBeats: number): void {
  const clip = { id, trackId: drums.trackId, name: id.slice(-2), startBeat, lengthBeats, ravoscript: NOTES };
  const options = { tempo: 120, normalize: String, createClipId: () => testId(300) };
  const room = buildClearSpanOps(device.state.workingSnapshot.clips, clip, options);
  device.edit([...room, { type: "clip.create", clip }], "latest");
}

const cut = (device: SyncedDevice, clipId: string, splitBeat: number) =>
  device.edit([{ type: "clip.split", clipId, splitBeat, createdClipId: HALF }], "latest");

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
      cut(here, COPY, 20);
      paste(here, OVER, 20, 4);
    },
  ],
  [
    "what had covered its end was deleted",
    (here) => {
      paste(here, OVER, 24, 12);
      here.edit([{ type: "clip.delete", clipId: OVER }], "latest");
    },
  ],
  [
    "something lies in the middle of the half of another clip",
    (here) => {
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
