/*
 * Pins down what a change of meter does to a project: the loop keeps its bars, notes keep their
 * beats. The bounds are tested alone first, then the operations and the plan they are built from.
 */
import type { ClipRecord, EngineProjectSnapshot } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { getDefaultLoopEndBeats, rescaleLoopBoundsForTimeSignature } from "./loopBounds.ts";
import { buildLocalMeterChangePlan, planMeterChangeOps } from "./meterChangePlan.ts";

describe("the loop keeps its bars", () => {
  // Start is rounded down to a bar and end to the nearest one, at least a bar later: 5 to 6 in 4/4
  // is bar 1 to 2, so 3 to 6 in 3/4. Meters that count alike return even fractions as they came.
  it.each([
    ["4/4", "3/4", [4, 12], [3, 9]],
    ["4/4", "6/8", [0, 16], [0, 12]],
    ["4/4", "3/4", [0, 2], [0, 3]],
    ["4/4", "3/4", [5, 6], [3, 6]],
    ["4/4", "3/4", [8, 4], [6, 9]],
    ["4/4", "3/4", [Number.NaN, Number.NaN], [0, 9]],
    ["3/4", "3/8", [1.5, 2.5], [1.5, 2.5]],
    [undefined, " ", [1, 2], [1, 2]],
  ])("from %s to %s: %j to %j", (from, to, [start, end], [loopStart, loopEnd]) => {
    expect(rescaleLoopBoundsForTimeSignature(start!, end!, from, to)).toEqual({ loopStart, loopEnd });
  });

  it("spans four bars by default", () => {
    expect([getDefaultLoopEndBeats(), getDefaultLoopEndBeats("6/8")]).toEqual([16, 12]);
  });
});

describe("a project in another meter", () => {
  const clip = (id: string, ravoscript: string, fields: object = {}) => ({ id, ravoscript, version: 7, ...fields });
  const project = (timeSignature: string | undefined, clips: object[], fields: object = {}): EngineProjectSnapshot => ({
    projectId: "project",
    revision: 1,
    project: { id: "project", name: "Song", revision: 1, timeSignature, ...fields },
    tracks: [],
    clips: clips as ClipRecord[],
  });

  // `2:1` is four beats in, which in 3/4 is `2:2`. The blank clip and the one at `1:1` read the
  // same in both, so they get no operation, and a loop start without an end writes no loop.
  it("has every note at its beat, and everything else as it was written", () => {
    const text = "// Verse\nN: C4 @2:1 → 2\nla la";
    const clips = [clip("a", text), clip("b", " \n"), clip("c", "N: C4 @1:1 → 1")];
    expect(planMeterChangeOps(project("4/4", clips, { loopStart: 0 }), " 3/4 ")).toEqual([
      { type: "project.update", updates: { timeSignature: "3/4" } },
      {
        type: "clip.update",
        clipId: "a",
        patch: { ravoscript: "// Verse\nN: C4 @2:2 → 2\nla la", expectedVersion: 7 },
      },
    ]);
  });

  it("is the same project when both meters count alike", () => {
    const clips = [clip("a", "N: C4 @2:1 → 2")];
    expect(planMeterChangeOps(project("3/4", clips), "3/8")).toEqual([]);
    expect(planMeterChangeOps(project(undefined, clips), "odd")).toEqual([]);
  });

  // The missing loop start counts as 0 in the plan.
  it("is planned with the agent's proposals, which no operation can rewrite", () => {
    const clips = { a: { id: "a", ravoscript: "", provisionalRavoscript: "N: C4 @2:1 → 1" } };
    const state = { entities: { clips }, loopEnd: 16 };
    expect(buildLocalMeterChangePlan("4/4", "3/4", state)).toEqual({
      oldNormalized: "4/4",
      newNormalized: "3/4",
      loopBefore: { start: 0, end: 16 },
      loopAfter: { start: 0, end: 12 },
      clipMigrations: [{ clipId: "a", provisionalRavoscript: "N: C4 @2:2 → 1" }],
    });
    // Just the project's own update: the clip's proposal is in the plan but has no text to patch.
    expect(planMeterChangeOps(project("4/4", Object.values(clips)), "3/4")).toHaveLength(1);
  });
});
