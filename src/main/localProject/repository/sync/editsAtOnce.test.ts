import { type AutomationLaneRecord, confirmedRevision, type ProjectOperation } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { catchUp, edit, present } from "../../testing/otherDevice.ts";
import { PROJECT_ID, TRACK_ID, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { openSeededStore } from "../../testing/seededStore.ts";
import { reseedFromCloud } from "./reseedFromCloud.ts";

const trackId = TRACK_ID;
const openTrack = (insertOrder: string[], automationLanes: AutomationLaneRecord[] = []) =>
  openSeededStore(
    "cloud_backed",
    testSnapshot({ tracks: [testTrack({ effects: { insertOrder } as never })], automationLanes }),
  );
const reorder = (...effectInstanceIds: string[]): ProjectOperation => ({
  type: "effect.reorder",
  trackId,
  effectInstanceIds,
});

describe("a lane on an effect", () => {
  const target = { kind: "effectInstance", trackId, effectInstanceId: "delay", param: "wet" } as const;
  /** As the editors make it: with the place that the effect has. */
  const lane = { id: testId(70), trackId, target: { ...target, slot: 1 }, points: [{ timeBeats: 0, value: 0.5 }] };

  it.each<[string, ProjectOperation]>([
    ["moves", reorder("delay", "reverb")],
    ["removes", { type: "effect.remove", trackId, effectInstanceId: "reverb" }],
    ["adds", { type: "effect.add", trackId, kind: "filter", index: 0 }],
  ])("follows it when another device %s one before it", (_, remote) => {
    const store = openTrack(["reverb", "delay"]);
    edit(store, "lane", { type: "automation.lane.create", lane });
    expect(catchUp(store, remote)).not.toHaveProperty("replayConflict");
    expect(present(store).automationLanes).toEqual([{ ...lane, target }]);
  });

  it("can be made again from an older project, wherever the effect stood then", () => {
    const store = openTrack(["delay", "reverb"], [lane]);
    const snapshot = testSnapshot({ revision: confirmedRevision(6), tracks: [] });
    const request = { projectId: PROJECT_ID, requestKey: "a", snapshot, pending: "reapply" } as const;
    expect(reseedFromCloud(store, request).status).toBe("applied");
    expect(present(store).automationLanes).toEqual([{ ...lane, target }]);
  });
});
