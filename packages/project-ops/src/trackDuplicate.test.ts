/*
 * Runs `track.duplicate` through the engine on one small project and checks the copied track, its
 * clips and its lanes. The source carries the very things a copy must not take over: a raised
 * version, an armed recorder, proposed text, an edit time and a crossfade. The first two tests
 * read one shared result, while the later ones apply variations of the same operation. The last
 * table changes one part of the id maps or track ids at a time and expects the operation to be
 * refused.
 */
import { describe, expect, it } from "vitest";
import { entityVersion } from "./clocks.ts";
import { applyProjectOperations } from "./engine.ts";
import type { OperationOf } from "./operationForms.ts";
import { testLane } from "./testing/lane.ts";
import { testClip, testSnapshot, testTrack, uuid } from "./testing/project.ts";

/**
 * Version 4, `recordArmed` and `provisionalRavoscript` are set so that the test can see them reset
 * or dropped. Mute, volume, preset and effects must survive.
 */
const source = testTrack(1, {
  name: "Bass 2",
  version: entityVersion(4),
  muted: true,
  volume: 0.4,
  presetId: "Saw Wave",
  effects: { insertOrder: ["eq"] },
  recordArmed: true,
  provisionalRavoscript: "@1:1 C4 90 → 1",
});
const other = testTrack(2);
const asset = { assetId: uuid("f", 1), contentHash: "a".repeat(64), byteLength: 10, durationSeconds: 9 };
const audioState = {
  version: 1,
  sourceStartSeconds: 1,
  sourceDurationSeconds: 2,
  gainDb: 0,
  reversed: false,
  fadeInSeconds: 0,
  fadeOutSeconds: 0,
} as const;
/**
 * A note clip keeps its content offset of 2 in the copy, but loses `updatedAt` and starts again at
 * version 1.
 */
const notes = testClip(1, { contentOffsetBeats: 2, version: entityVersion(3), updatedAt: "2024-01-01T00:00:00.000Z" });
/**
 * An audio clip with the same offset of 2, which the copy is expected to set to 0.
 */
const next = testClip(3, { asset, audioState, contentOffsetBeats: 2 });
/**
 * The crossfade names its neighbour by clip id. Carried over as it stands, it would tie the copied
 * clip to a clip on the source track.
 */
const crossfadeToNext = { nextClipId: next.id, durationSeconds: 0.1 };
const sound = testClip(2, { asset, audioState: { ...audioState, crossfadeToNext } });
/**
 * The track id stands in the lane and again in its target, so a copy has to change both.
 */
const gain = testLane(
  "gain",
  { kind: "effectInstance", trackId: source.id, effectInstanceId: "eq", param: "lowDb" },
  1,
);
const snapshot = testSnapshot({ tracks: [source, other], clips: [notes, sound, next], automationLanes: [gain] });

const newTrackId = uuid("a", 9);
const [notesCopy, soundCopy, nextCopy] = [uuid("c", 7), uuid("c", 8), uuid("c", 9)];
const clipIds = { [notes.id]: notesCopy, [sound.id]: soundCopy, [next.id]: nextCopy };
const duplicate: OperationOf<"track.duplicate"> = {
  type: "track.duplicate",
  sourceTrackId: source.id,
  newTrackId,
  clipIds,
  automationLaneIds: { gain: "gain-copy" },
};

describe("a copy of a track", () => {
  const result = applyProjectOperations(snapshot, [duplicate]);

  it("sounds like the source and stands after it", () => {
    // Takes the proposed text out of the expected record altogether, because `toStrictEqual` tells
    // a missing key from one that is undefined.
    const { provisionalRavoscript, ...content } = source;
    // A number is added to the whole name, so `Bass 2` becomes `Bass 2 2` and not `Bass 3`. The
    // track behind the copy moves to index 2 and otherwise stays as it was.
    expect(result.snapshot.tracks).toStrictEqual([
      source,
      {
        ...content,
        id: newTrackId,
        projectId: snapshot.projectId,
        name: "Bass 2 2",
        version: 1,
        orderIndex: 1,
        recordArmed: false,
        instrumentSource: {},
      },
      { ...other, orderIndex: 2 },
    ]);
    // The track that had to move is reported before the new one.
    expect(result.affectedTrackIds).toEqual([other.id, newTrackId]);
  });

  it("has copies of the clips and lanes", () => {
    const { updatedAt, ...plainNotes } = notes;
    // Copies are appended, so the first three clips are the untouched sources. The copy of `sound`
    // has the plain `audioState`, without the crossfade.
    expect(result.snapshot.clips.slice(3)).toStrictEqual([
      { ...plainNotes, id: notesCopy, trackId: newTrackId, version: 1 },
      { ...sound, id: soundCopy, trackId: newTrackId, audioState },
      { ...next, id: nextCopy, trackId: newTrackId, contentOffsetBeats: 0 },
    ]);
    const target = { ...gain.target, trackId: newTrackId };
    expect(result.snapshot.automationLanes).toStrictEqual([
      gain,
      { ...gain, id: "gain-copy", trackId: newTrackId, target },
    ]);
    expect(result).toMatchObject({
      affectedClipIds: [notesCopy, soundCopy, nextCopy],
      affectedAutomationLaneIds: ["gain-copy"],
    });
  });

  it("takes a free name or the next number, also for clips that share one", () => {
    // A name that was asked for is refused when taken, regardless of case. Only a name that was
    // left out is numbered by the operation itself.
    expect(() => applyProjectOperations(snapshot, [{ ...duplicate, name: "BASS 2" }])).toThrow(
      expect.objectContaining({ code: "NAME_COLLISION", suggestion: "BASS 2 2" }),
    );
    // The third clip clashes with the copied `Clip 1` when case is ignored, so it becomes `CLIP 1
    // 2`. The names on the source track don't count, or the first copy couldn't keep its own.
    const namesakes = { ...snapshot, clips: [notes, sound, { ...next, name: "CLIP 1" }] };
    const { clips } = applyProjectOperations(namesakes, [{ ...duplicate, name: "Lead" }]).snapshot;
    expect(clips.slice(3).map(({ name }) => name)).toEqual(["Clip 1", "Clip 2", "CLIP 1 2"]);
  });

  // A malformed map gives `22023`, the default of the last column, while an id that the project
  // already holds gives `P0001`. An empty array doesn't pass for a map, and `constructor` counts
  // as an unknown lane although plain objects inherit that name.
  it.each<[Partial<typeof duplicate> | object, string, string?]>([
    [{ newTrackId: other.id }, `Track already exists: ${other.id}`, "P0001"],
    [{ clipIds: [] }, "track.duplicate clipIds map is required"],
    [{ clipIds: { [notes.id]: notesCopy } }, "track.duplicate clipIds must map every source clip exactly once"],
    [
      { clipIds: { [notes.id]: notesCopy, [sound.id]: soundCopy, x: nextCopy } },
      "track.duplicate clipIds contains unknown source clip ids",
    ],
    [{ clipIds: { ...clipIds, [sound.id]: "" } }, "track.duplicate clipIds destination ids must be valid uuids"],
    [{ clipIds: { ...clipIds, [sound.id]: notesCopy } }, "track.duplicate clipIds destination ids must be unique"],
    [
      { clipIds: { ...clipIds, [sound.id]: notes.id } },
      "track.duplicate clipIds destination ids must not already exist",
      "P0001",
    ],
    [
      { automationLaneIds: undefined },
      "track.duplicate automationLaneIds must map every source automation lane exactly once",
    ],
    [{ automationLaneIds: { constructor: "x" } }, "track.duplicate automationLaneIds contains unknown source lane ids"],
    [{ automationLaneIds: { gain: "" } }, "track.duplicate automationLaneIds destination ids are required"],
    [
      { automationLaneIds: { gain: "gain" } },
      "track.duplicate automationLaneIds destination ids must not already exist",
      "P0001",
    ],
    [
      { sourceTrackId: other.id, clipIds: {} },
      "track.duplicate automationLaneIds must be omitted or empty when source has no automation lanes",
    ],
  ])("needs an id of its own for all that it holds: %j", (fields, message, code = "22023") => {
    expect(() => applyProjectOperations(snapshot, [{ ...duplicate, ...fields }])).toThrow(
      expect.objectContaining({ name: "ProjectOpError", code, message }),
    );
  });
});
