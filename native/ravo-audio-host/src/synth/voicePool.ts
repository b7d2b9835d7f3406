import type { FindSample } from "./oscillator.ts";
import { SynthVoice } from "./voice.ts";

/** The voices that all synthesizer tracks of an engine share. */
export class SynthVoicePool {
  readonly sampleRate: number;
  readonly limit: number;
  /** How many notes had to end early for another one. */
  stolenCount = 0;
  /** Twice as many as may sound, since a stolen one needs a moment to fade out. */
  readonly #voices: readonly SynthVoice[];
  #order = 0;

  constructor(limit: number, sampleRate: number, findSample: FindSample) {
    this.limit = limit;
    this.sampleRate = sampleRate;
    this.#voices = Array.from({ length: 2 * limit }, () => new SynthVoice(sampleRate, findSample));
  }

  get soundingCount(): number {
    let count = 0;
    for (const voice of this.#voices) if (!voice.isOver && !voice.isCut) count++;
    return count;
  }

  /** A voice that is free; if need be the oldest released note ends for it, or the oldest of all. */
  take(): SynthVoice | undefined {
    if (this.soundingCount >= this.limit) this.#steal();
    const free = this.#voices.find((voice) => voice.isOver);
    if (free) free.order = ++this.#order;
    return free;
  }

  #steal() {
    let oldest: SynthVoice | undefined;
    for (const voice of this.#voices) {
      if (voice.isOver || voice.isCut) continue;
      const isBetter =
        !oldest || (voice.isReleased === oldest.isReleased ? voice.order < oldest.order : voice.isReleased);
      if (isBetter) oldest = voice;
    }
    if (!oldest) return;
    oldest.cut();
    this.stolenCount++;
  }
}
