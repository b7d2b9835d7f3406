import { BLOCK_FRAMES } from "./parts.ts";
import { beatAt, isSameTempo, secondsAt, steadyTempo, type TempoMap, tempoAt } from "./tempoMap.ts";

/** A loop that takes less time would be a tone, and no region could fade out in it. */
const SHORTEST_LOOP_SECONDS = 0.02;

/** The project's position on the timeline, and its loop. */
export class Transport {
  isPlaying = false;
  /** The frame of the timeline that is played next. */
  frame = 0;
  tempo: TempoMap = steadyTempo(120);
  readonly #sampleRate: number;
  /** Null without a loop. */
  loopBeats: { start: number; end: number } | null = null;
  #loopStart = 0;
  #loopEnd = Number.POSITIVE_INFINITY;

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
  }

  get seconds(): number {
    return this.frame / this.#sampleRate;
  }

  get beats(): number {
    return beatAt(this.tempo, this.seconds);
  }

  get beatsPerSecond(): number {
    return tempoAt(this.tempo, this.seconds).beatsPerSecond;
  }

  /** Changes the tempo. The position stays at its beat, which its frame only tells roughly. */
  setTempo(tempo: TempoMap, beats = this.beats): void {
    if (isSameTempo(tempo, this.tempo)) return;
    const isBeforeLoopEnd = this.framesToJump < Number.POSITIVE_INFINITY;
    this.tempo = tempo;
    this.frame = this.frameAt(Math.max(0, beats));
    this.#layLoop();
    // At a faster tempo, the last frame of a loop may be rounded to the loop's end, from which playback would never
    // jump back.
    if (isBeforeLoopEnd) this.frame = Math.min(this.frame, this.#loopEnd - 1);
  }

  setLoop(beats: { start: number; end: number } | null): void {
    this.loopBeats = beats;
    this.#layLoop();
  }

  frameAt(beat: number): number {
    return Math.round(secondsAt(this.tempo, beat) * this.#sampleRate);
  }

  /** How many frames are left until the loop's end. A position behind the loop isn't drawn into it. */
  get framesToJump(): number {
    return this.frame < this.#loopEnd ? this.#loopEnd - this.frame : Number.POSITIVE_INFINITY;
  }

  /** The frame that is played so many frames after another. */
  frameAfter(frame: number, frames: number): number {
    const next = frame + frames;
    return frame < this.#loopEnd && next >= this.#loopEnd ? this.#loopStart + next - this.#loopEnd : next;
  }

  /** For how many whole blocks, up to `most`, it moves on without a jump and in the same tempo. */
  blocksToChange(most: number): number {
    const blocks = Math.min(most, Math.floor(this.framesToJump / BLOCK_FRAMES));
    const { beatsPerSecond } = this;
    for (let block = 1; block < blocks; block++) {
      const seconds = (this.frame + block * BLOCK_FRAMES) / this.#sampleRate;
      if (tempoAt(this.tempo, seconds).beatsPerSecond !== beatsPerSecond) return block;
    }
    return blocks;
  }

  /** Moves on. True when it has jumped back to the loop's start. */
  advance(frames: number): boolean {
    const isAtJump = frames === this.framesToJump;
    this.frame = isAtJump ? this.#loopStart : this.frame + frames;
    return isAtJump;
  }

  #layLoop() {
    const { start, end } = this.loopBeats ?? { start: 0, end: 0 };
    this.#loopStart = this.frameAt(start);
    this.#loopEnd = this.frameAt(end);
    if (this.#loopEnd - this.#loopStart < SHORTEST_LOOP_SECONDS * this.#sampleRate) {
      this.#loopEnd = Number.POSITIVE_INFINITY;
    }
  }
}
