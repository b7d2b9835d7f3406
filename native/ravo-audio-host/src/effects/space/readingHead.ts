import { readBetween } from "./readBetween.ts";
import type { SoundRing } from "./soundRing.ts";

// How a delay in tape mode gets to another time: by running at most twice or half as fast, and slowing down gently at
// the end.
const MOST_SPEEDING = 1;
const MOST_SLOWING = 0.5;
const TAPE_SECONDS = 0.06;

/**
 * Reads a ring at some distance behind its newest frame. It gets to a new distance by a crossfade, or by running there
 * like a tape.
 */
export class ReadingHead {
  readonly #runUp: number;
  #distance = 0;
  #goal = 0;
  #runs = false;
  #fadeFrames = 0;
  /** How far the crossfade to the distance `#next` has come; 0 when there is none. */
  #faded = 0;
  #next = 0;

  constructor(sampleRate: number) {
    this.#runUp = 1 / (TAPE_SECONDS * sampleRate);
  }

  /** Changes to another distance, in whole frames. It does so at once when there are no frames for a fade. */
  moveTo(distance: number, runs: boolean, fadeFrames: number): void {
    this.#goal = distance;
    this.#runs = runs;
    this.#fadeFrames = fadeFrames;
    if (fadeFrames === 0) this.arrive();
  }

  /** Jumps to the new distance, for when nothing is heard. */
  arrive(): void {
    this.#distance = this.#goal;
    this.#faded = 0;
  }

  readsLike(other: ReadingHead): boolean {
    return this.#isStill && other.#isStill && this.#distance === other.#distance;
  }

  /** The distance, while it doesn't change; else undefined. */
  get restingDistance(): number | undefined {
    return this.#isStill ? this.#distance : undefined;
  }

  /** `count` must be less than the distance. */
  read(ring: SoundRing, left: Float32Array, right: Float32Array, count: number): void {
    if (this.#isStill) this.#readStill(ring, left, right, count);
    else if (this.#runs && this.#faded === 0) this.#readRunning(ring, left, right, count);
    else this.#readFading(ring, left, right, count);
  }

  get #isStill(): boolean {
    return this.#faded === 0 && this.#distance === this.#goal;
  }

  #readStill(
    { left: ringLeft, right: ringRight, mask, position }: SoundRing,
    left: Float32Array,
    right: Float32Array,
    count: number,
  ) {
    for (let index = 0, at = position - this.#distance; index < count; index++, at++) {
      left[index] = ringLeft[at & mask]!;
      right[index] = ringRight[at & mask]!;
    }
  }

  #readRunning(
    { left: ringLeft, right: ringRight, mask, position }: SoundRing,
    left: Float32Array,
    right: Float32Array,
    count: number,
  ) {
    let distance = this.#distance;
    for (let index = 0; index < count; index++) {
      const way = this.#goal - distance;
      if (way < 0.001 && way > -0.001) distance = this.#goal;
      else distance += Math.min(Math.max(way * this.#runUp, -MOST_SPEEDING), MOST_SLOWING);
      left[index] = readBetween(ringLeft, mask, position + index - distance);
      right[index] = readBetween(ringRight, mask, position + index - distance);
    }
    this.#distance = distance;
  }

  #readFading(
    { left: ringLeft, right: ringRight, mask, position }: SoundRing,
    left: Float32Array,
    right: Float32Array,
    count: number,
  ) {
    if (this.#faded === 0) this.#next = this.#goal;
    let faded = this.#faded;
    for (let index = 0; index < count; index++) {
      faded = Math.min(1, faded + 1 / this.#fadeFrames);
      const share = faded ** 2 * (3 - 2 * faded);
      const old = position + index - this.#distance;
      const next = position + index - this.#next;
      const oldLeft = readBetween(ringLeft, mask, old);
      const oldRight = readBetween(ringRight, mask, old);
      left[index] = oldLeft + share * (ringLeft[next & mask]! - oldLeft);
      right[index] = oldRight + share * (ringRight[next & mask]! - oldRight);
    }
    this.#faded = faded;
    if (faded === 1) {
      this.#distance = this.#next;
      this.#faded = 0;
    }
  }
}
