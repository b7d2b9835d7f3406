/*
 * Checks how long a crossfade between two audio clips may be, and when an edit ends it. The edits
 * run through the engine as whole batches, because a crossfade is judged by where the clips stand
 * when the batch is done. Most cases share one snapshot in which the left clip fades into the
 * right one, and a third clip stands by.
 */
import { describe, expect, it } from "vitest";
import { maximumCenteredCrossfadeSeconds } from "./audioClip.ts";
import { applyProjectOperations } from "./engine.ts";
import type { ProjectOperation } from "./operationForms.ts";
import { crossfadeTo, testAudioClip } from "./testing/audioClips.ts";
import { testSnapshot, testTrack } from "./testing/project.ts";

it("allows a crossfade as much as both clips hide at their boundary", () => {
  const right = testAudioClip(2);
  const fromHalf = { sourceStartSeconds: 0.5 };
  expect(maximumCenteredCrossfadeSeconds(testAudioClip(1, fromHalf), right)).toBe(4);
  // Played backwards, the left clip hides after its end the 0.5 seconds that lie before its window
  // in the source, so the limit is 2 × 0.5 = 1.
  expect(maximumCenteredCrossfadeSeconds(testAudioClip(1, { ...fromHalf, reversed: true }), right)).toBe(1);
  expect(maximumCenteredCrossfadeSeconds(testAudioClip(1, {}, { asset: null }), right)).toBe(0);
});

describe("a crossfade", () => {
  const track = testTrack(1, { trackKind: "audio" });
  const other = testTrack(2, { trackKind: "audio" });
  // The list's order is not the timeline's.
  const [left, right, third] = [testAudioClip(1, crossfadeTo(2)), testAudioClip(2), testAudioClip(3)];
  const snapshot = testSnapshot({ tracks: [track, other], clips: [third, right, left] });
  const move = (clip: typeof left, startBeat: number): ProjectOperation => ({
    type: "clip.move",
    clipId: clip.id,
    startBeat,
  });

  // None of these operations names the left clip, yet each must take its crossfade away. At tempo
  // 60 its 2 seconds shrink from 4 beats to 2, while the right clip stays where it was.
  it.each<[string, ProjectOperation[]]>([
    ["moves away", [move(third, 20), move(right, 5)]],
    ["is deleted", [{ type: "clip.delete", clipId: right.id }]],
    ["goes to another track", [{ type: "clip.transfer", clipId: right.id, trackId: other.id }]],
    [
      "no longer hides enough",
      [{ type: "clip.update", clipId: right.id, patch: { audioState: atSourceStart(right) } }],
    ],
    ["and it no longer touch at the new tempo", [{ type: "project.update", updates: { tempo: 60 } }]],
  ])("ends when the next clip %s", (_change, operations) => {
    const result = applyProjectOperations(snapshot, operations);
    const clip = result.snapshot.clips.find(({ id }) => id === left.id)!;
    // A strict comparison, so the `crossfadeToNext` key has to be gone and not merely undefined.
    expect(clip.audioState).toStrictEqual(testAudioClip(1).audioState);
    // A new tempo raises the version twice, once for the new length and once for the lost
    // crossfade.
    expect(clip.version).toBe(operations[0]!.type === "project.update" ? 3 : 2);
    expect(result.affectedClipIds).toContain(left.id);
    expect(result.affectedTrackIds).toContain(track.id);
  });

  it("lasts while both clips move together", () => {
    // After the first two moves alone the clips would no longer touch. The crossfade survives
    // because it is checked after the last one, when they are 4 beats apart again.
    const { snapshot: after } = applyProjectOperations(snapshot, [move(third, 20), move(right, 6), move(left, 2)]);
    expect(after.clips[2]).toEqual({ ...left, startBeat: 2, version: 2 });
  });

  it("goes with the right piece of a split", () => {
    const split: ProjectOperation = { type: "clip.split", clipId: left.id, splitBeat: 2, createdClipId: third.id };
    // The third clip is left out of this snapshot, since its id goes to the piece that the split
    // creates.
    const { clips } = applyProjectOperations({ ...snapshot, clips: [left, right] }, [split]).snapshot;
    expect(clips.map(({ audioState }) => audioState?.crossfadeToNext?.nextClipId)).toEqual([
      undefined,
      undefined,
      right.id,
    ]);
  });
});

function atSourceStart({ audioState }: ReturnType<typeof testAudioClip>) {
  // With the window at the source's very start nothing is hidden before it, so the longest
  // crossfade allowed is 0.
  return { ...audioState!, sourceStartSeconds: 0 };
}
