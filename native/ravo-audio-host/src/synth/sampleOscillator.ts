import { newCoreFloats } from "../dsp/core.ts";
import { SampleReader } from "../dsp/sampleReader.ts";
import type { SampleBuffer } from "../engine/parts.ts";
import * as stretch from "./stretch.ts";

const middle = stretch.middle;
const side = stretch.side;

const left = newCoreFloats(stretch.STRETCH_FRAMES);
const right = newCoreFloats(stretch.STRETCH_FRAMES);

/** The places of the recording's settings in the list that they are read from. Times are in milliseconds. */
interface SamplePlaces {
  end: number;
  fadeIn: number;
  fadeOut: number;
  endsWithNote: number;
}

/** Even without a fade-out, a recording fades out over this time, so that it doesn't end in a click. */
const SHORTEST_FADE_OUT_MS = 1;
/** A gliding pitch moves in steps of this many frames, too small to be heard as steps. */
const STAIR_FRAMES = 16;

/** Plays a part of a recording once, without a loop. */
export class SampleOscillator {
  // The settings for the end of the next stretch: the speed relative to that of the recording, and the level.
  speed = 1;
  level = 0;

  readonly #settings: Float64Array;
  readonly #places: SamplePlaces;
  readonly #sampleRate: number;
  readonly #reader = new SampleReader();
  #buffer: SampleBuffer | undefined;
  /** The current values: how many frames the recording moves on by with each frame of the output, and the level. */
  #step = 1;
  #level = 0;
  #isReleased = false;
  #framesPlayed = 0;
  #framesSinceRelease = 0;

  constructor(settings: Float64Array, places: SamplePlaces, sampleRate: number) {
    this.#settings = settings;
    this.#places = places;
    this.#sampleRate = sampleRate;
  }

  /** Starts at the current speed and level, without a glide. */
  start(buffer: SampleBuffer | undefined, startMs: number) {
    this.#buffer = buffer;
    this.#isReleased = false;
    this.#framesPlayed = 0;
    this.#framesSinceRelease = 0;
    if (!buffer) return;
    this.#step = this.#stepOf(buffer);
    this.#reader.open(buffer, (startMs / 1000) * buffer.sampleRate, this.#step);
    this.#level = this.level * this.#fade(buffer, 0);
  }

  release() {
    this.#isReleased = true;
  }

  /** True at the end of the recording, or when there is none. */
  get isDone(): boolean {
    return this.#buffer === undefined || this.#reader.position >= this.#endFrame(this.#buffer);
  }

  /** Adds its sound to the stretch that is being rendered. */
  add(frames: number) {
    const buffer = this.#buffer;
    if (!buffer || this.isDone) return;
    this.#framesPlayed += frames;
    if (this.#isReleased) this.#framesSinceRelease += frames;
    const levelChange = (this.level * this.#fade(buffer, frames) - this.#level) / frames;
    this.#read(this.#stepOf(buffer), frames);
    let level = this.#level;
    for (let frame = 0; frame < frames; frame++) {
      level += levelChange;
      middle[frame] += (level / 2) * (left[frame] + right[frame]);
      side[frame] += (level / 2) * (left[frame] - right[frame]);
    }
    this.#level = level;
  }

  #read(step: number, frames: number) {
    const climb = (step - this.#step) / frames;
    const stair = climb === 0 ? frames : STAIR_FRAMES;
    for (let from = 0; from < frames; from += stair) {
      const to = Math.min(from + stair, frames);
      this.#reader.setStep(this.#step + (climb * (from + to)) / 2);
      this.#reader.read(left, right, from, to);
    }
    this.#step = step;
  }

  #stepOf(buffer: SampleBuffer): number {
    return (this.speed * buffer.sampleRate) / this.#sampleRate;
  }

  /** The gain of the fade-in and fade-out after so many more frames. */
  #fade(buffer: SampleBuffer, frames: number): number {
    const framesLeft = (this.#endFrame(buffer) - this.#reader.position) / this.#stepOf(buffer) - frames;
    const framesPerMs = this.#sampleRate / 1000;
    const { fadeIn, fadeOut, endsWithNote } = this.#places;
    const fadeInFrames = framesPerMs * this.#settings[fadeIn];
    const fadeOutFrames = framesPerMs * Math.max(SHORTEST_FADE_OUT_MS, this.#settings[fadeOut]);
    const rising = this.#framesPlayed < fadeInFrames ? this.#framesPlayed / fadeInFrames : 1;
    const sinceRelease = this.#settings[endsWithNote] ? this.#framesSinceRelease : 0;
    return rising * Math.max(0, Math.min(1, framesLeft / fadeOutFrames, 1 - sinceRelease / fadeOutFrames));
  }

  #endFrame(buffer: SampleBuffer): number {
    return Math.min(buffer.frameCount, (this.#settings[this.#places.end] / 1000) * buffer.sampleRate);
  }
}
