import {
  framesAhead,
  noteMissing,
  RING_FRAMES,
  readFrames,
  readSound,
  type SoundRing,
  writeSound,
} from "../live/soundRing.ts";
import { SOUND_PRIORITY, setThreadPriority } from "../threads/threadPriority.ts";

// Runs where the sound card asks for sound, 128 frames at a time.

interface ProcessorPort {
  on(event: "message", listener: (input: SoundRing | null) => void): void;
  postMessage(started: InputStarted): void;
}

export interface ProcessorOptions {
  ring: SoundRing;
  isMuted: boolean;
}

export interface InputStarted {
  startFrame: number;
  channels: 1 | 2;
}

declare class AudioWorkletProcessor {
  readonly port: ProcessorPort;
}
declare function registerProcessor(name: string, processor: typeof CardProcessor): void;

class CardProcessor extends AudioWorkletProcessor {
  readonly #ring: SoundRing;
  readonly #isMuted: boolean;
  /** Where to write what comes in; null while nobody wants it. */
  #input: SoundRing | null = null;
  #hasStarted = false;

  constructor({ processorOptions }: { processorOptions: ProcessorOptions }) {
    super();
    this.#ring = processorOptions.ring;
    this.#isMuted = processorOptions.isMuted;
    this.port.on("message", (input) => {
      this.#input = input;
      this.#hasStarted = false;
    });
  }

  process([input]: Float32Array[][], [output]: Float32Array[][]): boolean {
    if (this.#input && input.length > 0) this.#record(this.#input, input);
    readSound(this.#ring, output[0], output[1]);
    if (this.#isMuted) for (const channel of output) channel.fill(0);
    return true;
  }

  #record(ring: SoundRing, [left, right = left]: Float32Array[]) {
    if (!this.#hasStarted) {
      this.#hasStarted = true;
      this.port.postMessage({ startFrame: readFrames(this.#ring), channels: right === left ? 1 : 2 });
    }
    if (framesAhead(ring) + left.length <= RING_FRAMES) writeSound(ring, left, right, left.length);
    else noteMissing(ring, left.length);
  }
}

setThreadPriority(SOUND_PRIORITY);
registerProcessor("card", CardProcessor);
