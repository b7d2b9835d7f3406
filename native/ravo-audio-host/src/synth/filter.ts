import { core, newCoreDoubles } from "../dsp/core.ts";
import * as stretch from "./stretch.ts";

const middle = stretch.middle;
const side = stretch.side;

/** The highest cutoff, as a part of the sample rate: above it there is no room for the resonance. */
const MAX_CUTOFF = 0.45;
const INAUDIBLE = 1e-5;

/** What the WebAssembly core's loop reads: the coefficients to start from and to arrive at, then the filter's state. */
const numbers = newCoreDoubles(16);

/**
 * A filter of 12 dB per octave that gives its low, band and high outputs at once.
 *
 * Every frame turns its state and shrinks it. A mix of two such turns doesn't let it grow either, so the settings may
 * move in straight lines and as fast as they like.
 */
export class Filter {
  // The settings for the end of the next stretch. Cutoff and resonance are the logarithms to base 2 of hertz and of Q.
  cutoff = 0;
  resonance = 0;
  /** The levels of the unfiltered input, of the band around the cutoff and of what lies below it. */
  input = 1;
  band = 0;
  low = 0;

  readonly #sampleRate: number;
  #cutoffBefore = 0;
  #resonanceBefore = 0;
  #damping = 1;
  /** The coefficients `turn`, `coupling` and `shrinking`, then the levels of input, band and low output. */
  readonly #from = new Float64Array(6);
  readonly #to = new Float64Array(6);
  /** The band and low output of the mid signal, then those of the side signal. */
  readonly #state = new Float64Array(4);

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
  }

  /** Starts with the current settings, without a glide. */
  start() {
    this.#aim();
    this.#from.set(this.#to);
    this.#state.fill(0);
  }

  /** True when the input passes unchanged. */
  get isOff(): boolean {
    return this.input === 1 && this.band === 0 && this.low === 0;
  }

  /** True while it would still give sound if its input were silent. */
  get isRinging(): boolean {
    const state = this.#state;
    return Math.abs(state[0]) + Math.abs(state[1]) + Math.abs(state[2]) + Math.abs(state[3]) > INAUDIBLE;
  }

  process(frames: number) {
    this.#aim();
    const from = this.#from;
    const to = this.#to;
    const wasOff = from[3] === 1 && from[4] === 0 && from[5] === 0;
    if (wasOff && this.isOff) this.#state.fill(0);
    else this.#run(frames);
    from.set(to);
  }

  #aim() {
    const to = this.#to;
    if (this.cutoff !== this.#cutoffBefore || this.resonance !== this.#resonanceBefore) {
      this.#cutoffBefore = this.cutoff;
      this.#resonanceBefore = this.resonance;
      this.#damping = 2 ** -this.resonance;
      const tangent = Math.tan(Math.PI * Math.min(2 ** this.cutoff / this.#sampleRate, MAX_CUTOFF));
      const share = 2 / (1 + tangent * (tangent + this.#damping));
      to[0] = share - 1;
      to[1] = share * tangent;
      to[2] = share * tangent * tangent;
    }
    to[3] = this.input;
    to[4] = 0.5 * this.#damping * this.band;
    to[5] = 0.5 * this.low;
  }

  #run(frames: number) {
    const from = this.#from;
    const to = this.#to;
    const state = this.#state;
    if (core) {
      for (let index = 0; index < 6; index++) {
        numbers[index] = from[index];
        numbers[6 + index] = to[index];
      }
      // The core keeps the values of the mid and the side signal next to one another.
      numbers[12] = state[0];
      numbers[13] = state[2];
      numbers[14] = state[1];
      numbers[15] = state[3];
      core.filterVoice(middle.byteOffset, side.byteOffset, frames, numbers.byteOffset);
      state[0] = numbers[12];
      state[1] = numbers[14];
      state[2] = numbers[13];
      state[3] = numbers[15];
      return;
    }
    let turn = from[0];
    let coupling = from[1];
    let shrinking = from[2];
    let input = from[3];
    let band = from[4];
    let low = from[5];
    const turnStep = (to[0] - turn) / frames;
    const couplingStep = (to[1] - coupling) / frames;
    const shrinkingStep = (to[2] - shrinking) / frames;
    const inputStep = (to[3] - input) / frames;
    const bandStep = (to[4] - band) / frames;
    const lowStep = (to[5] - low) / frames;
    let middleBand = state[0];
    let middleLow = state[1];
    let sideBand = state[2];
    let sideLow = state[3];
    const end = frames | 0;
    for (let frame = 0; frame < end; frame++) {
      turn += turnStep;
      coupling += couplingStep;
      shrinking += shrinkingStep;
      input += inputStep;
      band += bandStep;
      low += lowStep;

      const x = middle[frame];
      const xError = x - middleLow;
      const xBand = turn * middleBand + coupling * xError;
      const xLow = middleLow + coupling * middleBand + shrinking * xError;
      middle[frame] = input * x + band * (middleBand + xBand) + low * (middleLow + xLow);
      middleBand = xBand;
      middleLow = xLow;

      const y = side[frame];
      const yError = y - sideLow;
      const yBand = turn * sideBand + coupling * yError;
      const yLow = sideLow + coupling * sideBand + shrinking * yError;
      side[frame] = input * y + band * (sideBand + yBand) + low * (sideLow + yLow);
      sideBand = yBand;
      sideLow = yLow;
    }
    state[0] = middleBand;
    state[1] = middleLow;
    state[2] = sideBand;
    state[3] = sideLow;
  }
}
