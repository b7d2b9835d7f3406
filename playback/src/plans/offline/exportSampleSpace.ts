/*
 * Hands out buffer ids for the samples of one export and keeps the registration that tells the
 * host what is behind each id. Both kinds of sample, recordings of the project and files of
 * instruments, are reduced to an identity string and go through one method that registers an
 * identity once. Ids come from a counter shared by the whole page, while the maps belong to a
 * single export. The list of registrations is complete when the requests made before it have
 * settled.
 */
import {
  buildProjectAudioContentAssetId,
  EXPORT_SAMPLE_BUFFER_ID_BASE,
  EXPORT_SAMPLE_INSTRUMENT_ID,
  type SampleAssetUsage,
} from "@corvane/agent";
import type { ProjectAssetReference } from "@corvane/sound-catalog";
import type { ResolveSamplePath, SamplePathRequest } from "../../sampler/hostSamples/hostSamples.ts";
import { buildSampleAssetRegistration, type SampleRegistration } from "../../sampler/hostSamples/sampleRegistration.ts";
import { sidecarSampleAssetId } from "../../sampler/hostSamples/sidecarSampleAssetId.ts";
import type { LoopFrames } from "../../sampler/instrument/loopFrames.ts";
import type { SampleShape } from "../../sampler/instrument/sampleShape.ts";

interface InstrumentSample extends SamplePathRequest, Partial<LoopFrames> {
  readonly shape?: SampleShape;
}

/** One counter for all exports of the page, so that two of them never meet in the host. */
let lastBufferId = EXPORT_SAMPLE_BUFFER_ID_BASE;

/**
 * A control character that ids and URLs don't normally hold, so that “a” with “bc” can't read like
 * “ab” with “c”.
 */
const SEPARATOR = "\u001f";

/** The samples of one export, each with a buffer of its own however often it is played. */
export class ExportSampleSpace {
  readonly #projectId: string;
  /**
   * Without a resolver no file is found, and each instrument sample gives undefined.
   */
  readonly #resolveSamplePath?: ResolveSamplePath;
  /**
   * Holds promises, not numbers, so that a request can join one that is still being resolved.
   */
  readonly #bufferIds = new Map<string, Promise<number | undefined>>();
  readonly #registrations = new Map<number, SampleRegistration>();

  constructor(projectId: string, resolveSamplePath?: ResolveSamplePath) {
    this.#projectId = projectId;
    this.#resolveSamplePath = resolveSamplePath;
  }

  async projectAsset(
    { assetId, contentHash, byteLength }: Pick<ProjectAssetReference, "assetId" | "contentHash" | "byteLength">,
    usage: SampleAssetUsage,
  ): Promise<number> {
    const identity = `project${SEPARATOR}${[this.#projectId, assetId, contentHash].join("\0")}`;
    // The result is a number here, since this callback returns a registration in every case.
    const bufferId = (await this.#once(identity, async (nextBufferId) => {
      // The number is taken first because the asset id contains it.
      const bufferId = nextBufferId();
      return {
        kind: "projectAsset",
        assetId: buildProjectAudioContentAssetId(contentHash, bufferId),
        projectAssetId: assetId,
        contentHash,
        byteLength,
        bufferId,
        usage,
      };
    }))!;
    const registration = this.#registrations.get(bufferId)!;
    // Runs for known recordings too: “clip” followed by “instrument” becomes “instrument”, and a
    // later “clip” doesn't turn it back. Nothing is awaited between reading and writing, so
    // simultaneous requests don't undo each other.
    this.#registrations.set(bufferId, { ...registration, usage: mergeSampleAssetUsage(registration.usage, usage) });
    return bufferId;
  }

  /** Nothing for a file that isn't on this computer, or that the host can't read. */
  instrumentSample({ loopStartFrame, loopEndFrame, shape, ...sample }: InstrumentSample): Promise<number | undefined> {
    const { instrumentId, presetId, bufferKey, sampleUrl } = sample;
    // Loop and shape aren't part of the identity, so the first request for a sample decides them.
    const identity = ["instrument", instrumentId, presetId, bufferKey, sampleUrl].join(SEPARATOR);
    return this.#once(identity, async (nextBufferId) => {
      const absolutePath = await this.#resolveSamplePath?.({ bufferKey, sampleUrl, instrumentId, presetId });
      if (!absolutePath) return undefined;
      // A number is drawn once the path is known, so a missing file uses none. One that can't be
      // registered does, which leaves a gap in the ids.
      const bufferId = nextBufferId();
      return buildSampleAssetRegistration({
        assetId: sidecarSampleAssetId(EXPORT_SAMPLE_INSTRUMENT_ID, presetId, String(bufferId), absolutePath),
        absolutePath,
        bufferId,
        usage: "instrument",
        shape,
        loop: { loopStartFrame: loopStartFrame ?? null, loopEndFrame: loopEndFrame ?? null },
      });
    });
  }

  /**
   * Throws for an id that this space didn't register, also when another export did.
   */
  assetIdForBufferId(bufferId: number): string {
    const registration = this.#registrations.get(bufferId);
    if (!registration) throw new Error(`Export buffer ${bufferId} has no registration`);
    return registration.assetId;
  }

  sampleRegistrations(): SampleRegistration[] {
    return [...this.#registrations.values()].sort((one, other) => one.bufferId - other.bufferId);
  }

  /** Whoever asks for the same sample meanwhile gets the same buffer. */
  #once(
    identity: string,
    register: (nextBufferId: () => number) => Promise<SampleRegistration | undefined>,
  ): Promise<number | undefined> {
    // Between this look and the storing of the promise nothing is awaited, so two callers can't
    // both register one identity.
    const known = this.#bufferIds.get(identity);
    if (known) return known;
    // The outcome is remembered whatever it is. A file that wasn't found isn't looked for again in
    // this export, and a rejection reaches all who ask for it.
    const allocation = register(() => ++lastBufferId).then((registration) => {
      if (registration) this.#registrations.set(registration.bufferId, registration);
      return registration?.bufferId;
    });
    this.#bufferIds.set(identity, allocation);
    return allocation;
  }
}

/** A recording that both a clip and an instrument play is kept as the instrument needs it. */
export const mergeSampleAssetUsage = (one: SampleAssetUsage, other: SampleAssetUsage): SampleAssetUsage =>
  one === "instrument" || other === "instrument" ? "instrument" : "clip";
