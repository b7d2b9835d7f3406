import type { TrackMixParams } from "@corvane/agent/audioEngine";
import { clampNumber } from "@corvane/sound-catalog";
import { fade } from "../../dsp/fade.ts";
import { Ramps } from "../../dsp/ramps.ts";
import type { StereoBlock } from "../stereoBlock.ts";

const LEFT = 0;
const RIGHT = 1;

/** Nothing that sounds changes faster: it would click. */
const SHORTEST_GLIDE_MS = 10;
const LONGEST_GLIDE_MS = 10_000;

/** 24 dB, as clips and samples may be raised by. */
const MAX_GAIN = 16;

/** A track's level and place, or the level of the whole. */
export class Fader {
  mix: TrackMixParams = { gain: 1, pan: 0, mute: false, solo: false };
  /** What is played is silent while another track has the solo. */
  #isOutsideSolo = false;
  // What automation has put in the place of the mixer's own values.
  #automatedGain: number | undefined;
  #automatedPan: number | undefined;
  readonly #framesPerMs: number;
  readonly #gains = new Ramps(2);
  /** Of what came in last. */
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

  set isOutsideSolo(isOutside: boolean) {
    if (isOutside === this.#isOutsideSolo) return;
    this.#isOutsideSolo = isOutside;
    this.#aim(0);
  }

  /** Without a value the mixer's own holds again. */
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
    const { mute, gain, pan } = this.mix;
    const level = mute || this.#isOutsideSolo ? 0 : (this.#automatedGain ?? gain);
    const place = this.#automatedPan ?? pan;
    this.#gains.aim(LEFT, level * panGain(-place));
    this.#gains.aim(RIGHT, level * panGain(place));
    const glideMs = clampNumber(rampMs, SHORTEST_GLIDE_MS, LONGEST_GLIDE_MS, SHORTEST_GLIDE_MS);
    // What nobody hears goes where it is wanted at once.
    this.#gains.start(this.isSilent ? 0 : glideMs * this.#framesPerMs);
  }
}

/** Both sides together keep their power wherever a sound stands; in the middle it stays as it is. */
function panGain(towards: number): number {
  return towards === 0 ? 1 : Math.SQRT2 * Math.sin(((towards + 1) * Math.PI) / 4);
}
