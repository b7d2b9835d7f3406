import type { SamplerEnvelope, SamplerFilter } from "@corvane/agent";
import type { SampleGenerators } from "../../library/index.ts";
import { centibelsToGain } from "./voiceGain.ts";

const SHORTEST_ATTACK_SECONDS = 0.002;
const SHORTEST_RELEASE_SECONDS = 0.005;
/** Of samples that say nothing of their end. */
export const DEFAULT_RELEASE_SECONDS = 1;
const LOWEST_CUTOFF_HZ = 20;
const DEFAULT_RESONANCE_DB = 1;

export function sampleEnvelope({
  volEnvDelay,
  volEnvAttack,
  volEnvHold,
  volEnvDecay,
  volEnvSustain = 0,
  volEnvRelease,
}: SampleGenerators = {}): SamplerEnvelope {
  return {
    delayMs: 1000 * timecentsToSeconds(volEnvDelay, 0),
    attackMs: 1000 * Math.max(SHORTEST_ATTACK_SECONDS, timecentsToSeconds(volEnvAttack, 0)),
    holdMs: 1000 * timecentsToSeconds(volEnvHold, 0),
    decayMs: 1000 * timecentsToSeconds(volEnvDecay, 0),
    sustain: centibelsToGain(volEnvSustain),
    releaseMs: 1000 * Math.max(SHORTEST_RELEASE_SECONDS, timecentsToSeconds(volEnvRelease, DEFAULT_RELEASE_SECONDS)),
  };
}

/** Its resonance is in decibels. */
export function sampleFilter({ filterCutoffHz = 0, filterQDb }: SampleGenerators = {}): SamplerFilter {
  const isGiven = filterCutoffHz > 0;
  return {
    enabled: isGiven,
    frequencyHz: isGiven ? Math.max(LOWEST_CUTOFF_HZ, filterCutoffHz) : 0,
    q: filterQDb ?? DEFAULT_RESONANCE_DB,
  };
}

const timecentsToSeconds = (timecents: number | undefined, otherwise: number): number =>
  timecents === undefined ? otherwise : 2 ** (timecents / 1200);
