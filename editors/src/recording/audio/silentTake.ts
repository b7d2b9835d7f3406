import type { SampleFilePeaks } from "@corvane/agent";

/** -60 dB: the noise of an input to which nothing is connected, or whose microphone is switched off. */
const SILENCE = 0.001;

export const SILENT_TAKE =
  "The recording is silent: no sound came in. Check the microphone or cable, and the audio input in Settings, Recording.";

/** Who plays doesn't hear it: the input isn't always monitored. */
export const isSilentTake = ({ min, max }: SampleFilePeaks): boolean =>
  max.every((highest, column) => Math.max(highest, -min[column]!) < SILENCE);
