import {
  type InstrumentOfTrack,
  instrumentBaseId,
  isUserSampleInstrumentId,
  normalizeInstrumentDisplayId,
  trackInstrumentDisplayId,
} from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import type { TrackMix } from "@corvane/page/project/read";
import type { DeepReadonly } from "@corvane/project-ops";
import {
  clampNumber,
  type DeviceKind,
  normalizeTrackInstrumentSource,
  type TrackEffects,
} from "@corvane/sound-catalog";
import type { NotesByTrack } from "../../host/transport/playbackControls.ts";
import { instrumentInstallService } from "../../library/index.ts";
import { DEFAULT_PRESET_ID } from "../../plans/build/planRouting.ts";
import { installedEffects } from "../../plans/project/trackPlaybackParams.ts";
import { sampleBufferRegistry } from "../../sampler/hostSamples/sampleBufferRegistry.ts";
import { MultisampledInstrument, type SidecarSamplerRouting } from "../../sampler/instrument/multisampledInstrument.ts";
import { deviceKindOf, type PlayerTrackState, playerTrackState } from "./playerTrackState.ts";

export interface InstrumentLoadFailure {
  readonly trackId: string;
  readonly presetId: string;
  readonly instrumentId: string;
  readonly attemptCount: number;
  readonly error: unknown;
}

interface PlayerTracksListeners {
  /** The track is getting another instrument; what is held on it has to be struck again. */
  onInstrumentReplaced?(trackId: string): void;
  /** Called while the track is still known. */
  onTrackRemoved?(trackId: string): void;
  onInstrumentLoadFailure?(failure: InstrumentLoadFailure): void;
}

interface InstrumentOptions {
  readonly deviceKind?: DeviceKind;
  /** Waits until the instrument can be played. */
  readonly requireLoadedNode?: boolean;
  readonly notifyLoadFailure?: boolean;
}

/** An instrument on its way to a track. */
interface InstrumentLoad {
  readonly node: MultisampledInstrument;
  done: Promise<void>;
  notifyOnFailure: boolean;
}

/** The player's tracks: what each is to sound like, and the samplers that play them. They make no sound themselves. */
export class PlayerTracks {
  readonly #listeners: PlayerTracksListeners;
  readonly #states = new Map<string, PlayerTrackState>();
  readonly #loads = new Map<string, InstrumentLoad>();
  /** By track, how the host plays its sampler, whether or not that is loaded yet. */
  readonly #routings = new Map<string, SidecarSamplerRouting>();

  constructor(listeners: PlayerTracksListeners = {}) {
    this.#listeners = listeners;
  }

  get states(): ReadonlyMap<string, PlayerTrackState> {
    return this.#states;
  }

  getTrackState(trackId: string): PlayerTrackState | undefined {
    return this.#states.get(trackId);
  }

  // Instruments.

  /** Never fails: a track whose instrument can't be loaded stays without one. */
  async ensureTrackNode(trackId: string, preset: string, options: InstrumentOptions = {}): Promise<PlayerTrackState> {
    const presetId = normalizeInstrumentDisplayId(preset);
    const { deviceKind = deviceKindOf(presetId), requireLoadedNode = false, notifyLoadFailure = true } = options;
    const known = this.#states.get(trackId);
    if (known?.presetId === presetId && (known.node || known.engineSynthetic)) return known;

    let load = known?.presetId === presetId ? this.#loads.get(trackId) : undefined;
    if (load) {
      load.notifyOnFailure ||= notifyLoadFailure;
    } else {
      if (known && known.presetId !== presetId) this.#listeners.onInstrumentReplaced?.(trackId);
      this.dropInstrument(trackId);
      const engineSynthetic = deviceKind === "synth";
      this.#change(trackId, { presetId, deviceKind, engineSynthetic });
      load = engineSynthetic ? undefined : this.#startLoad(trackId, notifyLoadFailure);
    }
    if (requireLoadedNode) await load?.done;
    return this.#states.get(trackId) ?? playerTrackState(presetId, deviceKind);
  }

  /** Ends with true when the track has got another instrument, which may still be loading. */
  async setTrackInstrument(trackId: string, presetId: string, deviceKind?: DeviceKind): Promise<boolean> {
    const isUnchanged = this.isInstrumentAssignmentUnchanged(trackId, presetId, deviceKind);
    await this.ensureTrackNode(trackId, presetId, { deviceKind });
    return !isUnchanged;
  }

  async prepareTrack(
    trackId: string,
    presetId?: string,
    { notifyLoadFailure }: Pick<InstrumentOptions, "notifyLoadFailure"> = {},
  ): Promise<void> {
    if (!trackId) return;
    const preset = presetId || this.#states.get(trackId)?.presetId || DEFAULT_PRESET_ID;
    await this.ensureTrackNode(trackId, preset, { requireLoadedNode: true, notifyLoadFailure });
  }

  /** Ends with true when another instrument had to be loaded. */
  async applyDeviceRuntime(trackId: string, device: InstrumentOfTrack): Promise<boolean> {
    const presetId = trackInstrumentDisplayId(device);
    const { deviceKind } = device;
    const isUnchanged = this.isInstrumentAssignmentUnchanged(trackId, presetId, deviceKind);
    this.setTrackInstrumentSource(trackId, device.instrumentSource);
    if (isUnchanged) return false;
    await this.ensureTrackNode(trackId, presetId, { deviceKind, requireLoadedNode: true });
    return true;
  }

  isInstrumentAssignmentUnchanged(trackId: string, presetId: string, deviceKind?: DeviceKind): boolean {
    const state = this.#states.get(trackId);
    return (
      state?.presetId === normalizeInstrumentDisplayId(presetId) &&
      (deviceKind === undefined || state.deviceKind === deviceKind) &&
      (state.node !== null || state.engineSynthetic)
    );
  }

  /** Answers whether anything about it is new, and the engine has to be told. */
  setTrackInstrumentSource(trackId: string, source: InstrumentOfTrack["instrumentSource"]): boolean {
    const instrumentSource = normalizeTrackInstrumentSource(source ?? {});
    const known = this.#states.get(trackId)?.instrumentSource;
    if (known && JSON.stringify(known) === JSON.stringify(instrumentSource)) return false;
    const { node } = this.#change(trackId, { instrumentSource });
    (node ?? this.#loads.get(trackId)?.node)?.setInstrumentSource(instrumentSource);
    return true;
  }

  #startLoad(trackId: string, notifyOnFailure: boolean): InstrumentLoad | undefined {
    const state = this.#states.get(trackId)!;
    const node = createInstrument(state);
    if (!node) {
      pageLogger.warn(`[MultiTrackPlayer] Track ${trackId} has no sample for ${state.presetId}`);
      return undefined;
    }
    node.setInstrumentSource(state.instrumentSource);
    node.setSidecarRouting(this.#routings.get(trackId) ?? null);
    const load: InstrumentLoad = { node, notifyOnFailure, done: Promise.resolve() };
    this.#loads.set(trackId, load);
    load.done = this.#finishLoad(trackId, load);
    return load;
  }

  async #finishLoad(trackId: string, load: InstrumentLoad): Promise<void> {
    const isAwaited = () => this.#loads.get(trackId) === load;
    try {
      await load.node.load();
      if (isAwaited()) this.#change(trackId, { node: load.node });
    } catch (error) {
      if (isAwaited() && load.notifyOnFailure) this.#tellOfFailure(trackId, load.node, error);
    } finally {
      if (isAwaited()) this.#loads.delete(trackId);
    }
  }

  /** An instrument that is still being downloaded is no failure: it is prepared again when it is there. */
  #tellOfFailure(trackId: string, { instrumentId, presetId }: MultisampledInstrument, error: unknown): void {
    if (instrumentInstallService.isOnItsWay(instrumentId)) return;
    const { attemptCount } = error as { attemptCount?: number };
    this.#listeners.onInstrumentLoadFailure?.({
      trackId,
      presetId,
      instrumentId,
      error,
      attemptCount: Math.floor(clampNumber(attemptCount, 1, Number.MAX_SAFE_INTEGER, 1)),
    });
  }

  /** Takes the track's instrument away, also one that is still loading. */
  dropInstrument(trackId: string): void {
    this.#loads.get(trackId)?.node.dispose();
    this.#loads.delete(trackId);
    const state = this.#states.get(trackId);
    state?.node?.dispose();
    if (state) this.#states.set(trackId, { ...state, node: null });
  }

  // The mixer. The engine is told by whoever calls.

  setMix(trackId: string, { volume, pan, muted, solo }: Partial<TrackMix>): void {
    this.#change(trackId, {
      ...(volume !== undefined && { volume: clampNumber(volume, 0, 1, 0) }),
      ...(pan !== undefined && { pan: clampNumber(pan, -1, 1, 0) }),
      ...(muted !== undefined && { muted }),
      ...(solo !== undefined && { solo }),
    });
  }

  setTrackEffects(trackId: string, effects: DeepReadonly<TrackEffects> | null | undefined): void {
    this.#change(trackId, { effects: installedEffects(effects) });
  }

  removeTrack(trackId: string): void {
    if (!this.#states.has(trackId)) return;
    this.#listeners.onTrackRemoved?.(trackId);
    this.dropInstrument(trackId);
    this.#states.delete(trackId);
  }

  retainOnlyTracks(trackIds: readonly string[]): void {
    for (const trackId of [...this.#states.keys()]) if (!trackIds.includes(trackId)) this.removeTrack(trackId);
  }

  // The host, which plays the samplers.

  /** An instrument that comes to the track later is played by the host as well. */
  configureSidecarSamplerTrack(trackId: string, routing: SidecarSamplerRouting): void {
    this.#routings.set(trackId, routing);
    for (const node of this.#nodesOf(trackId)) node.setSidecarRouting(routing);
  }

  /** The host plays none of them any more, and holds none of their samples. */
  clearSidecarSamplerTracks(): void {
    for (const trackId of this.#routings.keys()) {
      for (const node of this.#nodesOf(trackId)) node.setSidecarRouting(null);
    }
    this.#routings.clear();
    sampleBufferRegistry.invalidate();
  }

  getSidecarSamplerTrackIds(): readonly string[] {
    return [...this.#routings.keys()].filter((trackId) => this.#states.get(trackId)?.node);
  }

  getSamplerInstruments(): readonly MultisampledInstrument[] {
    return [...this.#states.values()].flatMap(({ node }) => node ?? []);
  }

  /**
   * Lets the host load the samples that the tracks' notes play; for a track without notes, all of them. Ends with the
   * number of samples that the host then holds.
   */
  async preloadSidecarSamplerTrackBuffers(
    notesByTrack: NotesByTrack,
    {
      fullPreloadTrackIds = [],
      trackIdsFilter,
    }: { readonly fullPreloadTrackIds?: readonly string[]; readonly trackIdsFilter?: readonly string[] } = {},
  ): Promise<number> {
    for (const trackId of this.getSidecarSamplerTrackIds()) {
      if (trackIdsFilter && !trackIdsFilter.includes(trackId)) continue;
      const node = this.#states.get(trackId)?.node;
      const notes = fullPreloadTrackIds.includes(trackId) ? [] : (notesByTrack[trackId] ?? []);
      if (notes.length > 0) await node?.preloadSidecarSampleAssetsForNotes(notes);
      else await node?.preloadSidecarSampleAssets();
    }
    return sampleBufferRegistry.size;
  }

  dispose(): void {
    for (const trackId of this.#states.keys()) this.dropInstrument(trackId);
    this.#states.clear();
    this.clearSidecarSamplerTracks();
  }

  #nodesOf(trackId: string): readonly MultisampledInstrument[] {
    return [this.#states.get(trackId)?.node, this.#loads.get(trackId)?.node].filter((node) => node != null);
  }

  /** Changes what is known of the track. One that is new begins as a synthesizer. */
  #change(trackId: string, fields: Partial<PlayerTrackState>): PlayerTrackState {
    const state = { ...(this.#states.get(trackId) ?? playerTrackState()), ...fields };
    this.#states.set(trackId, state);
    return state;
  }
}

/** Null when the preset is a sample of the user's that the track doesn't have. */
function createInstrument({ presetId, instrumentSource }: PlayerTrackState): MultisampledInstrument | null {
  if (!isUserSampleInstrumentId(presetId)) {
    return new MultisampledInstrument(instrumentBaseId(presetId), presetId);
  }
  const { samplerSample } = instrumentSource;
  if (!samplerSample || trackInstrumentDisplayId({ instrumentSource }) !== presetId) return null;
  return MultisampledInstrument.forProjectSample(presetId, samplerSample);
}
