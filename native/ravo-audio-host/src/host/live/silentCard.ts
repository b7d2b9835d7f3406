import { framesAhead, noteUnderrun, type SoundRing, skipSound } from "./soundRing.ts";

/** Takes the sound at its own pace, as a sound card would, where there is none. */
export class SilentCard {
  readonly #ring: SoundRing;
  readonly #framesPerMs: number;
  #lastTaken: number;

  constructor(ring: SoundRing, sampleRate: number, now: number) {
    this.#ring = ring;
    this.#framesPerMs = sampleRate / 1000;
    this.#lastTaken = now;
  }

  /** `now` is in milliseconds. */
  take(now: number): void {
    const due = Math.floor((now - this.#lastTaken) * this.#framesPerMs);
    const frames = Math.min(due, framesAhead(this.#ring));
    skipSound(this.#ring, frames);
    this.#lastTaken += frames / this.#framesPerMs;
    if (frames === due) return;
    noteUnderrun(this.#ring);
    // The time that was missed is over: a card doesn't play faster to make up for it.
    this.#lastTaken = now;
  }
}
