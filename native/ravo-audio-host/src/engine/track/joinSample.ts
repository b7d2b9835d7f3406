import type { InstrumentSample, SamplerLayer } from "../../sampler/samplerVoice.ts";

/**
 * Where a sample has got to when playing begins in the middle of its note, in the frames that its layer counts in.
 * Undefined when it has ended by then.
 */
export function frameReached(
  sample: InstrumentSample,
  layer: SamplerLayer,
  framesGone: number,
  sampleRate: number,
): number | undefined {
  const layerRate = sample.layerSampleRate ?? sample.sampleRate;
  const scale = layerRate / sample.sampleRate;
  const reached = (layer.startFrame ?? 0) + (framesGone * layer.playbackRate * layerRate) / sampleRate;
  const loopStart = layer.loopStartFrame === undefined ? (sample.loopStartFrame ?? 0) * scale : layer.loopStartFrame;
  const loopEnd = layer.loopEndFrame === undefined ? (sample.loopEndFrame ?? 0) * scale : layer.loopEndFrame;
  const loopFrames = (loopEnd ?? 0) - (loopStart ?? 0);
  if (loopFrames > 0 && reached >= loopEnd!) return (loopStart ?? 0) + ((reached - loopEnd!) % loopFrames);
  return reached < sample.frameCount * scale ? reached : undefined;
}
