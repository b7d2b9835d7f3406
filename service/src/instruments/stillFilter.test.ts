import { expect, it } from "vitest";
import { stillCutoff } from "./stillFilter.ts";

const LONG = 2 * 1200;
const INSTANT = -12_000;

/** What isn't given is over at once, or 0. */
const cutoffOf = (values: Record<string, number>) =>
  stillCutoff((name) => values[name] ?? (/^(delay|attack|hold|decay)/.test(name) ? INSTANT : 0), 60);

it("lets as much through as a filter that moves", () => {
  const filter = { initialFilterFc: 5000, modEnvToFilterFc: 4000 };
  expect(cutoffOf({ initialFilterFc: 5000 })).toBe(5000);
  expect(cutoffOf(filter)).toBeCloseTo(9000, -1.5);
  expect(cutoffOf({ ...filter, delayModEnv: LONG })).toBeCloseTo(5000, -1.5);
  const closing = { ...filter, decayModEnv: 0, sustainModEnv: 1000 };
  const held = cutoffOf(closing);
  expect(held).toBeGreaterThan(6000);
  expect(held).toBeLessThan(9000);
  // A note that fades soon is heard while the filter is still open.
  expect(cutoffOf({ ...closing, decayVolEnv: 0, sustainVolEnv: 1000 })).toBeGreaterThan(held + 200);
});
