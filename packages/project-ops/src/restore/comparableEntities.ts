// What of an entity counts when two of its states are compared: what a person would notice, however it is stored.

import { withLastingTarget } from "../automationTargets.ts";
import { CLIP_CONTENT } from "../recordFields/clipFields.ts";
import { pickPresent } from "../recordFields/fieldTable.ts";
import { TRACK_CONTENT } from "../recordFields/trackFields.ts";
import type { AutomationLaneRecord, ClipRecord, ProjectMetadataRecord, TrackRecord } from "../records.ts";
import { withTrackDefaults } from "../trackDefaults.ts";
import { readEffects } from "./effectReading.ts";

export function guardedTrackFields(track: TrackRecord): Partial<TrackRecord> {
  const { instrumentSource = {}, effects } = track;
  return { ...pickPresent(withTrackDefaults(track), TRACK_CONTENT), instrumentSource, effects: readEffects(effects) };
}

export function guardedClipFields(clip: ClipRecord): Partial<ClipRecord> {
  return { id: clip.id, ...Object.fromEntries(CLIP_CONTENT.map((field) => [field, clip[field] ?? null])) };
}

/** A setting that was taken back to none is null, where one that was never made is missing. */
export function guardedProjectMetadata({ revision, updatedAt, ...settings }: ProjectMetadataRecord) {
  return Object.fromEntries(Object.entries(settings).filter(([, value]) => value != null));
}

/** The tracks are those that the lane stood among, for a lane of an older project names an effect by its place. */
export function guardedLane(lane: AutomationLaneRecord, tracks: readonly TrackRecord[]): AutomationLaneRecord {
  return { ...withLastingTarget(lane, tracks), enabled: lane.enabled ?? true };
}
