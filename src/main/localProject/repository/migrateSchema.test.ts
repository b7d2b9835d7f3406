/*
 * Opens databases of older versions and checks that the migration brings them up to date without
 * losing work. Most tests create an old database on disk, some damage it or interrupt its opening,
 * and then a store is opened on it, which runs the steps still due. What comes out is compared
 * with the projects as they were shown, with a new database, or with one that was migrated
 * undisturbed. The helpers at the end reduce a store to what can be compared.
 */
import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { type EngineProjectSnapshot, findClip } from "@corvane/project-ops";
import Database from "better-sqlite3";
import { beforeEach, describe, expect, it, vi } from "vitest";
import {
  BASS,
  BASS_LINE,
  createOldDatabase,
  FIRST_TAKE,
  JAM,
  SKETCH,
  SONG,
  shownJam,
  shownSketch,
  shownSong,
  VERSE,
} from "../migrations/testing/oldDatabase.ts";
import { readLocalMutationReceipt } from "../mutationReceipt.ts";
import { readSchemaMeta } from "../profileGuard.ts";
import { openTestStore } from "../testing/openTestStore.ts";
import { listChatActivity } from "./chats/chatActivity.ts";
import { close } from "./openStore.ts";
import { findOperationByClientOpId, loadPendingOperations } from "./operationLog.ts";
import { getProjectState } from "./projectState.ts";
import { requireProjectState } from "./projectStateRows.ts";
import { getCatalogProject } from "./projects/catalogRows.ts";
import { getPublicationAttempt } from "./publication/publicationAttempts.ts";
import { applyOpsToSnapshot } from "./replay.ts";
import type { LocalProjectStore } from "./store.ts";
import { restoreConflictedOperationsToPending } from "./sync/conflictedOperations.ts";

/**
 * Keeps the migration's log line out of the test output and records it. One test compares the
 * whole list of calls, so the calls are cleared before each test, while the silent replacement
 * stays.
 */
const info = vi.spyOn(console, "info").mockReturnValue();
beforeEach(() => {
  info.mockClear();
});

describe("a database of version 13", () => {
  it("gets every column and index of a new one", () => {
    const [old, fresh] = [openTestStore(createOldDatabase()), openTestStore()];
    // Compares with a store that was created new, so a column or index added to only one of the
    // two ways fails here.
    expect(columnsAndIndexes(old)).toEqual(columnsAndIndexes(fresh));
    expect(Object.keys(columnsAndIndexes(old))).toContain("idx_project_assets_local_gc");
    expect(readSchemaMeta(old.db, "db_version")).toBe("20");
    expect(old.db.pragma("foreign_key_check")).toEqual([]);
  });

  it("shows every project as it was, with the audio in seconds", () => {
    const store = openTestStore(createOldDatabase());
    for (const shown of [shownSong, shownJam, shownSketch]) {
      const { workingSnapshot, workingGeneration } = getProjectState(store, shown.projectId)!;
      expect(timeline(workingSnapshot)).toEqual(timeline(shown));
      // The tracks must be numbered from 0 without gaps, in the order in which they were shown.
      expect(workingSnapshot.tracks.map(({ orderIndex }) => orderIndex)).toEqual(shown.tracks.map((_, index) => index));
      expect(workingGeneration, "nothing had to be repaired").toBe(7);
    }
    const { workingSnapshot } = requireProjectState(store, SONG);
    const { audioState, asset } = findClip(workingSnapshot, FIRST_TAKE)!;
    // The seconds are calculated values, so they are compared to nine digits instead of exactly.
    expect(audioState).toMatchObject({
      sourceStartSeconds: expect.closeTo(1, 9),
      sourceDurationSeconds: expect.closeTo(2, 9),
    });
    expect(asset?.durationSeconds).toBe(60);
    // The snapshot kept with a publication attempt has to be converted too, not just the project's
    // own state.
    expect(getPublicationAttempt(store, SONG, "attempt")?.fencedSnapshot.clips[0]).toHaveProperty("audioState");
  });

  it("keeps the edits that weren't sent, and what there is to take back", () => {
    const store = openTestStore(createOldDatabase());
    const audioEdits = loadPendingOperations(store, SONG).map(({ ops }) => ops.map(({ type }) => type));
    const corrections = Array(3).fill("clip.update");
    // The four unsent entries keep their order and borders. The third holds a change of the
    // project followed by three clip updates.
    expect(audioEdits).toEqual([["clip.create"], ["clip.update"], ["project.update", ...corrections], ["clip.update"]]);
    const sketched = loadPendingOperations(store, SKETCH).flatMap(({ ops }) => ops);
    expect(sketched[0]).toMatchObject({ track: { id: BASS, initialClipId: BASS_LINE } });
    expect(sketched.at(-1)).toMatchObject({ type: "clip.update", patch: { lengthBeats: 12 } });
    // The user decides the conflict for the work on this device.
    const restored = restoreConflictedOperationsToPending(store, JAM);
    expect(timeline(restored.workingSnapshot)).toEqual(timeline(shownJam));

    const { workingSnapshot } = requireProjectState(store, SONG);
    // Applies the inverse operations from an edit's stored receipt to the present snapshot. This
    // shows that the receipts were carried over in a form that still works: undoing "edit 1" gives
    // the old name, undoing "edit 2" a length of 3 beats.
    const revert = (clientOpId: string) => {
      const receipt = readLocalMutationReceipt(findOperationByClientOpId(store, SONG, clientOpId)?.metadata);
      return applyOpsToSnapshot(workingSnapshot, receipt!.revert.inverseOps, 0).snapshot;
    };
    expect(findClip(revert("edit 1"), VERSE)?.name).toBe("Clip");
    expect(findClip(revert("edit 2"), FIRST_TAKE)?.lengthBeats).toBeCloseTo(3, 9);
  });

  it("keeps what stands beside the projects", () => {
    const store = openTestStore(createOldDatabase());
    // An id that was merged into a later entry must still lead to that entry.
    expect(findOperationByClientOpId(store, SONG, "merged into edit 3")?.clientOpId).toBe("edit 3");
    expect(getCatalogProject(store, JAM)).toMatchObject({ name: "Jam", lifecycle: "cloud_backed", createdAt: 50 });
    expect(store.agentRuns.getRun("run")).not.toHaveProperty("startingWorkingGeneration");
    expect(listChatActivity(store)).toMatchObject([{ chatId: "chat", lastUserMessageId: "question" }]);
    // IS answers 0 or 1 even where a side is null, while an equals sign would answer null. Entries
    // without an attempt must not have the creation time as their claim time, and those with two
    // attempts must have it.
    const claims = store.db.prepare("SELECT DISTINCT attempt_count, claimed_at IS created_at FROM sync_outbox").raw();
    expect(claims.all()).toEqual([
      [0, 0],
      [2, 1],
    ]);
    expect(store.v16MigrationReport).toEqual({
      projects: [
        { projectId: SONG, outcome: "rebuilt", recoveredIds: 0 },
        { projectId: JAM, outcome: "kept-conflict", recoveredIds: 0 },
        { projectId: SKETCH, outcome: "rebuilt", recoveredIds: 3 },
      ],
      upgradedReceipts: 2,
    });
    // Exactly one line is logged, with the sums of the report above: two projects rebuilt, one
    // kept in conflict, and 0 + 0 + 3 recovered ids.
    expect(info.mock.calls).toEqual([
      [
        "[localProject] local project schema v16 migration: projects=3 rebuilt=2 kept-conflict=1 recoveredIds=3 " +
          "upgradedReceipts=2",
      ],
    ]);
  });

  it("is made up to date by the next start when the process was killed", () => {
    const directory = createOldDatabase();
    // At the end of both rewritings of the projects, before they are committed, and after them.
    const deaths = [
      ["schema_meta (key, value)", "1", "13"],
      ["schema_meta (key, value)", "2", "14"],
      ["local_chat_activity", "1", "16"],
    ] as const;
    // All three deaths hit the same directory, so each start goes on from what the last one left.
    // The first loses its uncommitted rewriting and stays at 13, the second has 14 behind it, and
    // the third has come to 16.
    for (const [text, times, version] of deaths) {
      // The signal proves that the process died at the chosen place and didn't simply finish.
      expect(spawnSync(process.execPath, [opener, databaseIn(directory), text, times]).signal).toBe("SIGKILL");
      expect(storedVersion(directory)).toBe(version);
    }
    expect(contentOf(openTestStore(directory))).toEqual(contentOf(openTestStore(createOldDatabase())));
  });

  it.skipIf(process.platform === "win32")("is made up to date once there is room on the disk", () => {
    const [directory, other] = [createOldDatabase(), createOldDatabase()];
    for (const each of [directory, other]) {
      const db = new Database(databaseIn(each));
      // As hex, a million zero bytes become two million characters, so even one snapshot is larger
      // than the limit allows. Both databases get the same text, so their contents can be compared
      // at the end.
      const long = "json_set(working_snapshot_json, '$.project.description', hex(zeroblob(1000000)))";
      db.exec(`UPDATE project_state SET working_snapshot_json = ${long}`);
      db.close();
    }
    // No file may grow past a megabyte.
    const limited = ["-c", 'ulimit -f 2048; exec "$@"', "sh", process.execPath, opener, databaseIn(directory)];
    // The shell sets the limit and then turns into the opener, which inherits it. The opener must
    // end with an error of its own, and the version must still be 13.
    const { status, stderr } = spawnSync("sh", limited, { encoding: "utf8" });
    expect(status).toBe(1);
    expect(stderr).toMatch(/SQLITE_(FULL|IOERR)/);
    expect(storedVersion(directory)).toBe("13");
    expect(contentOf(openTestStore(directory))).toEqual(contentOf(openTestStore(other)));
  });
});

/**
 * Only the bodies of tests use these two constants, and those run after the whole module has been
 * evaluated. That is why they may stand below the tests that need them.
 */
const opener = fileURLToPath(new URL("../migrations/testing/openAndDie.ts", import.meta.url));
const databaseIn = (directory: string) => join(directory, "ravo-local.db");

it("runs only the steps that a database has before it", () => {
  // Reports which steps have run for a database that claims the given version. With "15" the
  // conversion to seconds counts as done and is skipped, so the clip has no audio state, but the
  // v16 report is still made. An unknown version gets every one of these steps.
  const open = (version: string) => {
    const store = openTestStore(createOldDatabase(version));
    const { confirmedSnapshot } = requireProjectState(store, JAM);
    return {
      inSeconds: confirmedSnapshot.clips[0]?.audioState !== undefined,
      hasReport: store.v16MigrationReport !== null,
      chats: listChatActivity(store).length,
    };
  };
  expect(open("unknown")).toEqual({ inSeconds: true, hasReport: true, chats: 1 });
  expect(open("15")).toEqual({ inSeconds: false, hasReport: true, chats: 1 });
});

it("opens with an edit that doesn't apply any more, and keeps both it and what the user saw", () => {
  const directory = createOldDatabase();
  const db = new Database(databaseIn(directory));
  // With the conflict gone from the log, the project can no longer be reported as "kept-conflict".
  // Its pending resize doesn't lead to what the user saw, so the outcome is "kept-divergent", and
  // both are kept.
  db.exec("UPDATE project_operation_log SET status = 'tombstoned' WHERE status = 'conflict'");
  db.close();
  const store = openTestStore(directory);
  expect(store.v16MigrationReport?.projects[1]).toMatchObject({ projectId: JAM, outcome: "kept-divergent" });
  expect(timeline(getProjectState(store, JAM)!.workingSnapshot)).toEqual(timeline(shownJam));
  expect(loadPendingOperations(store, JAM)[0]?.ops).toMatchObject([{ type: "clip.resize", lengthBeats: 2 }]);
});

it("stays closed, with everything in it, when a project can't be right", () => {
  const directory = createOldDatabase();
  const db = new Database(databaseIn(directory));
  // Takes the kind away from the audio track while its clip keeps the sound. Another valid pair
  // takes its place, so the JSON can still be parsed and the refusal comes from the content.
  const asMidi = `replace(working_snapshot_json, '"trackKind":"audio"', '"muted":true')`;
  db.exec(`UPDATE project_state SET working_snapshot_json = ${asMidi} WHERE project_id = '${JAM}'`);
  const work = db.prepare(
    `SELECT id, confirmed_snapshot_json, working_snapshot_json, ops_json, metadata_json
     FROM project_state JOIN project_operation_log USING (project_id) ORDER BY id`,
  );
  // This connection stays open beside the failing start, so the same query can show that
  // snapshots, operations and metadata are unchanged afterwards.
  const before = work.all();
  expect(() => openTestStore(directory)).toThrow(`MIDI clip "${FIRST_TAKE}" cannot carry an asset or audioState`);
  expect(work.all()).toEqual(before);
  db.close();
});

it("leaves a database that is up to date as it is", () => {
  const directory = createOldDatabase();
  const first = openTestStore(directory);
  const content = contentOf(first);
  close(first);
  const second = openTestStore(directory);
  expect(contentOf(second)).toEqual(content);
  // No report means that the v16 step didn't run again on the second start.
  expect(second.v16MigrationReport).toBeNull();
});

function storedVersion(directory: string): string | null {
  // Opens the file directly, because opening a store would migrate it and change the very version
  // that is asked for.
  const db = new Database(databaseIn(directory));
  try {
    return readSchemaMeta(db, "db_version");
  } finally {
    db.close();
  }
}

/** What stands where, and what it is. */
function timeline({ tracks, clips }: EngineProjectSnapshot) {
  return {
    tracks: tracks.map(({ id, name }) => ({ id, name })),
    clips: clips.map(({ id, trackId, name, ravoscript, startBeat, lengthBeats }) => {
      // Lengths calculated from seconds can be off in the last digits. Rounded to nine decimals,
      // 2.9999999999 equals 3.
      return { id, trackId, name, ravoscript, startBeat, lengthBeats: Number(lengthBeats.toFixed(9)) };
    }),
  };
}

function columnsAndIndexes({ db }: LocalProjectStore) {
  // Names both tables and indexes but leaves out SQLite's internal ones. An index has no columns
  // in this answer, so it is compared by name alone. Columns are sorted by name, because those
  // added to an old table stand behind the others.
  const names = db.prepare<[], string>("SELECT name FROM sqlite_schema WHERE name NOT LIKE 'sqlite_%' ORDER BY name");
  const columns = db.prepare<[string], string>("SELECT name FROM pragma_table_xinfo(?) ORDER BY name").pluck();
  return Object.fromEntries(
    names
      .pluck()
      .all()
      .map((name) => [name, columns.all(name)]),
  );
}

/** Every row but for the time at which the chats were looked at. */
function contentOf({ db }: LocalProjectStore) {
  // This writes to the store that is being compared. The times differ from one migration to the
  // next and would make equal databases look different.
  db.exec("UPDATE local_chat_activity SET last_viewed_at = 0");
  const tables = db.prepare<[], string>("SELECT name FROM sqlite_schema WHERE type = 'table' ORDER BY name").pluck();
  // A table's name can't be bound as a parameter, so it is put into the text of the query. The
  // fixed order of rows lets two stores be compared directly.
  return tables.all().map((table) => [table, db.prepare(`SELECT * FROM ${table} ORDER BY rowid`).all()]);
}
