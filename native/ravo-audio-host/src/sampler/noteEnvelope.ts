import { clampNumber } from "@corvane/sound-catalog";

/** What is left of a fall's way at its end, before that is taken off too: -60 dB. */
const FALL_END = 0.001;
/** A shorter one would be heard as a click. */
const SHORTEST_RELEASE_MS = 3;
const MAX_STAGE_MS = 3_600_000;

/** The loudness of one note: a straight rise, and falls that are fast at first but end on time. */
export class NoteEnvelope {
  readonly #framesPerMs: number;
  #stage: "attack" | "hold" | "decay" | "sustain" | "release" | "over" = "over";
  #framesLeft = 0;
  #level = 0;
  // They make each frame's level from the one before it.
  #factor = 1;
  #offset = 0;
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

  /** The delay is no part of it, since the sample waits for that as well. */
  start(attackMs: number, holdMs: number, decayMs: number, sustain: number, releaseMs: number): void {
    this.#holdFrames = this.#frames(holdMs);
    this.#decayFrames = this.#frames(decayMs);
    this.#sustain = clampNumber(sustain, 0, 1, 1);
    this.#releaseFrames = Math.max(this.#frames(releaseMs), this.#frames(SHORTEST_RELEASE_MS));
    this.#level = 0;
    this.#stage = "attack";
    this.#riseTo(1, this.#frames(attackMs));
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
      let level = this.#level;
      for (; frame < end; frame++) {
        levels[frame] = level;
        level = level * this.#factor + this.#offset;
      }
      this.#level = level;
    }
  }

  #enterNextStage() {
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
    this.#level = level;
    this.#factor = 1;
    this.#offset = 0;
    this.#framesLeft = frames;
  }

  #riseTo(goal: number, frames: number) {
    this.#factor = 1;
    this.#offset = (goal - this.#level) / frames;
    this.#framesLeft = frames;
  }

  #fallTo(goal: number, frames: number) {
    const limit = goal - ((this.#level - goal) * FALL_END) / (1 - FALL_END);
    this.#factor = FALL_END ** (1 / frames);
    this.#offset = limit * (1 - this.#factor);
    this.#framesLeft = frames;
  }

  #frames(ms: number): number {
    return Math.round(clampNumber(ms, 0, MAX_STAGE_MS, 0) * this.#framesPerMs);
  }
}
