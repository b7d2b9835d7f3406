import type { PlaybackSampleHandleRef } from "@corvane/agent";
import type { SamplerOneShot } from "../../sampler/instrument/multisampledInstrument.ts";
import type { SamplerPlanLayer } from "../../sampler/instrument/noteLayers.ts";
import type { OscillatorBufferIds } from "../synth/engineSynthPatch.ts";

/** The samples of an offline render, which doesn't share those of the live engine. */
export interface CapturedResources {
  /** By `projectAudioKey`. */
  readonly projectAudioBufferIds: ReadonlyMap<string, number>;
  readonly samplerByTrack: ReadonlyMap<string, CapturedSampler>;
  readonly synthSampleBufferIdsByTrack?: ReadonlyMap<string, OscillatorBufferIds>;
}

export interface CapturedSampler {
  readonly presetId: string;
  readonly sampleHandles: readonly PlaybackSampleHandleRef[];
  /** By `samplerLayerNoteKey`; empty for a key that the instrument doesn't reach. */
  readonly layersByNoteKey: ReadonlyMap<string, readonly SamplerPlanLayer[]>;
  readonly oneShotsByNoteKey: ReadonlyMap<string, SamplerOneShot>;
}

export const projectAudioKey = (projectId: string, assetId: string, contentHash: string): string =>
  [projectId, assetId, contentHash].join("\0");
