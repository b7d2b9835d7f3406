/*
 * Tests the index of clips by track through the operations that rely on it. One test compares its
 * answers with a plain scan of the list after random changes, and the other puts large batches and
 * their inverses through the engine within a time limit.
 */
import * as fc from "fast-check";
import { expect, it } from "vitest";
import { assertClipHasRoom, clipsOverlap } from "./clipRules.ts";
import { applyProjectOperations } from "./engine.ts";
import { affectedEntityIds, buildGuardedProjectInverse } from "./guardedInverse.ts";
import type { ProjectOperation } from "./operationForms.ts";
import { testClip, testSnapshot, testTrack, uuid } from "./testing/project.ts";
import { appendClip, beginWorkingSnapshot, findClip, removeClip, replaceClip } from "./workingSnapshot.ts";

it("finds every clip in the way, whatever has come, moved and gone before", () => {
  const place = fc.record({ startBeat: fc.double({ min: 0, max: 20 }), lengthBeats: fc.double({ min: 0.25, max: 9 }) });
  // With only 12 numbers for up to 40 changes, the same clips come up again and again, so that
  // replacing and removing get their turn beside adding.
  const change = fc.record({ number: fc.integer({ min: 1, max: 12 }), place, goes: fc.boolean() });
  fc.assert(
    fc.property(fc.array(change, { maxLength: 40 }), place, (changes, wanted) => {
      const snapshot = beginWorkingSnapshot(testSnapshot({ tracks: [testTrack(1)], clips: [testClip(1)] }));
      for (const { number, place, goes } of changes) {
        const clip = testClip(number, place);
        const present = findClip(snapshot, clip.id);
        // Removal takes the record found in the snapshot, not the new one, because the index looks
        // for that very object. A clip that isn't there yet is added, whatever "goes" says.
        if (present && goes) removeClip(snapshot, present);
        else if (present) replaceClip(snapshot, clip);
        else appendClip(snapshot, clip);
        // Asked after each change and not just at the end: the first question builds the index,
        // and from then on it has to follow the list.
        const { startBeat, lengthBeats } = wanted;
        const isTaken = snapshot.clips.some((other) =>
          clipsOverlap(startBeat, lengthBeats, other.startBeat, other.lengthBeats),
        );
        // Number 99 lies outside 1 to 12, so no clip is passed over as being the wanted one
        // itself.
        const hasRoom = () => assertClipHasRoom(snapshot, testClip(99, wanted));
        if (isTaken) expect(hasRoom).toThrow("overlaps");
        else expect(hasRoom).not.toThrow();
      }
    }),
  );
});

// Compared each with all others, they would take minutes.
it("lets a batch bring, copy, rename and move ten thousand clips, and takes it back", { timeout: 20_000 }, () => {
  const clips = Array.from({ length: 10_000 }, (_, index) => testClip(index + 1));
  const empty = testSnapshot({ tracks: [testTrack(1), testTrack(2)], clips: [] });
  const after = (
    before: typeof empty,
    operationsFor: (clip: (typeof clips)[number], index: number) => ProjectOperation,
  ) => {
    // One operation for each clip, all in a single batch. The inverse is applied to the result and
    // must bring back the former number of clips, but the result itself is returned for the next
    // step to start from.
    const result = applyProjectOperations(before, clips.map(operationsFor));
    const { inverseOps } = buildGuardedProjectInverse(before, result.snapshot, affectedEntityIds(result));
    expect(applyProjectOperations(result.snapshot, inverseOps).snapshot.clips).toHaveLength(before.clips.length);
    return result.snapshot;
  };
  const song = after(empty, ({ id, trackId, startBeat }) => ({
    type: "clip.create",
    clip: { id, trackId, startBeat },
  }));
  // The copies stay on their sources' track, so the shift has to carry them clear of all the
  // originals.
  after(song, ({ id, startBeat }, index) => ({
    type: "clip.duplicate",
    sourceClipId: id,
    newClipId: uuid("d", index),
    startBeat: startBeat + 40_000,
  }));
  // Track, name and place change in one patch, which takes each clip out of one track's index and
  // into another's.
  after(song, ({ id, startBeat }, index) => ({
    type: "clip.update",
    clipId: id,
    patch: { trackId: testTrack(2).id, name: `Part ${index}`, startBeat: startBeat + 8 },
  }));
});
