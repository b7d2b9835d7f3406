/*
 * Runs pairs of operation lists through the merging of coalesced operations, covering merged
 * updates, different targets and empty or absent lists.
 */
import { expect, it } from "vitest";
import { entityVersion } from "./clocks.ts";
import { mergeCoalescedOperations } from "./coalescing.ts";
import type { ProjectOperation } from "./operationForms.ts";
import { uuid } from "./testing/project.ts";

const project = (updates: object): ProjectOperation => ({ type: "project.update", updates });
const track = (number: number, updates: object): ProjectOperation => ({
  type: "track.update",
  trackId: uuid("a", number),
  updates,
});
const clip = (patch: object): ProjectOperation => ({ type: "clip.update", clipId: uuid("c", 1), patch });
const [v3, v5] = [entityVersion(3), entityVersion(5)];

// Each row holds the earlier list, the later one and the result. For the track, version 3 outlasts
// the later 5, while the clip without an earlier version takes over 5. Updates of two different
// tracks don't merge, and the later list stands.
it.each([
  [[project({ tempo: 100 })], [project({ tempo: 110, key: "C" })], [project({ tempo: 110, key: "C" })]],
  [
    [track(1, { version: v3, muted: true })],
    [track(1, { version: v5, solo: true })],
    [track(1, { version: v3, muted: true, solo: true })],
  ],
  [[clip({ name: "a" })], [clip({ expectedVersion: v5 })], [clip({ name: "a", expectedVersion: v5 })]],
  [[clip({ name: "a" })], [clip({ name: "b" })], [clip({ name: "b" })]],
  [[track(1, { muted: true })], [track(2, { muted: true })], [track(2, { muted: true })]],
  [[], [project({ tempo: 100 })], [project({ tempo: 100 })]],
  [undefined, [project({ tempo: 100 })], [project({ tempo: 100 })]],
  [[project({ tempo: 100 })], [], []],
])("merges %j and %j", (earlier, later, merged) => {
  // The strict comparison also fails on a key that is present but undefined, such as a version
  // nobody gave.
  expect(mergeCoalescedOperations(earlier, later)).toStrictEqual(merged);
});
