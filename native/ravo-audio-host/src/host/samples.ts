import { stat } from "node:fs/promises";
import { setTimeout } from "node:timers/promises";
import type { SampleAssetRegistration, SampleAssetRegistrationResult } from "@corvane/agent/audioEngine";
import { registeredSample } from "../files/registeredSample.ts";
import { MAX_SAMPLE_BYTES } from "../files/sharedChannels.ts";
import type { InstrumentSample } from "../sampler/samplerVoice.ts";
import { allowedInput } from "./allowedFolders.ts";
import { clearDropped } from "./device/collectGarbage.ts";
import { HostError } from "./hostError.ts";
import type { FileThreads } from "./jobs/fileThreads.ts";
import type { EngineLink } from "./live/engineLink.ts";
import { logError } from "./log.ts";

interface HeldSample {
  assetId: string;
  /** Names the file, as it was when it was registered. */
  file: string;
  /** Is the same for two registrations of one file that is to be played the same way. */
  fingerprint: string;
  loading: Promise<InstrumentSample>;
  abort: AbortController;
  /** Once it is loaded. */
  sample?: InstrumentSample;
}

/**
 * The studio waits 30 s for an answer. When loading a file takes longer than this, the answer comes before the file is
 * loaded.
 */
const MAX_WAIT_MS = 15_000;

/** The samples that the engine plays, by the ids of their buffers. */
export class Samples {
  readonly #held = new Map<number, HeldSample>();
  /** How much memory each file has taken: one that there is no room for isn't decoded again. */
  readonly #sizes = new Map<string, number>();
  readonly #engine: EngineLink;
  readonly #files: FileThreads;
  readonly #folders: readonly string[];
  readonly #maxBytes: number;

  constructor(engine: EngineLink, files: FileThreads, folders: readonly string[], maxBytes: number = MAX_SAMPLE_BYTES) {
    this.#engine = engine;
    this.#files = files;
    this.#folders = folders;
    this.#maxBytes = maxBytes;
  }

  /**
   * A sample that is held already is answered for at once: the studio registers all of a project's samples before each
   * plan.
   */
  async register(registration: SampleAssetRegistration): Promise<SampleAssetRegistrationResult> {
    const { assetId, absolutePath, format, bufferId, channels, sampleRate, frameCount } = registration;
    const file = await allowedInput(absolutePath, this.#folders);
    const held = await this.#hold({ ...registration, absolutePath: file });
    const patience = new AbortController();
    const isLoaded = await Promise.race([
      held.loading.then(() => true),
      setTimeout(MAX_WAIT_MS, false, { signal: patience.signal }),
    ]).finally(() => patience.abort());
    return {
      registered: true,
      assetId,
      absolutePath,
      format,
      bufferId,
      decoded: isLoaded,
      pendingInstall: !isLoaded,
      ...(channels !== undefined && { channels }),
      ...(sampleRate !== undefined && { sampleRate }),
      ...(frameCount !== undefined && { frameCount }),
    };
  }

  unregister(assetId: string): void {
    const held = [...this.#held].filter(([, sample]) => sample.assetId === assetId);
    if (held.length === 0) throw new HostError("unknown_asset", `There is no sample "${assetId}".`);
    for (const [bufferId] of held) this.#drop(bufferId);
  }

  /** All samples, after waiting for those that are still loading. */
  async all(): Promise<InstrumentSample[]> {
    await Promise.allSettled([...this.#held.values()].map(({ loading }) => loading));
    return [...this.#held.values()].flatMap(({ sample }) => sample ?? []);
  }

  async #hold(registration: SampleAssetRegistration): Promise<HeldSample> {
    const { assetId, absolutePath, bufferId } = registration;
    const { size, mtimeMs } = await stat(absolutePath);
    const { sampleRate, loopStartFrame, loopEndFrame } = registration;
    const file = JSON.stringify([absolutePath, size, mtimeMs]);
    const fingerprint = JSON.stringify([file, sampleRate, loopStartFrame, loopEndFrame]);
    const before = this.#held.get(bufferId);
    if (before?.fingerprint === fingerprint) {
      before.assetId = assetId;
      return before;
    }
    before?.abort.abort();
    const abort = new AbortController();
    const held: HeldSample = {
      assetId,
      file,
      fingerprint,
      abort,
      loading: this.#load(registration, file, abort.signal),
    };
    this.#held.set(bufferId, held);
    held.loading.then(
      (sample) => (held.sample = sample),
      (error) => {
        if (this.#held.get(bufferId) !== held) return;
        this.#drop(bufferId);
        logError(`The sample "${assetId}" was not loaded: ${error.message}`);
      },
    );
    return held;
  }

  async #load(registration: SampleAssetRegistration, file: string, signal: AbortSignal): Promise<InstrumentSample> {
    const sample = (await this.#again(registration, file)) ?? (await this.#decode(registration, file, signal));
    signal.throwIfAborted();
    await this.#engine.ask("addSample", sample);
    return sample;
  }

  /** An export and a measurement register once more what the song plays, and there may be no room for it twice. */
  async #again(registration: SampleAssetRegistration, file: string): Promise<InstrumentSample | undefined> {
    const held = this.#held.values().find((other) => other.file === file);
    const sound = await held?.loading.catch(() => undefined);
    return sound && registeredSample(sound, registration);
  }

  async #decode(registration: SampleAssetRegistration, file: string, signal: AbortSignal): Promise<InstrumentSample> {
    this.#assertRoom(this.#sizes.get(file) ?? 0, registration.bufferId);
    const sample = await this.#files.ask("load", registration, signal);
    signal.throwIfAborted();
    const bytes = bytesOf(sample.channels);
    this.#sizes.set(file, bytes);
    this.#assertRoom(bytes, registration.bufferId);
    return sample;
  }

  #assertRoom(bytes: number, bufferId: number) {
    const others = [...this.#held].flatMap(([id, { sample }]) => (id !== bufferId && sample ? [sample.channels] : []));
    if (new Set(others).values().reduce((sum, channels) => sum + bytesOf(channels), bytes) > this.#maxBytes) {
      throw new HostError("sample_buffer_capacity", "The samples need more memory than there is for them.");
    }
  }

  #drop(bufferId: number) {
    const { abort, sample } = this.#held.get(bufferId) ?? {};
    abort?.abort();
    this.#held.delete(bufferId);
    this.#engine.ask("removeSample", bufferId).catch(() => {});
    const isLast = sample && this.#held.values().every((other) => other.sample?.channels !== sample.channels);
    if (isLast) clearDropped(sample.channels);
  }
}

function bytesOf(channels: InstrumentSample["channels"]): number {
  return channels.reduce((sum, { byteLength }) => sum + byteLength, 0);
}
