import { pickDefined } from "@corvane/sound-catalog";
import type { TrackRecord } from "./records.ts";

/** What a track plays at before its mixer strip was touched: new tracks don't hold these fields. */
export const DEFAULT_MIXER_STRIP = {
  volume: 0.85,
  pan: 0,
  muted: false,
  solo: false,
} as const satisfies Partial<TrackRecord>;

export function withMixerDefaults(track: TrackRecord): TrackRecord {
  return { ...DEFAULT_MIXER_STRIP, ...pickDefined(track) };
}
