/** With short buffers, sound that comes in finds no room when the card then asks for none for so long. */
const MAX_PAUSE_MS = 20;

/** Tells from when a card asks for sound whether it has paused for too long. */
export class CardPauses {
  #askedAtMs = 0;
  #askedMs = 0;
  /** What the card takes at once. Until all of that is played it asks for nothing: its pauses are as long. */
  #bufferMs = 0;

  /** For each piece that it asks for, with how long that sounds. */
  isTooLate(nowMs: number, pieceMs: number): boolean {
    const pausedMs = nowMs - this.#askedAtMs;
    this.#askedAtMs = nowMs;
    // The pieces of one buffer come right after each other.
    if (pausedMs > pieceMs / 2) this.#askedMs = 0;
    const isTooLate = pausedMs > Math.max(MAX_PAUSE_MS, 2 * this.#bufferMs);
    this.#askedMs += pieceMs;
    this.#bufferMs = Math.max(this.#bufferMs, this.#askedMs);
    return isTooLate;
  }
}
