import type { GeneratorTypes } from "spessasynth_core";
import { concave } from "./zoneGenerators.ts";

type Value = (name: keyof typeof GeneratorTypes) => number;

/** As long as a note of some length. What fades sooner counts as much as it is heard. */
const HEARD_SECONDS = 1.5;
const MOMENTS = 30;
/** Of a bright sound, each as much quieter as it is higher. */
const PARTIALS = Array.from({ length: 12 }, (_, index) => index + 1);
const PRECISION_CENTS = 10;

/**
 * Many sounds open their filter slowly, or close it after a note's start. The sampler's filter stands still, so it gets the
 * cutoff that lets as much of the sound through as the bank's does in all. Values are the bank's, the answer is in cents.
 */
export function stillCutoff(value: Value, key: number): number {
  const cutoff = value("initialFilterFc");
  const depth = value("modEnvToFilterFc");
  if (depth === 0) return cutoff;
  const opened = envelopeOf(value, "ModEnv");
  const heard = envelopeOf(value, "VolEnv");
  const passing = (cents: number) => {
    const octaves = (cents - 100 * key) / 1200;
    return PARTIALS.reduce((sum, partial) => sum + partial ** -2 / (1 + (partial / 2 ** octaves) ** 4), 0);
  };
  let [power, weight] = [0, 0];
  for (let moment = 0.5; moment < MOMENTS; moment++) {
    const seconds = (HEARD_SECONDS * moment) / MOMENTS;
    // The volume falls evenly in decibels, by 100 of them. Filters open fast at first.
    const { level, isRising } = heard(seconds);
    const loudness = isRising ? level ** 2 : 10 ** (10 * (level - 1));
    const filter = opened(seconds);
    const openness = filter.isRising ? 1 - concave(1 - filter.level) : filter.level;
    power += loudness * passing(cutoff + depth * openness);
    weight += loudness;
  }
  let [low, high] = [Math.min(cutoff, cutoff + depth), Math.max(cutoff, cutoff + depth)];
  while (high - low > PRECISION_CENTS) {
    const middle = (low + high) / 2;
    if (weight * passing(middle) < power) low = middle;
    else high = middle;
  }
  return (low + high) / 2;
}

/** From 0 up to 1, and down to its sustain. */
function envelopeOf(value: Value, envelope: "ModEnv" | "VolEnv") {
  const seconds = (stage: "delay" | "attack" | "hold" | "decay") => 2 ** (value(`${stage}${envelope}`) / 1200);
  const start = seconds("delay");
  const top = start + seconds("attack");
  const fall = top + seconds("hold");
  const decay = seconds("decay");
  const sustain = 1 - Math.min(1000, Math.max(0, value(`sustain${envelope}`))) / 1000;
  return (time: number) => {
    if (time < top) return { level: Math.max(0, time - start) / (top - start), isRising: true };
    return { level: Math.min(1, Math.max(sustain, 1 - (time - fall) / decay)), isRising: false };
  };
}
