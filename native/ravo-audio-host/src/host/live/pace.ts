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
 * Likewise, songs that need still more get twice as many, and as much sound ahead as that takes. Where dropouts have led
 * to a longer delay, it is used for even more.
 */
const CROWDED_BLOCKS = 8;
const CROWDED_SHARE = 0.4;
const UNCROWDED_SHARE = 0.25;
const ORDERS_AHEAD = 2;

/** The part of a head start that is used up with each frame. */
const HEAD_START_SHARE = 1 / 16;

/** How many blocks the engine renders in a row, and how far ahead, by what it has to do. */
export class Pace {
  #blocks = 1;
  #headStartFrames = 0;

  get isCrowded(): boolean {
    return this.#blocks === CROWDED_BLOCKS;
  }

  /** `share` is the share of the available time that rendering takes. */
  follow(share: number): void {
    const isCrowded = share > (this.#blocks === CROWDED_BLOCKS ? UNCROWDED_SHARE : CROWDED_SHARE);
    const isBusy = share > (this.#blocks > 1 ? REST_SHARE : BUSY_SHARE);
    this.#blocks = isCrowded ? CROWDED_BLOCKS : isBusy ? BUSY_BLOCKS : 1;
  }

  /** How much sound is to be ready, where `leadFrames` would do for a small song. */
  leadFrom(leadFrames: number): number {
    return this.#steadyLead(leadFrames) + Math.round(this.#headStartFrames);
  }

  /** How many blocks to render in a row when so many frames are missing. */
  blocksFor(missingFrames: number, leadFrames: number): number {
    if (missingFrames <= 0) return 0;
    if (this.#blocks === 1) return Math.min(Math.ceil(missingFrames / BLOCK_FRAMES), BUSY_BLOCKS);
    if (this.#blocks < CROWDED_BLOCKS) return this.#blocks;
    return Math.min(Math.floor(this.#steadyLead(leadFrames) / ORDERS_AHEAD / BLOCK_FRAMES), MAX_BLOCKS_AHEAD);
  }

  /**
   * Keeps so much more sound ahead for now, and then less and less: the first blocks of a song take the longest, until
   * its code has been compiled.
   */
  beginAhead(frames: number): void {
    this.#headStartFrames = Math.max(0, frames);
  }

  /** To be called for all that is rendered. */
  pass(frames: number): void {
    this.#headStartFrames = Math.max(0, this.#headStartFrames - frames * HEAD_START_SHARE);
  }

  #steadyLead(leadFrames: number): number {
    if (this.#blocks < CROWDED_BLOCKS) return leadFrames;
    return Math.max(leadFrames, ORDERS_AHEAD * CROWDED_BLOCKS * BLOCK_FRAMES);
  }
}
