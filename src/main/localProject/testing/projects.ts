/*
 * Supplies the small project that the other helpers build on, and writes log entries for it. The
 * record builders start from fixed defaults and let the caller's fields replace them, so a test
 * names just what matters to it. Their defaults fit together: the track and clip ids come from
 * `testId`, and the default clip lies on the default track.
 */
import { randomUUID } from "node:crypto";
import type { OperationMetadata, OperationSource, OperationStatus } from "@corvane/agent";
import {
  type ClipRecord,
  type EngineProjectSnapshot,
  entityVersion,
  type ProjectMetadataRecord,
  type ProjectOperation,
  type TrackInstrumentSettings,
  type TrackRecord,
} from "@corvane/project-ops";
import { DEFAULT_SYNTH_PATCH, type ProjectAssetReference } from "@corvane/sound-catalog";
import { insertClientOperationKey, nextLocalSequence } from "../repository/operationLog.ts";
import type { LocalProjectStore } from "../repository/store.ts";

/** The same id for the same number: `testId(7)`. */
export function testId(number: number): string {
  // The number fills the last group, which has 12 digits, so longer numbers would no longer give a
  // well-formed id.
  return `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;
}

/**
 * Numbers 1 to 3 are taken by the default project, track and clip; other things need other
 * numbers.
 */
export const PROJECT_ID = testId(1);
export const TRACK_ID = testId(2);

export function testTrack(fields: Partial<TrackRecord> = {}): TrackRecord {
  return {
    id: TRACK_ID,
    name: "Track",
    ravoscript: "",
    version: entityVersion(1),
    orderIndex: 0,
    recordArmed: false,
    monitorEnabled: false,
    ...fields,
  };
}

/**
 * A second clip in the same snapshot needs an id of its own, as the default is fixed.
 */
export function testClip(fields: Partial<ClipRecord> = {}): ClipRecord {
  return {
    id: testId(3),
    trackId: TRACK_ID,
    name: "Clip",
    ravoscript: "",
    version: entityVersion(1),
    startBeat: 0,
    lengthBeats: 4,
    contentOffsetBeats: 0,
    ...fields,
  };
}

export function testAsset(number: number, fields: Partial<ProjectAssetReference> = {}): ProjectAssetReference {
  // The hash repeats the number's last digit, so assets 12 and 22 have different ids but the same
  // content hash. Pass `contentHash` where contents must differ.
  return { assetId: testId(number), contentHash: String(number % 10).repeat(64), byteLength: 1000, ...fields };
}

/** What a synthesizer is set to whose second oscillator plays the sound. */
export function playingSample(asset: ProjectAssetReference): TrackInstrumentSettings {
  const sampleRef = { kind: "projectAsset", asset } as const;
  const source = { mode: "sample", sampleRef, rootMidiNote: 60, pitchTracking: true, playbackMode: "oneShot" } as const;
  // Copies the default patch and its `oscB` instead of changing them, since they are shared with
  // everything else that uses the default.
  return { synthPatch: { ...DEFAULT_SYNTH_PATCH, oscB: { ...DEFAULT_SYNTH_PATCH.oscB, enabled: true, source } } };
}

/** One track and no clips, unless given. */
export function testSnapshot(
  content: Partial<Pick<EngineProjectSnapshot, "projectId" | "revision" | "tracks" | "clips" | "automationLanes">> = {},
  project: Partial<ProjectMetadataRecord> = {},
): EngineProjectSnapshot {
  // Taken out first because the id and the revision are also written into the project record,
  // where they should match the snapshot's.
  const { projectId = PROJECT_ID, revision = 5 } = content;
  return {
    projectId,
    revision,
    project: { id: projectId, name: "Song", revision, tempo: 120, timeSignature: "4/4", ...project },
    tracks: [testTrack()],
    clips: [],
    ...content,
  };
}

interface TestLogEntry {
  readonly projectId?: string;
  readonly ops?: readonly ProjectOperation[];
  readonly status?: OperationStatus;
  readonly source?: OperationSource;
  readonly clientOpId?: string;
  readonly metadata?: OperationMetadata;
  /**
   * Left out, it is the next number for the project.
   */
  readonly localSequence?: number;
  /**
   * Used for the entry's creation time as well, and for its key and outbox row.
   */
  readonly operationTime?: number;
  /** In the outbox too, waiting. */
  readonly queued?: boolean;
}

/** Puts an entry into the log as it would be stored, without applying it. Answers its id. */
export function insertLogEntry(store: LocalProjectStore, entry: TestLogEntry = {}): string {
  // A random `clientOpId` keeps entries apart when a test does not care about it.
  const { projectId = PROJECT_ID, clientOpId = randomUUID(), operationTime = 1000 } = entry;
  const id = randomUUID();
  store.db
    .prepare(
      `INSERT INTO project_operation_log (
         id, project_id, local_sequence, client_op_id, base_revision, source, status, ops_json, metadata_json,
         created_at, operation_time
       ) VALUES (?, ?, ?, ?, 5, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      id,
      projectId,
      entry.localSequence ?? nextLocalSequence(store, projectId),
      clientOpId,
      entry.source ?? "local",
      entry.status ?? "pending",
      JSON.stringify(entry.ops ?? []),
      entry.metadata ? JSON.stringify(entry.metadata) : null,
      operationTime,
      operationTime,
    );
  // The key ties the `clientOpId` to the log row, so an entry put in by hand has one too.
  insertClientOperationKey(store, projectId, clientOpId, id, operationTime);
  if (entry.queued) {
    store.db
      .prepare("INSERT INTO sync_outbox (operation_id, project_id, state, created_at) VALUES (?, ?, 'pending', ?)")
      .run(id, projectId, operationTime);
  }
  // This is the id of the log row, which the outbox refers to as `operation_id`, and not the
  // `clientOpId`.
  return id;
}
