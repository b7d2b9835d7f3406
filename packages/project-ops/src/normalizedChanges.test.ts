/*
 * Checks the list of changes between two snapshots, which are either made by applying operations
 * to a shared `start` or written by hand. The tests only read `start`, so each can use it as the
 * side to compare with.
 */
import { describe, expect, it } from "vitest";
import { applyProjectOperations } from "./engine.ts";
import { buildNormalizedProjectChanges } from "./normalizedChanges.ts";
import type { ProjectOperation } from "./operationForms.ts";
import { testLane } from "./testing/lane.ts";
import { testClip, testSnapshot, testTrack, uuid } from "./testing/project.ts";

const trackId = uuid("a", 1);
const volume = testLane("volume", { kind: "track", trackId, param: "volume" }, 0);
const start = testSnapshot({
  tracks: [testTrack(1, { deviceKind: "synth", instrumentSource: {} }), testTrack(2)],
  clips: [testClip(1)],
  automationLanes: [volume],
});

/** What the batch changed, without the revisions and versions that every batch raises. */
function changesBy(...operations: ProjectOperation[]) {
  const { snapshot } = applyProjectOperations(start, operations);
  // The pattern looks at the end of a path, so it drops `revision` and `project.revision` as well
  // as the `version` of each entity.
  return buildNormalizedProjectChanges(start, snapshot).filter(({ path }) => !/revision$|version$/.test(path));
}

describe("the list of a batch's changes", () => {
  it("holds the two revisions after any batch, in the order of the paths", () => {
    // The revision stands in two places, the snapshot and its project record, and each is reported
    // under its own path.
    const later = { ...start, revision: 6, project: { ...start.project, revision: 6 } };
    expect(buildNormalizedProjectChanges(start, later)).toEqual([
      { path: "project.revision", before: 5, after: 6 },
      { path: "revision", before: 5, after: 6 },
    ]);
  });

  it("has a created or deleted entity whole", () => {
    const { snapshot } = applyProjectOperations(start, [{ type: "track.delete", trackId }]);
    const changes = buildNormalizedProjectChanges(start, snapshot);
    // A change without `after` is a deletion; the record is given whole, not field by field.
    expect(changes).toContainEqual({ path: `tracks.${trackId}`, before: start.tracks[0] });
    // The track's lane and clip go with it. Since a deleted track is a single change, the second
    // `tracks` entry belongs to the track that remains.
    expect(changes.map(({ path }) => path.split(".")[0])).toEqual([
      "automationLanes",
      "clips",
      "project",
      "revision",
      "tracks",
      "tracks",
    ]);
    // With the sides swapped, the same deletion reads as a creation: the clip has only an `after`.
    expect(buildNormalizedProjectChanges(snapshot, start)).toContainEqual({
      path: `clips.${uuid("c", 1)}`,
      after: start.clips[0],
    });
  });

  it("goes into effects and instrument settings, but not into lists", () => {
    // A track without effects counts as having an empty insert order, so that change has a
    // `before` of `[]`, while `lowDb` has none.
    const added = changesBy({ type: "effect.add", trackId, kind: "eq", params: { lowDb: 3 } });
    expect(added).toContainEqual({ path: `tracks.${trackId}.effects.insertOrder`, before: [], after: ["eq"] });
    expect(added).toContainEqual({ path: `tracks.${trackId}.effects.eq.lowDb`, after: 3 });
    // Both patches hold an equal `filter`, so only `modMatrix` may be reported, as one list and
    // not as `modMatrix.0`.
    const synthPatch = { filter: { enabled: true, q: 1 }, modMatrix: [] };
    const routes = [{ source: "lfo1", target: "filterCutoff", depth: 0.5 }] as const;
    const [before, after] = [synthPatch, { ...synthPatch, modMatrix: routes }].map((patch) =>
      testSnapshot({ tracks: [testTrack(1, { instrumentSource: { synthPatch: patch } })] }),
    );
    expect(buildNormalizedProjectChanges(before!, after!)).toEqual([
      { path: `tracks.${trackId}.instrumentSource.synthPatch.modMatrix`, before: [], after: routes },
    ]);
  });

  it("takes a default for no change, but null for one where it says something", () => {
    const [track, other] = start.tracks;
    // Each rewritten field says the same as before except `instrumentId`. A missing mode or
    // `enabled` is read as its default, a missing clip asset as null, and an `instrumentSource` of
    // null as an empty record. The instrument id is compared as it stands, so going from absent to
    // null is a change.
    const rewritten = {
      ...start,
      tracks: [
        { ...track!, automationMode: "read" as const, instrumentId: null, instrumentSource: null as never },
        other!,
      ],
      clips: [{ ...start.clips[0]!, asset: null }],
      automationLanes: [{ ...volume, enabled: true }],
    };
    expect(buildNormalizedProjectChanges(start, rewritten)).toEqual([
      { path: `tracks.${trackId}.instrumentId`, after: null },
    ]);
  });
});
