import { gainToDb } from "./decibels.ts";

const SILENCE_DB = -120;

// A reader looks some ten times a second, so that what was read must not vanish between two looks.
const INPUT_FALL_DB_PER_SECOND = 120;
const REDUCTION_FALL_DB_PER_SECOND = 40;

/** What a compressor or limiter hears and what it takes away, for their displays. */
export class DynamicsMeter {
  inputDb = SILENCE_DB;
  /** Positive. */
  gainReductionDb = 0;
  readonly #sampleRate: number;

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
  }

  update(peak: number, reductionDb: number, frames: number): void {
    const seconds = frames / this.#sampleRate;
    const fallenInput = Math.max(SILENCE_DB, this.inputDb - INPUT_FALL_DB_PER_SECOND * seconds);
    const fallenReduction = Math.max(0, this.gainReductionDb - REDUCTION_FALL_DB_PER_SECOND * seconds);
    this.inputDb = Math.max(gainToDb(peak), fallenInput);
    this.gainReductionDb = Math.max(reductionDb, fallenReduction);
  }

  clear(): void {
    this.inputDb = SILENCE_DB;
    this.gainReductionDb = 0;
  }
}
