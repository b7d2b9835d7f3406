/** How long the card's thread sleeps between its turns: much shorter than 128 frames last, after which the card asks again. */
const REST_MS = 0.3;
/** In silence it may answer a little later: a card that has asked still has a whole buffer. */
const SILENT_BUFFERS = 0.25;
const MOST_BUFFERS = 0.9;
const LONGER = 0.05;
const SHORTER = 0.1;

/** A silent buffer, and whether the card has got all of it. */
interface SilentBuffer {
  readonly ms: number;
  readonly isFull: boolean;
}

/** Finds out how long to sleep until the card asks for sound again. In silence, nobody is to pay for looking too often. */
export class CardRest {
  /** Null while something sounds. */
  silence: SilentBuffer | null = null;
  /** The first sleep after a whole buffer, as a part of its length: it gets as close as possible to the next question. */
  #buffers = SILENT_BUFFERS;
  #sleeps = 0;

  /** The length of the next sleep. */
  nextMs(): number {
    if (!this.silence) return REST_MS;
    const { ms, isFull } = this.silence;
    this.#sleeps++;
    // Most cards ask for the rest of a buffer at once, and would get it too slowly if each piece came later.
    if (this.#sleeps === 1) return isFull ? this.#buffers * ms : REST_MS;
    if (this.#sleeps === 2 && isFull) this.#buffers = Math.min(this.#buffers + LONGER, MOST_BUFFERS);
    return SILENT_BUFFERS * ms;
  }

  /** To be called when the card asks. */
  end(): void {
    // It may have waited already.
    if (this.#sleeps === 1 && this.silence?.isFull) this.#buffers = Math.max(this.#buffers - SHORTER, SILENT_BUFFERS);
    this.#sleeps = 0;
  }
}
