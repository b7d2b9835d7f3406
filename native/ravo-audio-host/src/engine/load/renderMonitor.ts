/** Hears from all parts of the engine while they render: what went wrong, and in some of the blocks how long it took. */
export class RenderMonitor {
  isMeasuring = false;
  /** Notes that found no voice. */
  rejectedNotes = 0;
  /** Blocks that were no sound and had to be silenced. */
  brokenBlocks = 0;
  readonly #now: (() => number) | undefined;

  /** The clock counts milliseconds. Without one, nothing is measured. */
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

/** How much a new measurement counts next to those before it. */
const SHARE = 0.2;

/** What something costs with each block, evened out over several. */
export class RenderCost {
  ms = 0;

  add(ms: number): void {
    this.ms += SHARE * (ms - this.ms);
  }
}
