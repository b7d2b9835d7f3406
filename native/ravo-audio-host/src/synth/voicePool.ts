import { goesBefore, hasRoomFor, NoteOrder } from "../engine/track/noteOrder.ts";
import type { FindSample } from "./oscillator.ts";
import { SynthVoice } from "./voice.ts";

/** The voices that all synthesizer tracks of an engine share. */
export class SynthVoicePool {
  readonly sampleRate: number;
  readonly limit: number;
  /** How often voice stealing has ended a note early. */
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
   * Finds a voice for a new note. When as many sound as may, one is stolen. A stolen voice that hasn't sounded yet needs
   * no fade-out and is free at once. Undefined while all the others are still fading out, and where a muted track
   * would have to steal from one that is heard: the new note is then left out.
   */
  take(owner: SynthVoice["owner"]): SynthVoice | undefined {
    let free: SynthVoice | undefined;
    let oldest: SynthVoice | undefined;
    let sounding = 0;
    // Called for every note, perhaps a hundred times in one block, so it goes through the voices only once.
    for (const voice of this.#voices) {
      if (voice.isOver) free ??= voice;
      if (voice.isOver || voice.isCut) continue;
      sounding++;
      if (!oldest || goesBefore(voice, oldest)) oldest = voice;
    }
    if (oldest && sounding >= this.limit) {
      if (owner?.isUnheard && !oldest.owner?.isUnheard) return undefined;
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
