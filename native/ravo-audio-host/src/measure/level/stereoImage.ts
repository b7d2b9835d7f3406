import { powerToDb } from "../decibels.ts";
import type { SampleTotals } from "./sampleTotals.ts";

/** The balance that is reported for a sound on one side only, where the true difference is infinite. */
const MAX_BALANCE_DB = 60;

interface StereoImage {
  /** How much louder the right side is, in dB. */
  balance: number | null;
  /** 1 where both sides are the same, -1 where they cancel each other out; null when a side is silent. */
  correlation: number | null;
  /** The share of the energy that is lost in mono. */
  width: number | null;
}

export function stereoImage({ frames, leftEnergy, rightEnergy, productSum }: SampleTotals): StereoImage {
  const leftDb = powerToDb(leftEnergy / frames);
  const rightDb = powerToDb(rightEnergy / frames);
  if (leftDb === null && rightDb === null) return { balance: null, correlation: null, width: null };
  const balance = 10 * Math.log10(rightEnergy / leftEnergy);
  return {
    balance: Math.min(Math.max(balance, -MAX_BALANCE_DB), MAX_BALANCE_DB),
    correlation: leftDb === null || rightDb === null ? null : productSum / Math.sqrt(leftEnergy * rightEnergy),
    width: 0.5 - productSum / (leftEnergy + rightEnergy),
  };
}
