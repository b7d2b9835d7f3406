/** Work that must not overlap: under one key, each begins when the one before has ended, well or not. */
export class MutationQueue {
  readonly #tails = new Map<string, Promise<unknown>>();

  run<Result>(key: string, work: () => Result | Promise<Result>): Promise<Result> {
    const run = this.drain(key).then(work);
    this.#tails.set(
      key,
      run.catch(() => {}),
    );
    return run;
  }

  /** Waits for what is queued now. */
  async drain(key: string): Promise<void> {
    await this.#tails.get(key);
  }

  /** Forgets what is queued under one key, or under all. What was begun or chained still runs. */
  clear(key?: string): void {
    if (key === undefined) this.#tails.clear();
    else this.#tails.delete(key);
  }
}
