/*
 * Plays two tracks into memory and reads the engine's report between stretches of sound. The first
 * test holds the details of the focused track against what its note and effects must yield. The
 * second renders two engines side by side, of which one is read, and the third walks through the
 * whole report in search of values that JSON can't carry. They share one plan, but each makes its
 * own engines from it.
 */
import { EFFECT_KIND_NUMBERS, EFFECT_SPECTRUM_BINS } from "@corvane/agent/audioEngine";
import { expect, test } from "vitest";
import { descriptorOf } from "../../effects/testing/descriptorOf.ts";
import { firstDifference } from "../testing/measure.ts";
import { planOf, synthNote, synthProgram, trackOf } from "../testing/plans.ts";
import { engineWith, listen, start } from "../testing/playing.ts";

const effects = [descriptorOf("eq", { lowDb: 6 }), descriptorOf("compressor", { thresholdDb: -40, ratio: 10 })];
const instrument = synthProgram({ masterLevel: 1, oscA: { level: 1 }, amp: { envelope: { sustain: 1 } } });
const plan = planOf([
  trackOf(1, [synthNote(57, 0, 8, 127)], { effects, instrument }),
  trackOf(2, [synthNote(45, 0, 8)]),
]);

test("the track that has the focus shows its spectra, its dynamics and a voice's modulation", () => {
  const engine = engineWith(plan);
  engine.apply({ type: "set_diagnostics_focus", trackId: 1 });
  // This reading hangs the spectrum taps on the effects of track 1. It has to come before the
  // sound that they are to gather.
  engine.describe();
  engine.apply(start());
  listen(engine, 1);
  const { tracks = [], synthModulation, diagnosticsFocusTrackId, peakOutput, rmsOutput } = engine.describe();
  const [focused, other] = tracks;
  expect(diagnosticsFocusTrackId).toBe(1);
  expect(synthModulation).toMatchObject({ trackId: 1, envelopes: { amp: { stage: "sustain" } } });

  const spectra = focused.effectSpectrumDb!;
  expect(spectra).toHaveLength(9);
  const shown = Object.entries(EFFECT_KIND_NUMBERS).filter(([, number]) => spectra[number - 1] !== null);
  expect(shown.map(([kind]) => kind).sort()).toEqual(["compressor", "eq"]);
  const eq = spectra[EFFECT_KIND_NUMBERS.eq - 1]!;
  expect(eq).toHaveLength(EFFECT_SPECTRUM_BINS);
  // The bins lie evenly on a logarithmic scale from 40 Hz to 40 * 500 = 20,000 Hz. Note 57 is 440
  // / 2 = 220 Hz, and the ratio may be off by less than 0.05, so a peak between 209 and 231 Hz
  // passes.
  const loudest = 40 * 500 ** (eq.indexOf(Math.max(...eq)) / (EFFECT_SPECTRUM_BINS - 1));
  expect(loudest / 220).toBeCloseTo(1, 1);

  expect(focused.gainReductionDb).toBeGreaterThan(10);
  expect(focused.compressorInputDb).toBeGreaterThan(-12);
  expect(focused.peak).toBeGreaterThan(focused.rms);
  expect(other.effectSpectrumDb).toBeUndefined();
  expect([peakOutput > 0.01, rmsOutput > 0.01]).toEqual([true, true]);
});

test("looking changes nothing that is heard", () => {
  const [watched, alone] = [engineWith(plan, { now: () => performance.now() }), engineWith(plan)];
  for (const engine of [watched, alone]) engine.apply(start());
  for (let look = 0; look < 5; look++) {
    // The ids run 0, 1, 2, 0, 1, and the plan has no track 0, so taps are given, moved and taken
    // away while the sound goes on.
    watched.apply({ type: "set_diagnostics_focus", trackId: look % 3 });
    watched.describe();
    expect(firstDifference(listen(watched, 0.1), listen(alone, 0.1))).toBe(-1);
  }
});

test("nothing is reported that the studio's page would refuse", () => {
  const engine = engineWith(plan, { now: () => performance.now() });
  engine.apply({ type: "set_diagnostics_focus", trackId: 1 });
  engine.apply(start());
  listen(engine, 0.5);
  const numbers: [string, unknown][] = [];
  // The replacer sees values before they are written; in the finished text, NaN would already be
  // null and undefined fields would be gone. Null itself is let through.
  JSON.stringify(engine.describe(), (key, value) => {
    if (typeof value !== "object" || value === null) numbers.push([key, value]);
    return value;
  });
  // Numbers that aren't finite and fields without a value would make the whole record worthless.
  const wrong = numbers.filter(
    ([, value]) => value === undefined || (typeof value === "number" && !Number.isFinite(value)),
  );
  expect(wrong).toEqual([]);
  const { processUtilization = 0, renderCostTopTracks = [] } = engine.describe();
  expect(processUtilization).toBeGreaterThan(0);
  expect(renderCostTopTracks[0].renderMs).toBeGreaterThan(0);
});
