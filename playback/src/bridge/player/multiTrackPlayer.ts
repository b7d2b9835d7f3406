import type { AudioEngineCommand } from "@corvane/agent";
import type { InstrumentOfTrack } from "@corvane/page/appState";
import type { TrackMix } from "@corvane/page/project/read";
import { clampMasterVolumeDb, masterVolumeDbToGain } from "@corvane/project-ops";
import type { InstalledTrackEffects } from "@corvane/sound-catalog";
import type { SharedMultiTrackPlayer } from "../../plans/sharedMultiTrackPlayer.ts";
import { PlayerTracks } from "./playerTracks.ts";

export interface InstrumentSourceOptions {
  readonly markPlanStale?: boolean;
}

/** The way to the engine, as far as the player needs it. */
export interface PlayerBridge {
  readonly engineKind: string;
  syncTrackMixerFromPlayer(trackId: string): void;
  applyTrackEffectsRuntime(trackId: string, effects: InstalledTrackEffects, generation?: number): void;
  syncSynthPatch(trackId: string): void;
  syncSamplerInstrumentSource(trackId: string, options?: InstrumentSourceOptions): void;
  setMasterGain(gain: number, rampMs: number): void;
  sendCommands(commands: readonly AudioEngineCommand[]): void;
}

/** Long enough that a turned knob doesn't crackle. */
const RAMP_MS = 10;

/** The page's one player: what a hand on a control does to a track is heard through the bridge at once. */
export class MultiTrackPlayer extends PlayerTracks implements SharedMultiTrackPlayer {
  /** The song runs. */
  isPlaying = false;
  #bridge: PlayerBridge | null = null;
  #masterVolumeDb = 0;

  /** Without a bridge, the tracks are kept up to date all the same. */
  attachBridge(bridge: PlayerBridge | null): void {
    this.#bridge = bridge;
  }

  getAudioEngineBridge(): PlayerBridge | null {
    return this.#bridge;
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

  override setTrackInstrumentSource(
    trackId: string,
    source: InstrumentOfTrack["instrumentSource"],
    options?: InstrumentSourceOptions,
  ): boolean {
    if (!super.setTrackInstrumentSource(trackId, source)) return false;
    const { engineSynthetic, node } = this.getTrackState(trackId)!;
    if (engineSynthetic) this.#bridge?.syncSynthPatch(trackId);
    else if (node) this.#bridge?.syncSamplerInstrumentSource(trackId, options);
    return true;
  }
}
