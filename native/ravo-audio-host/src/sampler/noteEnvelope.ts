import { clampNumber } from "@corvane/sound-catalog";
import { SOFT_START_MS, softStart } from "../dsp/softStart.ts";

/** A fall to silence is an exponential curve over 60 dB, lowered as a whole so that it arrives at silence on time. */
const FALL_END = 0.001;
/** A shorter release would be heard as a click. */
const SHORTEST_RELEASE_MS = 3;
const MAX_STAGE_MS = 3_600_000;

/** The loudness of one note: a straight rise, and falls that are even in decibels and end on time. */
export class NoteEnvelope {
  readonly #framesPerMs: number;
  #stage: "attack" | "hold" | "decay" | "sustain" | "release" | "over" = "over";
  #framesLeft = 0;
  /** A fall begins softly. Once it has reached its full speed, it goes on for this many frames. */
  #steadyFrames = 0;
  #steadyFactor = 1;
  /** The level is `#base + #height`. With each frame the height is multiplied by `#factor`, and `#step` is added. */
  #base = 0;
  #height = 0;
  #factor = 1;
  #step = 0;
  /** Multiplies `#factor` with each frame while a fall begins. */
  #bend = 1;
  #holdFrames = 0;
  #decayFrames = 0;
  #sustain = 1;
  #releaseFrames = 0;

  constructor(sampleRate: number) {
    this.#framesPerMs = sampleRate / 1000;
  }

  get isOver(): boolean {
    return this.#stage === "over";
  }

  /** The envelope's delay isn't among the times: the voice waits for that long before it starts the sample. */
  start(attackMs: number, holdMs: number, decayMs: number, sustain: number, releaseMs: number): void {
    this.#holdFrames = this.#frames(holdMs);
    this.#decayFrames = this.#frames(decayMs);
    this.#sustain = clampNumber(sustain, 0, 1, 1);
    this.#releaseFrames = Math.max(this.#frames(releaseMs), this.#frames(SHORTEST_RELEASE_MS));
    this.#stage = "attack";
    this.#rise(this.#frames(attackMs));
  }

  release(): void {
    if (this.#stage === "release" || this.#stage === "over") return;
    this.#stage = "release";
    this.#fallTo(0, this.#releaseFrames);
  }

  /** Writes the levels of the next frames. */
  fill(levels: Float32Array, frames: number): void {
    for (let frame = 0; frame < frames; ) {
      while (this.#framesLeft === 0) this.#enterNextStage();
      const end = Math.min(frames, frame + this.#framesLeft);
      this.#framesLeft -= end - frame;
      let height = this.#height;
      let factor = this.#factor;
      if (this.#bend === 1 && this.#step === 0) {
        // Two levels at a time: otherwise each multiplication waits for the result of the one before.
        const factorOfTwo = factor * factor;
        let next = height * factor;
        for (; frame + 1 < end; frame += 2) {
          levels[frame] = this.#base + height;
          levels[frame + 1] = this.#base + next;
          height *= factorOfTwo;
          next *= factorOfTwo;
        }
      }
      for (; frame < end; frame++) {
        levels[frame] = this.#base + height;
        height = height * factor + this.#step;
        factor *= this.#bend;
      }
      this.#height = height;
      this.#factor = factor;
    }
  }

  #enterNextStage() {
    if (this.#steadyFrames > 0) return this.#keepFalling();
    switch (this.#stage) {
      case "attack":
        this.#stage = "hold";
        return this.#stayAt(1, this.#holdFrames);
      case "hold":
        this.#stage = "decay";
        return this.#fallTo(this.#sustain, this.#decayFrames);
      case "decay":
        this.#stage = this.#sustain > 0 ? "sustain" : "over";
        return this.#stayAt(this.#sustain, Number.POSITIVE_INFINITY);
      default:
        this.#stage = "over";
        return this.#stayAt(0, Number.POSITIVE_INFINITY);
    }
  }

  #stayAt(level: number, frames: number) {
    this.#go(level, 0, 0, frames);
  }

  #rise(frames: number) {
    this.#go(0, 0, 1 / frames, frames);
  }

  #fallTo(goal: number, frames: number) {
    const level = this.#base + this.#height;
    const isHeard = goal > FALL_END * level;
    const base = isHeard ? 0 : (goal - FALL_END * level) / (1 - FALL_END);
    const softFrames = Math.min(frames, Math.round(SOFT_START_MS * this.#framesPerMs));
    const logarithm =
      Math.log(isHeard ? goal / level : FALL_END) / (softStart(frames / this.#framesPerMs) * this.#framesPerMs);
    this.#go(base, level - base, 0, softFrames);
    this.#bend = Math.exp(logarithm / (SOFT_START_MS * this.#framesPerMs));
    this.#factor = Math.sqrt(this.#bend);
    this.#steadyFrames = frames - softFrames;
    this.#steadyFactor = Math.exp(logarithm);
  }

  #keepFalling() {
    this.#framesLeft = this.#steadyFrames;
    this.#steadyFrames = 0;
    this.#factor = this.#steadyFactor;
    this.#bend = 1;
  }

  #go(base: number, height: number, step: number, frames: number) {
    this.#base = base;
    this.#height = height;
    this.#step = step;
    this.#factor = 1;
    this.#bend = 1;
    this.#framesLeft = frames;
    this.#steadyFrames = 0;
  }

  #frames(ms: number): number {
    return Math.round(clampNumber(ms, 0, MAX_STAGE_MS, 0) * this.#framesPerMs);
  }
}
