import type { AudioEngineCommand } from "@corvane/agent";
import type { InstrumentOfTrack } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import type { TrackMix } from "@corvane/page/project/read";
import { clampMasterVolumeDb, masterVolumeDbToGain } from "@corvane/project-ops";
import type { InstalledTrackEffects } from "@corvane/sound-catalog";
import { readPlayheadBeats } from "../../host/transport/playheadClock.ts";
import { readSharedMultiTrackPlayer, type SharedMultiTrackPlayer } from "../../plans/sharedMultiTrackPlayer.ts";
import type { PlaybackBridge } from "../playbackBridge.ts";
import { MonitorNotes } from "./monitorNotes.ts";
import { exposePlaybackTrace } from "./playbackTrace.ts";
import { NO_PLAYER_COUNTS } from "./playerDiagnostics.ts";
import type { PlayerTrackState } from "./playerTrackState.ts";
import { type InstrumentLoadFailure, PlayerTracks } from "./playerTracks.ts";
import { PlayerTransport } from "./playerTransport.ts";

export interface InstrumentSourceOptions {
  readonly markPlanStale?: boolean;
}

/** What the player tells the engine of its tracks. */
export interface PlayerBridge {
  readonly engineKind: string;
  syncTrackMixerFromPlayer(trackId: string): void;
  applyTrackEffectsRuntime(trackId: string, effects: InstalledTrackEffects, generation?: number): void;
  syncSynthPatch(trackId: string): void;
  syncSamplerInstrumentSource(trackId: string, options?: InstrumentSourceOptions): void;
  setMasterGain(gain: number, rampMs: number): void;
  sendCommands(commands: readonly AudioEngineCommand[]): void;
}

interface PlayerRecoveryEvent {
  readonly type: "global-reset";
  readonly success: boolean;
  /** The recovery was asked for again too soon. */
  readonly repeated: boolean;
  readonly message: string;
}

/** Long enough that a turned knob doesn't crackle. */
const RAMP_MS = 10;

/** The page's one player: what a hand on a control does to a track is heard through the bridge at once. */
export class MultiTrackPlayer extends PlayerTracks implements SharedMultiTrackPlayer {
  /** Starts, stops and follows the song. */
  readonly transport: PlayerTransport;
  /** What is played by hand. */
  readonly monitorNotes: MonitorNotes;
  readonly counts = { ...NO_PLAYER_COUNTS };
  instrumentLoadFailureHandler: ((failure: InstrumentLoadFailure) => void) | null = null;
  recoveryEventHandler: ((event: PlayerRecoveryEvent) => void) | null = null;
  #bridge: PlaybackBridge | null = null;
  #masterVolumeDb = 0;

  constructor() {
    super({
      onInstrumentReplaced: (trackId) => this.monitorNotes.reattack(trackId),
      onTrackRemoved: (trackId) => this.monitorNotes.release(trackId),
      onInstrumentLoadFailure: (failure) => this.instrumentLoadFailureHandler?.(failure),
    });
    this.transport = new PlayerTransport(this);
    this.monitorNotes = new MonitorNotes(this);
    exposePlaybackTrace(this);
  }

  /** Without a bridge, the tracks are kept up to date all the same. */
  attachBridge(bridge: PlaybackBridge | null): void {
    this.#bridge = bridge;
  }

  getAudioEngineBridge(): PlaybackBridge | null {
    return this.#bridge;
  }

  /** The song runs. */
  get isPlaying(): boolean {
    return this.transport.isPlaying;
  }

  get masterVolumeDb(): number {
    return this.#masterVolumeDb;
  }

  setMasterVolumeDb(volumeDb: number): void {
    this.#masterVolumeDb = clampMasterVolumeDb(volumeDb);
    this.#bridge?.setMasterGain(masterVolumeDbToGain(this.#masterVolumeDb), this.isPlaying ? RAMP_MS : 0);
  }

  applyMixerRuntime(trackId: string, mix: TrackMix): void {
    this.setMix(trackId, mix);
    this.#bridge?.syncTrackMixerFromPlayer(trackId);
  }

  applyEffectRuntime(trackId: string, effects: InstalledTrackEffects, generation?: number): void {
    this.setTrackEffects(trackId, effects);
    this.#bridge?.applyTrackEffectsRuntime(trackId, effects, generation);
  }

  override async applyDeviceRuntime(trackId: string, device: InstrumentOfTrack): Promise<boolean> {
    const before = soundInPlan(this.getTrackState(trackId));
    const hasNewInstrument = await super.applyDeviceRuntime(trackId, device);
    if (!hasNewInstrument && this.isPlaying && soundInPlan(this.getTrackState(trackId)) !== before) {
      void this.#bridge?.requestPlaybackAudio({ reason: "adoption", instrumentTrackIds: [] });
    }
    return hasNewInstrument;
  }

  override setTrackInstrumentSource(
    trackId: string,
    source: InstrumentOfTrack["instrumentSource"],
    options?: InstrumentSourceOptions,
  ): boolean {
    if (!super.setTrackInstrumentSource(trackId, source)) return false;
    if (this.getTrackState(trackId)!.engineSynthetic) this.#bridge?.syncSynthPatch(trackId);
    // Also while the sampler is loading: nobody tells the engine when it is there.
    else this.#bridge?.syncSamplerInstrumentSource(trackId, options);
    return true;
  }

  resetRunCounts(): void {
    const { audio_recovery_attempt_count, audio_recovery_success_count } = this.counts;
    Object.assign(this.counts, NO_PLAYER_COUNTS, { audio_recovery_attempt_count, audio_recovery_success_count });
    for (const node of this.getSamplerInstruments()) node.resetRuntimeDiagnostics();
  }

  countStuckVoices(): void {
    const voices = this.getSamplerInstruments().map((node) => node.getRuntimeDiagnostics().activeVoiceCount);
    this.counts.stuck_voice_count_after_stop = voices.reduce((sum, count) => sum + count, 0);
  }

  /** The engine is there again: whoever listens can say so. */
  recoverAudioEngine(): true {
    this.counts.audio_recovery_attempt_count += 1;
    this.counts.audio_recovery_success_count += 1;
    const message = "Audio engine recovery completed.";
    try {
      this.recoveryEventHandler?.({ type: "global-reset", success: true, repeated: false, message });
    } catch (error) {
      pageLogger.debug("[MultiTrackPlayer] The recovery's listener has failed", error);
    }
    return true;
  }

  override dispose(): void {
    this.transport.stop();
    this.instrumentLoadFailureHandler = null;
    this.recoveryEventHandler = null;
    this.monitorNotes.releaseAll();
    super.dispose();
  }
}

/** The page's player with all that it can do, or null before the engine is there. */
export function getSharedMultiTrackPlayer(): MultiTrackPlayer | null {
  const player = readSharedMultiTrackPlayer();
  return player instanceof MultiTrackPlayer ? player : null;
}

/** Where the song is for whoever records: the playhead that is shown may be ahead of what is heard. */
export const readEngineBeats = (fallback?: number): number =>
  getSharedMultiTrackPlayer()?.transport.getEngineTimeBeats() ?? readPlayheadBeats(fallback);

/** What the engine knows of a sampler only from the plan that plays, and not as soon as it is changed. */
function soundInPlan(track: PlayerTrackState | undefined): string {
  if (!track || track.engineSynthetic) return "";
  const { drumPads, samplerSample, dynamics } = track.instrumentSource;
  return JSON.stringify({ drumPads, samplerSample, dynamics });
}
