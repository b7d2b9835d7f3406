import type { SampleFilePeaks } from "@corvane/agent";

/** -60 dB: the noise of an input to which nothing is connected, or whose microphone is switched off. */
const SILENCE = 0.001;
/** The last step of a card with 16 bits lies a little below 1. */
const FULL_SCALE = 0.999;

const SILENT =
  "The recording is silent: no sound came in. Check the microphone or cable, and the audio input in Settings, Recording.";
const TOO_LOUD =
  "The input was too loud: the loudest parts of the recording are distorted. Turn the input down, then record again.";

/** What is to be said of the level at which a take came in. Who plays hears neither: the input isn't always monitored. */
export function wrongInputLevel({ min, max }: SampleFilePeaks): string | null {
  const loudest = max.reduce((peak, highest, column) => Math.max(peak, highest, -min[column]!), 0);
  if (loudest < SILENCE) return SILENT;
  return loudest > FULL_SCALE ? TOO_LOUD : null;
}
