/*
 * Pins down which entities an operation needs and which ids it makes, and then how the two work
 * together over a list of operations. The table runs `targetsOf` and `createdIds` on single
 * operations without a project. The last test gives `missingTargets` a snapshot and a sequence in
 * which later operations build on earlier ones.
 */
import { expect, it } from "vitest";
import { missingTargets } from "./missingTargets.ts";
import type { ProjectOperation } from "./operationForms.ts";
import { createdIds, targetsOf } from "./operationTargets.ts";
import { testLane } from "./testing/lane.ts";
import { testClip, testSnapshot, testTrack, uuid } from "./testing/project.ts";

const [track, other] = [uuid("a", 1), uuid("a", 2)];
const [clip, copy] = [uuid("c", 1), uuid("c", 2)];
/**
 * A lane on the master belongs to no track, so creating it needs no target.
 */
const gain = { kind: "master", param: "gain" } as const;

// Ids of effects and points join owner and part with a null character. Point ids are written in
// two pieces because a digit right after `\0` would be read as an octal escape. Moving a point
// makes a new id if its time changes, from 1 to 2, but none if just its value does.
it.each<[ProjectOperation, targets: string[], created: string[]]>([
  [{ type: "project.update", updates: { tempo: 90 } }, [], []],
  [{ type: "track.create", track: { id: track, name: "A", initialClipId: clip } }, [], [track, clip]],
  [{ type: "clip.create", clip: { id: clip, trackId: track } }, [`track ${track}`], [clip]],
  [{ type: "clip.update", clipId: clip, patch: { trackId: other } }, [`clip ${clip}`, `track ${other}`], []],
  [{ type: "clip.split", clipId: clip, splitBeat: 2, createdClipId: copy }, [`clip ${clip}`], [copy]],
  [{ type: "clip.duplicate", sourceClipId: clip, newClipId: copy }, [`clip ${clip}`], [copy]],
  [
    {
      type: "track.duplicate",
      sourceTrackId: track,
      newTrackId: other,
      clipIds: { [clip]: copy },
      automationLaneIds: { lane: "new" },
    },
    [`track ${track}`, `clip ${clip}`, "automationLane lane"],
    [other, copy, "new"],
  ],
  [{ type: "automation.lane.create", lane: testLane("lane", gain) }, [], ["lane"]],
  [{ type: "effect.add", trackId: track, kind: "delay" }, [`track ${track}`], [`${track}\0delay`]],
  [
    { type: "effect.remove", trackId: track, effectInstanceId: "delay" },
    [`track ${track}`, `effect ${track}\0delay`],
    [],
  ],
  [
    { type: "effect.reorder", trackId: track, effectInstanceIds: ["eq", "delay"] },
    [`track ${track}`, `effect ${track}\0eq`, `effect ${track}\0delay`],
    [],
  ],
  [
    { type: "automation.point.add", laneId: "lane", point: { timeBeats: 0.5, value: 0 } },
    ["automationLane lane"],
    ["lane\0" + "0.5"],
  ],
  [
    { type: "automation.point.move", laneId: "lane", timeBeats: 1, patch: { timeBeats: 2 } },
    ["automationLane lane", "automationPoint lane\0" + "1"],
    ["lane\0" + "2"],
  ],
  [
    { type: "automation.point.move", laneId: "lane", timeBeats: 1, patch: { value: 2 } },
    ["automationLane lane", "automationPoint lane\0" + "1"],
    [],
  ],
])("knows what $type needs and makes", (operation, targets, created) => {
  // Flattened to text so that kind, id and order are compared at once.
  expect(targetsOf(operation).map(({ kind, id }) => `${kind} ${id}`)).toEqual(targets);
  expect(createdIds(operation)).toEqual(created);
});

it("misses only what neither the project has nor an earlier operation makes", () => {
  // The delay has settings but no place in `insertOrder`, and is expected to count as missing. The
  // eq is the other way round and counts as present.
  const effects = { insertOrder: ["eq" as const], delay: { enabled: true } };
  // The lane has to have a point at beat 0, or the first point deletion below would be reported
  // too.
  const snapshot = testSnapshot({
    tracks: [testTrack(1, { effects })],
    clips: [testClip(1)],
    automationLanes: [testLane("lane", gain, 0)],
  });
  // The order matters: the point added at beat 4 is what the move from 4 to 5 relies on. Nothing
  // puts a point at 6.
  const missing = missingTargets(snapshot, [
    { type: "clip.delete", clipId: clip },
    { type: "effect.setBypass", trackId: track, effectInstanceId: "eq", bypassed: true },
    { type: "effect.remove", trackId: track, effectInstanceId: "delay" },
    { type: "automation.point.delete", laneId: "lane", timeBeats: 0 },
    { type: "automation.point.add", laneId: "lane", point: { timeBeats: 4, value: 0 } },
    { type: "automation.point.move", laneId: "lane", timeBeats: 4, patch: { timeBeats: 5 } },
    { type: "automation.point.delete", laneId: "lane", timeBeats: 6 },
    { type: "clip.move", clipId: copy, startBeat: 0 },
  ]);
  // Listed in the order of the operations that need them, not in that of the target kinds.
  expect(missing).toEqual([
    { kind: "effect", id: `${track}\0delay` },
    { kind: "automationPoint", id: "lane\0" + "6" },
    { kind: "clip", id: copy },
  ]);
});
