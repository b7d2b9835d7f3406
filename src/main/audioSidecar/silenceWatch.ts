/** How many seconds a host that was asked something may be silent before it is asked whether it lives. */
const SILENT_TICKS = 10;
/** And how many more until it is given up. */
const PROBE_TICKS = 5;

interface SilenceWatchOptions {
  /** Asks for any word at all. A host that renders for minutes has nothing to say by itself. */
  probe: () => void;
  onHung: () => void;
}

/**
 * Finds out that the host hangs, which its process doesn't show. The seconds are counted by a timer, since the clock goes
 * on while the machine sleeps.
 */
export class SilenceWatch {
  readonly #options: SilenceWatchOptions;
  #timer: NodeJS.Timeout | undefined;
  #ticks = 0;

  constructor(options: SilenceWatchOptions) {
    this.#options = options;
  }

  expectWords(): void {
    if (this.#timer) return;
    this.#ticks = 0;
    this.#timer = setInterval(() => this.#tick(), 1000).unref();
  }

  expectNothing(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  hearWords(): void {
    this.#ticks = 0;
  }

  #tick() {
    this.#ticks += 1;
    if (this.#ticks === SILENT_TICKS) this.#options.probe();
    if (this.#ticks < SILENT_TICKS + PROBE_TICKS) return;
    this.expectNothing();
    this.#options.onHung();
  }
}
