/*
 * Checks that the inverse of a batch, applied to the project after it, gives back the content from
 * before it. One property test tries this on generated projects and batches; the other tests pin
 * single cases, often with the kinds and order of the inverse operations, since a wrong order
 * could collide with a clip or name that is still there. The last tests cover batches for which no
 * inverse is offered.
 */
import * as fc from "fast-check";
import { describe, expect, it } from "vitest";
import { applyProjectOperations } from "./engine.ts";
import { affectedEntityIds, buildGuardedProjectInverse } from "./guardedInverse.ts";
import type { ProjectOperation } from "./operationForms.ts";
import type { EngineProjectSnapshot } from "./records.ts";
import { validateOps } from "./schema.ts";
import { applyWish, batchWishes, hasOverlaps, projects } from "./testing/generatedProjects.ts";
import { testLane } from "./testing/lane.ts";
import { testClip, testSnapshot, testTrack, uuid } from "./testing/project.ts";
import { projectContent } from "./testing/projectContent.ts";

/**
 * The same ids that testTrack and testClip give to their numbers 1 and 2, so the operations below
 * can name those entities.
 */
const [first, second] = [uuid("a", 1), uuid("a", 2)];
const [x, y] = [uuid("c", 1), uuid("c", 2)];
const volume = testLane("volume", { kind: "track", trackId: first, param: "volume" }, 0);

/**
 * Runs the batch through the real engine and hands the ids that it reports to the inverse builder,
 * so both are tested together.
 */
function invert(before: EngineProjectSnapshot, ...operations: ProjectOperation[]) {
  const result = applyProjectOperations(before, operations);
  return {
    after: result.snapshot,
    inverse: buildGuardedProjectInverse(before, result.snapshot, affectedEntityIds(result)),
  };
}

/** The kinds of the operations that take the batch back, once they have done so. */
function expectRestored(before: EngineProjectSnapshot, ...operations: ProjectOperation[]): string[] {
  // A refused inverse has an empty list of operations, which would apply without error; checking
  // the reason first makes such a refusal fail with its own message.
  const { after, inverse } = invert(before, ...operations);
  expect(inverse.reason).toBeUndefined();
  const { snapshot } = applyProjectOperations(after, inverse.inverseOps);
  expect(projectContent(snapshot)).toEqual(projectContent(before));
  return inverse.inverseOps.map(({ type }) => type);
}

it("takes any batch back that it says it can", async () => {
  await fc.assert(
    fc.property(projects(), batchWishes(), (before, wish) => {
      const result = applyWish(before, wish);
      // Wishes that yield no result are passed over, as are batches without an inverse below: the
      // property speaks only of inverses that are offered.
      if (!result) return;
      const { supported, inverseOps } = buildGuardedProjectInverse(before, result.snapshot, affectedEntityIds(result));
      if (!supported || inverseOps.length === 0) return;
      // The inverse has to pass the same validation as operations from outside, not just run in
      // the engine.
      expect(() => validateOps(inverseOps)).not.toThrow();
      const { snapshot } = applyProjectOperations(result.snapshot, inverseOps);
      // Where a tempo has laid clips over one another, one that comes back is cut.
      if (!hasOverlaps(before)) expect(projectContent(snapshot)).toEqual(projectContent(before));
    }),
    { numRuns: 500 },
  );
});

describe("the inverse of a batch", () => {
  // Both clips lie on the first track and the second track is empty; the duplication and the
  // deletion below count on that.
  const twoClips = testSnapshot({ tracks: [testTrack(1), testTrack(2)], clips: [testClip(1), testClip(2)] });

  // The part after beat 2 fills the very beats that the shortened clip needs back, so it has to go
  // first.
  it("removes what a split made before it gives the rest its length back", () => {
    const split = { type: "clip.split", clipId: x, splitBeat: 2, createdClipId: uuid("c", 9) } as const;
    expect(expectRestored(twoClips, split)).toEqual(["clip.delete", "clip.update"]);
  });

  // The two copied clips get no clip.delete of their own, because they go with their track. The
  // copied lane does, and lane deletions are put ahead of all other inverse operations.
  it("deletes a new track with its clips, after its lanes", () => {
    const source = { ...twoClips, automationLanes: [volume] };
    const copies = { clipIds: { [x]: uuid("c", 8), [y]: uuid("c", 9) }, automationLaneIds: { volume: "copy" } };
    const duplicate = { type: "track.duplicate", sourceTrackId: first, newTrackId: uuid("a", 9), ...copies } as const;
    expect(expectRestored(source, duplicate)).toEqual(["automation.lane.delete", "track.delete"]);
  });

  it("restores the project before its clips", () => {
    const types = expectRestored(
      twoClips,
      { type: "clip.update", clipId: x, patch: { name: "Verse" } },
      { type: "project.update", updates: { tempo: 90 } },
    );
    expect(types).toEqual(["project.update", "clip.update"]);
  });

  // The second case changes volume and pan at once, and a single track.update takes both back.
  it.each<[string, ProjectOperation]>([
    ["mute", { type: "track.update", trackId: first, updates: { muted: true } }],
    ["volume", { type: "track.update", trackId: first, updates: { volume: 0.2, pan: 1 } }],
  ])("gives a new track its default %s back", (_, operation) => {
    expect(expectRestored(twoClips, operation)).toEqual(["track.update"]);
  });

  // Clips are restored in the order of their ids, so the deleted clip comes first in one case and
  // last in the other. Either way its place must be free again before it returns.
  it.each([
    [x, y],
    [y, x],
  ])("depends on no id when a clip takes a deleted one's place", (deleted, moved) => {
    const startBeat = twoClips.clips.find(({ id }) => id === deleted)!.startBeat;
    expectRestored(twoClips, { type: "clip.delete", clipId: deleted }, { type: "clip.move", clipId: moved, startBeat });
  });

  // Beat 40 and the names "Verse" and "Bass" are only stopovers. In the end the first clip is
  // "Clip 2" at beat 4, the second is "Clip 1" at beat 0, and the tracks have swapped names too.
  // The inverse sees just this end state, so it must find a way round the swap by itself.
  it("lets clips and tracks hand over places and names", () => {
    expectRestored(
      twoClips,
      { type: "clip.move", clipId: x, startBeat: 40 },
      { type: "clip.update", clipId: y, patch: { startBeat: 0, name: "Verse" } },
      { type: "clip.update", clipId: x, patch: { startBeat: 4, name: "Clip 2" } },
      { type: "clip.update", clipId: y, patch: { name: "Clip 1" } },
      { type: "track.update", trackId: first, updates: { name: "Bass" } },
      { type: "track.update", trackId: second, updates: { name: "Track 1" } },
      { type: "track.update", trackId: first, updates: { name: "Track 2" } },
    );
  });

  // The tracks stand as 2, 1, 3, 4, so sorting by id would not give their order. Moving the fourth
  // to the front makes 4, 2, 1, 3.
  it("puts moved tracks back into their order, whatever their ids", () => {
    const tracks = [2, 1, 3, 4].map((number, orderIndex) => testTrack(number, { orderIndex }));
    expectRestored(testSnapshot({ tracks }), { type: "track.reorder", trackId: uuid("a", 4), toIndex: 0 });
  });

  // Deleting the track first would take the moved clip along with it.
  it("saves a clip from the new track that it was moved onto", () => {
    const trackId = uuid("a", 9);
    const types = expectRestored(
      twoClips,
      { type: "track.create", track: { id: trackId, name: "New" } },
      { type: "clip.transfer", clipId: x, trackId },
    );
    expect(types).toEqual(["clip.update", "track.delete"]);
  });

  // The lane's target says slot 0, while the delay stands second in insertOrder. The inverse must
  // still be able to create the lane again from such a target.
  it("brings back a lane whose effect has changed its place", () => {
    const effects = { insertOrder: ["eq", "delay"] as const, eq: { enabled: true }, delay: { enabled: true } };
    const target = {
      kind: "effectInstance",
      trackId: first,
      effectInstanceId: "delay",
      param: "wet",
      slot: 0,
    } as const;
    const lanes = { tracks: [testTrack(1, { effects })], automationLanes: [testLane("wet", target, 0.5)] };
    expectRestored(testSnapshot(lanes), { type: "automation.lane.delete", laneId: "wet" });
  });

  // By code units "B" comes before "a", in the alphabet after it. Hence the tracks are expected as
  // B, a and the clips as a, B.
  it("takes tracks by code units and clips by their place in the alphabet", () => {
    const ids = ["B", "a"].map((letter) => `${letter}0000000-0000-4000-8000-000000000000`);
    const tracks = ids.map((id, orderIndex) => testTrack(orderIndex + 1, { id, orderIndex }));
    const clips = ids.map((id) => testClip(1, { id, trackId: id }));
    const { inverse } = invert(
      testSnapshot({ tracks, clips }),
      ...ids.map((trackId) => ({ type: "track.update", trackId, updates: { muted: true } }) as const),
      ...ids.map((clipId) => ({ type: "clip.update", clipId, patch: { ravoscript: "N: C4 @1:1 → 1" } }) as const),
    );
    // Looks for clipId first, so that an operation on a clip is listed by its clip.
    const targets = inverse.inverseOps.map((op) => ("clipId" in op ? op.clipId : "trackId" in op && op.trackId));
    expect(targets).toEqual([...ids, ...ids.toReversed()]);
  });

  // The snapshots of both sides are attached whether or not an inverse was found. The empty
  // objects for the clips ask only that an entry exists under each id.
  it("is none for a deleted track or a first instrument, but still tells what there was", () => {
    const { inverse } = invert({ ...twoClips, automationLanes: [volume] }, { type: "track.delete", trackId: first });
    expect(inverse).toMatchObject({
      supported: false,
      reason: `Cannot build inverse for deleted track ${first} without create payload`,
      inverseOps: [],
      beforeSnapshots: {
        tracks: { [first]: twoClips.tracks[0] },
        clips: { [x]: {}, [y]: {} },
        automationLanes: { volume },
      },
    });
    const assigned = invert(twoClips, { type: "device.assign", trackId: first, presetId: "Violin" }).inverse;
    expect(assigned).toMatchObject({ supported: false, reason: expect.stringContaining("first-time device.assign") });
  });

  // The earlier tempo of 120.5 is a value that the operation schema refuses, so the whole inverse
  // is withheld instead of being returned in part.
  it("is none when it couldn't be read back", () => {
    const { inverse } = invert(testSnapshot({}, { tempo: 120.5 }), { type: "project.update", updates: { tempo: 90 } });
    expect(inverse).toMatchObject({ supported: false, inverseOps: [] });
  });
});
