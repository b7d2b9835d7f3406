import { AUDIO_EVIDENCE_PITCH_CLASSES, type AudioEvidenceKey } from "@corvane/agent-contracts";
import { rounded } from "../rounded.ts";
import type { SpectralPeak } from "./spectralPeaks.ts";

/** How often each semitone above the tonic is heard in music of a major or minor key. */
const PROFILES = {
  major: [0.238, 0.006, 0.111, 0.006, 0.137, 0.094, 0.016, 0.214, 0.009, 0.08, 0.008, 0.081],
  minor: [0.22, 0.006, 0.104, 0.123, 0.019, 0.103, 0.012, 0.214, 0.062, 0.022, 0.061, 0.052],
};
const A_HZ = 440;
const A = AUDIO_EVIDENCE_PITCH_CLASSES.indexOf("A");

/** With a smaller part of the energy in steady tones, the sound is mostly drums or noise and has no key. */
const MIN_TONAL_PART = 0.1;
const MIN_MATCH = 0.7;
/** A key whose match is better than the second best by this much is certain. */
const CLEAR_LEAD = 0.3;
const MIN_CONFIDENCE = 0.2;

/** Adds up which notes are heard, and finds the key that they fit best. */
export class KeyFinder {
  readonly #notes = AUDIO_EVIDENCE_PITCH_CLASSES.map(() => 0);
  #tonalEnergy = 0;
  #energy = 0;

  add(peaks: readonly SpectralPeak[], energy: number): void {
    for (const peak of peaks) {
      const note = A + Math.round(12 * Math.log2(peak.hz / A_HZ));
      this.#notes[((note % 12) + 12) % 12] += Math.sqrt(peak.energy);
      this.#tonalEnergy += peak.energy;
    }
    this.#energy += energy;
  }

  read(): AudioEvidenceKey {
    const keys = AUDIO_EVIDENCE_PITCH_CLASSES.flatMap((tonic, index) => {
      const fromTonic = [...this.#notes.slice(index), ...this.#notes.slice(0, index)];
      return (["major", "minor"] as const).map((mode) => ({ tonic, mode, match: likeness(fromTonic, PROFILES[mode]) }));
    });
    const [best, second] = keys.sort((one, other) => other.match - one.match);
    const confidence = best.match * Math.min(1, (best.match - second.match) / CLEAR_LEAD);
    const isTonal = this.#tonalEnergy > MIN_TONAL_PART * this.#energy;
    if (!isTonal || best.match < MIN_MATCH || confidence < MIN_CONFIDENCE) {
      return { label: "key_estimate", status: "no_clear_key" };
    }
    const { tonic, mode } = best;
    return { label: "key_estimate", status: "detected", tonic, mode, confidence: rounded(confidence, 2) };
  }
}

/** The correlation of two lists: 1 where one rises and falls with the other. */
function likeness(one: readonly number[], other: readonly number[]): number {
  const a = fromMean(one);
  const b = fromMean(other);
  return product(a, b) / Math.sqrt(product(a, a) * product(b, b));
}

function fromMean(values: readonly number[]): number[] {
  const mean = values.reduce((sum, value) => sum + value, 0) / values.length;
  return values.map((value) => value - mean);
}

function product(one: readonly number[], other: readonly number[]): number {
  return one.reduce((sum, value, index) => sum + value * other[index], 0);
}
