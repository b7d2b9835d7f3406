/*
 * Tests when a batch of operations can still be taken back after later edits. The table cases and
 * the tempo case send an agent's batch and then a user's through conflictsAfter, which records the
 * agent's two sides and asks the finder about the live state. The property test stacks random
 * batches and takes them back newest first, expecting no conflict on the way and the earlier
 * content after each.
 */
import * as fc from "fast-check";
import { describe, expect, it } from "vitest";
import { applyProjectOperations } from "./engine.ts";
import { affectedEntityIds, buildGuardedProjectInverse, type GuardedProjectInverse } from "./guardedInverse.ts";
import { findGuardedInverseConflicts } from "./guardedInverseConflicts.ts";
import type { ProjectOperation } from "./operationForms.ts";
import { testAudioClip, testAudioState } from "./testing/audioClips.ts";
import { applyWish, batchWishes, hasOverlaps, projects } from "./testing/generatedProjects.ts";
import { testLane } from "./testing/lane.ts";
import { testClip, testSnapshot, testTrack, uuid } from "./testing/project.ts";
import { projectContent } from "./testing/projectContent.ts";

const trackId = uuid("a", 1);
/**
 * The new track is not in the project below, so a batch that creates it has it on its after side
 * alone.
 */
const [newTrackId, clipId] = [uuid("a", 9), uuid("c", 1)];
const project = testSnapshot({ tracks: [testTrack(1)], clips: [testClip(1)] });

/** What stands against taking the agent's batch back once the user has done something. */
function conflictsAfter(agent: ProjectOperation[], user: ProjectOperation[], before = project) {
  const result = applyProjectOperations(before, agent);
  const { beforeSnapshots, afterSnapshots } = buildGuardedProjectInverse(
    before,
    result.snapshot,
    affectedEntityIds(result),
  );
  // The user's operations go on top of the agent's result, so live differs from the recorded after
  // side by what the user did.
  const live = applyProjectOperations(result.snapshot, user).snapshot;
  return findGuardedInverseConflicts(live, afterSnapshots, beforeSnapshots).map((conflict) => Object.values(conflict));
}

describe("a batch can be taken back", () => {
  const rename: ProjectOperation = { type: "clip.update", clipId, patch: { name: "Verse" } };
  const create: ProjectOperation = { type: "track.create", track: { id: newTrackId, name: "New" } };
  // The lane's id is "pan", which the setEnabled operation and the expected pairs refer to.
  const laneOn = (id: string) => testLane("pan", { kind: "track", trackId: id, param: "pan" }, 0);
  const clip = { id: uuid("c", 9), trackId: newTrackId };

  // A row holds the end of the sentence begun by describe, the agent's batch, the user's batch,
  // and the expected pairs of entity type and id. An empty list means that nothing stands in the
  // way.
  it.each<[string, ProjectOperation[], ProjectOperation[], string[][]]>([
    ["unless its clip was moved", [rename], [{ type: "clip.move", clipId, startBeat: 8 }], [["clip", clipId]]],
    ["when its clip only got another version", [rename], [{ type: "clip.update", clipId, patch: {} }], []],
    [
      "unless something stands on its new track",
      [create],
      [
        { type: "clip.create", clip },
        { type: "automation.lane.create", lane: laneOn(newTrackId) },
      ],
      [
        ["clip", clip.id],
        ["automation_lane", "pan"],
      ],
    ],
    [
      "unless a deleted clip is there again",
      [{ type: "clip.delete", clipId }],
      [{ type: "clip.create", clip: { id: clipId, trackId } }],
      [["clip", clipId]],
    ],
    [
      "unless the tempo has changed since",
      [{ type: "project.update", updates: { tempo: 90 } }],
      [{ type: "project.update", updates: { tempo: 100 } }],
      [["project", project.projectId]],
    ],
    [
      "unless its lane was switched off",
      [{ type: "automation.lane.create", lane: laneOn(trackId) }],
      [{ type: "automation.lane.setEnabled", laneId: "pan", enabled: false }],
      [["automation_lane", "pan"]],
    ],
    [
      "when only a default was written out since",
      [create],
      [{ type: "track.update", trackId: newTrackId, updates: { volume: 0.85, muted: false } }],
      [],
    ],
  ])("%s", (_, agent, user, conflicts) => {
    // The order of the pairs counts: clips on a new track are reported before its lanes.
    expect(conflictsAfter(agent, user)).toEqual(conflicts);
  });

  it("when a sound was changed that a faster tempo had laid over its own", () => {
    // Clip 1 starts at beat 0 and clip 2 at beat 2.
    const clips = [0, 2].map((startBeat, index) => testAudioClip(1 + index, {}, { startBeat }));
    const before = testSnapshot({ tracks: [testTrack(1, { trackKind: "audio" })], clips });
    // The agent's batch changes the first clip alone and the user's the second, so the second must
    // not hold back the first.
    const [mine, theirs] = clips.map(({ id }): ProjectOperation[] => [
      { type: "clip.update", clipId: id, patch: { audioState: testAudioState({ gainDb: -3 }) } },
    ]);
    expect(conflictsAfter(mine!, theirs!, before)).toEqual([]);
  });
});

it("finds none between batches that are taken back one after the other", async () => {
  await fc.assert(
    fc.property(projects(), fc.array(batchWishes(3), { minLength: 2, maxLength: 4 }), (start, wishes) => {
      // Runs forward through the batches, then back again as they are undone.
      let live = start;
      const batches = wishes.flatMap((wish): (GuardedProjectInverse & { before: typeof start })[] => {
        const before = live;
        const result = applyWish(before, wish);
        // A wish that yields no result adds no batch and leaves live as it was.
        if (!result) return [];
        live = result.snapshot;
        return [{ ...buildGuardedProjectInverse(before, live, affectedEntityIds(result)), before }];
      });
      // Newest first, because a batch's after side matches live only once the later batches are
      // gone.
      for (const { before, supported, inverseOps, beforeSnapshots, afterSnapshots } of batches.toReversed()) {
        // Ends the whole run, which then passes, instead of skipping one batch: the older ones
        // can't be checked while this one is still in place.
        if (!supported || hasOverlaps(before)) return;
        expect(findGuardedInverseConflicts(live, afterSnapshots, beforeSnapshots)).toEqual([]);
        // Without inverse operations live stays as it is, and must still match the content before
        // the batch.
        if (inverseOps.length > 0) live = applyProjectOperations(live, inverseOps).snapshot;
        expect(projectContent(live)).toEqual(projectContent(before));
      }
    }),
    { numRuns: 250 },
  );
});
