/*
 * Checks how a stored set of effects and a partial update become one complete set, and how two
 * updates become one. The stored side is normalised first, the update is laid over it, and the
 * result is normalised again. The chain is worked out apart from the parameters, so it has a table
 * of its own.
 */
import { expect, test } from "vitest";
import { combineTrackEffectsUpdates, mergeTrackEffects, type TrackEffectsUpdate } from "./mergeTrackEffects.ts";
import { DEFAULT_TRACK_EFFECTS } from "./normalizeTrackEffects.ts";

test("without an update the stored effects come back whole and in order", () => {
  // 40 dB lies above the range of `lowDb`, so even a read without an update limits it to 24.
  expect(mergeTrackEffects({ insertOrder: ["eq"], eq: { lowDb: 40 } })).toEqual({
    ...DEFAULT_TRACK_EFFECTS,
    eq: { ...DEFAULT_TRACK_EFFECTS.eq, lowDb: 24 },
    insertOrder: ["eq"],
  });
  expect(mergeTrackEffects(undefined)).toEqual({ ...DEFAULT_TRACK_EFFECTS, insertOrder: [] });
});

test.each<[TrackEffectsUpdate, string[]]>([
  [{ reverb: { wet: 0.3 } }, ["eq", "reverb"]],
  [{ reverb: { enabled: false, wet: 0.3 } }, ["eq", "reverb"]],
  [{ reverb: { enabled: false }, delay: {}, chorus: null }, ["eq"]],
  [{ spectrum: { enabled: true, decay: 0.5 } }, ["eq"]],
  [{ chorus: { enabled: true }, filter: { q: 2 } }, ["eq", "filter", "chorus"]],
  [{ insertOrder: ["delay"], reverb: { wet: 1 } }, ["delay"]],
  [{ insertOrder: null }, []],
  [{ insertOrder: undefined, reverb: { wet: 1 } }, ["eq", "reverb"]],
])("the update %j leaves the chain %j", (update, insertOrder) => {
  // Added effects follow the order of `TRACK_EFFECT_KINDS`, not that of the update: chorus is
  // named before filter, yet lands after it. A given order wins over what the parameters would
  // add.
  expect(mergeTrackEffects({ insertOrder: ["eq"] }, update).insertOrder).toEqual(insertOrder);
});

test("an update changes the fields it names and nothing else", () => {
  const stored = { insertOrder: ["delay"], delay: { wet: 0.4, syncDivision: "1/8" } };
  const changed = mergeTrackEffects(stored, { delay: { feedback: 3 } });
  expect(changed.delay).toMatchObject({ wet: 0.4, syncDivision: "1/8", feedback: 0.95, enabled: false });
  // The null overwrites the stored "1/8" in the spread, and since normalising keeps only text
  // there, the field disappears.
  expect(mergeTrackEffects(changed, { delay: { syncDivision: null } }).delay).not.toHaveProperty("syncDivision");
});

test("what older records leave out is settled before the update, so that an update can't change it by the way", () => {
  // If the update were laid over the raw record, a cutoff without a mode would look like an old
  // filter and become a highpass.
  expect(mergeTrackEffects({}, { filter: { cutoffHz: 500 } }).filter.mode).toBe("lowpass");
  // The missing ceiling takes the stored threshold, -3, before the update lowers the threshold to
  // -9.
  expect(mergeTrackEffects({ limiter: { thresholdDb: -3 } }, { limiter: { thresholdDb: -9 } }).limiter.ceilingDb).toBe(
    -3,
  );
});

test.each<[TrackEffectsUpdate, TrackEffectsUpdate, TrackEffectsUpdate]>([
  [
    { eq: { lowDb: 2 } },
    { eq: { highDb: 1 }, insertOrder: ["eq"] },
    { eq: { lowDb: 2, highDb: 1 }, insertOrder: ["eq"] },
  ],
  [{ eq: { lowDb: 2 } }, { eq: { lowDb: 3 }, delay: null }, { eq: { lowDb: 3 }, delay: {} }],
  [{ insertOrder: ["eq"] }, {}, { insertOrder: ["eq"] }],
  [{ insertOrder: ["eq"] }, { insertOrder: null }, { insertOrder: [] }],
  [{}, {}, {}],
])("%j and then %j", (earlier, later, combined) => {
  // A null adds no fields but still leaves its kind in the result, as an empty record; a null
  // order becomes an empty one.
  expect(combineTrackEffectsUpdates(earlier, later)).toEqual(combined);
});
