/*
 * Checks when sampleMotion folds the envelope's lift into a still cutoff and when it leaves the
 * filter moving.
 */
import { expect, it } from "vitest";
import { sampleMotion } from "./sampleMotion.ts";

/** What isn't given is over at once, or 0. */
const motionOf = (values: Record<string, number>, key = 60) =>
  sampleMotion((name) => values[name] ?? (/^(delay|attack|hold|decay|release)/.test(name) ? -12_000 : 0), key);

it("lets a filter stand still that is open at once and stays so, and moves the others", () => {
  const filter = { initialFilterFc: 5000, modEnvToFilterFc: 4000 };
  expect(motionOf(filter)).toEqual({ cutoff: 9000, generators: {} });
  // A decay of 8400 timecents takes 128 seconds, so in 4 seconds the filter falls by some 125 of
  // its 4000 cents, below the audible 200.
  expect(motionOf({ ...filter, sustainModEnv: 1000, decayModEnv: 8400 })).toMatchObject({ cutoff: 9000 });
  expect(motionOf({ ...filter, attackModEnv: 0 })).toMatchObject({
    cutoff: 5000,
    generators: { modEnvAttack: 0, modEnvSustain: 0, modEnvToFilter: 4000 },
  });
  const closing = { ...filter, sustainModEnv: 1000, decayModEnv: 1200, keyNumToModEnvDecay: 100 };
  // Twelve keys below 60 add 1200 to the decay: 2400 timecents, or 4 seconds, in which nearly the
  // whole fall is heard.
  expect(motionOf(closing, 48)).toMatchObject({
    cutoff: 5000,
    generators: { modEnvDecay: 2400, modEnvToFilter: 4000 },
  });
  // So high up nobody hears where it goes.
  expect(motionOf({ ...closing, initialFilterFc: 13_400 }).generators).toEqual({});
  expect(motionOf({ ...filter, vibLfoToPitch: 10 }).generators).toMatchObject({ vibLfoToPitch: 10 });
});
