/*
 * Measures level, stereo image and frequency bands of one track in a single pass. The stereo image
 * needs no listener of its own: it is derived from the sums that the level parts keep anyway.
 */
import type { SidecarOfflineAnalysisMixTrack } from "@corvane/agent/audioEngine";
import { createLevelParts, readLevel } from "./level/levelMeter.ts";
import { stereoImage } from "./level/stereoImage.ts";
import { createMeter, type MeasuredRange, type Meter, WHOLE_SOUND } from "./meter.ts";
import { rounded } from "./rounded.ts";
import { FrequencyBands } from "./tone/frequencyBands.ts";

/**
 * The meter doesn't know which track it hears, so the id is left to the caller; every other field
 * must be filled.
 */
export type MixTrackReading = Required<Omit<SidecarOfflineAnalysisMixTrack, "trackId">>;

/** Measures what is reported of each track of a mix. */
export function createMixTrackMeter(sampleRate: number, range: MeasuredRange = WHOLE_SOUND): Meter<MixTrackReading> {
  const levelParts = createLevelParts(sampleRate);
  const bands = new FrequencyBands(sampleRate);
  return createMeter(sampleRate, range, [...Object.values(levelParts), bands], () => {
    const { balance, correlation, width } = stereoImage(levelParts.totals);
    return {
      level: readLevel(levelParts),
      stereo: { balance: rounded(balance), correlation: rounded(correlation, 4), width: rounded(width, 4) },
      bands: bands.read().map((level) => rounded(level)),
    };
  });
}
