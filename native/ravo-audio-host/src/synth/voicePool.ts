import { hasRoomFor, NoteOrder } from "../engine/track/noteOrder.ts";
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
  readonly #order: NoteOrder;

  constructor(limit: number, sampleRate: number, findSample: FindSample, order = new NoteOrder()) {
    this.#order = order;
    this.limit = limit;
    this.sampleRate = sampleRate;
    this.#voices = Array.from({ length: 2 * limit }, () => new SynthVoice(sampleRate, findSample));
  }

  get soundingCount(): number {
    let count = 0;
    for (const voice of this.#voices) if (!voice.isOver && !voice.isCut) count++;
    return count;
  }

  hasRoomFor(count: number): boolean {
    return hasRoomFor(count, this.limit, this.#voices);
  }

  /**
   * A voice that is free; if need be the oldest released note ends for it, or the oldest of all. One of which nothing has
   * been heard has nothing to fade out, and is free at once. When all the others still fade out, the new note gives way
   * itself.
   */
  take(owner: SynthVoice["owner"]): SynthVoice | undefined {
    let free: SynthVoice | undefined;
    let oldest: SynthVoice | undefined;
    let sounding = 0;
    // Asked for with every note, perhaps a hundred times in one block: once round is enough.
    for (const voice of this.#voices) {
      if (voice.isOver) free ??= voice;
      if (voice.isOver || voice.isCut) continue;
      sounding++;
      if (!oldest || (voice.isReleased === oldest.isReleased ? voice.order < oldest.order : voice.isReleased))
        oldest = voice;
    }
    if (oldest && sounding >= this.limit) {
      this.stolenCount++;
      if (!oldest.hasSounded) {
        oldest.owner?.drop(oldest);
        free ??= oldest;
      } else if (free) oldest.cut();
    }
    if (!free) return undefined;
    free.order = this.#order.next();
    free.owner = owner;
    return free;
  }
}
