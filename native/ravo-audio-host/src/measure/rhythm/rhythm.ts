/*
 * Turns sound into evidence of its onsets, attack and tempo. While measuring, each block goes both
 * to the onset strengths and to the attacks. Only on reading are the strengths searched for
 * onsets, whose times are handed to the attacks and whose number decides whether a tempo is
 * estimated.
 */
import type { SignalEvidence } from "@corvane/agent-contracts";
import type { Listener } from "../meter.ts";
import { rounded } from "../rounded.ts";
import { Attacks } from "./attacks.ts";
import { OnsetStrength } from "./onsetStrength.ts";
import { findOnsets } from "./onsets.ts";
import { estimateTempo } from "./tempo.ts";

/** An onset with this strength, in dB, counts as certain. */
const CERTAIN_STRENGTH = 12;

/** Measures onsets, attacks and tempo. */
export class Rhythm implements Listener {
  readonly #strength: OnsetStrength;
  readonly #attacks: Attacks;

  constructor(sampleRate: number) {
    this.#strength = new OnsetStrength(sampleRate);
    this.#attacks = new Attacks(sampleRate);
  }

  prepare(left: Float32Array, right: Float32Array, from: number, to: number): void {
    // Sound given here only sets the band levels that later steps are compared with, and its
    // strengths are dropped. A tone already under way so isn't counted as an onset.
    this.#strength.prepare(left, right, from, to);
  }

  measure(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.#strength.measure(left, right, from, to);
    this.#attacks.measure(left, right, from, to);
  }

  read(): Pick<SignalEvidence, "onsets" | "attack" | "transientToSustain" | "tempo"> {
    const { strengths, stepsPerSecond } = this.#strength;
    const onsets = findOnsets(strengths);
    // Each onset adds at most 1: a strength of 6 adds 0.5, one of 12 or more adds 1.
    const certainty = onsets.reduce((sum, step) => sum + Math.min(1, strengths[step] / CERTAIN_STRENGTH), 0);
    return {
      onsets: {
        label: "onset_density_estimate",
        count: onsets.length,
        density: {
          value: rounded((onsets.length * stepsPerSecond) / Math.max(1, strengths.length), 2),
          unit: "events_per_second",
          applicability: "transient",
          confidence: rounded(certainty / Math.max(1, onsets.length), 2),
        },
      },
      ...this.#attacks.read(onsets.map((step) => (1000 * step) / stepsPerSecond)),
      tempo: estimateTempo(strengths, stepsPerSecond, onsets.length),
    };
  }
}
