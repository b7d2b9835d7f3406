/** A card holds two buffers of this kind: one that plays, and one that waits. */
const CARD_BUFFERS = 2;

/** From one time that it takes sound to the next. */
const FADE = 0.9;

/** After a longer pause, the machine has slept, or the card is gone. */
const MAX_PAUSE_MS = 1000;

/** The card's clock may go slower than this one. */
const MIN_SPEED = 0.999;

/**
 * Tells from when a card asks for sound whether it has run out of it: it was given enough, but too late. No card says so
 * itself.
 */
export class CardSupply {
  readonly #bufferMs: number;
  #askedAtMs = Number.NEGATIVE_INFINITY;
  /** How much of its sound the card has played since it was full. */
  #playedMs = 0;
  #takenMs = 0;
  /** Some cards take more at once than was agreed, and hold as much more. */
  #mostTakenMs = 0;

  constructor(bufferMs: number) {
    this.#bufferMs = bufferMs;
  }

  /** To be called whenever the card asks for sound, with the length of what it asks for. */
  hasRunOut(nowMs: number, pieceMs: number): boolean {
    const pausedMs = nowMs - this.#askedAtMs;
    this.#askedAtMs = nowMs;
    // The pieces of one buffer come right after each other.
    if (pausedMs > pieceMs / 2) {
      this.#takenMs = 0;
      this.#mostTakenMs *= FADE;
    }
    this.#playedMs += MIN_SPEED * pausedMs;
    const hasRunOut = this.#playedMs > CARD_BUFFERS * Math.max(this.#bufferMs, this.#mostTakenMs);
    const isGap = hasRunOut && pausedMs < MAX_PAUSE_MS;
    if (hasRunOut) this.#playedMs = 0;
    this.#playedMs = Math.max(0, this.#playedMs - pieceMs);
    this.#takenMs += pieceMs;
    this.#mostTakenMs = Math.max(this.#mostTakenMs, this.#takenMs);
    return isGap;
  }
}
