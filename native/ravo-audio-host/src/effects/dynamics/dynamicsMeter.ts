import { gainToDb } from "./decibels.ts";

const SILENCE_DB = -120;

// Displays read the meter some ten times a second. The values fall slowly, so that no peak is missed between two
// readings.
const INPUT_FALL_DB_PER_SECOND = 120;
const REDUCTION_FALL_DB_PER_SECOND = 40;

/** The input level and the gain reduction that the displays of a compressor and a limiter show. */
export class DynamicsMeter {
  inputDb = SILENCE_DB;
  /** As a positive number. */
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
