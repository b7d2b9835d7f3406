/*
 * Two connected devices import music with the same tempo and meter before either has heard of the
 * other's import. Each story then undoes and redoes these imports in another order, and the shared
 * project is compared after every step. What is expected depends only on how many imports are
 * there, not on whose they are.
 */
import { type HistoryDirection, planMeterChangeOps } from "@corvane/agent";
import type { ProjectOperation } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testClip, testId, testSnapshot } from "../../testing/projects.ts";
import { bringInStep, connectDevices } from "../../testing/syncedDevice.ts";

it("keeps the tempo and the meter of an import until another person's import that has brought the same is undone, too, also after a redo", () => {
  const song = testSnapshot({ clips: [testClip({ ravoscript: "N: C4 @2:1 → 1" })] });
  // Tempo, meter, number of tracks and the clips' notes. The song's own note stays on the same
  // beat: the fifth beat is 2:1 in 4/4 and 2:2 in 3/4.
  const [both, one, none] = [
    [90, "3/4", 3, ["N: C4 @2:2 → 1", "N: E4 @1:1 → 1", "N: E4 @1:1 → 1"]],
    [90, "3/4", 2, ["N: C4 @2:2 → 1", "N: E4 @1:1 → 1"]],
    [120, "4/4", 1, ["N: C4 @2:1 → 1"]],
  ];
  const stories = [
    ["undo 0", "undo 1"],
    ["undo 1", "undo 0"],
    ["undo 0", "redo 0", "undo 1", "undo 0"],
    ["undo 1", "undo 0", "redo 1", "undo 1"],
  ];
  for (const story of stories) {
    const { service, devices } = connectDevices([openTestStore(), openTestStore()], song);
    for (const [index, device] of devices.entries()) {
      const [trackId, id] = [testId(50 + index), testId(60 + index)];
      const imported: ProjectOperation[] = [
        ...planMeterChangeOps(song, "3/4"),
        { type: "project.update", updates: { tempo: 90 } },
        { type: "track.create", track: { id: trackId, name: "March", trackKind: "midi" } },
        { type: "clip.create", clip: { id, trackId, startBeat: 0, lengthBeats: 3, ravoscript: "N: E4 @1:1 → 1" } },
      ];
      // Both edits are made before the first exchange, so neither import has seen the other.
      device.edit(imported, "latest");
    }
    bringInStep(devices);
    const heard = story.map((step) => {
      const [direction, index] = step.split(" ");
      devices[Number(index)]!.takeBack(direction as HistoryDirection);
      bringInStep(devices);
      const { project, tracks, clips } = service.snapshot;
      return [project.tempo, project.timeSignature, tracks.length, clips.map(({ ravoscript }) => ravoscript)];
    });
    const isThere = [true, true];
    const expected = story.map((step) => {
      // "undo 0" makes this [false, true], which counts 1 and picks `one`; "undo 1" after it picks
      // `none`.
      isThere[Number(step.at(-1))] = step.startsWith("redo");
      return [none, one, both][isThere.filter(Boolean).length];
    });
    expect(heard).toEqual(expected);
  }
});
