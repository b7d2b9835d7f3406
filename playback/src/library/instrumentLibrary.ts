/*
 * Keeps what is known of instruments and presets in two maps by id, and signals subscribers over
 * one event channel. The manifest fills both maps, while loading an installed instrument the
 * manifest hasn't named adds a record made from its install record. A load goes from install check
 * to sample scan to address check, and `#update` swaps in a changed copy of the record at each
 * stage. Loads and scans in progress are kept by id so that callers asking at the same time join
 * one run. Playback code reports decoding separately through `setRuntimeLoading`, which leaves the
 * records alone.
 */
import { pageLogger } from "@corvane/page/log";
import { createEventChannel } from "@corvane/page/store";
import type { DeviceKind, GmInstrumentCategory } from "@corvane/sound-catalog";
import { drumKitSampleEntries, isBuiltInDrumKit } from "./drums/drumKits.ts";
import { InstrumentNotInstalledError, normalizeInstrumentCategory } from "./installs/installRecord.ts";
import { instrumentInstallService } from "./installs/instrumentInstallService.ts";
import { deviceKindOfInstrument, deviceKindOfManifestPreset } from "./manifest/deviceKindOfInstrument.ts";
import { localInstrumentBaseUrl, remoteInstrumentBaseUrl, sampleFileAddress } from "./manifest/instrumentAddresses.ts";
import { getInstrumentManifest, getLastManifestFailure } from "./manifest/instrumentManifest.ts";
import type { ManifestPreset } from "./manifest/manifestFile.ts";
import {
  getInstrumentSampleEntries,
  getManifestPresetDefinition,
  getPresetSampleEntries,
} from "./manifest/sampleEntries.ts";
import type { InstrumentSampleEntry } from "./manifest/sampleEntry.ts";
import { validateSampleSet } from "./manifest/validateSampleSet.ts";
import { verifySampleUrls } from "./samples/verifySampleUrls.ts";

export interface InstrumentDefinition {
  readonly id: string;
  readonly displayName: string;
  readonly category: GmInstrumentCategory;
  /** Unknown while only the install record tells of the instrument. */
  readonly deviceKind?: DeviceKind;
  readonly description?: string;
  /** Empty until the instrument is loaded. */
  readonly samples: readonly InstrumentSampleEntry[];
  /**
   * Set once `loadSamples` has succeeded. Decoding is tracked apart from it, in `#runtimeLoading`.
   */
  readonly loaded: boolean;
  readonly loading: boolean;
}

/**
 * The manifest's category is optional free text and its device kind may be missing. Here both are
 * settled, so readers of a preset need no fallback of their own.
 */
export type InstrumentPresetDefinition = Omit<ManifestPreset, "category"> & {
  readonly category: GmInstrumentCategory;
  readonly deviceKind: DeviceKind;
};

type ManifestStatus = "idle" | "ready" | "error";

/** What the page knows of the library's instruments and presets. It decodes no sound: the sampler does. */
export class InstrumentLibrary {
  readonly #changed = createEventChannel("instrumentLibrary");
  /**
   * Holds only loads still in progress; `shared` removes an entry when its promise settles,
   * whether it succeeded or failed.
   */
  readonly #loads = new Map<string, Promise<void>>();
  readonly #scans = new Map<string, Promise<readonly InstrumentSampleEntry[]>>();
  /**
   * Replaced as a whole when a manifest arrives, so code that waits must look a record up again by
   * id and not hold on to one from before.
   */
  #instruments = new Map<string, InstrumentDefinition>();
  #presets = new Map<string, InstrumentPresetDefinition>();
  /** Instruments whose samples are being decoded somewhere. */
  #runtimeLoading: ReadonlySet<string> = new Set();
  /**
   * Tells of the latest attempt only: after "error" the maps may still be filled from an earlier
   * manifest.
   */
  #manifestStatus: ManifestStatus = "idle";
  #manifestError: string | undefined;

  subscribe = (listener: () => void): (() => void) => this.#changed.on(listener);

  /** Never fails: without a list, what is known stays, and the status says why. */
  async ensureManifestInstruments(): Promise<void> {
    const manifest = await getInstrumentManifest();
    if (!manifest) return this.#reportMissingManifest();
    const known = this.#instruments;
    // Building a new map drops instruments the manifest no longer lists. There is no await between
    // reading the old map and replacing it, so no load can change a record in between.
    this.#instruments = new Map(
      manifest.instruments.map(({ id, displayName, category, deviceKind, description }) => {
        // Progress is carried over by id. Otherwise a refresh in the middle of a load would forget
        // its samples and flags.
        const { samples = [], loaded = false, loading = false } = known.get(id) ?? {};
        const definition: InstrumentDefinition = {
          id,
          displayName,
          category: normalizeInstrumentCategory(category),
          deviceKind: deviceKindOfInstrument({ instrumentId: id, category, deviceKind }),
          ...(description && { description }),
          samples,
          loaded,
          loading,
        };
        return [id, definition];
      }),
    );
    // Without this, an id dropped from the list would go on counting as loading.
    this.#runtimeLoading = new Set([...this.#runtimeLoading].filter((id) => this.#instruments.has(id)));
    this.#presets = new Map(manifest.presets.map((preset) => [preset.id, presetDefinition(preset)]));
    this.#manifestStatus = "ready";
    this.#manifestError = undefined;
    this.#changed.emit();
  }

  #reportMissingManifest(): void {
    // With no recorded failure both stay undefined and the message says "unknown error". That can
    // happen when the answer is JSON but not a manifest, since `readManifest` then returns nothing
    // without recording a failure.
    const { reason, status } = getLastManifestFailure() ?? {};
    const why =
      reason === "http_error" ? `HTTP ${status}` : reason === "network_error" ? "network error" : "unknown error";
    const error = `Unable to load instrument manifest at ${remoteInstrumentBaseUrl()}manifest.json (${why}).`;
    // Repeated attempts that fail alike stay silent, so a subscriber that asks again on each event
    // doesn't set off an endless round.
    if (this.#manifestStatus === "error" && this.#manifestError === error) return;
    this.#manifestStatus = "error";
    this.#manifestError = error;
    this.#changed.emit();
  }

  getManifestStatus = (): ManifestStatus => this.#manifestStatus;
  getManifestError = (): string | undefined => this.#manifestError;

  getInstrument = (id: string): InstrumentDefinition | undefined => this.#instruments.get(id);
  getPreset = (id: string): InstrumentPresetDefinition | undefined => this.#presets.get(id);
  /**
   * The array is a fresh snapshot on each call, in map order, but the records in it are the stored
   * ones. Compare records, not arrays, to see whether something changed.
   */
  getAllInstruments = (): readonly InstrumentDefinition[] => [...this.#instruments.values()];
  getAllPresets = (): readonly InstrumentPresetDefinition[] => [...this.#presets.values()];
  getInstalledInstruments = (): readonly InstrumentDefinition[] => instrumentInstallService.getInstalled();
  /**
   * Still resolves when the manifest can't be had, then with the instruments already known.
   */
  async getCatalogInstruments(): Promise<readonly InstrumentDefinition[]> {
    await this.ensureManifestInstruments();
    return this.getAllInstruments();
  }
  getInstrumentsByCategory = (category: string): readonly InstrumentDefinition[] =>
    this.getAllInstruments().filter((instrument) => instrument.category === category);

  /** Makes an installed instrument's samples known. All who ask while it runs share it. */
  async loadInstrument(id: string): Promise<void> {
    // Comes before any change, so a refused id leaves no record behind.
    if (!instrumentInstallService.isInstalled(id)) throw new InstrumentNotInstalledError(id);
    if (!this.#instruments.has(id)) {
      // The `!` relies on the install check above, with no await in between.
      const { displayName, category } = instrumentInstallService.getInstallRecord(id)!;
      // `scanSamples` throws for an id without a record and `#update` ignores one, so a minimal
      // record must exist before the load starts.
      this.#instruments.set(id, { id, displayName, category, samples: [], loaded: false, loading: false });
    }
    if (this.isInstrumentLoaded(id)) return;
    await shared(this.#loads, id, () => this.#load(id));
  }

  /**
   * Callers come through `loadInstrument`, which makes sure of the record and of a single run per
   * id. The loading flag is set before the first await, so it is visible as soon as the load
   * begins.
   */
  async #load(id: string): Promise<void> {
    this.#update(id, { loading: true });
    this.#changed.emit();
    try {
      // Samples found earlier are reused. After a failed address check, or after
      // `unloadInstrument`, the next load goes straight to the check.
      if (this.getSamples(id).length === 0) await this.scanSamples(id);
      await this.loadSamples({ samples: this.getSamples(id) });
      this.#update(id, { loaded: true, loading: false });
      this.#changed.emit();
    } catch (error) {
      this.#update(id, { loading: false });
      this.#changed.emit();
      pageLogger.error(`Failed to load instrument ${id}:`, error);
      // Thrown on so that all who share this load learn of the failure; the cleared flag lets a
      // later call try again.
      throw error;
    }
  }

  /** Finds out which samples the instrument has. */
  async scanSamples(id: string): Promise<void> {
    if (!this.#instruments.has(id)) throw new Error(`Instrument not found: ${id}`);
    // Built-in kits get their samples from code, so they need neither the manifest nor the set
    // validation in `scan`.
    if (isBuiltInDrumKit(id)) return this.#update(id, { samples: builtInKitSamples(id) });
    try {
      // No event is sent from here. `#load` emits when it is done; other callers get the new
      // samples from `getSamples` after awaiting.
      this.#update(id, { samples: await shared(this.#scans, id, () => scan(id)) });
    } catch (error) {
      pageLogger.error(`[InstrumentLibrary] Failed to scan samples for ${id}:`, error);
      // An empty list makes the next load scan again.
      this.#update(id, { samples: [] });
      throw error;
    }
  }

  loadSamples = ({ samples }: Pick<InstrumentDefinition, "samples">): Promise<void> => verifySampleUrls(samples);

  /** Fails for a preset that nobody knows or that has no samples. */
  async loadPreset(presetId: string): Promise<void> {
    if (!this.#presets.has(presetId)) await this.ensureManifestInstruments();
    if (!this.#presets.has(presetId)) {
      // A preset missing even after the refresh is looked up singly by id before the call gives
      // up.
      const preset = await getManifestPresetDefinition(presetId);
      if (!preset) throw new Error(`Preset not found: ${presetId}`);
      this.#presets.set(presetId, presetDefinition(preset));
    }
    // The entries are only checked, not stored: a loaded preset is one whose definition is in the
    // map.
    const { isValid, warnings } = validateSampleSet(await getPresetSampleEntries(presetId));
    if (!isValid) throw new Error(`Invalid preset sample set for ${presetId}: ${warnings.join(", ")}`);
  }

  /** Waits for all of them, also for those that fail. */
  async preloadInstruments(ids: readonly string[]): Promise<void> {
    // `loadInstrument` is async, so even an instrument that isn't installed yields a rejected
    // promise and not an exception that would stop the loop.
    await Promise.allSettled(ids.map((id) => this.loadInstrument(id)));
  }

  /**
   * Clears the flags but keeps the samples, which spares the next load a scan.
   */
  unloadInstrument(id: string): void {
    if (!this.#instruments.has(id)) return;
    this.#update(id, { loaded: false, loading: false });
    this.#runtimeLoading = without(this.#runtimeLoading, id);
    this.#changed.emit();
  }

  setRuntimeLoading(id: string, isLoading: boolean): void {
    // Reporting the same state twice sends no event.
    if (this.#runtimeLoading.has(id) === isLoading) return;
    this.#runtimeLoading = isLoading ? new Set([...this.#runtimeLoading, id]) : without(this.#runtimeLoading, id);
    this.#changed.emit();
  }

  isInstrumentRuntimeLoading = (id: string): boolean => this.#runtimeLoading.has(id);
  isInstrumentLoaded = (id: string): boolean => this.#instruments.get(id)?.loaded ?? false;
  isInstrumentLoading = (id: string): boolean => this.#instruments.get(id)?.loading ?? false;

  getSamples = (id: string): readonly InstrumentSampleEntry[] => this.#instruments.get(id)?.samples ?? [];
  getSampleForMidi = (id: string, midiNote: number): InstrumentSampleEntry | undefined =>
    this.getSamples(id).find((sample) => sample.midiNote === midiNote);
  /**
   * `map` makes a new array, so sorting leaves the stored order alone. The comparison must be
   * numeric: by default 100 would come before 60. Notes with several samples appear several times.
   */
  getAvailableMidiNotes = (id: string): readonly number[] =>
    this.getSamples(id)
      .map(({ midiNote }) => midiNote)
      .sort((a, b) => a - b);
  /** The samples' addresses, by the names of their keys. */
  getSamplerUrls = (id: string): Readonly<Record<string, string>> =>
    Object.fromEntries(this.getSamples(id).flatMap(({ baseNote, url }) => (baseNote && url ? [[baseNote, url]] : [])));

  /** The list may have dropped the instrument meanwhile. */
  #update(id: string, changes: Partial<InstrumentDefinition>): void {
    // A new object replaces the old one, so a record handed out earlier never changes under its
    // reader.
    const definition = this.#instruments.get(id);
    if (definition) this.#instruments.set(id, { ...definition, ...changes });
  }
}

/**
 * Created before the `const` helpers below are initialised, so field initialisers of the class
 * must not call them; methods run later and may.
 */
export const instrumentLibrary = new InstrumentLibrary();

/**
 * The device kind is read from the raw preset, before its category is normalised: a category of
 * "percussion" makes it "drums" unless the preset says "synth".
 */
const presetDefinition = (preset: ManifestPreset): InstrumentPresetDefinition => ({
  ...preset,
  category: normalizeInstrumentCategory(preset.category),
  deviceKind: deviceKindOfManifestPreset(preset),
});

/**
 * A bundled kit is read from beside the page, others from the remote library. On a page served
 * over http, "Kit/C#4.wav" of a bundled kit becomes "/instruments/Kit/C%234.wav".
 */
function builtInKitSamples(kitId: string): readonly InstrumentSampleEntry[] {
  const isBundled = instrumentInstallService.getSource(kitId) === "bundled";
  const baseUrl = isBundled ? localInstrumentBaseUrl() : remoteInstrumentBaseUrl();
  return drumKitSampleEntries(kitId).map(({ midiNote, baseNote, url }) => ({
    midiNote,
    baseNote,
    url: sampleFileAddress(baseUrl + url),
  }));
}

async function scan(id: string): Promise<readonly InstrumentSampleEntry[]> {
  const samples = await getInstrumentSampleEntries(id);
  const { isValid, warnings } = validateSampleSet(samples);
  // Only an invalid set stops the scan; warnings about a valid one are logged and its samples
  // used.
  if (!isValid) {
    pageLogger.warn(`[InstrumentLibrary] Invalid sample set for ${id}:`, warnings);
    throw new Error(`Invalid sample set for ${id}: ${warnings.join(", ")}`);
  }
  if (warnings.length > 0) pageLogger.warn(`[InstrumentLibrary] Sample warnings for ${id}:`, warnings);
  pageLogger.info(`[InstrumentLibrary] Successfully scanned ${samples.length} samples for ${id}`);
  return samples;
}

/** A second run of the same waits for the first. */
function shared<Result>(
  running: Map<string, Promise<Result>>,
  key: string,
  run: () => Promise<Result>,
): Promise<Result> {
  const inFlight = running.get(key);
  if (inFlight) return inFlight;
  // The cleanup runs in a later microtask at the earliest, thus after the entry is set below, and
  // can't leave a finished promise in the map.
  const started = run().finally(() => running.delete(key));
  running.set(key, started);
  return started;
}

const without = (ids: ReadonlySet<string>, id: string): ReadonlySet<string> =>
  new Set([...ids].filter((each) => each !== id));
