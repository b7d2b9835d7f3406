import type { AudioEvidenceTempo } from "@corvane/agent-contracts";
import { rounded } from "../rounded.ts";

const SLOWEST_BPM = 55;
const FASTEST_BPM = 215;
const BPM_STEP = 1.002;
/** Half and double the tempo often fit as well. The one nearer to this is preferred, as people would tap it. */
const USUAL_BPM = 128;

/** With fewer onsets, the beat could be even by chance. */
const MIN_ONSETS = 8;
/** The evenness of random onsets stays below 0.1, that of played beats is above 0.8. */
const MIN_EVENNESS = 0.3;
const MIN_ALTERNATE_EVENNESS = 0.6;
/** Tempos that may be meant instead, relative to the best one; the likelier ones first. */
const ALTERNATE_RATIOS = [2, 1 / 2, 3 / 2, 2 / 3];

/** The sound is compared with itself up to this many steps later. */
const MAX_LAG = 1000;
const BEATS_COMPARED = 4;
/** Onset strengths are capped here: louder drums don't make a beat more certain. */
const MAX_STRENGTH = 15;
/**
 * Weights that blur the onsets over neighbouring steps, since players are early or late by a few hundredths of a
 * second.
 */
const BLUR = [0.25, 0.5, 0.75, 1, 0.75, 0.5, 0.25];

interface Pulse {
  bpm: number;
  /** How alike the sound is from beat to beat; 1 is the most. */
  evenness: number;
}

export function estimateTempo(
  strengths: readonly number[],
  stepsPerSecond: number,
  onsetCount: number,
): AudioEvidenceTempo {
  const noClearTempo = { label: "tempo_estimate", status: "no_clear_tempo" } as const;
  if (onsetCount < MIN_ONSETS) return noClearTempo;
  const likeness = selfLikeness(strengths);

  function evenness(bpm: number, maxBeats: number): number {
    const beat = (60 * stepsPerSecond) / bpm;
    const beats = Math.min(maxBeats, Math.floor((likeness.length - 2) / beat));
    let sum = 0;
    for (let count = 1; count <= beats; count++) sum += valueAt(likeness, count * beat);
    return beats === 0 ? 0 : sum / beats;
  }
  const pulses = range(SLOWEST_BPM, FASTEST_BPM, BPM_STEP).map((bpm) => ({
    bpm,
    evenness: evenness(bpm, BEATS_COMPARED),
  }));
  const [best, ...others] = peaks(pulses).sort((one, other) => likelihood(other) - likelihood(one));
  if (!best || best.evenness < MIN_EVENNESS) return noClearTempo;

  // Compared over many beats, the tempo can be told more exactly.
  const exactly = ({ bpm }: Pulse) =>
    range(bpm * 0.985, bpm * 1.015, 1.0003).reduce((one, other) =>
      evenness(other, MAX_LAG) > evenness(one, MAX_LAG) ? other : one,
    );
  const bpm = exactly(best);
  const alternate = ALTERNATE_RATIOS.map((ratio) =>
    others.find((pulse) => Math.abs(pulse.bpm / best.bpm / ratio - 1) < 0.02),
  ).find((pulse) => pulse && pulse.evenness >= MIN_ALTERNATE_EVENNESS);
  return {
    label: "tempo_estimate",
    status: "detected",
    bpm: {
      value: rounded(bpm, 1),
      unit: "BPM",
      applicability: "general",
      confidence: rounded(Math.min(1, Math.max(0, evenness(bpm, MAX_LAG))), 2),
    },
    ...(alternate && { alternateBpm: rounded(exactly(alternate), 1) }),
  };
}

/** The autocorrelation of the strengths for each lag in steps; 1 stands for equal. */
function selfLikeness(strengths: readonly number[]): number[] {
  const clear = strengths.map((strength) => Math.min(MAX_STRENGTH, Math.max(0, strength - 1)));
  const reach = (BLUR.length - 1) / 2;
  const blurred = clear.map((_, step) =>
    BLUR.reduce((sum, weight, index) => sum + weight * (clear[step + index - reach] ?? 0), 0),
  );
  const mean = blurred.reduce((sum, value) => sum + value, 0) / blurred.length;
  const values = Float64Array.from(blurred, (value) => value - mean);
  const products = Array.from({ length: Math.min(MAX_LAG, Math.floor(0.6 * values.length)) }, (_, lag) => {
    let sum = 0;
    for (let step = lag; step < values.length; step++) sum += values[step] * values[step - lag];
    return sum / (values.length - lag);
  });
  return products.map((product) => product / products[0]);
}

function likelihood({ bpm, evenness }: Pulse): number {
  return Math.max(0, evenness) ** 2 * Math.exp(-(Math.log2(bpm / USUAL_BPM) ** 2) / 2);
}

function peaks(pulses: readonly Pulse[]): Pulse[] {
  return pulses.filter((pulse, index) => {
    const before = pulses[index - 1];
    const after = pulses[index + 1];
    return (!before || likelihood(pulse) >= likelihood(before)) && (!after || likelihood(pulse) > likelihood(after));
  });
}

function range(from: number, to: number, factor: number): number[] {
  const length = Math.floor(Math.log(to / from) / Math.log(factor)) + 1;
  return Array.from({ length }, (_, step) => from * factor ** step);
}

function valueAt(values: readonly number[], place: number): number {
  const index = Math.floor(place);
  return values[index] + (place - index) * (values[index + 1] - values[index]);
}
