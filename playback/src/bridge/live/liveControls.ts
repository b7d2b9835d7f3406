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
    const { commandBatch, state } = this.#parts;
    const routing = state.wiredTracks.routingOf(trackId);
    const mix = state.player?.getTrackState(trackId);
    // What has a mixer is silent while another track has the solo. An audition is to be heard all the same.
    if (!routing || !mix || trackId === AUDITION_TRACK_ID) return;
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

  /** For a wheel that an automation has moved. */
  restoreModWheel(trackId: string): void {
    this.setSynthModWheel(trackId, this.#modWheels.get(trackId) ?? 0);
  }

  /** Its patch, or its sampler's knobs, which the plan has as well. */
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

  /** All of them, unless some are named. */
  sendSamplerParams({ trackId, engineTrackId }: EngineTrackRouting, params?: readonly SamplerParam[]): void {
    const { commandBatch, state } = this.#parts;
    const source = state.player?.getTrackState(trackId)?.instrumentSource;
    commandBatch.send(buildSamplerParamCommands(engineTrackId, source, state.rampMs, params));
  }

  /** For another project. */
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
