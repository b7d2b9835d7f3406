import type { SidecarDiagnostics } from "@corvane/agent";
import { isFiniteNumber } from "@corvane/sound-catalog";
import { HostClock } from "../clicks/hostClock.ts";

/** What the engine says of its own transport, every now and then. */
type HostTransport = Pick<
  SidecarDiagnostics,
  "playing" | "transportBeats" | "transportSeconds" | "processCount" | "scheduleClockSeconds"
>;

interface HostSample {
  readonly processCount: number;
  readonly beats: number;
  /** When the engine's transport was at these beats. */
  readonly atSeconds: number;
}

const SAME_BEATS = 1e-6;
/**
 * After a start, the page's playhead is ahead of the engine's by the latency. Within these bounds, the page's counts.
 */
const LEAST_LEAD_BEATS = 0.02;
const MOST_LEAD_BEATS = 1;
/** So long after a start or a seek, the engine's diagnostics may be older than it: two records come in that time. */
const START_SETTLES_SECONDS = 0.15;
/** A quarter of a second's records: enough to tell a late one by, and soon over when the engine itself was held up. */
const CLOCK_READINGS = 4;

/**
 * Where the song is. The engine's transport is the truth; the page's audio clock carries on from its last word, and is
 * all there is until the engine has said anything. Times are on that clock.
 */
export class Playhead {
  #startBeats = 0;
  #startSeconds: number | null = null;
  #beats = 0;
  /** When the song is at `#beats`; null while it doesn't run. */
  #atSeconds: number | null = null;
  #sample: HostSample | null = null;
  /** The page's playhead counts still, although the engine has said where it is. */
  #leads = true;
  readonly #hostClock = new HostClock(CLOCK_READINGS);

  /** Where the song began to run, or where it stands. */
  get startBeats(): number {
    return this.#startBeats;
  }

  get startSeconds(): number | null {
    return this.#startSeconds;
  }

  runFrom(beats: number, atSeconds: number): void {
    this.#startBeats = beats;
    this.#startSeconds = atSeconds;
    this.goOnFrom(beats, atSeconds);
  }

  /** At another tempo than before. */
  goOnFrom(beats: number, atSeconds: number): void {
    this.#beats = beats;
    this.#atSeconds = atSeconds;
    this.forgetHost();
  }

  standAt(beats: number): void {
    this.#startBeats = beats;
    this.#startSeconds = null;
    this.#beats = beats;
    this.#atSeconds = null;
    this.forgetHost();
  }

  /** Forgets the engine's last position, which may be from before the start. */
  forgetHost(): void {
    this.#sample = null;
    this.#leads = true;
  }

  /** Where the song is shown now. Past a loop's end, it runs on. */
  beatsAt(now: number, tempoBpm: number, host: HostTransport | null): number {
    if (this.#atSeconds === null) return this.#beats;
    const local = Math.max(0, this.#beats + (Math.max(0, now - this.#atSeconds) * tempoBpm) / 60);
    const engineBeats = this.engineBeatsAt(now, tempoBpm, host);
    if (engineBeats === null) return local;
    const lead = local - this.#sample!.beats;
    this.#leads &&= lead > LEAST_LEAD_BEATS && lead <= MOST_LEAD_BEATS;
    return this.#leads ? local : engineBeats;
  }

  /** The same by the engine alone; null until it has said where it is. */
  engineBeatsAt(now: number, tempoBpm: number, host: HostTransport | null): number | null {
    const beatsPerSecond = tempoBpm / 60;
    // Before that, the engine's position may be from before the start.
    const hostCounts = host?.playing && this.#atSeconds !== null && now >= this.#atSeconds + START_SETTLES_SECONDS;
    const reported = hostCounts ? hostBeats(host, beatsPerSecond) : null;
    if (!host || reported === null) {
      this.forgetHost();
      return null;
    }
    const processCount = Number.isFinite(host.processCount) ? host.processCount : -1;
    const known = this.#sample;
    const isKnown = known?.processCount === processCount && Math.abs(known.beats - reported) <= SAME_BEATS;
    const sample = isKnown ? known : { processCount, beats: reported, atSeconds: this.#timeOf(host, now) };
    this.#sample = sample;
    return sample.beats + Math.max(0, now - sample.atSeconds) * beatsPerSecond;
  }

  /** A page that was busy sees late what the engine has said, and would take it for the present. */
  #timeOf(host: HostTransport, now: number): number {
    this.#hostClock.observe(host);
    const hostNow = this.#hostClock.at(now);
    return hostNow !== null && isFiniteNumber(host.scheduleClockSeconds)
      ? now - Math.max(0, hostNow - host.scheduleClockSeconds)
      : now;
  }
}

function hostBeats({ transportBeats, transportSeconds }: HostTransport, beatsPerSecond: number): number | null {
  const beats = Number.isFinite(transportBeats) ? transportBeats! : transportSeconds! * beatsPerSecond;
  return Number.isFinite(beats) ? Math.max(0, beats) : null;
}
