import type { SidecarDiagnostics } from "@corvane/agent";
import { isFiniteNumber } from "@corvane/sound-catalog";

export const DROPOUT_WINDOW_MS = 1000;

interface Sample {
  atMs: number;
  count: number;
}

/** How often the sound has broken off in the last second. The host counts only from its own start on. */
export class DropoutWindow {
  #samples: Sample[] = [];

  record(diagnostics: SidecarDiagnostics | null, nowMs: number): void {
    const count = diagnostics?.playing ? diagnostics.underrunCount : undefined;
    if (!isFiniteNumber(count)) {
      this.#samples = [];
      return;
    }
    const newest = this.#samples.at(-1);
    const isNewCount = newest && (newest.count > count || nowMs - newest.atMs > DROPOUT_WINDOW_MS);
    this.#samples = [...(isNewCount ? [] : this.#samples), { atMs: nowMs, count }];
    this.#prune(nowMs);
  }

  recentUnderruns(nowMs: number): number {
    this.#prune(nowMs);
    const [oldest] = this.#samples;
    return oldest ? this.#samples.at(-1)!.count - oldest.count : 0;
  }

  /** Keeps the last sample before the window: only with it does the difference span the whole second. */
  #prune(nowMs: number): void {
    const windowStart = nowMs - DROPOUT_WINDOW_MS;
    const kept = this.#samples.findLastIndex(({ atMs }) => atMs <= windowStart);
    if (kept > 0) this.#samples = this.#samples.slice(kept);
  }
}
