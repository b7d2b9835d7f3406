/**
 * While a card asks for no sound, recorded input finds no room in its buffers: with short ones, a longer pause loses
 * some.
 */
const MAX_PAUSE_MS = 20;

/** From one buffer to the next. */
const FADE = 0.99;

/** Tells from when a card asks for sound whether it has paused for too long. */
export class CardPauses {
  #askedAtMs = 0;
  #askedMs = 0;
  /**
   * How much the card takes at once. It asks for nothing until that is played, so pauses of this length are normal. What a
   * late card has taken to catch up is forgotten again.
   */
  #bufferMs = 0;

  /** To be called whenever the card asks for sound, with the length of what it asks for. */
  isTooLate(nowMs: number, pieceMs: number): boolean {
    const pausedMs = nowMs - this.#askedAtMs;
    this.#askedAtMs = nowMs;
    // The pieces of one buffer come right after each other.
    if (pausedMs > pieceMs / 2) {
      this.#askedMs = 0;
      this.#bufferMs *= FADE;
    }
    const isTooLate = pausedMs > Math.max(MAX_PAUSE_MS, 2 * this.#bufferMs);
    this.#askedMs += pieceMs;
    this.#bufferMs = Math.max(this.#bufferMs, this.#askedMs);
    return isTooLate;
  }
}
