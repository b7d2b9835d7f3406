/** How much time the mean evens out. */
const MEAN_MS = 2000;

/**
 * The share of a core that this thread uses. Unlike the time that its work takes, it doesn't grow when other programs
 * take the core away.
 */
export class CoreShare {
  #usedMs = usedMs();
  #readAt = performance.now();
  #mean = 0;

  /** The mean of the last seconds. */
  read(): number {
    const now = performance.now();
    const used = usedMs();
    const ms = now - this.#readAt;
    if (ms > 0) this.#mean += Math.min(1, ms / MEAN_MS) * ((used - this.#usedMs) / ms - this.#mean);
    this.#usedMs = used;
    this.#readAt = now;
    return this.#mean;
  }
}

function usedMs(): number {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1000;
}
