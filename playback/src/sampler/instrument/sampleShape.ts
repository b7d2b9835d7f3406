import type { ProjectAssetReference } from "@corvane/sound-catalog";
import type { SampleShape } from "../../library/index.ts";

export type { SampleShape };

const USUAL_SAMPLE_RATE = 48_000;
/** Longer than the sound of a sample that doesn't say how long it is. */
const LONG_SECONDS = 30;

export function projectSampleShape({ durationSeconds, sampleRate }: ProjectAssetReference): SampleShape {
  const rate = sampleRate || USUAL_SAMPLE_RATE;
  return { sampleRate: rate, length: Math.max(1, Math.ceil((durationSeconds || LONG_SECONDS) * rate)) };
}
