import { clampNumber, INSTRUMENT_MACRO_FIELDS } from "@corvane/sound-catalog";
import { Gain } from "../dsp/gain.ts";
import { StateVariableFilter, warpedFrequency } from "../dsp/stateVariableFilter.ts";

/** At these values the knobs change nothing. */
const NEUTRAL = { levelDb: 0, tone: 0.5, attack: 0.5, release: 0.5, dynamics: 0.5 };
export type SamplerMacro = keyof typeof NEUTRAL;

/** The shortest and longest times of the Attack and Release knobs, as their labels show them. */
const SHORTEST_MS = 1;
const LONGEST_ATTACK_MS = 5_000;
const LONGEST_RELEASE_MS = 10_000;

/** The Tone knob raises or lowers what lies well above its frequency by up to this much. */
const TONE_RANGE_DB = 12;
const TONE_HZ = 1_500;
const TONE_DAMPING = Math.SQRT2;

export function isSamplerMacro(param: string): param is SamplerMacro {
  return Object.hasOwn(NEUTRAL, param);
}

/** Whether a knob shapes the sum of a track's voices, to which it glides, and not each new note. */
export const isOfSum = (param: string): boolean => param === "levelDb" || param === "tone";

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

  /** Applies tone and level to the sum of the track's voices. */
  process(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.#tone.process(left, right, from, to);
    this.#gain.process(left, right, from, to);
  }

  /** Clears the tone filter's memory. */
  clear(): void {
    this.#tone.clear();
  }

  /** A note's attack time. With the knob in its middle position, the sample keeps its own. */
  attackMs(ownMs: number): number {
    return turnedTime(this.#values.attack, ownMs, LONGEST_ATTACK_MS);
  }

  releaseMs(ownMs: number): number {
    return turnedTime(this.#values.release, ownMs, LONGEST_RELEASE_MS);
  }

  /**
   * The factor by which the Dynamics knob changes a note's loudness, given its velocity from 0 to 1. Loudness follows
   * the square of the velocity; with more dynamics it comes nearer to the velocity itself, with less to its fourth
   * power.
   */
  velocityGain(velocity: number): number {
    return velocity > 0 ? velocity ** (2 * (2 ** (1 - 2 * this.#values.dynamics) - 1)) : 0;
  }

  /** Aims the high shelf filter: frequencies well below its own stay as they are, those well above it get the gain. */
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
