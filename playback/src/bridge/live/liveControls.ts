import { clampNumber } from "@corvane/sound-catalog";
import { buildSamplerParamCommands, type SamplerParam } from "../../host/index.ts";
import type { EngineTrackRouting } from "../../plans/index.ts";
import type { BridgeParts } from "../bridgeParts.ts";
import type { InstrumentSourceOptions } from "../player/multiTrackPlayer.ts";
import { AUDITION_TRACK_ID } from "../tracks/engineTrackIds.ts";
import { volumeFaderToEngineGain } from "../tracks/trackSyncCommands.ts";

type Parts = Pick<BridgeParts, "commandBatch" | "patchSync" | "patches" | "planInstaller" | "state">;

/** Faders, wheels and knobs: each move is heard at once. */
export class LiveControls {
  readonly #parts: Parts;
  readonly #modWheels = new Map<string, number>();

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  syncTrackMixerFromPlayer(trackId: string): void {
    const { commandBatch, planInstaller, state } = this.#parts;
    const routing = state.wiredTracks.routingOf(trackId);
    const mix = state.player?.getTrackState(trackId);
    // An audition gets no mixer settings: with them, the solo of another track would silence it.
    if (!mix || trackId === AUDITION_TRACK_ID) return;
    if (!routing) {
      // A song plays without the tracks that are empty, until one of them is to silence the others.
      if (mix.solo && state.isPlaying) {
        void planInstaller.request({ reason: "adoption", instrumentTrackIds: [], geometry: true });
      }
      return;
    }
    const { volume, pan, muted: mute, solo } = mix;
    state.wiredTracks.update({ ...routing, gain: volume, pan, mute, solo });
    const params = { gain: volumeFaderToEngineGain(volume), pan, mute, solo };
    commandBatch.send([{ type: "set_track_params", trackId: routing.engineTrackId, ...params, rampMs: state.rampMs }]);
  }

  setMasterGain(gain: number, rampMs = 10): void {
    this.#parts.state.masterGain = gain;
    this.#parts.commandBatch.send([{ type: "set_master", gain, rampMs }]);
  }

  setSynthModWheel(trackId: string, position: number): void {
    const value = clampNumber(position, 0, 1, 0);
    if (this.#sendToSynth(trackId, { type: "set_synth_mod_wheel", value })) this.#modWheels.set(trackId, value);
  }

  setSynthPitchBend(trackId: string, position: number): void {
    this.#sendToSynth(trackId, { type: "set_synth_pitch_bend", value: clampNumber(position, -1, 1, 0) });
  }

  /** Puts the wheel back where a hand left it, after an automation has moved it. */
  restoreModWheel(trackId: string): void {
    this.setSynthModWheel(trackId, this.#modWheels.get(trackId) ?? 0);
  }

  /** Sends the synthesizer's patch or the sampler's knobs. The plan has them as well, and needn't be built again. */
  syncTrackInstrument({ trackId, isSynthetic }: EngineTrackRouting, tempoBpm?: number): void {
    if (isSynthetic) this.#parts.patches.syncSynthPatch(trackId, tempoBpm);
    else this.syncSamplerInstrumentSource(trackId, { markPlanStale: false });
  }

  syncSamplerInstrumentSource(trackId: string, { markPlanStale = true }: InstrumentSourceOptions = {}): void {
    const { patchSync, planInstaller, state } = this.#parts;
    const routing = state.wiredTracks.routingOf(trackId);
    if (routing?.isSynthetic || routing?.isAudioTrack) return;
    patchSync.cancelTrack(trackId);
    if (markPlanStale) void planInstaller.request({ reason: "sampler-source", instrumentTrackIds: [] });
    if (routing) this.sendSamplerParams(routing);
  }

  /** Sends all of the sampler's knobs, unless some are named. */
  sendSamplerParams({ trackId, engineTrackId }: EngineTrackRouting, params?: readonly SamplerParam[]): void {
    const { commandBatch, state } = this.#parts;
    const source = state.player?.getTrackState(trackId)?.instrumentSource;
    commandBatch.send(buildSamplerParamCommands(engineTrackId, source, state.rampMs, params));
  }

  /** Forgets the wheels, for another project. */
  clear(): void {
    this.#modWheels.clear();
  }

  #sendToSynth(
    trackId: string,
    command: { readonly type: "set_synth_mod_wheel" | "set_synth_pitch_bend"; readonly value: number },
  ): boolean {
    const routing = this.#parts.state.wiredTracks.routingOf(trackId);
    if (!routing?.isSynthetic) return false;
    this.#parts.commandBatch.send([{ ...command, trackId: routing.engineTrackId }]);
    return true;
  }
}
