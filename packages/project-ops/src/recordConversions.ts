// How the lists and records that the studio page holds, or gets from elsewhere, become the records of a snapshot.
import { clampMasterVolumeDb } from "./projectSettings.ts";
import type {
  AutomationLaneRecord,
  ClipRecord,
  EngineProjectSnapshot,
  ProjectMetadataRecord,
  ProvisionalPreview,
  TrackRecord,
} from "./records.ts";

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
  return {
    id: projectId,
    name: source?.name ?? "",
    revision: source?.revision ?? revision,
    ...pickPresent(source ?? {}, [
      "description",
      "tags",
      "tempo",
      "key",
      "scale",
      "timeSignature",
      "loopStart",
      "loopEnd",
      "loopEnabled",
      "masterVolumeDb",
      "quantization",
      "updatedAt",
    ]),
  };
}

export function buildTrackRecord(track: GivenTrack, projectId: string, position = 0): TrackRecord {
  return {
    id: track.id,
    name: track.name,
    ravoscript: track.ravoscript,
    version: track.version,
    projectId: track.projectId ?? projectId,
    orderIndex: track.orderIndex ?? position,
    recordArmed: track.recordArmed ?? false,
    monitorEnabled: track.monitorEnabled ?? false,
    ...copyOptionalTrackFields(track),
  };
}

function copyOptionalTrackFields(track: GivenTrack): Partial<TrackRecord> {
  return {
    ...pickPresent(track, [
      "deviceKind",
      "trackKind",
      "colorIndex",
      "volume",
      "pan",
      "muted",
      "solo",
      "effects",
      "instrumentSource",
      "presetId",
      "automationMode",
      ...PROVISIONAL_FIELDS,
    ]),
    ...(typeof track.instrumentId === "string" && { instrumentId: track.instrumentId }),
  };
}

export function buildClipRecord(clip: ClipRecord): ClipRecord {
  return {
    id: clip.id,
    trackId: clip.trackId,
    name: clip.name,
    ravoscript: clip.ravoscript,
    version: clip.version,
    startBeat: clip.startBeat,
    lengthBeats: clip.lengthBeats,
    contentOffsetBeats: clip.contentOffsetBeats,
    ...copyOptionalClipFields(clip),
  };
}

function copyOptionalClipFields(clip: ClipRecord): Partial<ClipRecord> {
  return pickPresent(clip, ["createdAt", "updatedAt", ...PROVISIONAL_FIELDS, "asset", "audioState"]);
}

/** The cloud's side of a sync conflict, as it is kept until the user decides. */
export function toConflictSnapshot(
  snapshot: Omit<EngineProjectSnapshot, "project">,
): Omit<EngineProjectSnapshot, "project"> {
  const { projectId, revision, tracks, clips, automationLanes } = snapshot;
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
  const { tempo, key, scale, timeSignature, quantization } = record;
  return {
    ...(tempo != null && { tempo }),
    ...(key !== undefined && { selectedKey: key ?? "Any" }),
    ...(scale !== undefined && { selectedScale: scale ?? "Any" }),
    ...(timeSignature != null && { timeSignature }),
    ...(quantization != null && { quantization }),
  };
}

const PROVISIONAL_FIELDS = [
  "provisionalRavoscript",
  "provisionalBaseVersion",
  "provisionalPatchId",
  "provisionalCreatedAt",
  "provisionalAddedLines",
  "provisionalRemovedLines",
] as const satisfies readonly (keyof ProvisionalPreview)[];

/** Null is present, for it says that there is nothing. */
function pickPresent<Source extends object, Field extends keyof Source>(
  source: Source,
  fields: readonly Field[],
): Pick<Source, Field> {
  const present = fields.filter((field) => source[field] !== undefined).map((field) => [field, source[field]]);
  return Object.fromEntries(present);
}
