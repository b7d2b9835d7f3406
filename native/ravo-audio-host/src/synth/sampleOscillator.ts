import type { SampleBuffer } from "../engine/parts.ts";
import { Resampler } from "./resampler.ts";

/** Where the recording's settings lie in the list that they are read from; times in milliseconds. */
export interface SamplePlaces {
  end: number;
  fadeIn: number;
  fadeOut: number;
  endsWithNote: number;
}

/** A recording never breaks off faster. */
const SHORTEST_FADE_OUT_MS = 1;

/** Plays a part of a recording, once. */
export class SampleOscillator {
  // What it is to sound like when the next stretch ends: how much faster than it was recorded, and how loud.
  speed = 1;
  level = 0;

  readonly #settings: Float64Array;
  readonly #places: SamplePlaces;
  readonly #sampleRate: number;
  readonly #resampler = new Resampler();
  #buffer: SampleBuffer | undefined;
  #isReleased = false;
  #framesPlayed = 0;
  #framesSinceRelease = 0;

  constructor(settings: Float64Array, places: SamplePlaces, sampleRate: number) {
    this.#settings = settings;
    this.#places = places;
    this.#sampleRate = sampleRate;
  }

  /** Begins with speed and level as they are. */
  start(buffer: SampleBuffer | undefined, startMs: number) {
    this.#buffer = buffer;
    this.#isReleased = false;
    this.#framesPlayed = 0;
    this.#framesSinceRelease = 0;
    if (!buffer) return;
    this.#resampler.position = (startMs / 1000) * buffer.sampleRate;
    this.#aim(buffer, 0);
    this.#resampler.start();
  }

  release() {
    this.#isReleased = true;
  }

  /** True from the start when there is no recording. */
  get isDone(): boolean {
    return this.#buffer === undefined || this.#resampler.position >= this.#endFrame(this.#buffer);
  }

  /** Adds its sound to the stretch. */
  add(frames: number) {
    const buffer = this.#buffer;
    if (!buffer || this.isDone) return;
    this.#aim(buffer, frames);
    this.#resampler.add(buffer.channels, frames);
  }

  #aim(buffer: SampleBuffer, frames: number) {
    const resampler = this.#resampler;
    resampler.rate = (this.speed * buffer.sampleRate) / this.#sampleRate;
    this.#framesPlayed += frames;
    if (this.#isReleased) this.#framesSinceRelease += frames;
    resampler.level = this.level * this.#fade((this.#endFrame(buffer) - resampler.position) / resampler.rate - frames);
  }

  /** How much the fades leave of the level. */
  #fade(framesLeft: number): number {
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
