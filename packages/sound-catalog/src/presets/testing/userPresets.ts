/*
 * Builds small valid references, patches and envelopes for the preset tests. The same arguments
 * give equal values each time, so a test can build its expected value again instead of keeping the
 * first one.
 */
import type { SynthSampleReference } from "../../synth/model/sampleReference.ts";
import type { SynthPatch } from "../../synth/model/synthPatch.ts";
import { normalizeSynthPatch } from "../../synth/patch/normalizeSynthPatch.ts";
import type { EmbeddedSampleReference } from "../patchSampleRefs.ts";
import type { UserPresetEnvelope } from "../userPresetEnvelope.ts";

/**
 * Hashes are 64 hexadecimal digits, and these two differ from the first digit on.
 */
export const hashA = "a".repeat(64);
export const hashB = "b".repeat(64);

export function embedded(contentHash: string, byteLength = 4, mediaType = "audio/wav"): EmbeddedSampleReference {
  return { kind: "embedded", contentHash, byteLength, mediaType };
}

export function projectAsset(contentHash: string, byteLength = 4) {
  // The id follows from the hash: hashA gives an id that ends in "aaaaaaaaaaaa". Assets with the
  // same content therefore share an id, and the result still has the form of a version 4 UUID.
  const assetId = `3f2504e0-4f89-41d3-9a0c-${contentHash.slice(0, 12)}`;
  return { kind: "projectAsset", asset: { assetId, contentHash, byteLength } } as const;
}

export const legacy = { kind: "unavailableLegacy", legacySampleId: "gone" } as const;

/** Oscillators without a sample play a waveform. */
export function patchPlaying(oscA?: SynthSampleReference, oscB?: SynthSampleReference): SynthPatch {
  // Without a reference this yields undefined, which leaves that oscillator to
  // normalizeSynthPatch.
  const oscillator = (sampleRef?: SynthSampleReference) => sampleRef && { source: { mode: "sample", sampleRef } };
  return normalizeSynthPatch({ oscA: oscillator(oscA), oscB: oscillator(oscB) });
}

/**
 * Changes replace whole top-level fields. A test that passes a payload must give the complete
 * payload, since nothing is merged inside it.
 */
export function envelope(changes: Partial<UserPresetEnvelope> = {}): UserPresetEnvelope {
  return {
    id: "3f2504e0-4f89-41d3-9a0c-0305e82c3301",
    revision: "1",
    deviceKind: "synth",
    schemaVersion: 1,
    name: "Mine",
    category: "keys",
    createdAt: "2025-03-01T12:00:00.000Z",
    updatedAt: "2025-03-01T12:00:00.000Z",
    lineage: { factoryPresetId: "ravo.synth.factory.keys.01" },
    payload: { patch: patchPlaying() },
    ...changes,
  };
}
