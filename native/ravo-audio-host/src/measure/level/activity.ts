import { AUDIO_EVIDENCE_THRESHOLDS } from "@corvane/agent-contracts";
import type { Listener } from "../meter.ts";

const { activityDbfs, tailWindowSeconds } = AUDIO_EVIDENCE_THRESHOLDS;
const ACTIVE_LEVEL = 10 ** (activityDbfs / 20);
/** The sound still counts as active for this long after it was last heard: every wave passes through zero. */
const HOLD_SECONDS = 0.05;

/** Measures for how much of the time there is sound: in the range, and in the last moment of all that is rendered. */
export class Activity implements Listener {
  readonly #sampleRate: number;
  readonly #holdFrames: number;
  readonly #lastMoment: Uint8Array;
  #framesHeard = 0;
  #framesHeld = 0;
  #rangeFrames = 0;
  #activeFrames = 0;

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
    this.#holdFrames = Math.round(HOLD_SECONDS * sampleRate);
    this.#lastMoment = new Uint8Array(Math.round(tailWindowSeconds * sampleRate));
  }

  measure(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.#activeFrames += this.#countActive(left, right, from, to);
    this.#rangeFrames += to - from;
  }

  follow(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.#countActive(left, right, from, to);
  }

  get activeRatio(): number {
    return this.#activeFrames / Math.max(1, this.#rangeFrames);
  }

  get tailRatio(): number {
    return this.#lastMoment.reduce((sum, isActive) => sum + isActive, 0) / Math.max(1, this.#tailFrames);
  }

  /** Whether anything was rendered after the range, silent or not. */
  get hasTail(): boolean {
    return this.#framesHeard > this.#rangeFrames;
  }

  get tailSeconds(): number {
    return this.#tailFrames / this.#sampleRate;
  }

  get #tailFrames(): number {
    return Math.min(this.#framesHeard, this.#lastMoment.length);
  }

  #countActive(left: Float32Array, right: Float32Array, from: number, to: number): number {
    const lastMoment = this.#lastMoment;
    let framesHeld = this.#framesHeld;
    let position = this.#framesHeard % lastMoment.length;
    let active = 0;
    for (let frame = from; frame < to; frame++) {
      if (Math.abs(left[frame]) >= ACTIVE_LEVEL || Math.abs(right[frame]) >= ACTIVE_LEVEL)
        framesHeld = this.#holdFrames;
      const isActive = framesHeld > 0 ? 1 : 0;
      framesHeld -= isActive;
      active += isActive;
      lastMoment[position] = isActive;
      if (++position === lastMoment.length) position = 0;
    }
    this.#framesHeld = framesHeld;
    this.#framesHeard += to - from;
    return active;
  }
}
