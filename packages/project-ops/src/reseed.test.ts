/*
 * Checks the comparison of a local project with a cloud copy, and the operations that close the
 * gap. One richly filled local snapshot serves both tests; the cloud side is the plain test
 * snapshot, which already has the first track. The first test goes the whole way, from missing ids
 * to operations to a project with equal content. The second looks only at how waiting operations
 * shorten the list.
 */
import { expect, it } from "vitest";
import { applyProjectOperations } from "./engine.ts";
import type { ProjectOperation } from "./operationForms.ts";
import { missingCount, missingFromCloud, recreateMissingOps } from "./reseed.ts";
import { testAsset, testAudioState } from "./testing/audioClips.ts";
import { testLane } from "./testing/lane.ts";
import { testClip, testSnapshot, testTrack, uuid } from "./testing/project.ts";
import { projectContent } from "./testing/projectContent.ts";

const trackId = uuid("a", 2);
const volume = { kind: "track", trackId, param: "volume" } as const;
const local = testSnapshot({
  tracks: [
    testTrack(1),
    // It plays a sample of the user's own.
    testTrack(2, {
      colorIndex: 0,
      volume: 0.5,
      presetId: "Saw Wave",
      instrumentId: null,
      deviceKind: "sampler",
      instrumentSource: { samplerSample: { asset: testAsset, label: "Voice", rootMidiNote: 60 } },
    }),
    testTrack(3, { trackKind: "audio", colorIndex: 0, instrumentSource: {} }),
  ],
  clips: [
    testClip(1),
    testClip(2, { trackId, ravoscript: "N: C4 @1:1 → 1" }),
    testClip(3, { trackId: uuid("a", 3), startBeat: 0, asset: testAsset, audioState: testAudioState() }),
  ],
  automationLanes: [testLane("lane", volume, 0.5)],
});

it("makes again what the hosted service has lost", () => {
  const cloud = testSnapshot();
  const missing = missingFromCloud(local, cloud, []);
  expect(missing).toEqual({
    tracks: [trackId, uuid("a", 3)],
    clips: [1, 2, 3].map((number) => uuid("c", number)),
    automationLanes: ["lane"],
  });
  // Two tracks, three clips and one lane: 2 + 3 + 1 = 6.
  expect(missingCount(missing)).toBe(6);
  const { snapshot } = applyProjectOperations(cloud, recreateMissingOps(local, missing));
  expect(projectContent(snapshot)).toEqual(projectContent(local));
});

it("leaves out what waiting operations make or delete", () => {
  const waiting: ProjectOperation[] = [
    { type: "track.delete", trackId },
    { type: "clip.create", clip: { id: uuid("c", 1), trackId: uuid("a", 1) } },
    { type: "clip.delete", clipId: uuid("c", 3) },
  ];
  // Deleting the second track also accounts for its clip 2 and its lane, and the other two
  // operations for clips 1 and 3, so only the third track is left.
  const missing = missingFromCloud(local, testSnapshot(), waiting);
  expect(missing).toEqual({ tracks: [uuid("a", 3)], clips: [], automationLanes: [] });
});
