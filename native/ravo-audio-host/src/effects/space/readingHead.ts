import { readBetween } from "./readBetween.ts";
import type { SoundRing } from "./soundRing.ts";

// A tape that runs faster or slower: by an octave at most, and gently into its new place.
const MOST_SPEEDING = 1;
const MOST_SLOWING = 0.5;
const TAPE_SECONDS = 0.06;

/** Reads a ring some way behind its position. It gets to a new distance by fading over or by running there. */
export class ReadingHead {
  readonly #runUp: number;
  #distance = 0;
  #goal = 0;
  #runs = false;
  #fadeFrames = 0;
  /** How far the fade to `#next` has come; at 0 there is none. */
  #faded = 0;
  #next = 0;

  constructor(sampleRate: number) {
    this.#runUp = 1 / (TAPE_SECONDS * sampleRate);
  }

  /** Reads from so many whole frames back, at once when there are no frames to fade in. */
  moveTo(distance: number, runs: boolean, fadeFrames: number): void {
    this.#goal = distance;
    this.#runs = runs;
    this.#fadeFrames = fadeFrames;
    if (fadeFrames === 0) this.arrive();
  }

  /** Ends all movement, since nothing is heard of it. */
  arrive(): void {
    this.#distance = this.#goal;
    this.#faded = 0;
  }

  readsLike(other: ReadingHead): boolean {
    return this.#isStill && other.#isStill && this.#distance === other.#distance;
  }

  /** How far back it reads, while it stays there; else undefined. */
  get restingDistance(): number | undefined {
    return this.#isStill ? this.#distance : undefined;
  }

  /** Must be asked for fewer frames than the distance has. */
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
