/**
 * Collects what the engine's parts report while they render: faults, and in some of the blocks the time that they took.
 */
export class RenderMonitor {
  isMeasuring = false;
  /** Notes that found no voice. */
  rejectedNotes = 0;
  /** Blocks that held samples which weren't numbers, and had to be silenced. */
  brokenBlocks = 0;
  readonly #now: (() => number) | undefined;

  /** `now` is a clock in milliseconds. Without it, no times are measured. */
  constructor(now?: () => number) {
    this.#now = now;
  }

  get hasClock(): boolean {
    return this.#now !== undefined;
  }

  now(): number {
    return this.#now?.() ?? 0;
  }
}

/** The weight of a new measurement in the mean. */
const SHARE = 0.2;

/** The mean time that a part takes for each block. */
export class RenderCost {
  ms = 0;

  add(ms: number): void {
    this.ms += SHARE * (ms - this.ms);
  }
}
