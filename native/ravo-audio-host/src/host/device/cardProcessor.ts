import {
  framesAhead,
  noteCardGap,
  noteLacking,
  noteMissing,
  RING_FRAMES,
  readFrames,
  readSound,
  type SoundRing,
  writeSound,
} from "../live/soundRing.ts";
import { CARD_PLACE, SOUND_PRIORITY, setRealTime, setThreadPriority } from "../threads/threadPriority.ts";
import { CardPauses } from "./cardPauses.ts";
import { CardRest } from "./cardRest.ts";
import { CardSupply } from "./cardSupply.ts";
import { takeOver } from "./sameSound.ts";

// Runs where the sound card asks for sound, 128 frames at a time.

interface ProcessorPort {
  on(event: "message", listener: (change: InputChange) => void): void;
  postMessage(started: InputStarted): void;
}

/** What is to become of the sound that comes in. */
export type InputChange =
  /** It goes there, or to nobody. */
  | { ring: SoundRing | null }
  /** So does what a newer stream of the same microphone gives at the node's other input. */
  | { newer: SoundRing | null }
  /** That one takes over, if it still gives the same. */
  | { shift: number };

export interface ProcessorOptions {
  ring: SoundRing;
  bufferFrames: number;
  isMuted: boolean;
}

export interface InputStarted {
  startFrame: number;
  channels: 1 | 2;
}

declare class AudioWorkletProcessor {
  readonly port: ProcessorPort;
}
declare const sampleRate: number;
declare function registerProcessor(name: string, processor: typeof CardProcessor): void;

/**
 * An input that was just opened falls silent a few times, until it has found out how late sound may come. After so many
 * frames it has.
 */
const SETTLING_FRAMES = 6144;

const bed = new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT));
const cardRest = new CardRest();
let isAsked = false;
let isRealTime = false;

class CardProcessor extends AudioWorkletProcessor {
  readonly #ring: SoundRing;
  readonly #bufferFrames: number;
  readonly #isMuted: boolean;
  /** Where to write what comes in; null while nobody wants it. */
  #input: SoundRing | null = null;
  /** At which of the node's inputs it comes in. */
  #place = 0;
  #settledFrames = 0;
  #newer: SoundRing | null = null;
  #newerSettledFrames = 0;
  #hasStarted = false;
  #pauses = new CardPauses();
  readonly #supply: CardSupply;
  /** Of the buffer that the card fills. */
  #givenFrames = 0;
  /** Nobody hears a gap in silence. */
  #isSounding = false;

  constructor({ processorOptions }: { processorOptions: ProcessorOptions }) {
    super();
    this.#bufferFrames = processorOptions.bufferFrames;
    this.#supply = new CardSupply((1000 * this.#bufferFrames) / sampleRate);
    this.#ring = processorOptions.ring;
    this.#isMuted = processorOptions.isMuted;
    this.port.on("message", (change) => {
      if ("ring" in change) this.#begin(change.ring);
      else if ("newer" in change) this.#compare(change.newer);
      else this.#takeNewer(change.shift);
    });
  }

  process(inputs: Float32Array[][], [output]: Float32Array[][]): boolean {
    isAsked = true;
    cardRest.end();
    if (!isRealTime) {
      isRealTime = true;
      setRealTime(CARD_PLACE);
    }
    const input = inputs[this.#place];
    const newer = inputs[1 - this.#place];
    if (this.#newer && newer.length > 0) this.#keepNewer(this.#newer, newer);
    if (this.#input && input.length > 0) this.#record(this.#input, input);
    const [left, right] = output;
    const hasRunOut = this.#supply.hasRunOut(performance.now(), (1000 * left.length) / sampleRate);
    if (hasRunOut && this.#isSounding) noteCardGap(this.#ring);
    readSound(this.#ring, left, right);
    this.#isSounding = left.at(-1) !== 0 || right.at(-1) !== 0;
    this.#givenFrames += left.length;
    const isFull = this.#givenFrames >= this.#bufferFrames;
    if (isFull) this.#givenFrames = 0;
    const isSilent = !this.#isSounding && !this.#input;
    cardRest.silence = isSilent ? { ms: (1000 * this.#bufferFrames) / sampleRate, isFull } : null;
    if (this.#isMuted) for (const channel of output) channel.fill(0);
    return true;
  }

  #begin(ring: SoundRing | null) {
    this.#input = ring;
    this.#place = 0;
    this.#settledFrames = 0;
    this.#newer = null;
    this.#hasStarted = false;
    this.#pauses = new CardPauses();
  }

  #compare(newer: SoundRing | null) {
    this.#newer = newer;
    this.#newerSettledFrames = 0;
  }

  #takeNewer(shift: number) {
    if (!this.#input || !this.#newer || !takeOver(this.#input, this.#newer, shift)) return;
    this.#place = 1 - this.#place;
    this.#newer = null;
  }

  #keepNewer(ring: SoundRing, [left, right = left]: Float32Array[]) {
    this.#newerSettledFrames += left.length;
    if (this.#newerSettledFrames > SETTLING_FRAMES) writeSound(ring, left, right, left.length);
  }

  #record(ring: SoundRing, [left, right = left]: Float32Array[]) {
    const isTooLate = this.#pauses.isTooLate(performance.now(), (1000 * left.length) / sampleRate);
    if (this.#settledFrames < SETTLING_FRAMES) {
      this.#settledFrames += left.length;
      return;
    }
    if (isTooLate) noteLacking(ring, left.length);
    if (!this.#hasStarted) {
      this.#hasStarted = true;
      this.port.postMessage({ startFrame: readFrames(this.#ring), channels: right === left ? 1 : 2 });
    }
    if (framesAhead(ring) + left.length <= RING_FRAMES) writeSound(ring, left, right, left.length);
    else noteMissing(ring, left.length);
  }
}

setThreadPriority(SOUND_PRIORITY);
// The library takes this back before it first asks for sound. The first call takes longer than there is time then.
setRealTime(CARD_PLACE);
registerProcessor("card", CardProcessor);
rest();

/** Sleeps between two turns: the library polls for work in a busy loop, which would take a whole core. */
function rest() {
  if (!isAsked) Atomics.wait(bed, 0, 0, cardRest.nextMs());
  isAsked = false;
  setImmediate(rest);
}
