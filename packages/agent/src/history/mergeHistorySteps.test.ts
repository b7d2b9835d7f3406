/*
 * Checks how steps on one track merge into a single one that can be undone at once: it leads from
 * the earliest state to the latest, leaves out what changed between the steps, and has a meter
 * only where they agree on it. `step` builds the input, and `merge` picks that track and the meter
 * from the result.
 */
import type { HistoryMeter, HistoryStepBasis, TrackRecord } from "@corvane/project-ops";
import { testTrack } from "@corvane/project-ops/testing/project.ts";
import { describe, expect, it } from "vitest";
import { mergeHistorySteps } from "./mergeHistorySteps.ts";

const inFour = { before: "4/4", after: "4/4" };
const { id } = testTrack(1);

/** A step that took the track from the one state to the other; null where there was none. */
function step(
  before: Partial<TrackRecord> | null,
  after: Partial<TrackRecord> | null,
  meter: HistoryMeter = inFour,
): HistoryStepBasis {
  // An empty `tracks` on one side is what marks the track as created or deleted by the step.
  const side = (fields: Partial<TrackRecord> | null) => ({
    tracks: fields ? { [id]: testTrack(1, fields) } : {},
    clips: {},
    automationLanes: {},
  });
  return { before: side(before), after: side(after), meter };
}

describe("steps that are undone together", () => {
  const merge = (...steps: HistoryStepBasis[]) => {
    const { before, after, meter } = mergeHistorySteps(steps);
    return { before: before.tracks[id], after: after.tracks[id], meter };
  };

  it("lead from the first value to the last", () => {
    const merged = merge(...[0.5, 0.6, 0.7].map((volume) => step({ volume }, { volume: volume + 0.1 })));
    // Written as a sum because 0.7 + 0.1 isn't exactly 0.8 in floating point.
    expect(merged).toMatchObject({ before: { volume: 0.5 }, after: { volume: 0.7 + 0.1 } });
  });

  it("create a track under its latest name", () => {
    const merged = merge(step(null, { name: "New" }), step({ name: "New" }, { name: "Bass" }));
    expect(merged).toMatchObject({ before: undefined, after: { name: "Bass" } });
  });

  it("claim nothing that someone else did between them", () => {
    const effects = (lowDb: number, wet?: number): Partial<TrackRecord> => ({
      effects: { insertOrder: ["eq"], eq: { lowDb }, ...(wet !== undefined && { delay: { wet } }) },
    });
    const merged = merge(
      step({ name: "A", pan: 0, ...effects(0) }, { name: "A", pan: 0, ...effects(1) }),
      step({ name: "B", pan: 0, ...effects(1, 0.2) }, { name: "B", pan: 1, ...effects(2, 0.2) }),
    );
    // Neither step changed the name, so the first one's "A" stands on both sides; pan goes from 0
    // to 1 by the second step alone.
    expect(merged).toMatchObject({ before: { name: "A", pan: 0 }, after: { name: "A", pan: 1 } });
    // Effects merge value by value: lowDb leads from 0 to 2, while the delay that appeared between
    // the steps is on neither side.
    expect([merged.before?.effects, merged.after?.effects]).toEqual([effects(0).effects, effects(2).effects]);

    // Else undoing them would delete a track that someone else works on, or bring one back without that work.
    const volumes = { mine: { volume: 0.5 }, theirs: { volume: 0.9 } };
    const created = merge(step(null, volumes.mine), step(volumes.theirs, { ...volumes.theirs, name: "Bass" }));
    // The volume stays at 0.5, so a live track at 0.9 differs from it and doesn't pass for
    // unchanged.
    expect(created).toMatchObject({ before: undefined, after: { name: "Bass", volume: 0.5 } });
    const deleted = merge(step(volumes.mine, { ...volumes.mine, name: "Bass" }), step(volumes.theirs, null));
    // The deleting step found 0.9, so that is what comes back.
    expect(deleted).toMatchObject({ before: { name: "Track 1", volume: 0.9 }, after: undefined });
  });

  it("have a meter as long as none of them changes it", () => {
    const change = step({}, {}, { before: "4/4", after: "3/4" });
    expect(merge(change).meter).toEqual({ before: "4/4", after: "3/4" });
    expect(merge(step({}, {}), step({}, {})).meter).toEqual(inFour);
    // Several steps must all begin and end in the first one's meter; here the second ends in 3/4.
    expect(merge(step({}, {}), change).meter).toBeUndefined();
  });
});
