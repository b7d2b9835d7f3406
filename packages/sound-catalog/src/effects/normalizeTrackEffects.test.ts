/*
 * Checks that anything stored turns into a complete and valid set of effects. Fixed examples cover
 * the defaults, the limits and the fields whose fallback depends on a neighbour. A property test
 * then feeds random records through the normaliser and holds the result against the schema.
 */
import * as fc from "fast-check";
import { expect, test } from "vitest";
import { TRACK_EFFECT_KINDS } from "./effectKinds.ts";
import { trackEffectsSchema } from "./effectSchemas.ts";
import { DEFAULT_TRACK_EFFECTS, normalizeTrackEffects } from "./normalizeTrackEffects.ts";

test.each([undefined, null, "eq", [{ enabled: true }], { eq: null, delay: [1], insertOrder: ["eq"] }])(
  "%j has every effect at its defaults",
  (effects) => {
    // A list is no record, and neither is a null under a kind, so both count as having no fields.
    // The insert order isn't part of the result.
    expect(normalizeTrackEffects(effects)).toEqual(DEFAULT_TRACK_EFFECTS);
  },
);

test.each([
  ["filter", { cutoffHz: 500 }, { mode: "highpass" }],
  ["filter", { cutoffHz: Number.NaN }, { mode: "highpass", cutoffHz: 20000 }],
  ["filter", { cutoffHz: 500, mode: "peak" }, { mode: "highpass" }],
  ["filter", { cutoffHz: "500" }, { mode: "lowpass", cutoffHz: 20000 }],
  ["filter", { slopeDbOct: 18 }, { slopeDbOct: 12 }],
  ["filter", { slopeDbOct: 24 }, { slopeDbOct: 24 }],
  ["limiter", { thresholdDb: -6 }, { ceilingDb: -6 }],
  ["limiter", { thresholdDb: -100 }, { thresholdDb: -80, ceilingDb: -80 }],
  ["limiter", { thresholdDb: -6, ceilingDb: -3 }, { ceilingDb: -3 }],
  ["limiter", { thresholdDb: -6, ceilingDb: Number.NEGATIVE_INFINITY }, { ceilingDb: -6 }],
  ["chorus", { voices: 2.5 }, { voices: 2.5 }],
  ["distortion", { quality: true }, { quality: 0 }],
  ["distortion", { quality: 1 }, { quality: 1 }],
  ["delay", { syncDivision: "1/32" }, { syncDivision: "1/32" }],
] as const)("a stored %s %o gives %o", (kind, stored, expected) => {
  // Later spreads win, so a row's last column names just the fields that differ from both the
  // default and the stored value. A NaN cutoff still counts as a number for the mode, though the
  // cutoff itself falls back to 20000.
  expect(normalizeTrackEffects({ [kind]: stored })[kind]).toEqual({
    ...DEFAULT_TRACK_EFFECTS[kind],
    ...stored,
    ...expected,
  });
});

test("a sync division that is no text is left out", () => {
  expect(normalizeTrackEffects({ delay: { syncDivision: 4 } }).delay).not.toHaveProperty("syncDivision");
});

test("whatever is stored becomes effects that the schema accepts and that normalising leaves alone", async () => {
  // Doubles include NaN, the infinities and values far out of range; the texts are choices of some
  // fields and wrong for others.
  const value = fc.oneof(fc.double(), fc.boolean(), fc.constantFrom("send", "notch", "tape", "1/8T", null, undefined));
  const records = TRACK_EFFECT_KINDS.map((kind) => {
    const fields = [...Object.keys(DEFAULT_TRACK_EFFECTS[kind]), "other"];
    return [kind, fc.oneof(fc.dictionary(fc.constantFrom(...fields), value), fc.anything())] as const;
  });
  // With no required keys, records also come with kinds left out.
  await fc.assert(
    fc.property(fc.record(Object.fromEntries(records), { requiredKeys: [] }), (stored) => {
      const effects = normalizeTrackEffects(stored);
      // The schema refuses a number out of range instead of limiting it, so passing means that the
      // normaliser did the limiting.
      expect(trackEffectsSchema.parse(effects)).toEqual(effects);
      // A second pass must find nothing to infer: mode and ceiling are filled in by then, so the
      // rules for old records no longer apply.
      expect(normalizeTrackEffects(effects)).toEqual(effects);
    }),
  );
});
