/*
 * Filters stereo sound with two state-variable sections in a row. Configuring turns cutoff,
 * quality and mode into coefficients for both, and processing runs the sound through them in
 * place.
 */
import { FILTER_Q_MAX, FILTER_Q_MIN } from "@corvane/sound-catalog";
import { StateVariableFilter, warpedFrequency } from "../../dsp/stateVariableFilter.ts";
import type { EffectCore } from "../effectCore.ts";
import type { DescriptorOf } from "../effectKind.ts";

// The two qualities that make a flat fourth-order response together; resonance sharpens the second.
const STEEP_FIRST_Q = 0.541196100146196;
const STEEP_SECOND_Q = 1.306562965606237;

export class FilterEffect implements EffectCore<DescriptorOf<"filter">> {
  readonly latencyFrames = 0;
  /**
   * Follows quality and cutoff, so it is right only after configure.
   */
  tailFrames = 0;
  readonly #sampleRate: number;
  readonly #first = new StateVariableFilter();
  readonly #second = new StateVariableFilter();

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
  }

  configure(descriptor: DescriptorOf<"filter">, frames: number): void {
    const { mode } = descriptor;
    // At 48 kHz the cutoff ends at 21600 Hz, short of half the rate.
    const hz = Math.min(Math.max(descriptor.frequencyHz, 20), 0.45 * this.#sampleRate);
    const q = Math.min(Math.max(descriptor.q, FILTER_Q_MIN), FILTER_Q_MAX);
    const warp = warpedFrequency(hz, this.#sampleRate);
    if (descriptor.slopeDbOct === 24) {
      aimMode(this.#first, mode, warp, STEEP_FIRST_Q, frames);
      // At q = 0.7071 the product with the root is 1, and the response is flat.
      aimMode(this.#second, mode, warp, STEEP_SECOND_Q * q * Math.SQRT2, frames);
    } else {
      aimMode(this.#first, mode, warp, q, frames);
      // Both sections run in every block, so the spare one has to let the sound pass.
      this.#second.aimNeutral(frames);
    }
    // The ringing falls by 8.7 dB in each of these times.
    const timeConstant = (2 * q) / (Math.PI * hz);
    // With a q of 4 at 1000 Hz and 48 kHz the time is 2.55 ms and the tail 1956 frames.
    this.tailFrames = Math.ceil(16 * timeConstant * this.#sampleRate);
  }

  process(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.#first.process(left, right, from, to);
    this.#second.process(left, right, from, to);
  }

  clear(): void {
    this.#first.clear();
    this.#second.clear();
  }
}

/**
 * The three weights mix input, band and low output: highpass is the input less the other two,
 * notch the input less the damped band.
 */
function aimMode(
  section: StateVariableFilter,
  mode: DescriptorOf<"filter">["mode"],
  warp: number,
  q: number,
  frames: number,
) {
  const damping = 1 / q;
  switch (mode) {
    case "lowpass":
      return section.aim(warp, damping, 0, 0, 1, frames);
    case "highpass":
      return section.aim(warp, damping, 1, -damping, -1, frames);
    case "bandpass":
      return section.aim(warp, damping, 0, damping, 0, frames);
    case "notch":
      return section.aim(warp, damping, 1, -damping, 0, frames);
  }
}
