import { type AudioEngineCommand, SIDECAR_ENGINE_MAX_TRACKS, type SidecarDiagnostics } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import { isFiniteNumber } from "@corvane/sound-catalog";
import { audioClockNow } from "../../host/transport/pageAudioClock.ts";
import type { BridgeParts } from "../bridgeParts.ts";
import type { UtilityToneRequest } from "../playbackBridge.ts";
import { HostClock } from "./hostClock.ts";

type Parts = Pick<BridgeParts, "client" | "commandBatch" | "playbackStop" | "readiness" | "state">;

interface SilenceOptions {
  /** True when absent. */
  readonly includeUtilityTracks?: boolean;
}

/** The engine's last tracks are for clicks, as far as the project doesn't need them. */
const UTILITY_TRACKS = 32;
const FIRST_UTILITY_TRACK = SIDECAR_ENGINE_MAX_TRACKS - UTILITY_TRACKS + 1;
const CLOCK_TIMEOUT_MS = 80;
const MIN_TONE_SECONDS = 0.005;
/** So long after its last click at most, the song begins that a bar was counted for. */
const COUNTED_SECONDS = 2;

/** The clicks that count a song in. They aren't part of the song, so no plan holds them. */
export class UtilityTonePlayer {
  readonly #parts: Parts;
  readonly #hostClock = new HostClock();
  /** By group, how often it was taken back: a tone that was asked for before that is no longer sent. */
  readonly #generations = new Map<string, number>();
  readonly #groupByTrack = new Map<number, string>();
  readonly #usedTracks = new Set<number>();
  #nextOffset = 0;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** To be told of each record when it arrives: clicks go by the host's clock. */
  observeDiagnostics(diagnostics: SidecarDiagnostics): void {
    this.#hostClock.observe(diagnostics);
  }

  async scheduleUtilitySyntheticTone({
    frequencyHz,
    gain,
    durationSeconds,
    startTimeSeconds,
    scheduleGroupId,
  }: UtilityToneRequest): Promise<boolean> {
    const generation = this.scheduleGeneration(scheduleGroupId);
    const isWanted = () => this.isScheduleCurrent(scheduleGroupId, generation);
    if (!(await this.ensureUtilityToneReady(scheduleGroupId, generation)) || !isWanted()) return false;
    const trackId = this.nextUtilityTrackId();
    if (trackId === null) return false;
    await this.#hearHostClock();
    if (!isWanted()) return false;

    const pageNow = audioClockNow();
    const hostNow = this.getNativeScheduleClockSeconds(pageNow);
    const ahead = isFiniteNumber(startTimeSeconds) ? startTimeSeconds - pageNow : 0;
    // All clicks of a bar go by one reading of the clock, and so does the song that they count in.
    if (ahead > 0) this.#hostClock.hold(pageNow, startTimeSeconds + COUNTED_SECONDS);
    const offTime = hostNow + Math.max(0, ahead) + Math.max(MIN_TONE_SECONDS, durationSeconds);
    this.#groupByTrack.set(trackId, scheduleGroupId);
    const source = { type: "set_synthetic_source", trackId, waveform: "sine", scheduleGroupId } as const;
    return this.#parts.commandBatch.sendNativeAndAwait(
      [
        { ...source, enabled: true, frequencyHz, gain, ...(ahead > 0 && { timeSeconds: hostNow + ahead }) },
        { ...source, enabled: false, gain: 0, timeSeconds: offTime },
      ],
      "utility-tone",
    );
  }

  /** Takes back the tones of the group: those that sound, and those that are yet to. */
  stopUtilitySyntheticTones(scheduleGroupId: string): void {
    this.cancelScheduleGroup(scheduleGroupId);
    this.#hostClock.release();
    const trackIds = [...this.#groupByTrack].flatMap(([trackId, group]) => (group === scheduleGroupId ? trackId : []));
    for (const trackId of trackIds) this.#groupByTrack.delete(trackId);
    this.#parts.commandBatch.send([
      { type: "clear_scheduled_commands", scheduleGroupId },
      ...trackIds.map((trackId) => ({ ...silence(trackId), waveform: "sine" }) as const),
    ]);
  }

  /** Silences the tones that the engine makes without an instrument: those of tracks, and the clicks. */
  buildSilenceSyntheticSourceCommands({ includeUtilityTracks = true }: SilenceOptions = {}): AudioEngineCommand[] {
    const { routings } = this.#parts.state.wiredTracks;
    const held = new Set(routings.map(({ engineTrackId }) => engineTrackId));
    return [
      ...routings.filter(({ isSynthetic }) => isSynthetic).map(({ engineTrackId }) => engineTrackId),
      ...(includeUtilityTracks ? [...this.#usedTracks].filter((trackId) => !held.has(trackId)) : []),
    ].map(silence);
  }

  /**
   * The engine's track for the next click. They take turns, so that a click may ring on into the next ones. Null when
   * the project's tracks hold them all.
   */
  nextUtilityTrackId(): number | null {
    const held = new Set(this.#parts.state.wiredTracks.routings.map(({ engineTrackId }) => engineTrackId));
    for (let step = 0; step < UTILITY_TRACKS; step++) {
      const offset = (this.#nextOffset + step) % UTILITY_TRACKS;
      const trackId = FIRST_UTILITY_TRACK + offset;
      if (held.has(trackId)) continue;
      this.#nextOffset = (offset + 1) % UTILITY_TRACKS;
      this.#usedTracks.add(trackId);
      return trackId;
    }
    return null;
  }

  scheduleGeneration(scheduleGroupId: string): number {
    return this.#generations.get(scheduleGroupId) ?? 0;
  }

  cancelScheduleGroup(scheduleGroupId: string): void {
    this.#generations.set(scheduleGroupId, this.scheduleGeneration(scheduleGroupId) + 1);
  }

  isScheduleCurrent(scheduleGroupId: string, generation: number): boolean {
    return this.scheduleGeneration(scheduleGroupId) === generation;
  }

  async ensureUtilityToneReady(scheduleGroupId: string, generation: number): Promise<boolean> {
    const { commandBatch, playbackStop, readiness, state } = this.#parts;
    const isWanted = () => !state.isDisposed && this.isScheduleCurrent(scheduleGroupId, generation);
    if (state.isDisposed) return false;
    // The end of a stop fades everything out, and would take the click with it.
    if (playbackStop.hasPendingStop() || playbackStop.stopCleanupInFlight) {
      await playbackStop.awaitPlaybackStopCleanupForMonitor();
    }
    if (!isWanted()) return false;
    if (readiness.isProcessorRecentlyVerified()) return true;
    if (!(await readiness.waitForProcessorRunning()) || !isWanted()) return false;
    const fullMaster = { type: "set_master", gain: state.masterGain, rampMs: 0 } as const;
    return commandBatch.sendAndAwait([fullMaster], "utility-tone-master");
  }

  /** The host's clock at a moment of the page's audio clock; 0 when the host hasn't told it. */
  getNativeScheduleClockSeconds(pageSeconds: number): number {
    return this.#hostClock.at(pageSeconds) ?? 0;
  }

  async #hearHostClock(): Promise<void> {
    // The bridge forgets the last record when the engine may have begun anew.
    const isKnown = this.#parts.client.getLatestDiagnostics() && this.#hostClock.at(audioClockNow()) !== null;
    if (!isKnown) await this.refreshHostClock();
  }

  /** By an old reading, the song and its clicks would drift apart. It stays when the host doesn't answer in time. */
  async refreshHostClock(): Promise<void> {
    try {
      const fresh = await this.#parts.client.requestDiagnostics(CLOCK_TIMEOUT_MS);
      if (fresh.ok) this.#hostClock.observe(fresh.payload);
    } catch (error) {
      pageLogger.debug("[SidecarPlaybackBridge] The host can't be asked for its clock", error);
    }
  }
}

const silence = (trackId: number) => ({ type: "set_synthetic_source", trackId, enabled: false, gain: 0 }) as const;
