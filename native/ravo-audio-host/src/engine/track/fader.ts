import type { TrackMixParams } from "@corvane/agent/audioEngine";
import { clampNumber } from "@corvane/sound-catalog";
import { fade } from "../../dsp/fade.ts";
import { Ramps } from "../../dsp/ramps.ts";
import type { StereoBlock } from "../stereoBlock.ts";

const LEFT = 0;
const RIGHT = 1;

/** A level that changes faster than this during a sound causes a click. */
export const SHORTEST_GLIDE_MS = 10;
const LONGEST_GLIDE_MS = 10_000;

/** 24 dB, as clips and samples may be raised by. */
const MAX_GAIN = 16;

/** The level and panning of a track, or of the master. */
export class Fader {
  mix: TrackMixParams = { gain: 1, pan: 0, mute: false, solo: false };
  /** True while another track has the solo, which silences this one. */
  #isOutsideSolo = false;
  // The values that automation has put in place of the mixer's own.
  #automatedGain: number | undefined;
  #automatedPan: number | undefined;
  readonly #framesPerMs: number;
  readonly #gains = new Ramps(2);
  /** Whether the latest input was silent. */
  isSilent = true;

  constructor(sampleRate: number) {
    this.#framesPerMs = sampleRate / 1000;
    this.#aim(0);
  }

  set(mix: Partial<TrackMixParams>, rampMs: number): void {
    const { gain, pan, mute, solo } = { ...this.mix, ...mix };
    this.mix = {
      gain: clampNumber(gain, 0, MAX_GAIN, this.mix.gain),
      pan: clampNumber(pan, -1, 1, this.mix.pan),
      mute: mute === true,
      solo: solo === true,
    };
    this.#aim(rampMs);
  }

  /** Whether it lets nothing through, whatever its level. */
  get isShut(): boolean {
    return this.mix.mute || this.#isOutsideSolo;
  }

  set isOutsideSolo(isOutside: boolean) {
    if (isOutside === this.#isOutsideSolo) return;
    this.#isOutsideSolo = isOutside;
    this.#aim(0);
  }

  /** Without a value, the mixer's own counts again. */
  automateGain(gain: number | undefined): void {
    this.#automatedGain = gain;
    this.#aim(0);
  }

  automatePan(pan: number | undefined): void {
    this.#automatedPan = pan;
    this.#aim(0);
  }

  process({ left, right }: StereoBlock, from: number, to: number): void {
    const gains = this.#gains;
    let loudest = 0;
    for (let start = from; start < to; ) {
      const end = gains.corner(start, to);
      const { now, step } = gains;
      const peak = fade(left, right, start, end, now[LEFT], step[LEFT], now[RIGHT], step[RIGHT]);
      loudest = Math.max(loudest, peak);
      gains.advance(end - start);
      start = end;
    }
    this.isSilent = loudest === 0;
  }

  #aim(rampMs: number) {
    const { gain, pan } = this.mix;
    const level = this.isShut ? 0 : (this.#automatedGain ?? gain);
    const place = this.#automatedPan ?? pan;
    this.#gains.aim(LEFT, level * panGain(-place));
    this.#gains.aim(RIGHT, level * panGain(place));
    const glideMs = clampNumber(rampMs, SHORTEST_GLIDE_MS, LONGEST_GLIDE_MS, SHORTEST_GLIDE_MS);
    // While nothing is heard, a new level holds at once, without a glide.
    this.#gains.start(this.isSilent ? 0 : glideMs * this.#framesPerMs);
  }
}

/** Pans at constant power. In the middle, a sound keeps its level. */
function panGain(towards: number): number {
  return towards === 0 ? 1 : Math.SQRT2 * Math.sin(((towards + 1) * Math.PI) / 4);
}
