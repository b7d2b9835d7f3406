/** Counts what is going on in each run, so that its end can wait for the last of it. */
export class RunActivities {
  readonly #counts = new Map<string, number>();
  readonly #waiters = new Map<string, Set<() => void>>();

  begin(runId: string): () => void {
    this.#counts.set(runId, (this.#counts.get(runId) ?? 0) + 1);
    let isReleased = false;
    return () => {
      if (isReleased) return;
      isReleased = true;
      const left = (this.#counts.get(runId) ?? 0) - 1;
      if (left > 0) {
        this.#counts.set(runId, left);
        return;
      }
      this.#counts.delete(runId);
      const waiters = this.#waiters.get(runId) ?? [];
      this.#waiters.delete(runId);
      for (const resume of waiters) resume();
    };
  }

  ended(runId: string): Promise<void> {
    if (!this.#counts.has(runId)) return Promise.resolve();
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#waiters.set(runId, (this.#waiters.get(runId) ?? new Set()).add(resolve));
    return promise;
  }
}
