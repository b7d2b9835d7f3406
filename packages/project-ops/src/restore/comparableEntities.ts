// What of an entity counts when two of its states are compared: what a person would notice, however it is stored.
import type { AutomationLaneRecord, ClipRecord, ProjectMetadataRecord, TrackRecord } from "../records.ts";
import { withTrackDefaults } from "../trackDefaults.ts";
import { readEffects } from "./effectReading.ts";
import { withLastingTarget } from "./restoreLanes.ts";

const GUARDED_TRACK_FIELDS = [
  "instrumentId",
  "presetId",
  "deviceKind",
  "instrumentSource",
  "automationMode",
  "orderIndex",
  "recordArmed",
  "monitorEnabled",
  "name",
  "colorIndex",
  "volume",
  "pan",
  "muted",
  "solo",
] as const satisfies readonly (keyof TrackRecord)[];

export function guardedTrackFields(track: TrackRecord): Partial<TrackRecord> {
  const complete = withTrackDefaults(track);
  const fields = GUARDED_TRACK_FIELDS.map((field) => [field, complete[field]]);
  return { ...Object.fromEntries(fields), effects: readEffects(track.effects) };
}

export function guardedClipFields(clip: ClipRecord) {
  const { id, trackId, name, ravoscript, startBeat, lengthBeats, contentOffsetBeats } = clip;
  const { asset = null, audioState = null } = clip;
  return { id, trackId, name, ravoscript, startBeat, lengthBeats, contentOffsetBeats, asset, audioState };
}

/** A setting that was taken back to none is null, where one that was never made is missing. */
export function guardedProjectMetadata({ revision, updatedAt, ...settings }: ProjectMetadataRecord) {
  return Object.fromEntries(Object.entries(settings).filter(([, value]) => value != null));
}

/** The tracks are those that the lane stood among, for a lane of an older project names an effect by its place. */
export function guardedLane(lane: AutomationLaneRecord, tracks: readonly TrackRecord[]): AutomationLaneRecord {
  return { ...withLastingTarget(lane, tracks), enabled: lane.enabled ?? true };
}
