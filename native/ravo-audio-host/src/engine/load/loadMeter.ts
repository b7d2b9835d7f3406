import type { SidecarLoadDiagnostics } from "@corvane/agent/audioEngine";
import { BLOCK_FRAMES } from "../parts.ts";

/** For how many blocks the times are kept: some three seconds. */
const KEPT_BLOCKS = 1024;

/** The weight of a new block in the mean, which evens out a quarter of a second. */
const MEAN_SHARE = 0.01;

type Load = Pick<
  SidecarLoadDiagnostics,
  | "overloadCount"
  | "renderBudgetMs"
  | "currentProcessMs"
  | "peakProcessMs"
  | "p95ProcessMs"
  | "p99ProcessMs"
  | "processUtilization"
>;

/** Measures how long blocks take to render, compared with how long they sound. */
export class LoadMeter {
  readonly #budgetMs: number;
  readonly #times = new Float64Array(KEPT_BLOCKS);
  #count = 0;
  #meanMs = 0;
  #peakMs = 0;
  #overloadCount = 0;

  constructor(sampleRate: number) {
    this.#budgetMs = (1000 * BLOCK_FRAMES) / sampleRate;
  }

  /** The share of the available time that rendering has taken lately. */
  get share(): number {
    return this.#meanMs / this.#budgetMs;
  }

  add(ms: number): void {
    this.#meanMs += MEAN_SHARE * (ms - this.#meanMs);
    this.#times[this.#count++ % KEPT_BLOCKS] = ms;
    this.#peakMs = Math.max(this.#peakMs, ms);
    if (ms > this.#budgetMs) this.#overloadCount++;
  }

  /** Counts blocks that took no time. After a night of them, the next sound would have to wait if each was noted. */
  rest(blocks: number): void {
    for (let block = Math.min(blocks, KEPT_BLOCKS); block > 0; block--) this.add(0);
  }

  reset(): void {
    this.#count = this.#peakMs = this.#overloadCount = 0;
  }

  read(): Load {
    const times = this.#times.slice(0, Math.min(this.#count, KEPT_BLOCKS)).sort();
    const slowest = (share: number) => times[Math.ceil(share * times.length) - 1] ?? 0;
    const mean = times.reduce((sum, ms) => sum + ms, 0) / Math.max(1, times.length);
    return {
      overloadCount: this.#overloadCount,
      renderBudgetMs: this.#budgetMs,
      currentProcessMs: this.#count > 0 ? this.#times[(this.#count - 1) % KEPT_BLOCKS] : 0,
      peakProcessMs: this.#peakMs,
      p95ProcessMs: slowest(0.95),
      p99ProcessMs: slowest(0.99),
      processUtilization: Math.min(1, mean / this.#budgetMs),
    };
  }
}
