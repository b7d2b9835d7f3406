import { DEFAULT_AUTOMATION_RECORDING_MODE, pickDefined } from "@corvane/sound-catalog";
import type { TrackRecord } from "./records.ts";

/** What a track plays at until someone sets it: new tracks don't hold these fields. */
export const TRACK_DEFAULTS = {
  volume: 0.85,
  pan: 0,
  muted: false,
  solo: false,
  automationMode: DEFAULT_AUTOMATION_RECORDING_MODE,
} as const satisfies Partial<TrackRecord>;

export function withTrackDefaults(track: TrackRecord): TrackRecord {
  return { ...TRACK_DEFAULTS, ...pickDefined(track) };
}
