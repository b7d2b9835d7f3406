/*
 * Writes an SQLite file in the old table layout and keeps beside it the snapshots that its three
 * projects showed. The clips, snapshots and operations are built once, on import.
 * `createOldDatabase` then stores them as rows: confirmed and shown snapshots in `project_state`,
 * edits in `project_operation_log`, and what is unsent in `sync_outbox` too. The exported
 * snapshots are the very values stored as working snapshots, so a change to a take, a tempo or an
 * edit has to be carried through to the matching `shown` constant by hand. Rows that others refer
 * to go in first.
 */
import { join } from "node:path";
import {
  applyProjectOperations,
  type ClipRecord,
  type EngineProjectSnapshot,
  entityVersion,
  type ProjectOperation,
} from "@corvane/project-ops";
import Database from "better-sqlite3";
import { LOCAL_MUTATION_RECEIPT_METADATA_KEY } from "../../mutationReceipt.ts";
import { temporaryDirectory } from "../../testing/openTestStore.ts";
import { testAsset, testClip, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { OLD_TABLES } from "./oldTables.ts";

/**
 * `FIRST_TAKE` names a clip in each of the three projects, so a clip id alone doesn't tell the
 * project.
 */
export const [SONG, JAM, SKETCH] = [testId(1), testId(1001), testId(2001)];
const [VOCALS, PIANO] = [testId(2), testId(3)];
export const [FIRST_TAKE, VERSE] = [testId(11), testId(14)];
const [SECOND_TAKE, THIRD_TAKE] = [testId(12), testId(13)];

/** An audio clip as it was then, with its window in beats. */
function legacyAudioClip(id: string, startBeat: number, lengthBeats: number, fields: Partial<ClipRecord> = {}) {
  // The name comes from the end of the id, and `fields` are spread last, so that they win over
  // what is set here.
  const place = { id, name: `Take ${id.slice(-2)}`, trackId: VOCALS, startBeat, lengthBeats };
  return testClip({ ...place, asset: testAsset(90), ...fields });
}

const verse = testClip({ id: VERSE, trackId: PIANO, name: "Verse", ravoscript: "@1:1 C4 90 → 1" });

/** The oldest tracks had no order and nothing about recording. */
const tracks = [
  { id: VOCALS, name: "Vocals", trackKind: "audio" as const },
  { id: PIANO, name: "Piano" },
].map((fields) => {
  // Taken out of the object, not set to undefined, so that the stored JSON lacks the keys. The
  // cast below only satisfies the type: reading one of them gives undefined.
  const { orderIndex, recordArmed, monitorEnabled, ...track } = testTrack(fields);
  return track as typeof track & { orderIndex: number; recordArmed: boolean; monitorEnabled: boolean };
});

/** At this tempo, four beats made into seconds and back are a little more than four. */
const TEMPO = 79;
/**
 * Beats 0 to 4 and 8 to 16 are taken, which leaves the gap from 4 to 8 for the third take.
 */
const confirmedTakes = [
  legacyAudioClip(FIRST_TAKE, 0, 4, { contentOffsetBeats: 2 }),
  legacyAudioClip(SECOND_TAKE, 8, 8),
  verse,
];

/**
 * Four beats last 4 * 60 / 79, about 3.04 seconds here, but 2 seconds at the 120 that a pending
 * edit sets.
 */
const confirmedSong = testSnapshot({ tracks, clips: confirmedTakes }, { tempo: TEMPO });

/** As the program of that time showed it. */
export const shownSong = testSnapshot(
  {
    tracks,
    clips: [confirmedTakes[0]!, legacyAudioClip(SECOND_TAKE, 8, 5), verse, legacyAudioClip(THIRD_TAKE, 4, 4)],
  },
  { tempo: 120 },
);

/**
 * Picks just the fields of a creation, with no version and no audio state. In the song this fills
 * the gap at beats 4 to 8; in the jam it follows the first take and is then cut to two beats.
 */
function takeCreation(id: string): ProjectOperation {
  const { trackId, name, startBeat, lengthBeats, asset } = legacyAudioClip(id, 4, 4);
  return { type: "clip.create", clip: { id, trackId, name, startBeat, lengthBeats, asset: asset! } };
}

/** What the hosted service hasn't got of the song: the third take touches the first, and both outlast the new tempo. */
const pendingEdits: readonly ProjectOperation[] = [
  takeCreation(THIRD_TAKE),
  { type: "clip.resize", clipId: SECOND_TAKE, lengthBeats: 6, expectedVersion: entityVersion(1) },
  { type: "project.update", updates: { tempo: 120 } },
  { type: "clip.resize", clipId: SECOND_TAKE, lengthBeats: 5, expectedVersion: entityVersion(2) },
];

/**
 * Spread first into both receipts, so that their own `affectedClipIds` replace the empty list.
 */
const NOTHING_TOUCHED = {
  affectedTrackIds: [],
  affectedClipIds: [],
  affectedAutomationLaneIds: [],
  deletedClipIds: [],
  deletedTrackIds: [],
  deletedAutomationLaneIds: [],
  projectUpdated: false,
};

const entities = (clip: ClipRecord) => ({ tracks: {}, clips: { [clip.id]: clip }, automationLanes: {} });
/**
 * The first take before the second receipt's edit. The first receipt holds it on both sides, since
 * the verse was named while the take still had three beats.
 */
const shortFirstTake = { ...confirmedTakes[0]!, lengthBeats: 3 };

/** Of the edit that lengthened the first take from three beats. */
const secondReceipt = {
  ...NOTHING_TOUCHED,
  version: 2,
  baseRevision: 4,
  resultingRevision: 5,
  affectedClipIds: [FIRST_TAKE],
  changes: [{ path: `clips.${FIRST_TAKE}.lengthBeats`, before: 3, after: 4 }],
  revert: {
    supported: true,
    beforeSnapshots: entities(shortFirstTake),
    afterSnapshots: entities(confirmedTakes[0]!),
    inverseOps: [{ type: "clip.resize", clipId: FIRST_TAKE, lengthBeats: 3 }],
  },
};

/** Of the edit that named the verse. */
const firstReceipt = {
  ...NOTHING_TOUCHED,
  version: 1,
  affectedClipIds: [VERSE],
  beforeSnapshot: { ...confirmedSong, clips: [shortFirstTake, { ...verse, name: "Clip" }] },
  afterSnapshot: { ...confirmedSong, clips: [shortFirstTake, verse] },
};

/**
 * The jam gets no row in the catalog, so its name, blanks included, stands only in its snapshots.
 */
const jam = testSnapshot({ projectId: JAM, tracks, clips: [legacyAudioClip(FIRST_TAKE, 0, 4)] }, { name: "  Jam " });
export const shownJam = { ...jam, clips: [...jam.clips, legacyAudioClip(SECOND_TAKE, 4, 2)] };

/**
 * Empty when confirmed: whatever `shownSketch` holds has to come from the pending entries.
 */
const sketch = testSnapshot({ projectId: SKETCH, tracks: [], clips: [] });
export const [BASS, BASS_LINE] = [testId(2002), testId(2003)];
const GUITAR = testId(2004);
/**
 * The creations carry no ids, yet the update names `BASS_LINE`, the clip that came with the first
 * track. It can be applied only if that clip gets this very id again.
 */
const newTracks: readonly ProjectOperation[] = [
  { type: "track.create", track: { name: "Bass", initialClipLengthBars: 4 } },
  { type: "clip.update", clipId: BASS_LINE, patch: { name: "Line" } },
  { type: "track.create", track: { name: "Guitar", trackKind: "audio" } },
];
const riff = { id: FIRST_TAKE, trackId: GUITAR, name: "Riff", startBeat: 0, asset: testAsset(90) };
/**
 * Not run through the engine: `shownSketch` states the outcome itself, 12 beats at version 2 after
 * a creation and one resize.
 */
const recording: readonly ProjectOperation[] = [
  { type: "clip.create", clip: { ...riff, lengthBeats: 16 } },
  { type: "clip.resize", clipId: FIRST_TAKE, lengthBeats: 12 },
];
/**
 * Handed out in this order: the bass track, its initial clip, the guitar track. `shift` empties
 * the list, so a further creation in `newTracks` needs another id here.
 */
const madeUpIds = [BASS, BASS_LINE, GUITAR];
const withTracks = applyProjectOperations(sketch, newTracks, { generateId: () => madeUpIds.shift()! }).snapshot;
export const shownSketch = {
  ...withTracks,
  clips: [...withTracks.clips, testClip({ ...riff, lengthBeats: 12, version: entityVersion(2) })],
};

/**
 * A database of version 13 with three projects: a song with unsent edits, a jam with a sync conflict, and a sketch whose
 * tracks were stored without the ids that they got. Answers the folder that it is in.
 */
export function createOldDatabase(version = "13"): string {
  const directory = temporaryDirectory();
  const db = new Database(join(directory, "ravo-local.db"));
  db.exec(OLD_TABLES);
  // Arrays and objects become JSON text. The lists of columns and question marks rely on arrays
  // being joined by commas in a template, as in `(key,value) VALUES (?,?)`. Columns left out get
  // their default or NULL.
  const insert = (table: string, row: object) => {
    const columns = Object.keys(row);
    const values = Object.values(row).map((value) => (typeof value === "object" ? JSON.stringify(value) : value));
    db.prepare(`INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => "?")})`).run(values);
  };
  const insertState = (confirmed: EngineProjectSnapshot, working: EngineProjectSnapshot) =>
    insert("project_state", {
      project_id: confirmed.projectId,
      confirmed_revision: confirmed.revision,
      confirmed_snapshot_json: confirmed,
      working_snapshot_json: working,
      working_generation: 7,
      updated_at: 50,
    });
  // Counts on across the projects: the song has entries 1 to 6, the jam 7 and 8, the sketch 9 to
  // 13.
  let sequence = 0;
  const log = (projectId: string, status: string, ops: readonly unknown[], fields: object = {}) => {
    sequence += 1;
    insert("project_operation_log", {
      id: `entry ${sequence}`,
      project_id: projectId,
      local_sequence: sequence,
      client_op_id: `edit ${sequence}`,
      base_revision: 5,
      source: "local",
      status,
      ops_json: ops,
      created_at: 1000 + sequence,
      ...fields,
    });
    // Settled entries have nothing to send. For the others the log row must be there already,
    // since `operation_id` refers to it.
    if (status === "confirmed") return;
    const attempts = status === "pending" ? 0 : 2;
    const queued = { operation_id: `entry ${sequence}`, project_id: projectId, state: status, attempt_count: attempts };
    insert("sync_outbox", { ...queued, created_at: 1000 + sequence });
  };

  // The parameter changes this value alone; tables and rows are the same for any version.
  insert("schema_meta", { key: "db_version", value: version });
  const times = { created_at: 1, updated_at: 2 };
  // Publication attempts, chats and agent runs refer to the catalog, so its rows precede them.
  insert("local_project_catalog", { project_id: SONG, lifecycle: "cloud_backed", name: "Song", ...times });
  insert("local_project_catalog", { project_id: SKETCH, lifecycle: "cloud_backed", name: "Sketch", ...times });
  for (const project_id of [SONG, SKETCH]) {
    const states = { storage_mode: "collected", local_state: "present", remote_state: "available" };
    // The one recording that the takes and the riff share, stored once for each of the two
    // projects. Its 60 seconds are stated here, apart from the asset in the clips.
    const asset = { asset_id: testAsset(90).assetId, byte_length: 1000, duration_seconds: 60 };
    insert("project_assets", { project_id, ...asset, ...states, ...times });
  }

  insertState(confirmedSong, shownSong);
  log(SONG, "confirmed", [], { metadata_json: { [LOCAL_MUTATION_RECEIPT_METADATA_KEY]: firstReceipt } });
  log(SONG, "confirmed", [], { metadata_json: { [LOCAL_MUTATION_RECEIPT_METADATA_KEY]: secondReceipt } });
  for (const op of pendingEdits) {
    // Read before `log` raises the counter, hence the 1: the first pending edit is `edit 3` and
    // gets `merged into edit 3`.
    const metadata = { __coalescedClientOpIds: [`merged into edit ${sequence + 1}`] };
    log(SONG, "pending", [op], { metadata_json: metadata });
  }
  insert("publication_attempts", {
    attempt_id: "attempt",
    project_id: SONG,
    state: "finalized",
    fenced_working_generation: 1,
    fenced_local_sequence: 0,
    fenced_snapshot_json: confirmedSong,
    required_asset_ids_json: [],
    ...times,
  });
  insert("local_chats", { chat_id: "chat", project_id: SONG, user_id: "user", ...times });
  const question = { id: "question", role: "user", parts: [{ type: "text", text: "Louder" }] };
  insert("local_chat_messages", { project_id: SONG, chat_id: "chat", messages_json: [question], updated_at: 2 });
  insert("agent_runs", {
    run_id: "run",
    project_id: SONG,
    chat_id: "chat",
    user_message_id: "question",
    lifecycle: "completed",
    starting_project_revision: 4,
    ...times,
  });

  insertState(jam, shownJam);
  // The resize below needs the clip that this conflicted entry creates, so the pending entry alone
  // can't lead to `shownJam`.
  log(JAM, "conflict", [takeCreation(SECOND_TAKE)]);
  log(JAM, "pending", [{ type: "clip.resize", clipId: SECOND_TAKE, lengthBeats: 2 }]);

  insertState(sketch, shownSketch);
  // One entry for each operation, so the update of `BASS_LINE` is apart from the creation that
  // made the clip.
  for (const op of [...newTracks, ...recording]) log(SKETCH, "pending", [op]);
  // Closed before the folder is handed over, so that the caller opens the file with no other
  // connection on it.
  db.close();
  return directory;
}
