import type { AudioEngineCommand } from "@corvane/agent";
import { clampNumber } from "@corvane/sound-catalog";
import { buildSamplerParamCommands, type PlaybackAudioRequest, type SamplerParam } from "../../host/index.ts";
import type { EngineTrackRouting } from "../../plans/index.ts";
import type { BridgeState } from "../bridgeState.ts";
import type { InstrumentSourceOptions } from "../player/multiTrackPlayer.ts";
import { AUDITION_TRACK_ID } from "../tracks/engineTrackIds.ts";
import { volumeFaderToEngineGain } from "../tracks/trackSyncCommands.ts";

interface LiveControlsOptions {
  readonly state: BridgeState;
  readonly sendCommands: (commands: readonly AudioEngineCommand[]) => void;
  readonly requestPlaybackAudio: (request: PlaybackAudioRequest) => void;
  /** A patch that was on its way to the track counts for nothing. */
  readonly cancelSynthPatch: (trackId: string) => void;
}

/** Faders, wheels and knobs: each move is heard at once. */
export class LiveControls {
  readonly #options: LiveControlsOptions;
  readonly #modWheels = new Map<string, number>();

  constructor(options: LiveControlsOptions) {
    this.#options = options;
  }

  syncTrackMixerFromPlayer(trackId: string): void {
    const { state, sendCommands } = this.#options;
    const routing = state.wiredTracks.routingOf(trackId);
    const mix = state.player?.getTrackState(trackId);
    // What has a mixer is silent while another track has the solo. An audition is to be heard all the same.
    if (!routing || !mix || trackId === AUDITION_TRACK_ID) return;
    const { volume, pan, muted: mute, solo } = mix;
    state.wiredTracks.update({ ...routing, gain: volume, pan, mute, solo });
    const params = { gain: volumeFaderToEngineGain(volume), pan, mute, solo };
    sendCommands([{ type: "set_track_params", trackId: routing.engineTrackId, ...params, rampMs: state.rampMs }]);
  }

  setMasterGain(gain: number, rampMs = 10): void {
    this.#options.state.masterGain = gain;
    this.#options.sendCommands([{ type: "set_master", gain, rampMs }]);
  }

  setSynthModWheel(trackId: string, position: number): void {
    const value = clampNumber(position, 0, 1, 0);
    if (this.#sendToSynth(trackId, { type: "set_synth_mod_wheel", value })) this.#modWheels.set(trackId, value);
  }

  setSynthPitchBend(trackId: string, position: number): void {
    this.#sendToSynth(trackId, { type: "set_synth_pitch_bend", value: clampNumber(position, -1, 1, 0) });
  }

  /** For a wheel that an automation has moved. */
  restoreModWheel(trackId: string): void {
    this.setSynthModWheel(trackId, this.#modWheels.get(trackId) ?? 0);
  }

  syncSamplerInstrumentSource(trackId: string, { markPlanStale = true }: InstrumentSourceOptions = {}): void {
    const { state, requestPlaybackAudio, cancelSynthPatch } = this.#options;
    const routing = state.wiredTracks.routingOf(trackId);
    if (routing?.isSynthetic || routing?.isAudioTrack) return;
    cancelSynthPatch(trackId);
    if (markPlanStale) requestPlaybackAudio({ reason: "sampler-source", instrumentTrackIds: [] });
    if (routing) this.sendSamplerParams(routing);
  }

  /** All of them, unless some are named. */
  sendSamplerParams({ trackId, engineTrackId }: EngineTrackRouting, params?: readonly SamplerParam[]): void {
    const { state, sendCommands } = this.#options;
    const source = state.player?.getTrackState(trackId)?.instrumentSource;
    sendCommands(buildSamplerParamCommands(engineTrackId, source, state.rampMs, params));
  }

  /** For another project. */
  clear(): void {
    this.#modWheels.clear();
  }

  #sendToSynth(
    trackId: string,
    command: { readonly type: "set_synth_mod_wheel" | "set_synth_pitch_bend"; readonly value: number },
  ): boolean {
    const routing = this.#options.state.wiredTracks.routingOf(trackId);
    if (!routing?.isSynthetic) return false;
    this.#options.sendCommands([{ ...command, trackId: routing.engineTrackId }]);
    return true;
  }
}
