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

// Runs where the sound card asks for sound, 128 frames at a time.

interface ProcessorPort {
  on(event: "message", listener: (input: SoundRing | null) => void): void;
  postMessage(started: InputStarted): void;
}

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
  #settledFrames = 0;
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
    this.port.on("message", (input) => {
      this.#input = input;
      this.#settledFrames = 0;
      this.#hasStarted = false;
      this.#pauses = new CardPauses();
    });
  }

  process([input]: Float32Array[][], [output]: Float32Array[][]): boolean {
    isAsked = true;
    cardRest.end();
    if (!isRealTime) {
      isRealTime = true;
      setRealTime(CARD_PLACE);
    }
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
