/*
 * Runs single project.update operations through the engine and checks which values are stored and
 * which clips are retimed. Every case starts from the same snapshot, so revisions and versions
 * don't add up from one case to the next.
 */
import { expect, it } from "vitest";
import { applyProjectOperations } from "./engine.ts";
import type { OperationOf } from "./operationForms.ts";
import { testAudioClip } from "./testing/audioClips.ts";
import { testClip, testSnapshot, testTrack } from "./testing/project.ts";

const now = "2026-01-01T00:00:00.000Z";
const audioTrack = testTrack(2, { trackKind: "audio" });
const audio = testAudioClip(2, {}, { trackId: audioTrack.id });
const snapshot = testSnapshot({ tracks: [testTrack(1), audioTrack], clips: [testClip(1), audio] }, { key: "C" });
const update = (updates: OperationOf<"project.update">["updates"]) =>
  applyProjectOperations(snapshot, [{ type: "project.update", updates }], { now: () => now });

it("stores what it is given, and when", () => {
  const { snapshot: after, projectUpdated } = update({
    name: "",
    tags: null,
    description: undefined,
    key: "",
    timeSignature: "6/8",
    loopStart: 16,
    loopEnd: 8,
  } as never);
  // The empty name and the undefined description are missing here because the old values stay,
  // while null tags are stored as null. The loop from 16 to 8 is stored as given, without
  // clamping.
  const stored = { tags: null, key: null, timeSignature: "6/8", loopStart: 16, loopEnd: 8 };
  expect(after.project).toStrictEqual({ ...snapshot.project, ...stored, revision: 6, updatedAt: now });
  expect(after.clips).toEqual(snapshot.clips);
  expect(projectUpdated).toBe(true);
});

it("keeps the seconds of audio clips at a new tempo, and the beats of the others", () => {
  const slower = update({ tempo: 60 });
  // Two beats at a tempo of 60 last 2 seconds, as long as four beats at 120.
  expect(slower.snapshot.clips).toEqual([testClip(1), { ...audio, lengthBeats: 2, version: 2 }]);
  expect(slower).toMatchObject({ affectedClipIds: [audio.id], affectedTrackIds: [] });
  // No tempo plays as 120.
  for (const tempo of [120, null]) expect(update({ tempo }).snapshot.clips[1]).toBe(audio);
});
