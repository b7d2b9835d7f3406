import type { SynthPatch, SynthSampleReference } from "@corvane/sound-catalog";
import type { ResolveSamplePath } from "../hostSamples/hostSamples.ts";
import {
  buildSampleAssetRegistration,
  projectAssetRegistration,
  type RegisterSampleAsset,
  type SampleRegistration,
} from "../hostSamples/sampleRegistration.ts";
import { sidecarSampleAssetId } from "../hostSamples/sidecarSampleAssetId.ts";
import { curatedSynthSampleUrl } from "./curatedSynthSamples.ts";

/** Names a sample among all that synthesizers of a project play. */
export function synthSampleBufferKey(reference: SynthSampleReference, projectId: string | null): string {
  switch (reference.kind) {
    case "curated":
      return reference.sourceId;
    case "embedded":
      return ["embedded", reference.contentHash, reference.byteLength].join(":");
    case "projectAsset": {
      const { assetId, contentHash, byteLength } = reference.asset;
      return ["project", projectId || "unknown", assetId, contentHash, byteLength].join(":");
    }
    default:
      return `legacy:${reference.legacySampleId}`;
  }
}

/** Of the project's own sound that the key names. */
export const assetIdOfSampleKey = (key: string): string | undefined => /^project:[^:]*:([^:]*)/.exec(key)?.[1];

export interface SynthSampleContext {
  readonly projectId: string | null;
  readonly resolveSamplePath: ResolveSamplePath;
  readonly registerSampleAsset: RegisterSampleAsset;
}

const INSTRUMENT_ID = "SynthOscillator";
const PRESET_ID = "synth-v2";

/** Other ranges of buffer ids belong to samplers and to clips. */
let lastBufferId = 100_000;
const nextSynthSampleBufferId = (): number => ++lastBufferId;

/** A project's sample keeps its buffer when the host forgets its samples. */
const projectBufferIds = new Map<string, number>();

function projectSynthSampleBufferId(key: string): number {
  const bufferId = projectBufferIds.get(key) ?? nextSynthSampleBufferId();
  projectBufferIds.set(key, bufferId);
  return bufferId;
}

/** Which samples of synthesizers the host holds. */
export class SynthSampleBufferRegistry {
  #bufferIds = new Map<string, number>();
  #registrations = new Map<string, Promise<number | undefined>>();
  #projectId: string | null = null;

  /** For a host that begins anew. Registrations that are under way count for nothing. */
  clear(): void {
    this.#bufferIds = new Map();
    this.#registrations = new Map();
    this.#projectId = null;
  }

  getBufferIdForReference(reference: SynthSampleReference): number | undefined {
    return this.#bufferIds.get(synthSampleBufferKey(reference, this.#projectId));
  }

  /** Those that sounding oscillators play, each once. */
  collectSampleReferencesFromPatch({ oscA, oscB }: SynthPatch): readonly SynthSampleReference[] {
    const references = [oscA, oscB].flatMap(({ enabled, source }) =>
      enabled && source.mode === "sample" ? source.sampleRef : [],
    );
    return [...new Map(references.map((each) => [synthSampleBufferKey(each, this.#projectId), each])).values()];
  }

  /** By their keys. */
  getMissingSampleIdsFromPatch(patch: SynthPatch): readonly string[] {
    return this.collectSampleReferencesFromPatch(patch)
      .map((reference) => synthSampleBufferKey(reference, this.#projectId))
      .filter((key) => !this.#bufferIds.has(key));
  }

  /** Lets the host load what the patch plays. The answer is what is still missing then. */
  async preloadPatchSamples(patch: SynthPatch, context: SynthSampleContext): Promise<readonly string[]> {
    this.#projectId = context.projectId;
    const references = this.collectSampleReferencesFromPatch(patch);
    await Promise.all(references.map((reference) => this.ensureReferenceRegistered(reference, context)));
    return this.getMissingSampleIdsFromPatch(patch);
  }

  /** Nothing for a sample that the host can't get at. All who ask at once share one registration. */
  async ensureReferenceRegistered(
    reference: SynthSampleReference,
    context: SynthSampleContext,
  ): Promise<number | undefined> {
    this.#projectId = context.projectId;
    const key = synthSampleBufferKey(reference, context.projectId);
    const [bufferIds, registrations] = [this.#bufferIds, this.#registrations];
    const known = bufferIds.get(key) ?? registrations.get(key);
    if (known !== undefined) return known;
    const registration = register(reference, key, context);
    registrations.set(key, registration);
    try {
      const bufferId = await registration;
      if (bufferId !== undefined) bufferIds.set(key, bufferId);
      return bufferId;
    } finally {
      registrations.delete(key);
    }
  }
}

async function register(
  reference: SynthSampleReference,
  key: string,
  context: SynthSampleContext,
): Promise<number | undefined> {
  const registration = await registrationOf(reference, key, context);
  if (!registration) return undefined;
  const { ok } = await context.registerSampleAsset(registration);
  return ok ? registration.bufferId : undefined;
}

async function registrationOf(
  reference: SynthSampleReference,
  key: string,
  { projectId, resolveSamplePath }: SynthSampleContext,
): Promise<SampleRegistration | undefined> {
  if (reference.kind === "projectAsset" && projectId) {
    return projectAssetRegistration(
      { asset: reference.asset, bufferId: projectSynthSampleBufferId(key) },
      "instrument",
    );
  }
  const sampleUrl = reference.kind === "curated" && curatedSynthSampleUrl(reference.sourceId);
  if (!sampleUrl) return undefined;
  const absolutePath = await resolveSamplePath({
    bufferKey: key,
    sampleUrl,
    instrumentId: INSTRUMENT_ID,
    presetId: PRESET_ID,
  });
  if (!absolutePath) return undefined;
  return buildSampleAssetRegistration({
    assetId: sidecarSampleAssetId(INSTRUMENT_ID, PRESET_ID, key, absolutePath),
    absolutePath,
    bufferId: nextSynthSampleBufferId(),
    usage: "instrument",
  });
}
