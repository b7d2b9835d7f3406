import type { SynthPatch, SynthSampleReference } from "@corvane/sound-catalog";
import type { OscillatorBufferIds } from "../../plans/index.ts";

export type GetBufferId = (reference: SynthSampleReference) => number | undefined;

/** The buffers of the samples that sounding oscillators play, as far as the host holds them. */
export function oscillatorBufferIds(patch: SynthPatch, getBufferId: GetBufferId): OscillatorBufferIds {
  const bufferIdOf = ({ enabled, source }: SynthPatch["oscA"]) =>
    enabled && source.mode === "sample" ? getBufferId(source.sampleRef) : undefined;
  const [oscA, oscB] = [bufferIdOf(patch.oscA), bufferIdOf(patch.oscB)];
  return { ...(oscA !== undefined && { oscA }), ...(oscB !== undefined && { oscB }) };
}
