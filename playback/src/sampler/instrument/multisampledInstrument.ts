import type { PlaybackSampleHandleRef } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import {
  DEFAULT_TRACK_INSTRUMENT_SOURCE,
  type ProjectAssetReference,
  type TrackInstrumentSource,
  type TrackSamplerSample,
} from "@corvane/sound-catalog";
import { InstrumentNotInstalledError, instrumentLibrary } from "../../library/index.ts";
import { HostSamples, requestsOfLayers, type SampleRouting } from "../hostSamples/hostSamples.ts";
import { type RegisteredSample, sampleBufferRegistry } from "../hostSamples/sampleBufferRegistry.ts";
import { sidecarSampleAssetId } from "../hostSamples/sidecarSampleAssetId.ts";
import { planNoteVelocity } from "../noteValues.ts";
import { LiveNotes } from "./liveNotes.ts";
import { type LoadedPreset, loadPresetZones } from "./loadPresetZones.ts";
import { loopFrames } from "./loopFrames.ts";
import { type NoteLayer, type SamplerPlanLayer, type StruckNote, zonePlaybackRate } from "./noteLayers.ts";
import { SampleMap } from "./sampleMap.ts";
import { exclusiveClassesOf, type SamplerNoteRouting, type SamplerVoices } from "./samplerVoices.ts";
import type { SampleShape } from "./sampleShape.ts";
import { drumPadZones, projectSampleZone, type SampleFile } from "./sampleZones.ts";
import { isRelease } from "./selectZones.ts";

/** How a track of the host plays an instrument, and where the host gets the samples from. */
export interface SidecarSamplerRouting extends SamplerNoteRouting, SampleRouting {}

/** A note of a clip, or the sound of its key that goes up. */
export interface SamplerPlanNote {
  readonly pitch: number;
  /** From 0 to 127. */
  readonly velocity?: number;
  readonly durationBeats?: number;
  readonly release?: true;
  /** Where automation turns the track's knob, the host does it for each note, and the knob must not count twice. */
  readonly dynamics?: "automated";
}

export type SamplerPlanReleaseNote = SamplerPlanNote & { readonly release: true };

/** What an export or an analysis has to register for itself. */
export interface CapturedSamplerLayer {
  readonly projectAsset?: ProjectAssetReference;
  readonly bufferKey: string;
  readonly sampleUrl: string;
  readonly sourceAssetId: string;
  /** To be registered with the file: the layer counts frames at this rate, which may not be the file's own. */
  readonly shape: SampleShape;
  /** Its buffer is still 0. */
  readonly layer: SamplerPlanLayer;
}

/** How a note of a struck instrument ends: by itself, or by another one. */
export interface SamplerOneShot {
  readonly seconds: number;
  /** The next note that shares one ends it. */
  readonly exclusiveClasses: ReadonlySet<number>;
}

const SHORT_NOTE_BEATS = 0.5;

/** The sampler of one track: which samples of its instrument sound for a note, and how. The host makes the sound. */
export class MultisampledInstrument {
  readonly instrumentId: string;
  readonly presetId: string;
  readonly #hostSamples: HostSamples;
  readonly #live: LiveNotes;
  #source = DEFAULT_TRACK_INSTRUMENT_SOURCE;
  #projectSample: TrackSamplerSample | null = null;
  #loaded: LoadedPreset | null = null;
  #map: SampleMap | null = null;
  #ready = { revision: -1, layers: new WeakMap<readonly NoteLayer[], readonly SamplerPlanLayer[]>() };
  #loading: Promise<void> | null = null;
  #isDisposed = false;

  constructor(instrumentId: string, presetId: string) {
    this.instrumentId = instrumentId;
    this.presetId = presetId;
    this.#hostSamples = new HostSamples(instrumentId, presetId);
    this.#live = new LiveNotes(this.#hostSamples);
  }

  /** One sound of the user's, over the whole keyboard. */
  static forProjectSample(presetId: string, sample: TrackSamplerSample): MultisampledInstrument {
    const instrument = new MultisampledInstrument(presetId.split(":", 1)[0] || presetId, presetId);
    instrument.#projectSample = sample;
    return instrument;
  }

  get isLoaded(): boolean {
    return this.#map !== null;
  }

  /** Its notes sound to their end, whenever the key goes up. */
  get isPercussive(): boolean {
    return this.#loaded?.isPercussive ?? false;
  }

  /** The track's knobs, the samples on its pads, and the root of its own sample. */
  setInstrumentSource(source: TrackInstrumentSource): void {
    this.#source = source;
    const sample = source.samplerSample;
    if (sample && sample.asset.assetId === this.#projectSample?.asset.assetId) this.#projectSample = sample;
    this.#spreadSamples();
  }

  /** All who ask while it runs share it. After a failure it can be tried again. */
  load(): Promise<void> {
    if (!this.#loading && this.isLoaded) return Promise.resolve();
    this.#loading ??= this.#load().finally(() => {
      this.#loading = null;
    });
    return this.#loading;
  }

  async #load(): Promise<void> {
    const { instrumentId, presetId } = this;
    if (this.#projectSample) return this.#setLoaded({ zones: [], isPercussive: false });
    instrumentLibrary.setRuntimeLoading(instrumentId, true);
    try {
      const loaded = await loadPresetZones(instrumentId, presetId);
      if (this.#isDisposed) return;
      this.#setLoaded(loaded);
      await this.#registerLoaded();
      pageLogger.info(`[MultisampledInstrument] ${instrumentId} loaded successfully`);
    } catch (error) {
      this.#setLoaded(null);
      const { attemptCount = 1 } = error as { attemptCount?: number };
      if (error instanceof InstrumentNotInstalledError)
        pageLogger.info(`[MultisampledInstrument] ${instrumentId} isn't on this computer yet`);
      else
        pageLogger.error(
          `[MultisampledInstrument] Failed to load ${instrumentId} after ${attemptCount} attempt(s):`,
          error,
        );
      throw error;
    } finally {
      instrumentLibrary.setRuntimeLoading(instrumentId, false);
    }
  }

  #setLoaded(loaded: LoadedPreset | null) {
    this.#loaded = loaded;
    this.#spreadSamples();
  }

  #spreadSamples() {
    if (!this.#loaded) this.#map = null;
    else if (this.#projectSample) this.#map = new SampleMap([projectSampleZone(this.#projectSample)], [], false);
    else this.#map = new SampleMap(this.#loaded.zones, drumPadZones(this.#source), this.#loaded.isPercussive);
  }

  /** A host that has begun anew meanwhile will be given its samples anew: the instrument is loaded all the same. */
  async #registerLoaded(): Promise<void> {
    const { generation } = sampleBufferRegistry;
    try {
      if (this.#hostSamples.routing) await this.preloadSidecarSampleAssets();
    } catch (error) {
      if (generation === sampleBufferRegistry.generation) throw error;
    }
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#live.clear();
    this.#setLoaded(null);
  }

  // Notes that are played by hand.

  /** Null when the host no longer plays the track. */
  setSidecarRouting(routing: SidecarSamplerRouting | null): void {
    this.#live.voices.setRouting(routing);
    this.#hostSamples.routing = routing;
  }

  get routing(): SamplerNoteRouting | null {
    return this.#live.voices.routing;
  }

  /** The velocity is from 0 to 1. */
  triggerAttack(pitch: number, velocity: number, noteId: string): void {
    this.#play({ key: pitch, velocity, articulation: "sustain", dynamics: this.#source.dynamics }, noteId);
  }

  triggerRelease(pitch: number, noteId: string): void {
    if (!this.#map || this.isPercussive) return;
    const held = this.#live.release(pitch, noteId);
    if (!held || !this.#map.hasReleaseSamples) return;
    this.#play({ key: pitch, velocity: held.velocity, articulation: "release", dynamics: this.#source.dynamics });
  }

  getRuntimeDiagnostics(): SamplerVoices["stats"] {
    return this.#live.voices.stats;
  }

  resetRuntimeDiagnostics(): void {
    this.#live.voices.resetStats();
  }

  #play(note: StruckNote, noteId?: string): void {
    const { instrumentId } = this;
    if (!this.#map) {
      pageLogger.warn(`[MultisampledInstrument] ${instrumentId} not loaded, skipping note`);
    } else if (!this.routing) {
      pageLogger.warn(
        `[MultisampledInstrument] ${instrumentId} requires native sidecar sampler routing before playback`,
      );
    } else {
      const { key, velocity } = note;
      const layers = this.#map.layersOf(note);
      if (layers.length > 0) this.#live.start({ key, velocity, noteId, layers, isOneShot: this.isPercussive });
    }
  }

  // Notes of plans. The host plays them by itself, and only has to be told what sounds.

  /** What the note plays, once the host holds it. A failure's message is "sampler_" and the reason. */
  async ensureSamplerPlanLayersForNote(note: SamplerPlanNote): Promise<readonly SamplerPlanLayer[]> {
    if (this.isOutsideSampleRange(note.pitch)) return [];
    if (!this.#map) throw new Error("sampler_instrument_not_loaded");
    const layers = this.#planned(note);
    if (layers.length === 0) throw new Error("sampler_no_sample_layer");
    const ready = this.#readyLayers().get(layers);
    if (ready) return ready;
    const isMissing = ({ file }: NoteLayer) => this.#hostSamples.bufferIdOf(file) === undefined;
    if (layers.some(isMissing)) {
      await this.#hostSamples.registerAll(requestsOfLayers(layers, note.release)).catch((cause) => {
        throw new Error("sampler_buffer_not_registered", { cause });
      });
      if (isMissing(layers[0])) throw new Error("sampler_buffer_not_registered");
    }
    const held = layers.flatMap(({ file, sound }) => {
      const bufferId = this.#hostSamples.bufferIdOf(file);
      return bufferId === undefined ? [] : { bufferId, ...sound };
    });
    if (held.length === layers.length) this.#readyLayers().set(layers, held);
    return held;
  }

  /** What plans have asked for before, as long as the host holds the same samples. */
  #readyLayers(): WeakMap<readonly NoteLayer[], readonly SamplerPlanLayer[]> {
    const { revision } = sampleBufferRegistry;
    if (this.#ready.revision !== revision) this.#ready = { revision, layers: new WeakMap() };
    return this.#ready.layers;
  }

  captureSamplerPlanLayersForNote(note: SamplerPlanNote): readonly CapturedSamplerLayer[] {
    return this.#planned(note).map(({ file, sound }) => ({
      projectAsset: file.asset,
      bufferKey: file.key,
      sampleUrl: file.url,
      sourceAssetId: this.#handleId(file),
      shape: file.shape,
      layer: { bufferId: 0, ...sound },
    }));
  }

  /** Nothing for an instrument whose notes end with their keys. */
  samplerPlanOneShot(note: SamplerPlanNote): SamplerOneShot | undefined {
    const layers = this.isPercussive ? this.#planned(note) : [];
    if (layers.length === 0) return undefined;
    return {
      seconds: Math.max(...layers.map(({ seconds }) => seconds)),
      exclusiveClasses: exclusiveClassesOf(layers),
    };
  }

  /** What sounds when the note's key goes up; nothing on most instruments. */
  samplerPlanReleaseNote({ release, pitch, velocity, dynamics }: SamplerPlanNote): SamplerPlanReleaseNote | undefined {
    if (release || this.isPercussive || !this.#map?.hasReleaseSamples) return undefined;
    return { pitch, velocity, dynamics, release: true };
  }

  withSamplerPlanReleaseNotes(notes: readonly SamplerPlanNote[]): readonly SamplerPlanNote[] {
    return [...notes, ...notes.flatMap((note) => this.samplerPlanReleaseNote(note) ?? [])];
  }

  /** For `warnReleaseSampleUnavailable`. */
  samplerPlanReleaseAssetKey(note: SamplerPlanReleaseNote): string {
    return `${this.instrumentId}:${this.#planned(note).at(0)?.file.key ?? `release-${note.pitch}`}`;
  }

  /** Of the user's own sample that the note plays. */
  userSampleAssetIdForNote(note: SamplerPlanNote): string | undefined {
    return this.#planned(note).at(0)?.file.asset?.assetId;
  }

  /** Only one of the user's own samples can lie too far from a key. */
  isOutsideSampleRange(pitch: number): boolean {
    return (
      this.#projectSample !== null && zonePlaybackRate(projectSampleZone(this.#projectSample), pitch) === undefined
    );
  }

  #planned({ pitch, durationBeats, release, dynamics: automated, ...note }: SamplerPlanNote) {
    const dynamics = automated ?? this.#source.dynamics;
    const isShort = durationBeats !== undefined && durationBeats <= SHORT_NOTE_BEATS;
    const articulation = release ? "release" : isShort ? "short" : "sustain";
    return this.#map?.layersOf({ key: pitch, velocity: planNoteVelocity(note) / 127, dynamics, articulation }) ?? [];
  }

  // The samples, as the host holds them.

  /** Lets the host load all samples. */
  async preloadSidecarSampleAssets(): Promise<void> {
    const zones = this.#map?.zones ?? [];
    await this.#hostSamples.registerAll(
      zones.flatMap((zone) =>
        zone.files.map((file) => ({
          file,
          loop: loopFrames(zone.sample, file.shape),
          isRelease: isRelease(zone),
        })),
      ),
    );
  }

  /** Only those that these notes play. */
  async preloadSidecarSampleAssetsForNotes(notes: readonly SamplerPlanNote[]): Promise<void> {
    const played = this.withSamplerPlanReleaseNotes(notes);
    await this.#hostSamples.registerAll(played.flatMap((note) => requestsOfLayers(this.#planned(note), note.release)));
  }

  /** What a plan names as the track's samples. */
  collectRegisteredSidecarSampleHandles(): PlaybackSampleHandleRef[] {
    const files = new Set(this.#map?.zones.flatMap((zone) => zone.files));
    return [...files].flatMap((file) => {
      const bufferId = this.#hostSamples.bufferIdOf(file);
      return bufferId === undefined ? [] : { assetId: this.#handleId(file), bufferId };
    });
  }

  #handleId({ key }: SampleFile): string {
    return sidecarSampleAssetId(this.instrumentId, this.presetId, key);
  }

  /** Whether it may still play what the host holds. Of the user's own samples only those that are on its pads. */
  plays(key: string, { ownerKey, isUserSample }: RegisteredSample): boolean {
    if (ownerKey !== this.#hostSamples.ownerKey) return false;
    return !isUserSample || (this.#map?.zones ?? []).some(({ files }) => this.#hostSamples.keyOf(files[0]) === key);
  }
}

/** Forgets which samples nobody plays any more. The answer is what the host may drop. */
export const takeUnusedSidecarSampleAssets = (instruments: readonly MultisampledInstrument[]): readonly string[] =>
  sampleBufferRegistry.takeUnused((key, sample) => instruments.some((instrument) => instrument.plays(key, sample)));
