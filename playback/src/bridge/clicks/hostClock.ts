import type { SidecarDiagnostics } from "@corvane/agent";
import { isFiniteNumber } from "@corvane/sound-catalog";
import { tryGetPageAudioClock } from "../../host/transport/pageAudioClock.ts";

interface Reading {
  readonly pageSeconds: number;
  readonly hostSeconds: number;
}

/**
 * How many diagnostics records are kept, a second's worth: one of them came nearly without a delay, and the clocks
 * don't drift apart in that time.
 */
const READINGS = 15;
/** After so long without a record, the host is taken to be gone: it sends many in a second. */
const STALE_SECONDS = 1;

/**
 * The host's schedule clock, read at any moment from what it last said. Each record is late by a time of its own, up to
 * 70 ms on a busy computer, so the one that was least late counts: clicks would jitter otherwise.
 */
export class HostClock {
  readonly #kept: number;
  #readings: readonly Reading[] = [];
  #held: { readonly aheadSeconds: number; readonly untilSeconds: number } | null = null;

  /** With fewer readings, the clock finds out sooner that the host has been held up, and is less exact. */
  constructor(kept = READINGS) {
    this.#kept = kept;
  }

  /** To be told of each record when it arrives. */
  observe({ scheduleClockSeconds }: Pick<SidecarDiagnostics, "scheduleClockSeconds">): void {
    const pageSeconds = tryGetPageAudioClock()?.currentTime;
    if (pageSeconds === undefined || !isFiniteNumber(scheduleClockSeconds)) return;
    const hostSeconds = Math.max(0, scheduleClockSeconds);
    const last = this.#readings.at(-1) ?? { pageSeconds, hostSeconds };
    // A clock that goes back is that of a host that has begun anew.
    const isAnew = hostSeconds < last.hostSeconds;
    if (isAnew) this.release();
    // In a pause, the host may have been held up.
    const wasPaused = pageSeconds - last.pageSeconds > STALE_SECONDS;
    const known = isAnew || wasPaused ? [] : this.#readings;
    this.#readings = [...known.slice(1 - this.#kept), { pageSeconds, hostSeconds }];
  }

  /**
   * Lets the clocks run on as they stand to each other now, until a moment of the page's: what belongs together stays so
   * although the host begins to render further ahead.
   */
  hold(pageSeconds: number, untilSeconds: number): void {
    const hostSeconds = this.at(pageSeconds);
    if (hostSeconds !== null) this.#held = { aheadSeconds: hostSeconds - pageSeconds, untilSeconds };
  }

  release(): void {
    this.#held = null;
  }

  /** The host's clock at a moment of the page's, in seconds; null when nothing was heard of the host lately. */
  at(pageSeconds: number): number | null {
    if (this.#held && pageSeconds < this.#held.untilSeconds) return pageSeconds + this.#held.aheadSeconds;
    const last = this.#readings.at(-1);
    if (!last || pageSeconds - last.pageSeconds > STALE_SECONDS) return null;
    return Math.max(...this.#readings.map((reading) => reading.hostSeconds + pageSeconds - reading.pageSeconds));
  }
}
