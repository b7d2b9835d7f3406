import { audioClockNow, type ScheduleTimes } from "../../host/index.ts";
import type { BridgeParts } from "../bridgeParts.ts";

type Parts = Pick<BridgeParts, "utilityTone">;

/** So long the engine needs to get ready for a time that it is given. */
const SCHEDULE_LEAD_SECONDS = 0.18;

const SAME_TIME_SECONDS = 0.000001;

/** The moment at which the current run begins, on the page's audio clock and on the host's. */
export class ScheduleAnchors {
  readonly #parts: Parts;
  #pageStart: number | null = null;
  #hostStart: number | null = null;
  /** By how much the host begins later than was asked for, since it couldn't be ready. */
  #delay = 0;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  get times(): ScheduleTimes {
    return { productPlaybackAudioStartTime: this.#pageStart, sidecarPlaybackScheduleStartTime: this.#hostStart };
  }

  /** Anchors a start or a seek that is ordered now. */
  update(audioStartTime: number, now: number): void {
    const ahead = audioStartTime - now;
    const lead = ahead > 0 ? Math.max(ahead, SCHEDULE_LEAD_SECONDS) : 0;
    this.#pageStart = audioStartTime;
    this.#delay = lead - ahead;
    this.capture();
  }

  /** Anchors the run that is being started, unless it is anchored at this time already. */
  confirm(audioStartTime: number): void {
    const isKnown = this.#pageStart !== null && Math.abs(this.#pageStart - audioStartTime) <= SAME_TIME_SECONDS;
    this.#pageStart = audioStartTime;
    if (!isKnown || this.#hostStart === null) this.capture();
  }

  /**
   * Maps the run's start to the host's clock as it is known by now. Clicks go by the same clock, and so they meet the
   * song.
   */
  capture(): void {
    if (this.#pageStart === null) return;
    const now = audioClockNow();
    const hostNow = this.#parts.utilityTone.getNativeScheduleClockSeconds(now);
    this.#hostStart = hostNow + (this.#pageStart - now) + this.#delay;
  }

  clear(): void {
    this.#pageStart = null;
    this.#hostStart = null;
    this.#delay = 0;
  }
}
