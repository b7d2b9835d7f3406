import { MAX_BLOCKS_AHEAD } from "../../engine/blocksAhead.ts";
import { BLOCK_FRAMES } from "../../engine/parts.ts";

/**
 * Several blocks in a row take much less, but what is played by hand is heard up to three blocks later then. So it is
 * done only in songs that need more than the first part of a core, until they need less than the second.
 */
const BUSY_BLOCKS = 4;
const BUSY_SHARE = 0.15;
const REST_SHARE = 0.05;

/**
 * Songs that need still more get twice as many, and as much sound ahead as that takes. Where dropouts have led to a
 * longer delay, it is used for even more.
 */
const CROWDED_BLOCKS = 8;
const CROWDED_SHARE = 0.4;
const CROWDED_TRACKS = 64;
const ORDERS_AHEAD = 2;
/** The least sound that is to be ready in such songs. */
export const CROWDED_LEAD_FRAMES = ORDERS_AHEAD * CROWDED_BLOCKS * BLOCK_FRAMES;

/** How many blocks the engine renders in a row, and how far ahead, by what it has to do. */
export class Pace {
  #blocks = 1;
  #isLarge = false;
  /** How many tracks the song has. Large ones are known before they have been played. */
  trackCount = 0;

  /** True for a song that is crowded before it is played, too. */
  get isLarge(): boolean {
    return this.#isLarge;
  }

  get isCrowded(): boolean {
    return this.#blocks === CROWDED_BLOCKS;
  }

  /**
   * `share` is the share of the available time that rendering takes. While a song plays, it isn't given less sound ahead
   * again: it would fall behind the metronome.
   */
  follow(share: number, isPlaying: boolean): void {
    this.#isLarge = this.trackCount >= CROWDED_TRACKS || (this.isLarge && isPlaying);
    const isCrowded = share > CROWDED_SHARE || this.isLarge || (this.isCrowded && isPlaying);
    const isBusy = share > (this.#blocks > 1 ? REST_SHARE : BUSY_SHARE);
    this.#blocks = isCrowded ? CROWDED_BLOCKS : isBusy ? BUSY_BLOCKS : 1;
  }

  /** How many blocks to render in a row when so many frames are missing of those that are to be ready. */
  blocksFor(missingFrames: number, leadFrames: number): number {
    if (missingFrames <= 0) return 0;
    if (this.#blocks === 1) return Math.min(Math.ceil(missingFrames / BLOCK_FRAMES), BUSY_BLOCKS);
    if (this.#blocks < CROWDED_BLOCKS) return this.#blocks;
    return Math.min(Math.floor(leadFrames / ORDERS_AHEAD / BLOCK_FRAMES), MAX_BLOCKS_AHEAD);
  }
}
