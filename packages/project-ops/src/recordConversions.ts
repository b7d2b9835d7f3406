// How the lists and records that the studio page holds, or gets from elsewhere, become the records of a snapshot.
import { clampMasterVolumeDb } from "./projectSettings.ts";
import { CLIP_FIELDS } from "./recordFields/clipFields.ts";
import { fieldNames, pickPresent } from "./recordFields/fieldTable.ts";
import { PROJECT_FIELDS } from "./recordFields/projectFields.ts";
import { TRACK_FIELDS } from "./recordFields/trackFields.ts";
import type {
  AutomationLaneRecord,
  ClipRecord,
  EngineProjectSnapshot,
  ProjectMetadataRecord,
  TrackRecord,
} from "./records.ts";

/**
 * A track as callers may hold it: the three fields that buildTrackRecord can fill in may be
 * missing, the other required ones may not.
 */
type GivenTrack = Omit<TrackRecord, "orderIndex" | "recordArmed" | "monitorEnabled"> & Partial<TrackRecord>;

export interface ProjectEntityLists {
  readonly projectId: string;
  readonly revision: number;
  readonly tracks: readonly GivenTrack[];
  readonly clips: readonly ClipRecord[];
  readonly automationLanes?: readonly AutomationLaneRecord[];
}

export function buildEngineProjectSnapshot(
  { projectId, revision, tracks, clips, automationLanes }: ProjectEntityLists,
  project?: Partial<ProjectMetadataRecord> | null,
): EngineProjectSnapshot {
  // Nothing is sorted here: both lists keep their order, and a track's index serves as its place
  // if it has none. Lanes are passed on as the same array, and without them the key is left out
  // instead of holding undefined.
  return {
    projectId,
    revision,
    project: buildProjectRecord(projectId, revision, project),
    tracks: tracks.map((track, position) => buildTrackRecord(track, projectId, position)),
    clips: clips.map(buildClipRecord),
    ...(automationLanes && { automationLanes }),
  };
}

export function buildProjectRecord(
  projectId: string,
  revision: number,
  source?: Partial<ProjectMetadataRecord> | null,
): ProjectMetadataRecord {
  // The spread comes first so that the three required fields override it. The id is thus the
  // argument's even if the source has another, while the source's revision goes before the
  // argument's, which only fills a gap. Nulls in other fields stay, since they say that a value
  // was taken away.
  return {
    ...pickPresent(source ?? {}, fieldNames(PROJECT_FIELDS)),
    id: projectId,
    name: source?.name ?? "",
    revision: source?.revision ?? revision,
  };
}

export function buildTrackRecord(track: GivenTrack, projectId: string, position = 0): TrackRecord {
  // Dropping undefined here is what lets the defaults below hold: spread later, `recordArmed:
  // undefined` would overwrite false. Keys that TRACK_FIELDS doesn't list go as well.
  const { instrumentId, ...given } = pickPresent(track, fieldNames(TRACK_FIELDS));
  // Defaults first, then the track's own values, so a given `projectId` or `orderIndex` wins over
  // the arguments. A null `instrumentId` is left out, unlike other nulls.
  return {
    projectId,
    orderIndex: position,
    recordArmed: false,
    monitorEnabled: false,
    ...given,
    ...(typeof instrumentId === "string" && { instrumentId }),
  };
}

/**
 * The copy is shallow: nested values such as `audioState` are shared with the given clip and
 * mustn't be changed in place.
 */
export function buildClipRecord(clip: ClipRecord): ClipRecord {
  return pickPresent(clip, fieldNames(CLIP_FIELDS));
}

/** The cloud's side of a sync conflict, as it is kept until the user decides. */
export function toConflictSnapshot(
  snapshot: Omit<EngineProjectSnapshot, "project">,
): Omit<EngineProjectSnapshot, "project"> {
  const { projectId, revision, tracks, clips, automationLanes } = snapshot;
  // Tracks lose only an `instrumentId` that is null or undefined and keep whatever else they hold;
  // clips are cut down to the fields of CLIP_FIELDS.
  return {
    projectId,
    revision,
    tracks: tracks.map(({ instrumentId, ...track }) => (instrumentId == null ? track : { ...track, instrumentId })),
    clips: clips.map(buildClipRecord),
    ...(automationLanes && { automationLanes }),
  };
}

export function projectRecordForList({
  updatedAt,
  masterVolumeDb,
  ...record
}: ProjectMetadataRecord): ProjectMetadataRecord {
  // A null volume stays null and an absent one stays absent; only a number is clamped. A null
  // `updatedAt` is left out.
  return {
    ...record,
    ...(updatedAt != null && { updatedAt }),
    ...(masterVolumeDb !== undefined && {
      masterVolumeDb: masterVolumeDb === null ? null : clampMasterVolumeDb(masterVolumeDb),
    }),
  };
}

/** "Any" stands for no key and for no scale. */
export interface CompositionSettings {
  readonly tempo: number;
  readonly selectedKey: string;
  readonly selectedScale: string;
  readonly timeSignature: string;
  readonly quantization: number;
}

export function projectRecordToCompositionSettings(
  record: Partial<ProjectMetadataRecord>,
): Partial<CompositionSettings> {
  // For key and scale null is an answer and becomes "Any", while for the other three it counts as
  // absent. With `{ key: null, tempo: null }` the result is just `{ selectedKey: "Any" }`, so
  // spreading it over existing settings leaves their tempo alone.
  const { tempo, key, scale, timeSignature, quantization } = record;
  return {
    ...(tempo != null && { tempo }),
    ...(key !== undefined && { selectedKey: key ?? "Any" }),
    ...(scale !== undefined && { selectedScale: scale ?? "Any" }),
    ...(timeSignature != null && { timeSignature }),
    ...(quantization != null && { quantization }),
  };
}
