/*
 * Checks when a step counts as only bringing or taking tracks: at least one track is on a single
 * side, clips lie only on such tracks, and the others have merely moved. Each row is tried in both
 * directions, as an undo swaps the sides.
 */
import type { EntitySnapshots } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { bringsOnlyTracks } from "./keptStep.ts";

/** Clips are named by the track that they are on. */
function side(tracks: Record<string, object>, clips: Record<string, string> = {}, rest: object = {}): EntitySnapshots {
  const onTracks = Object.entries(clips).map(([id, trackId]) => [id, { id, trackId }]);
  return { tracks, clips: Object.fromEntries(onTracks), automationLanes: {}, ...rest } as unknown as EntitySnapshots;
}
const [first, second] = [{ orderIndex: 0 }, { orderIndex: 1 }];

// In the first row b goes from index 1 to 0 because a is gone, which still passes. In the fourth,
// x ends on b, which neither side has among its tracks, so it fails.
it.each([
  ["a track with its clips, above another", side({ a: first, b: second }, { x: "a" }), side({ b: first }), true],
  ["a track and another's name", side({ a: first, b: second }), side({ b: { ...first, name: "Bass" } }), false],
  ["a track and another's clip", side({ a: first, b: second }, { x: "b" }), side({ b: first }), false],
  ["a track whose clip moved to another", side({ a: first }, { x: "a" }), side({}, { x: "b" }), false],
  ["a track and the tempo", side({ a: first }, {}, { project: {} }), side({}, {}, { project: {} }), false],
  ["another order", side({ a: first, b: second }), side({ a: second, b: first }), false],
])("knows what brings only tracks: %s", (_, before, after, expected) => {
  expect([bringsOnlyTracks({ before, after }), bringsOnlyTracks({ before: after, after: before })]).toEqual([
    expected,
    expected,
  ]);
});
