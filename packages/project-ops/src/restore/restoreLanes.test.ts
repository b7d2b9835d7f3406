/*
 * Runs a restore whose lane can go neither forward nor back, then applies the operations to see
 * what the project ends up with.
 */
import { expect, it } from "vitest";
import { applyProjectOperations } from "../engine.ts";
import { testLane } from "../testing/lane.ts";
import { testSnapshot, testTrack, uuid } from "../testing/project.ts";
import { restoreEntities } from "./restoreEntities.ts";

it("leaves a lane, and the effect that it moves, when it has no other place to go to", () => {
  const trackId = uuid("a", 1);
  const wet = (effectInstanceId: string) =>
    testLane("wet", { kind: "effectInstance", trackId, effectInstanceId, param: "wet" }, 0);
  const reverb = { insertOrder: ["reverb"], reverb: { enabled: true, wet: 0.4 } } as const;
  const live = testSnapshot({ tracks: [testTrack(1, { effects: reverb })], automationLanes: [wet("reverb")] });
  const restore = restoreEntities(live, {
    tracks: new Map([[trackId, testTrack(1, { name: "Bass", effects: { insertOrder: [] } })]]),
    clips: new Map(),
    automationLanes: new Map([["wet", wet("delay")]]),
  });
  // With the reverb gone and no delay, neither target exists, so a second run leaves the lane out.
  // There the lane holds the reverb in place: only the name gets through, and the track is
  // reported first.
  expect(restore.kept.map(({ entityType }) => entityType)).toEqual(["track", "automation_lane"]);
  const { snapshot } = applyProjectOperations(live, restore.operations);
  expect(snapshot).toMatchObject({ tracks: [{ name: "Bass", effects: reverb }], automationLanes: [wet("reverb")] });
});
