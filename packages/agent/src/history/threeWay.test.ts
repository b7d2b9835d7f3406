/*
 * Runs the three-way merge on tracks that differ only in the fields under test, and compares the
 * merged track together with what the tally counted.
 */
import type { TrackRecord } from "@corvane/project-ops";
import { testTrack } from "@corvane/project-ops/testing/project.ts";
import { describe, expect, it } from "vitest";
import { TRACK_GROUPS } from "./fieldGroups.ts";
import { type Tally, threeWay } from "./threeWay.ts";

describe("the merge of what is with what a step did", () => {
  // `from` is the side the step is taken back from, `to` the one it goes to; a fresh tally for
  // each call keeps the counts apart.
  const merge = (live: Partial<TrackRecord>, from: Partial<TrackRecord>, to: Partial<TrackRecord>) => {
    const tally: Tally = { restored: 0, skipped: 0, meterSkipped: 0 };
    const [now, earlier, later] = [live, from, to].map((fields) => testTrack(1, fields));
    const merged = threeWay(now!, earlier!, later!, TRACK_GROUPS, tally, { pan: 0 });
    return [merged, tally.restored, tally.skipped];
  };

  // The step leads from 0.8 to 0.5. A live 0.5 needs no write but still counts as restored, while
  // 0.7 matches neither side and stays.
  it.each([
    ["takes an untouched value back", 0.8, 0.5, 1, 0],
    ["finds one that is back already", 0.5, 0.5, 1, 0],
    ["leaves one that has changed since", 0.7, 0.7, 0, 1],
  ])("%s", (_, live, volume, restored, skipped) => {
    expect(merge({ volume: live }, { volume: 0.8 }, { volume: 0.5 })).toEqual([
      testTrack(1, { volume }),
      restored,
      skipped,
    ]);
  });

  it("reads a missing value as its default", () => {
    expect(merge({}, { pan: 0 }, { pan: 1 })).toEqual([testTrack(1, { pan: 1 }), 1, 0]);
  });

  it("restores a setting of an effect beside one that has changed since", () => {
    const filter = (cutoffHz: number, q: number) => ({
      effects: { insertOrder: ["filter"] as const, filter: { cutoffHz, q } },
    });
    // `q` is 1 on both sides of the step, so the live 5 is neither touched nor counted; only the
    // cutoff goes from 900 to 400.
    expect(merge(filter(900, 5), filter(900, 1), filter(400, 1))).toEqual([testTrack(1, filter(400, 5)), 1, 0]);
  });

  it("takes an effect away although one of its settings has changed since", () => {
    const delay = (wet: number) => ({ effects: { insertOrder: ["delay"] as const, delay: { wet, feedback: 0.3 } } });
    const none = { effects: { insertOrder: [] } };
    // The order, the record and the other setting go; the changed one counts as skipped.
    expect(merge(delay(0.9), delay(0.4), none)).toEqual([testTrack(1, none), 3, 1]);
  });
});
