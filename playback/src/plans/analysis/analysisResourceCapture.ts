import type { SampleAssetUsage } from "@corvane/agent";
import type { ProjectAssetReference } from "@corvane/sound-catalog";
import type { SamplePathRequest } from "../../sampler/hostSamples/hostSamples.ts";
import { sidecarSampleAssetId } from "../../sampler/hostSamples/sidecarSampleAssetId.ts";
import type { LoopFrames } from "../../sampler/instrument/loopFrames.ts";
import type { SampleShape } from "../../sampler/instrument/sampleShape.ts";
import { mergeSampleAssetUsage } from "../offline/exportSampleSpace.ts";

type MeasuredAsset = Pick<ProjectAssetReference, "assetId" | "contentHash" | "byteLength">;

/** A sample that a measurement needs. Its ids depend on what it is alone, so that the same request can be recognised. */
interface AnalysisResourceIds {
  readonly identity: string;
  /** Stands in the plan until the host holds the sample. */
  readonly logicalBufferId: number;
  readonly logicalAssetId: string;
  /** The plan can do without it. */
  readonly optional: boolean;
}

interface AnalysisProjectAsset extends AnalysisResourceIds {
  readonly kind: "projectAsset";
  readonly projectId: string;
  readonly usage: SampleAssetUsage;
  readonly asset: MeasuredAsset;
}

interface AnalysisInstrumentSample extends AnalysisResourceIds, SamplePathRequest, LoopFrames {
  readonly kind: "instrumentSample";
  readonly shape?: SampleShape;
}

export type AnalysisResource = AnalysisProjectAsset | AnalysisInstrumentSample;

export const IDENTITY_SEPARATOR = "\u001f";

export class AnalysisResourceCapture {
  readonly #entries = new Map<string, AnalysisResource>();
  readonly #identities = new Map<number, string>();

  addProjectAsset(
    projectId: string,
    { assetId, contentHash, byteLength }: MeasuredAsset,
    usage: SampleAssetUsage,
    optional = false,
  ): AnalysisResource {
    const identity = ["project", projectId, assetId, contentHash, byteLength].join(IDENTITY_SEPARATOR);
    const known = this.#entries.get(identity);
    const merged = known?.kind === "projectAsset" ? mergeSampleAssetUsage(known.usage, usage) : usage;
    const asset = { assetId, contentHash, byteLength };
    return this.#add({ kind: "projectAsset", identity, projectId, asset, usage: merged }, optional);
  }

  addInstrumentSample(
    sample: Omit<AnalysisInstrumentSample, "kind" | Exclude<keyof AnalysisResourceIds, "identity">>,
    optional = false,
  ): AnalysisResource {
    return this.#add(this.#entries.get(sample.identity) ?? { kind: "instrumentSample", ...sample }, optional);
  }

  /** In the order in which they were first needed. */
  values(): readonly AnalysisResource[] {
    return [...this.#entries.values()];
  }

  #add(
    resource: Omit<AnalysisProjectAsset, Ids> | Omit<AnalysisInstrumentSample, Ids>,
    optional: boolean,
  ): AnalysisResource {
    const { identity } = resource;
    const known = this.#entries.get(identity);
    let logicalBufferId = FIRST_LOGICAL_BUFFER_ID + (hash(identity) % LOGICAL_BUFFER_IDS);
    // Of the thousands of samples of a large song, two may meet, and would do so at every try.
    while ((this.#identities.get(logicalBufferId) ?? identity) !== identity) logicalBufferId += 1;
    this.#identities.set(logicalBufferId, identity);
    const entry: AnalysisResource = {
      ...resource,
      logicalBufferId,
      logicalAssetId: sidecarSampleAssetId("AudioAnalysisIdentity", "captured", String(logicalBufferId), identity),
      optional: optional && (known?.optional ?? true),
    };
    this.#entries.set(identity, entry);
    return entry;
  }
}

type Ids = "logicalBufferId" | "logicalAssetId" | "optional";

const FIRST_LOGICAL_BUFFER_ID = 600_000_000;
const LOGICAL_BUFFER_IDS = 300_000_000;

/** FNV-1a over the UTF-16 code units. */
function hash(text: string): number {
  let value = 2166136261;
  for (let index = 0; index < text.length; index++) value = Math.imul(value ^ text.charCodeAt(index), 16777619);
  return value >>> 0;
}
