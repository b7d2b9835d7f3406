import { AUDIO_EVIDENCE_THRESHOLDS, type SignalEvidence } from "@corvane/agent-contracts";
import type { Listener } from "../meter.ts";
import { rounded } from "../rounded.ts";

const { transientToSustainDb } = AUDIO_EVIDENCE_THRESHOLDS;

// All times are in milliseconds, and so are the steps of the outline.

/** An onset may be detected this much too early or too late. */
const ONSET_TOLERANCE = 20;
const LONGEST_ATTACK = 150;
/** The stretch after a hit's highest point in which its sustain is measured. */
const SUSTAIN_START = 50;
const SUSTAIN_END = 100;
const MAX_FALL_DB = 60;

interface Hit {
  attack: number;
  /** How far it falls from its highest point to its sustain. */
  fallDb: number;
}

/** Keeps the sound's outline, to measure how hard its notes begin. */
export class Attacks implements Listener {
  readonly #stepFrames: number;
  readonly #outline: number[] = [];
  #framesInStep = 0;
  #peak = 0;

  constructor(sampleRate: number) {
    this.#stepFrames = Math.round(sampleRate / 1000);
  }

  measure(left: Float32Array, right: Float32Array, from: number, to: number): void {
    for (let frame = from; frame < to; frame++) {
      const level = Math.max(Math.abs(left[frame]), Math.abs(right[frame]));
      if (level > this.#peak) this.#peak = level;
      if (++this.#framesInStep < this.#stepFrames) continue;
      this.#outline.push(this.#peak);
      this.#peak = this.#framesInStep = 0;
    }
  }

  /** Empty for sounds without hard attacks, which swell or go on as they began. */
  read(onsets: readonly number[]): Pick<SignalEvidence, "attack" | "transientToSustain"> {
    const hits = onsets
      .map((onset, index) => findHit(this.#outline, onset, onsets[index + 1] ?? Number.POSITIVE_INFINITY))
      .filter((hit) => hit !== undefined);
    const fallDb = median(hits.map((hit) => hit.fallDb));
    if (fallDb === undefined || fallDb < transientToSustainDb) return {};
    const hardHits = hits.filter((hit) => hit.fallDb >= transientToSustainDb);
    const estimate = { applicability: "transient", confidence: rounded(hardHits.length / hits.length, 2) } as const;
    return {
      attack: { value: median(hardHits.map((hit) => hit.attack))! / 1000, unit: "seconds", ...estimate },
      transientToSustain: { value: rounded(fallDb, 2), unit: "dB", ...estimate },
    };
  }
}

/** Undefined if the next onset comes before the sustain can be measured, or if only the end of a sound looked like one. */
function findHit(outline: readonly number[], onset: number, nextOnset: number): Hit | undefined {
  const start = Math.max(0, Math.round(onset) - ONSET_TOLERANCE);
  const rise = outline.slice(start, Math.min(nextOnset - ONSET_TOLERANCE, start + ONSET_TOLERANCE + LONGEST_ATTACK));
  const peak = Math.max(...rise);
  const summit = start + rise.indexOf(peak);
  if (peak === 0 || summit + SUSTAIN_END > Math.min(nextOnset - ONSET_TOLERANCE, outline.length)) return undefined;

  const before = rise[0];
  const reaches = (part: number) => rise.findIndex((level) => level >= before + part * (peak - before));
  const rest = Math.max(...outline.slice(summit + SUSTAIN_START, summit + SUSTAIN_END));
  return {
    attack: reaches(0.9) - reaches(0.1) + 1,
    fallDb: Math.min(20 * Math.log10(peak / rest), MAX_FALL_DB),
  };
}

function median(values: readonly number[]): number | undefined {
  return values.toSorted((one, other) => one - other)[values.length >> 1];
}
