/*
 * Brings the sample files of one instrument preset to the host and remembers under which buffer id
 * each is held. Requests pass through a small pool of workers to the shared registry, which joins
 * registrations of the same key, then take either the path of a library file or that of a user's
 * sample. Both ask the host and record the answer in the registry, so objects for the same
 * instrument and preset see each other's samples. Routing has to be set before anything is
 * registered. An answer that arrives after the registry was invalidated is refused.
 */
import { pageLogger } from "@corvane/page/log";
import { sessionStore } from "@corvane/page/session";
import type { ProjectAssetReference } from "@corvane/sound-catalog";
import { withSampleLoadActivity } from "../../library/index.ts";
import type { LoopFrames } from "../instrument/loopFrames.ts";
import type { NoteLayer } from "../instrument/noteLayers.ts";
import type { SampleFile } from "../instrument/sampleZones.ts";
import { warnReleaseSampleUnavailable } from "./releaseSampleWarning.ts";
import { type RegisteredSample, sampleBufferRegistry } from "./sampleBufferRegistry.ts";
import {
  buildSampleAssetRegistration,
  type RegisterSampleAsset,
  type SampleRegistration,
  userSampleRegistration,
} from "./sampleRegistration.ts";
import { SidecarSampleAssetError, type SidecarSampleAssetFailure } from "./sidecarSampleAssetError.ts";
import { sidecarSampleAssetId } from "./sidecarSampleAssetId.ts";

/**
 * `bufferKey` is the file's key without the owner prefix that the registry's keys carry; the two
 * ids tell whose file it is.
 */
export interface SamplePathRequest {
  readonly bufferKey: string;
  readonly sampleUrl: string;
  readonly instrumentId: string;
  readonly presetId: string;
}

/** Where the host can read a sample file; nothing when it isn't on this computer. */
export type ResolveSamplePath = (request: SamplePathRequest) => Promise<string | null | undefined>;

export interface SampleRouting {
  readonly resolveSamplePath: ResolveSamplePath;
  readonly registerSampleAsset: RegisterSampleAsset;
}

interface HostSampleRequest {
  readonly file: SampleFile;
  readonly loop: LoopFrames;
  /** Whether the sample is the sound of a key that goes up. */
  readonly isRelease: boolean;
}

/**
 * One flag covers all the layers passed, so layers for a key going down and for a key going up
 * need separate calls.
 */
export const requestsOfLayers = (layers: readonly NoteLayer[], isRelease = false): readonly HostSampleRequest[] =>
  layers.map(({ file, sound }) => ({ file, loop: sound, isRelease }));

/**
 * Counts for one call of `registerAll`, not for the page: two instruments that load together can
 * have 16 under way.
 */
const REGISTRATIONS_AT_ONCE = 8;

/** The files of one instrument, as the host holds them. */
export class HostSamples {
  /**
   * While this is null, new registrations fail with "path_unresolved", but samples already
   * recorded can still be looked up. Each registration reads it once at its start, so a change
   * doesn't affect those under way.
   */
  routing: SampleRouting | null = null;
  readonly ownerKey: string;
  readonly instrumentId: string;
  readonly #presetId: string;

  constructor(instrumentId: string, presetId: string) {
    this.instrumentId = instrumentId;
    this.#presetId = presetId;
    this.ownerKey = `${instrumentId}:${presetId}:`;
  }

  /**
   * Undefined also while a registration is still under way, since the id is recorded only after
   * the host has accepted the sample.
   */
  bufferIdOf(file: SampleFile): number | undefined {
    return sampleBufferRegistry.bufferIdOf(this.keyOf(file));
  }

  keyOf({ key }: SampleFile): string {
    return this.ownerKey + key;
  }

  /**
   * Lets the host load what it doesn't hold yet. Notes can do without a sound of their end, and a kit without one of the
   * user's own samples; anything else that is missing fails all.
   */
  async registerAll(requests: readonly HostSampleRequest[]): Promise<void> {
    // Requests with the same key become one, and the last of them decides the loop and whether a
    // failure is forgiven as a release.
    const missing = new Map(requests.map((request) => [request.file.key, request]));
    // The final `values()` matters: all workers draw from this one iterator, so each file is taken
    // once. Looping over the array itself, every worker would go through all of it.
    const queue = [...missing.values()].filter(({ file }) => this.bufferIdOf(file) === undefined).values();
    const work = async () => {
      for (const request of queue) await this.#registerUnlessForgiven(request);
    };
    // With 20 files, eight start at once and the ninth follows when one of them is done. The first
    // unforgiven failure rejects the whole call, but the other workers go on through the queue.
    await Promise.all(Array.from({ length: REGISTRATIONS_AT_ONCE }, work));
  }

  async #registerUnlessForgiven(request: HostSampleRequest): Promise<void> {
    const { file, isRelease } = request;
    try {
      await sampleBufferRegistry.registerOnce(this.keyOf(file), () => this.#register(request));
    } catch (error) {
      // Tested before the user sample case, so a user's sample that serves as a release gets this
      // warning. A forgiven file stays unrecorded, and a later `registerAll` tries it again.
      if (isRelease) return warnReleaseSampleUnavailable(`${this.instrumentId}:${file.key}`, error);
      if (!file.asset) throw error;
      const { assetId } = file.asset;
      pageLogger.warn(
        `[MultisampledInstrument] user sample ${assetId} is not available; its notes stay silent until it is`,
        error,
      );
    }
  }

  async #register({ file, loop }: HostSampleRequest): Promise<number> {
    const { routing } = this;
    if (!routing) {
      throw this.#error(file, "path_unresolved", `sidecar sample routing is disabled for ${this.instrumentId}`);
    }
    if (file.asset) return this.#registerUserSample(file, file.asset, routing);

    const { generation } = sampleBufferRegistry;
    const absolutePath = await routing.resolveSamplePath({
      bufferKey: file.key,
      sampleUrl: file.url,
      instrumentId: this.instrumentId,
      presetId: this.#presetId,
    });
    if (!absolutePath) {
      throw this.#error(file, "path_unresolved", `sidecar sample path unresolved for ${this.instrumentId}`);
    }
    const assetId = sidecarSampleAssetId(this.instrumentId, this.#presetId, file.key, absolutePath);
    const what = "sidecar sample registration";
    // The path lookup may have taken a while, and `#ask` notes the generation afresh. An
    // invalidation during the lookup would go unnoticed without this check.
    this.#refuseStale(file, generation, what, assetId);
    // The id is spent even if the registration fails further on, so gaps in the numbering are
    // normal.
    const bufferId = sampleBufferRegistry.allocateBufferId();
    const registration = buildSampleAssetRegistration({
      assetId,
      absolutePath,
      bufferId,
      usage: "instrument",
      shape: file.shape,
      loop,
    });
    if (!registration) {
      throw this.#error(file, "unsupported_format", `unsupported sidecar sample format for ${absolutePath}`);
    }
    const { decoded, pendingInstall } = await this.#ask(file, routing, registration, what, assetId);
    // A library file may still be waiting for its installation; only an answer with neither flag
    // counts as a failure. A user's sample has to be decoded.
    if (!decoded && !pendingInstall) {
      throw this.#error(file, "not_installed", `sidecar sample not installed for ${assetId}`);
    }
    return this.#record(file, { bufferId, assetId, isUserSample: false });
  }

  async #registerUserSample(file: SampleFile, asset: ProjectAssetReference, routing: SampleRouting): Promise<number> {
    if (!sessionStore.getState().projectId) {
      throw this.#error(file, "path_unresolved", `no project is open for user sample ${asset.assetId}`);
    }
    const bufferId = sampleBufferRegistry.allocateBufferId();
    const registration = userSampleRegistration({ asset, bufferId });
    const what = "user sample registration";
    const { decoded } = await this.#ask(file, routing, registration, what, asset.assetId);
    if (!decoded) throw this.#error(file, "registration_failed", `${what} failed for ${asset.assetId}`);
    // Records the asset id that was sent to the host, which is built from the content hash and the
    // buffer id, not the project's own id that the messages use.
    return this.#record(file, { bufferId, assetId: registration.assetId, isUserSample: true });
  }

  async #ask(file: SampleFile, routing: SampleRouting, registration: SampleRegistration, what: string, name: string) {
    const { generation } = sampleBufferRegistry;
    const result = await withSampleLoadActivity(() => routing.registerSampleAsset(registration));
    // Comes before the result is looked at, so that even a success is dropped if the registry was
    // invalidated meanwhile.
    this.#refuseStale(file, generation, what, name);
    if (result.ok) return result;
    const why = result.error ? `: ${result.error.message}` : "";
    throw this.#error(file, "registration_failed", `${what} failed for ${name}${why}`, result.error);
  }

  /** The host may have forgotten its samples while it was asked. */
  #refuseStale(file: SampleFile, generation: number, what: string, name: string) {
    if (generation === sampleBufferRegistry.generation) return;
    throw this.#error(file, "registration_failed", `${what} became stale for ${name}`);
  }

  #record(file: SampleFile, sample: Omit<RegisteredSample, "ownerKey">): number {
    sampleBufferRegistry.record(this.keyOf(file), { ...sample, ownerKey: this.ownerKey });
    return sample.bufferId;
  }

  /**
   * Returns the error instead of throwing it, so that the `throw` stands at the call and
   * TypeScript knows that the code after it isn't reached.
   */
  #error(file: SampleFile, reason: SidecarSampleAssetFailure["reason"], message: string, cause?: unknown) {
    const [instrumentId, presetId] = [this.instrumentId, this.#presetId];
    const failure = { reason, instrumentId, presetId, bufferKey: file.key, sampleUrl: file.url };
    return new SidecarSampleAssetError(message, failure, cause);
  }
}
