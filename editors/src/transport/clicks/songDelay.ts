import type { SidecarDiagnostics } from "@corvane/agent";
import type { LoopSpan } from "./feltBeats.ts";

/** Some of the engine's records come late; within a second, one of them hardly does. */
const READINGS = 12;
/** Less than that isn't heard, and may be nothing but late records. */
const AUDIBLE_SECONDS = 0.03;

/**
 * How far the engine's song is behind the page's clock. They run apart when the sound card's clock is another one, and
 * after each dropout.
 */
export class SongDelay {
  #processCount: number | undefined;
  #readings: readonly number[] = [];

  /** Answers the delay in seconds once it is certain that it can be heard, and 0 until then. */
  observe(
    { playing, processCount, transportBeats }: SidecarDiagnostics,
    expectedBeats: number,
    secondsPerBeat: number,
    loop: LoopSpan | null,
  ): number {
    if (!playing || !Number.isFinite(transportBeats) || processCount === this.#processCount) return 0;
    this.#processCount = processCount;
    let behind = expectedBeats - transportBeats!;
    // One of them may have jumped back already.
    if (loop) behind -= Math.round(behind / (loop.end - loop.start)) * (loop.end - loop.start);
    this.#readings = [...this.#readings.slice(1 - READINGS), behind * secondsPerBeat];
    const delay = Math.min(...this.#readings);
    if (this.#readings.length < READINGS || Math.abs(delay) < AUDIBLE_SECONDS) return 0;
    this.#readings = [];
    return delay;
  }
}
