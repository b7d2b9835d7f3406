import type { CardRequest, OpenCard, SoundCards } from "../device/soundCards.ts";
import { framesAhead, readFrames, readSound, type SoundRing, writeSound } from "../live/soundRing.ts";

const RATE = 48_000;
const BLOCK_FRAMES = 128;

/** So much faster than it would sound is it played, for tests to be short. */
const SPEED = 4;

/** Sound cards that keep what they play. */
export class StandInCards implements SoundCards {
  /** Those that can be opened, the system's own first. */
  outputs: string[];
  readonly opened: string[] = [];
  /** Of the card that was opened last. */
  bufferFrames = 0;
  played: Float32Array[] = [];
  /** Cards that have been unplugged while they played. */
  isStuck = false;
  /** So many blocks are still to come in late, each after one of silence. */
  lateBlocks = 0;
  /** What is played comes in again, so many frames later: through loudspeaker, air and microphone. */
  readonly loopFrames: number;

  constructor(outputs: string[], { loopFrames = 0 } = {}) {
    this.outputs = outputs;
    this.loopFrames = loopFrames;
  }

  async list() {
    return this.outputs.map((id) => ({ id, kind: "output" as const }));
  }

  async open({ id = this.outputs[0], sampleRate = RATE, bufferFrames }: CardRequest, ring: SoundRing) {
    if (!this.outputs.includes(id)) throw new Error(`There is no "${id}".`);
    this.opened.push(id);
    this.bufferFrames = bufferFrames;
    this.isStuck = false;
    let input: SoundRing | null = null;
    let isOpen = true;
    let lastTaken = performance.now();
    const take = () => {
      if (!isOpen) return;
      const now = performance.now();
      const due = Math.min(now - lastTaken, 20) * SPEED * (sampleRate / 1000);
      if (due >= BLOCK_FRAMES) lastTaken = now;
      for (let taken = 0; taken + BLOCK_FRAMES <= due; taken += BLOCK_FRAMES) {
        if (this.isStuck || framesAhead(ring) < BLOCK_FRAMES) break;
        const [left, right] = [new Float32Array(BLOCK_FRAMES), new Float32Array(BLOCK_FRAMES)];
        readSound(ring, left, right);
        this.played.push(left);
        const heard = this.played.at(-1 - this.loopFrames / BLOCK_FRAMES) ?? new Float32Array(BLOCK_FRAMES);
        if (input && this.lateBlocks > 0) {
          this.lateBlocks--;
          const silence = new Float32Array(BLOCK_FRAMES);
          writeSound(input, silence, silence, BLOCK_FRAMES);
        }
        if (input) writeSound(input, heard, heard, BLOCK_FRAMES);
      }
      setImmediate(take);
    };
    take();
    const card: OpenCard = {
      sampleRate,
      channels: 2,
      latencySeconds: 0,
      async openInput(_id, inputRing) {
        input = inputRing;
        const latencySeconds = bufferFrames / sampleRate;
        return { channels: 1, latencySeconds, startFrame: readFrames(ring), close: () => (input = null) };
      },
      close: async () => {
        isOpen = false;
        if (this.isStuck) throw new Error("The card is gone.");
      },
    };
    return card;
  }
}
