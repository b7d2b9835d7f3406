/*
 * Turns the generators of a bank's sample into the envelope, filter and modulation that the host
 * takes. Times arrive in timecents and leave in milliseconds, and a generator that is absent gets
 * a default of its own. The functions share no state. Only the volume envelope shortens its falls
 * to what the host means by them; the modulation envelope passes its times on in full.
 */
import type { SamplerEnvelope, SamplerFilter, SamplerModulation } from "@corvane/agent";
import type { SampleGenerators } from "../../library/index.ts";
import { centibelsToGain, SILENCE_CENTIBELS } from "./voiceGain.ts";

const SHORTEST_ATTACK_SECONDS = 0.002;
const SHORTEST_RELEASE_SECONDS = 0.005;
/** Banks give the time of a fall by 100 dB. The host's falls are over after 60. */
const FALL_CENTIBELS = 1000;
const HEARD_FALL_CENTIBELS = 600;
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
  // An absent time isn't a time of 0: 0 timecents are a whole second. The sustain also sets the
  // decay, which lasts only until that level is reached, so a sustain of 0 centibels leaves no
  // decay at all.
  return {
    delayMs: 1000 * timecentsToSeconds(volEnvDelay, 0),
    attackMs: 1000 * Math.max(SHORTEST_ATTACK_SECONDS, timecentsToSeconds(volEnvAttack, 0)),
    holdMs: 1000 * timecentsToSeconds(volEnvHold, 0),
    decayMs: 1000 * fallSeconds(volEnvDecay, 0, volEnvSustain),
    // So low it would keep a voice that nobody hears.
    sustain: volEnvSustain < SILENCE_CENTIBELS ? centibelsToGain(volEnvSustain) : 0,
    releaseMs: 1000 * Math.max(SHORTEST_RELEASE_SECONDS, fallSeconds(volEnvRelease, DEFAULT_RELEASE_SECONDS)),
  };
}

/** Its resonance is in decibels. */
export function sampleFilter({ filterCutoffHz = 0, filterQDb }: SampleGenerators = {}): SamplerFilter {
  // Without a cutoff the filter is off, though its resonance is still filled in.
  const isGiven = filterCutoffHz > 0;
  return {
    enabled: isGiven,
    frequencyHz: isGiven ? Math.max(LOWEST_CUTOFF_HZ, filterCutoffHz) : 0,
    q: filterQDb ?? DEFAULT_RESONANCE_DB,
  };
}

/** Nothing where the sample's pitch and filter stand still. */
export function sampleModulation(generators: SampleGenerators = {}): SamplerModulation | undefined {
  const {
    modEnvToPitch = 0,
    modEnvToFilter = 0,
    modLfoToPitch = 0,
    modLfoToFilter = 0,
    vibLfoToPitch = 0,
  } = generators;
  // False when neither depth is set, which adds nothing to the answer below. Its sustain is
  // linear, in thousandths of the full depth: 250 leaves 0.75.
  const envelope = (modEnvToPitch !== 0 || modEnvToFilter !== 0) && {
    delayMs: 1000 * timecentsToSeconds(generators.modEnvDelay, 0),
    attackMs: 1000 * timecentsToSeconds(generators.modEnvAttack, 0),
    holdMs: 1000 * timecentsToSeconds(generators.modEnvHold, 0),
    decayMs: 1000 * timecentsToSeconds(generators.modEnvDecay, 0),
    sustain: 1 - (generators.modEnvSustain ?? 0) / 1000,
    releaseMs: 1000 * timecentsToSeconds(generators.modEnvRelease, 0),
    pitchCents: modEnvToPitch,
    filterCents: modEnvToFilter,
  };
  const lfos = [
    {
      delayMs: 1000 * timecentsToSeconds(generators.modLfoDelay, 0),
      rateHz: centsToHertz(generators.modLfoFrequency),
      pitchCents: modLfoToPitch,
      filterCents: modLfoToFilter,
    },
    {
      delayMs: 1000 * timecentsToSeconds(generators.vibLfoDelay, 0),
      rateHz: centsToHertz(generators.vibLfoFrequency),
      pitchCents: vibLfoToPitch,
      filterCents: 0,
    },
  ].filter(({ pitchCents, filterCents }) => pitchCents !== 0 || filterCents !== 0);
  // Times and rates alone move nothing, so they don't count as modulation.
  if (!envelope && lfos.length === 0) return undefined;
  return { ...(envelope && { envelope }), ...(lfos.length > 0 && { lfos }) };
}

/** How long it takes to fall so far. */
function fallSeconds(timecents: number | undefined, otherwise: number, centibels = HEARD_FALL_CENTIBELS): number {
  // A sustain at 90 centibels takes 0.09 of the bank's time; anything from 600 on takes 0.6.
  const share = Math.min(centibels, HEARD_FALL_CENTIBELS) / FALL_CENTIBELS;
  return timecents === undefined ? otherwise : share * timecentsToSeconds(timecents, 0);
}

const timecentsToSeconds = (timecents: number | undefined, otherwise: number): number =>
  timecents === undefined ? otherwise : 2 ** (timecents / 1200);

const centsToHertz = (cents = 0): number => 8.176 * 2 ** (cents / 1200);
