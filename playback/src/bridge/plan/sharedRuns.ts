/** Does one piece of work again and again, never twice at once: all who ask while it runs share the next run. */
export class SharedRuns<Result> {
  readonly #run: () => Promise<Result>;
  #waiting: ((result: Result) => void)[] = [];
  #isRunning = false;

  /** The work mustn't fail. */
  constructor(run: () => Promise<Result>) {
    this.#run = run;
  }

  next(): Promise<Result> {
    return new Promise((resolve) => {
      this.#waiting.push(resolve);
      if (!this.#isRunning) void this.#pump();
    });
  }

  async #pump(): Promise<void> {
    this.#isRunning = true;
    while (this.#waiting.length > 0) {
      const served = this.#waiting.splice(0);
      const result = await this.#run();
      for (const resolve of served) resolve(result);
    }
    this.#isRunning = false;
  }
}
