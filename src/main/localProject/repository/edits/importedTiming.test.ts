import { planMeterChangeOps } from "@corvane/agent";
import type { ProjectOperation } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testClip, testId, testSnapshot } from "../../testing/projects.ts";
import { bringInStep, connectDevices } from "../../testing/syncedDevice.ts";

it("keeps the tempo and the meter of an import until another person's import that has brought the same is undone, too", () => {
  const song = testSnapshot({ clips: [testClip({ ravoscript: "N: C4 @2:1 → 1" })] });
  for (const order of [[0, 1] as const, [1, 0] as const]) {
    const { service, devices } = connectDevices([openTestStore(), openTestStore()], song);
    for (const [index, device] of devices.entries()) {
      const [trackId, id] = [testId(50 + index), testId(60 + index)];
      const imported: ProjectOperation[] = [
        ...planMeterChangeOps(song, "3/4"),
        { type: "project.update", updates: { tempo: 90 } },
        { type: "track.create", track: { id: trackId, name: "March", trackKind: "midi" } },
        { type: "clip.create", clip: { id, trackId, startBeat: 0, lengthBeats: 3, ravoscript: "N: E4 @1:1 → 1" } },
      ];
      device.edit(imported, "latest");
    }
    bringInStep(devices);
    const heard = order.map((index) => {
      devices[index]!.takeBack("undo");
      bringInStep(devices);
      const { project, tracks, clips } = service.snapshot;
      return [project.tempo, project.timeSignature, tracks.length, clips.map(({ ravoscript }) => ravoscript)];
    });
    expect(heard).toEqual([
      [90, "3/4", 2, ["N: C4 @2:2 → 1", "N: E4 @1:1 → 1"]],
      [120, "4/4", 1, ["N: C4 @2:1 → 1"]],
    ]);
  }
});
