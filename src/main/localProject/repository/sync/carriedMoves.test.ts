/*
 * Plays edits of one clip on two connected devices, the mover's and the cutter's, and compares
 * where the parts end up. Both edit the same seeded project before they hear of each other; then
 * the cutter sends first, so the move or copy has to be carried over a project that has changed
 * beneath it. `partsAfter` runs this round and reduces each clip to three numbers, which the tests
 * hold against expected rows. The suite runs once with notes and once with sound, since the two
 * keep their offset in different fields.
 */
import type { ProjectOperation } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { connectDevices, type SyncedDevice } from "../../testing/syncedDevice.ts";

// One device moves or copies a clip of eight beats while another one cuts or trims it.

const take = testAudioClip(1, { name: "Take" });
const verse = testClip({ name: "Verse", lengthBeats: 8 });
const { id: clipId } = verse;

/**
 * Leaves `clipId` with beats 0 to 2 and gives 2 to 8 to the new id, so what names `clipId`
 * afterwards reaches just the front.
 */
const cut: ProjectOperation = { type: "clip.split", clipId, splitBeat: 2, createdClipId: testId(60) };
const deleteFront: ProjectOperation = { type: "clip.delete", clipId };
const moveFront: ProjectOperation = { type: "clip.move", clipId, startBeat: 20 };
const copy = { type: "clip.duplicate", sourceClipId: clipId, newClipId: testId(50), startBeat: 40 } as const;
const copyTrack: ProjectOperation = {
  type: "track.duplicate",
  sourceTrackId: verse.trackId,
  newTrackId: testId(70),
  clipIds: { [clipId]: testId(50) },
};

describe.each([verse, take])("a clip that others cut or trim meanwhile: $name", (clip) => {
  const { audioState } = clip;
  // At tempo 120 a beat lasts half a second: trimmed to beat 2, the sound begins at second 1 and
  // lasts 3 of its 4 seconds. The start moves along with the offset, so what is left keeps its
  // place in the song.
  function trimFrontOf(id: string, beat: number): ProjectOperation {
    const window = { sourceStartSeconds: beat / 2, sourceDurationSeconds: 4 - beat / 2 };
    const shown = audioState ? { audioState: { ...audioState, ...window } } : { contentOffsetBeats: beat };
    return { type: "clip.update", clipId: id, patch: { startBeat: beat, lengthBeats: 8 - beat, ...shown } };
  }
  const trimFront = trimFrontOf(clipId, 2);

  /** From and to which beat of the song each part lies, and at which of the clip's beats it begins. */
  function partsAfter(mine: readonly ProjectOperation[], theirs: readonly ProjectOperation[]) {
    const tracks = [testTrack({ trackKind: clip.asset ? "audio" : "midi" })];
    const seed = testSnapshot({ tracks, clips: [clip] }, { tempo: 120 });
    const { devices } = connectDevices([openTestStore(), openTestStore()], seed);
    const [here, there] = devices as [SyncedDevice, SyncedDevice];
    for (const op of mine) here.edit([op], "latest");
    for (const op of theirs) there.edit([op], "latest");
    // The cutter takes a turn for each of its edits before the mover does, so the move meets the
    // cuts as others' work. The last turn lets the cutter receive what the mover has sent.
    for (const device of [...theirs.map(() => there), ...mine.map(() => here), there]) {
      device.catchUp();
      device.send();
      device.receive();
      here.catchUp();
      expect(device.isInConflict).toBe(false);
    }
    const [parts, others] = [here, there].map(({ state }) =>
      state.workingSnapshot.clips
        .map(({ startBeat, lengthBeats, contentOffsetBeats, audioState: state }) => {
          // At tempo 120 twice the seconds are beats, so one expected row serves for sound and
          // notes alike.
          return [startBeat, startBeat + lengthBeats, state ? state.sourceStartSeconds * 2 : contentOffsetBeats];
        })
        .sort(([one], [other]) => one! - other!),
    );
    expect(parts).toEqual(others);
    return parts;
  }

  it.each<[string, ProjectOperation[], number, number[][]]>([
    ["they cut it", [cut], 40, [[40, 42, 0], [42, 48, 2]]], // biome-ignore format: a row
    ["they cut it, and it is moved by less than its length", [cut], 3, [[3, 5, 0], [5, 11, 2]]], // biome-ignore format: a row
    ["they cut it and move its front", [cut, moveFront], 40, [[40, 42, 0], [42, 48, 2]]], // biome-ignore format: a row
    ["they cut its front off", [cut, deleteFront], 40, [[42, 48, 2]]],
    ["they cut its front off and trim the rest", [cut, deleteFront, trimFrontOf(testId(60), 3)], 40, [[43, 48, 3]]],
    ["they trim its front", [trimFront], 40, [[42, 48, 2]]],
  ])("moves as a whole, with its notes in their place: %s", (_, theirs, startBeat, expected) => {
    // Moved from 0 to 3, the front would lie over the piece that still covers 2 to 8, so that
    // piece has to go first.
    expect(partsAfter([{ type: "clip.move", clipId, startBeat }], theirs)).toEqual(expected);
    expect(partsAfter([{ type: "clip.update", clipId, patch: { startBeat } }], theirs)).toEqual(expected);
  });

  it("leaves a copy of it whole", () => {
    // Eight beats from 40, though the original has fewer by then.
    expect(partsAfter([copy], [cut])).toContainEqual([40, 48, 0]);
    expect(partsAfter([copy], [trimFront])).toContainEqual([40, 48, 0]);
    expect(partsAfter([copyTrack], [trimFront])).toContainEqual([0, 8, 0]);
  });

  it("is moved and copied as a whole also where it was cut off here", () => {
    // The end cut off here holds beats 1 to 8, and their cut at 2 goes through it: moved to 20, it
    // has to arrive as 20 to 21 and 21 to 27.
    const cutHere: ProjectOperation = { type: "clip.split", clipId, splitBeat: 1, createdClipId: testId(80) };
    const moveEnd: ProjectOperation = { type: "clip.move", clipId: testId(80), startBeat: 20 };
    const moved = [[0, 1, 0], [20, 21, 1], [21, 27, 2]]; // biome-ignore format: a row
    expect(partsAfter([cutHere, moveEnd], [cut])).toEqual(moved);
    expect(partsAfter([cutHere, { ...copy, sourceClipId: testId(80) }], [cut])).toContainEqual([40, 47, 1]);
  });

  it("stays where it was trimmed off here before the move", () => {
    // The front was taken off before the move, so their piece from 0 to 2 isn't taken along.
    const expected = [[0, 2, 0], [40, 46, 2]]; // biome-ignore format: a row
    expect(partsAfter([trimFront, { type: "clip.move", clipId, startBeat: 40 }], [cut])).toEqual(expected);
  });
});
