import type { SynthEnvelopeDiagnostics } from "@corvane/agent/audioEngine";
import { softStart } from "../dsp/softStart.ts";

type Stage = SynthEnvelopeDiagnostics["stage"];

/** The places of the envelope's settings in the list that it reads them from. Times are in milliseconds. */
interface EnvelopePlaces {
  delay?: number;
  attack: number;
  decay: number;
  sustain: number;
  release: number;
}

const SHORTEST_ATTACK_MS = 0.5;
/** A shorter decay or release would be heard as a click. A note that is cut fades out in this time. */
const SHORTEST_FALL_MS = 4.5;
/** A decay or release is a curve that is made of at least this many straight lines. */
const LINES = 16;

/** How curved a decay or release is: after half its time, an eighth of the way is left. */
const STEEPNESS = 4;
const STEEP_END = Math.exp(-STEEPNESS);

/**
 * A linear attack, then exponential falls that end on time. The settings are read while it runs, so a change is heard
 * in the stage that it belongs to.
 */
export class Envelope {
  stage: Stage = "idle";
  /** How far the current stage has come, from 0 to 1. */
  progress = 0;
  level = 0;
  #releasedFrom = 0;
  #isCut = false;
  readonly #settings: Float64Array;
  readonly #places: EnvelopePlaces;
  readonly #framesPerMs: number;

  constructor(settings: Float64Array, places: EnvelopePlaces, sampleRate: number) {
    this.#settings = settings;
    this.#places = places;
    this.#framesPerMs = sampleRate / 1000;
  }

  start() {
    this.level = 0;
    this.#isCut = false;
    this.#enter(this.#places.delay !== undefined && this.#settings[this.#places.delay] > 0 ? "delay" : "attack");
  }

  release() {
    if (this.stage === "release" || this.stage === "idle") return;
    this.#releasedFrom = this.level;
    this.#enter("release");
  }

  /** Fades out in the shortest time, even when a longer release has begun. */
  cut() {
    if (this.#isCut || this.stage === "idle") return;
    this.#isCut = true;
    this.#releasedFrom = this.level;
    this.#enter("release");
  }

  /** For how many frames the level may be treated as a straight line. */
  framesToCorner(): number {
    if (this.stage === "idle" || this.stage === "sustain") return Number.POSITIVE_INFINITY;
    const frames = this.#stageFrames();
    const left = Math.max(1, Math.round((1 - this.progress) * frames));
    return this.stage === "decay" || this.stage === "release" ? Math.min(left, Math.ceil(frames / LINES)) : left;
  }

  /** Moves on by at most `framesToCorner()` frames. */
  advance(frames: number) {
    if (this.stage === "idle") return;
    const stageFrames = this.stage === "sustain" ? 1 : this.#stageFrames();
    if (this.stage !== "sustain") {
      this.progress += frames / stageFrames;
      // With less than half a frame left, the stage is finished.
      if ((1 - this.progress) * stageFrames < 0.5) return this.#finishStage();
    }
    this.level = this.#levelWithin(stageFrames);
  }

  #finishStage() {
    switch (this.stage) {
      case "delay":
        return this.#enter("attack");
      case "attack":
        this.level = 1;
        return this.#enter("decay");
      case "decay":
        this.level = this.#settings[this.#places.sustain];
        return this.#enter("sustain");
      default:
        this.level = 0;
        return this.#enter("idle");
    }
  }

  #levelWithin(stageFrames: number): number {
    const sustain = this.#settings[this.#places.sustain];
    switch (this.stage) {
      case "attack":
        return this.progress;
      case "decay":
        return sustain + (1 - sustain) * this.#fall(stageFrames);
      case "sustain":
        return sustain;
      case "release":
        return this.#releasedFrom * this.#fall(stageFrames);
      default:
        return 0;
    }
  }

  #stageFrames(): number {
    const { delay = 0, attack, decay, release } = this.#places;
    switch (this.stage) {
      case "delay":
        // The delay may be turned down to 0 while it lasts, and no stage can have a length of 0.
        return Math.max(1, this.#framesPerMs * this.#settings[delay]);
      case "attack":
        return this.#framesPerMs * Math.max(SHORTEST_ATTACK_MS, this.#settings[attack]);
      case "decay":
        return this.#framesPerMs * Math.max(SHORTEST_FALL_MS, this.#settings[decay]);
      default:
        return (
          this.#framesPerMs * (this.#isCut ? SHORTEST_FALL_MS : Math.max(SHORTEST_FALL_MS, this.#settings[release]))
        );
    }
  }

  /** The curve of a decay or release, from 1 at the stage's beginning to 0 at its end. */
  #fall(stageFrames: number): number {
    const ms = stageFrames / this.#framesPerMs;
    return (Math.exp((-STEEPNESS * softStart(this.progress * ms)) / softStart(ms)) - STEEP_END) / (1 - STEEP_END);
  }

  #enter(stage: Stage) {
    this.stage = stage;
    this.progress = 0;
  }
}
