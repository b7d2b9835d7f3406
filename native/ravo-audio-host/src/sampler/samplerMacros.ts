import { clampNumber, INSTRUMENT_MACRO_FIELDS } from "@corvane/sound-catalog";
import { Gain } from "../dsp/gain.ts";
import { StateVariableFilter, warpedFrequency } from "../dsp/stateVariableFilter.ts";

/** What the knobs do when they stand at their neutral values: nothing. */
const NEUTRAL = { levelDb: 0, tone: 0.5, attack: 0.5, release: 0.5, dynamics: 0.5 };
export type SamplerMacro = keyof typeof NEUTRAL;

/** The ends of the Attack and Release knobs, as their labels show them. */
const SHORTEST_MS = 1;
const LONGEST_ATTACK_MS = 5_000;
const LONGEST_RELEASE_MS = 10_000;

/** Turned all the way, Tone takes off or adds so much of what lies well above its frequency. */
const TONE_RANGE_DB = 12;
const TONE_HZ = 1_500;
const TONE_DAMPING = Math.SQRT2;

export function isSamplerMacro(param: string): param is SamplerMacro {
  return Object.hasOwn(NEUTRAL, param);
}

/** The five knobs of a sampler or drum track. Level and tone shape the sum of its voices, the others each new note. */
export class SamplerMacros {
  readonly #values = { ...NEUTRAL };
  readonly #sampleRate: number;
  readonly #gain = new Gain();
  readonly #tone = new StateVariableFilter();

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
  }

  set(macro: SamplerMacro, value: number, rampMs: number): void {
    const { min, max } = INSTRUMENT_MACRO_FIELDS[macro];
    const held = clampNumber(value, min, max, NEUTRAL[macro]);
    this.#values[macro] = held;
    const frames = Math.round((rampMs / 1000) * this.#sampleRate);
    if (macro === "levelDb") this.#gain.glideTo(10 ** (held / 20), frames);
    else if (macro === "tone") {
      this.#aimTone(10 ** ((TONE_RANGE_DB * (2 * held - 1)) / 20), frames);
    }
  }

  /** Shapes what the track's voices have added up to. */
  process(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.#tone.process(left, right, from, to);
    this.#gain.process(left, right, from, to);
  }

  /** Forgets what it has heard. */
  clear(): void {
    this.#tone.clear();
  }

  /** In the middle of its way the knob leaves a sample's own attack as it is. */
  attackMs(ownMs: number): number {
    return turnedTime(this.#values.attack, ownMs, LONGEST_ATTACK_MS);
  }

  releaseMs(ownMs: number): number {
    return turnedTime(this.#values.release, ownMs, LONGEST_RELEASE_MS);
  }

  /**
   * What a note's loudness changes by, given its velocity from 0 to 1. The loudness follows the velocity's square; with
   * more dynamics it comes nearer to the velocity itself, with less to its fourth power.
   */
  velocityGain(velocity: number): number {
    return velocity > 0 ? velocity ** (2 * (2 ** (1 - 2 * this.#values.dynamics) - 1)) : 0;
  }

  /** A shelf: all below the frequency stays, all above it gets the gain. */
  #aimTone(gain: number, frames: number) {
    if (gain === 1) return this.#tone.aimNeutral(frames);
    const warp = warpedFrequency(TONE_HZ, this.#sampleRate);
    this.#tone.aim(warp, TONE_DAMPING, gain, TONE_DAMPING * (Math.sqrt(gain) - gain), 1 - gain, frames);
  }
}

function turnedTime(knob: number, ownMs: number, longestMs: number): number {
  if (knob === 0.5) return ownMs;
  const own = Math.max(ownMs, SHORTEST_MS);
  return knob < 0.5
    ? SHORTEST_MS * (own / SHORTEST_MS) ** (2 * knob)
    : own * (Math.max(longestMs, own) / own) ** (2 * knob - 1);
}
