/*
 * Follows the stored state of a project through its life: seeding, repair from the log when it is
 * read, refusal of what couldn't be read back, and the replay basis that decides whether the log
 * or the stored working snapshot counts. Since a store remembers states between calls, many tests
 * look twice, first through the same store and then through `reopened`, which has nothing but the
 * file to go by. The helper's snapshot has revision 5 and tempo 120, which most of the expected
 * numbers start from.
 */
import { join } from "node:path";
import type { ProjectState } from "@corvane/agent";
import {
  ClockError,
  confirmedRevision,
  entityVersion,
  type ProjectOperation,
  workingGeneration,
} from "@corvane/project-ops";
import Database from "better-sqlite3";
import { describe, expect, it, vi } from "vitest";
import { openTestStore, temporaryDirectory } from "../testing/openTestStore.ts";
import {
  insertLogEntry,
  PROJECT_ID,
  testAsset,
  testClip,
  testId,
  testSnapshot,
  testTrack,
} from "../testing/projects.ts";
import { close } from "./openStore.ts";
import { getOrInitializeProjectState, seedProjectState, seedProjectStateIfAbsent } from "./projectSeed.ts";
import { generationAfterReplay, getProjectState, localProjectionBase, retainWorkingSnapshot } from "./projectState.ts";
import {
  requireProjectState,
  updateProjectState,
  writeProjectState,
  writeWorkingSnapshot,
} from "./projectStateRows.ts";
import {
  clearReplayBasisWhenSettled,
  readReplayBasis,
  retainsStoredWorkingSnapshot,
  setReplayBasis,
} from "./replayBasis.ts";
import { inTransaction } from "./statement.ts";
import type { LocalProjectStore } from "./store.ts";

const tempo = (bpm: number): ProjectOperation => ({ type: "project.update", updates: { tempo: bpm } });
const tempoOf = (state: ProjectState | null) => state?.workingSnapshot.project.tempo;
/**
 * The raw row, so that a comparison also covers columns that `ProjectState` doesn't show, such as
 * the replay basis.
 */
const storedRow = (store: LocalProjectStore) => store.db.prepare("SELECT * FROM project_state").all();

/** What a program that starts anew would find. */
function reopened(store: LocalProjectStore): ProjectState {
  // The parent of the database file. Its path is taken before closing, and the store that was
  // passed in can't be used afterwards.
  const directory = join(store.db.name, "..");
  close(store);
  return requireProjectState(openTestStore(directory), PROJECT_ID);
}

describe("seeding", () => {
  it("starts both snapshots at the given revision", () => {
    const store = openTestStore();
    const state = seedProjectState(store, testSnapshot(), confirmedRevision(7), 1234);
    // The snapshot says 5, but the revision given with the call wins, in the state and in both
    // places of the snapshot.
    expect(state).toMatchObject({ confirmedRevision: 7, workingGeneration: 1, updatedAt: 1234 });
    expect(state.workingSnapshot).toMatchObject({ revision: 7, project: { revision: 7 } });
    expect(state.workingSnapshot).toEqual(state.confirmedSnapshot);
    expect(reopened(store)).toEqual(state);
  });

  it("replaces an existing state only when asked to, and leaves the log alone", () => {
    const store = openTestStore();
    seedProjectState(store, testSnapshot());
    // Moves everything away from its initial value: the tempo, the generation, the basis and the
    // log. Otherwise the checks below couldn't tell a replaced state from an untouched one.
    writeWorkingSnapshot(store, requireProjectState(store, PROJECT_ID), testSnapshot({}, { tempo: 99 }), 2);
    setReplayBasis(store, PROJECT_ID, "stored_snapshot");
    insertLogEntry(store, { ops: [tempo(99)] });
    const before = storedRow(store);

    expect(seedProjectStateIfAbsent(store, testSnapshot({}, { tempo: 60 }))).toBe(false);
    // Not even the time of the last update may change.
    expect(storedRow(store)).toEqual(before);

    // A real restart: the generation returns to 1, and the basis to "confirmed", since the working
    // snapshot that stood for itself is gone. The log keeps its one entry.
    seedProjectState(store, testSnapshot({}, { tempo: 60 }));
    expect(requireProjectState(store, PROJECT_ID)).toMatchObject({ workingGeneration: 1 });
    expect(tempoOf(requireProjectState(store, PROJECT_ID))).toBe(60);
    expect(readReplayBasis(store, PROJECT_ID)).toBe("confirmed");
    expect(store.db.prepare("SELECT COUNT(*) FROM project_operation_log").pluck().get()).toBe(1);
  });

  it("gives an unknown project an empty state", () => {
    const store = openTestStore();
    // Neither of these two ways of reading creates anything: one throws, the other answers null.
    expect(() => requireProjectState(store, PROJECT_ID)).toThrow(`Project state not found for project "${PROJECT_ID}"`);
    expect(getProjectState(store, PROJECT_ID)).toBeNull();
    const state = getOrInitializeProjectState(store, PROJECT_ID);
    expect(state).toMatchObject({ confirmedRevision: 0, workingSnapshot: { project: { name: "" }, tracks: [] } });
    // The second call finds the state that the first one stored.
    expect(getOrInitializeProjectState(store, PROJECT_ID)).toEqual(state);
  });
});

describe("reading a project", () => {
  // The entry goes into the log behind the state's back: the working snapshot still says 120 while
  // replaying the log gives 140.
  function projectWithPendingTempo(store: LocalProjectStore) {
    seedProjectState(store, testSnapshot());
    insertLogEntry(store, { ops: [tempo(140)] });
  }

  it("repairs a working snapshot that disagrees with the log, once", () => {
    const store = openTestStore();
    projectWithPendingTempo(store);
    const repaired = getProjectState(store, PROJECT_ID);
    expect(tempoOf(repaired)).toBe(140);
    // The repair changes content, so the generation goes from 1 to 2; the revision stays at 5,
    // because nothing new was confirmed.
    expect(repaired).toMatchObject({
      workingGeneration: 2,
      workingSnapshot: { revision: 5, project: { revision: 5 } },
    });
    // Replaying writes the entry's own time: a clock of its own would find a difference at every reading.
    vi.useFakeTimers({ now: Date.now() + 60_000 });
    expect(getProjectState(store, PROJECT_ID)).toEqual(repaired);
    vi.useRealTimers();
    // The repair was written to the file and not just answered.
    expect(reopened(store)).toEqual(repaired);
  });

  // Each case adds one obstacle to a project that would be repaired without it. Reading must still
  // answer, with the generation at 1 and the row untouched.
  it.each([
    ["an entry in conflict", (store: LocalProjectStore) => insertLogEntry(store, { status: "conflict" })],
    [
      "a working snapshot of its own",
      (store: LocalProjectStore) => setReplayBasis(store, PROJECT_ID, "stored_snapshot"),
    ],
    [
      "an entry that no longer applies",
      (store: LocalProjectStore) => insertLogEntry(store, { ops: [{ type: "clip.delete", clipId: testId(77) }] }),
    ],
    [
      "an entry that can't be read",
      (store: LocalProjectStore) => store.db.exec("UPDATE project_operation_log SET ops_json = '[{'"),
    ],
  ])("writes nothing with %s", (_, prepare) => {
    const store = openTestStore();
    projectWithPendingTempo(store);
    prepare(store);
    const before = storedRow(store);
    expect(getProjectState(store, PROJECT_ID)).toMatchObject({ workingGeneration: 1 });
    expect(storedRow(store)).toEqual(before);
  });

  it("fails on a clock that can't be one", () => {
    const store = openTestStore();
    seedProjectState(store, testSnapshot());
    // Set by plain SQL, past the checks for writing. Unlike an unreadable entry, which reading
    // puts up with, a bad clock of the state itself makes it throw.
    store.db.exec("UPDATE project_state SET working_generation = -1");
    expect(() => getProjectState(store, PROJECT_ID)).toThrow(ClockError);
  });
});

describe("what is stored can be read again", () => {
  const withAsset = (asset: object) => testSnapshot({ clips: [testClip({ asset: asset as never })] });

  it("refuses a snapshot that couldn't be, and keeps the earlier one", () => {
    const store = openTestStore();
    const state = seedProjectState(store, testSnapshot());
    // The hash has no valid form, which must be noticed at writing: found only at the next
    // reading, it would have cost the earlier state.
    const broken = withAsset({ ...testAsset(9), contentHash: "unknown" });
    expect(() => writeWorkingSnapshot(store, state, broken, 2)).toThrow(/contentHash/);
    // Under another project's id, so that a first seeding is shown to be as strict as a later
    // write.
    expect(() => seedProjectState(store, { ...broken, projectId: testId(50) })).toThrow(/contentHash/);
    expect(reopened(store)).toEqual(state);
  });

  it("keeps what a newer service says of an asset, and reads versions given as text", () => {
    const store = openTestStore();
    // A property that the program doesn't know has to survive storing and reading.
    const asset = { ...testAsset(9), loudness: -14 };
    const clip = testClip({ asset, version: "3" as never });
    seedProjectState(store, testSnapshot({ clips: [clip] }));
    const expected = [{ ...clip, version: 3 }];
    // The version is the number 3 in the remembered state already, just as after reading the file
    // anew; the two ways mustn't differ.
    expect(requireProjectState(store, PROJECT_ID).workingSnapshot.clips).toEqual(expected);
    expect(reopened(store).workingSnapshot.clips).toEqual(expected);
  });
});

describe("a remembered state", () => {
  it("goes back with a transaction that fails", () => {
    const store = openTestStore();
    const state = seedProjectState(store, testSnapshot());
    const edit = () => writeWorkingSnapshot(store, state, testSnapshot({}, { tempo: 99 }), 2);
    expect(() =>
      inTransaction(store, () => {
        edit();
        // Inside the transaction the new state is visible, so the memory has to follow the write
        // at once and still be able to go back.
        expect(tempoOf(requireProjectState(store, PROJECT_ID))).toBe(99);
        throw new Error("disk full");
      }),
    ).toThrow("disk full");
    expect(requireProjectState(store, PROJECT_ID)).toEqual(state);
    // The inner transaction succeeds and the outer one fails afterwards. What the inner one wrote
    // must be forgotten too, although it had ended well.
    expect(() =>
      inTransaction(store, () => {
        inTransaction(store, edit);
        store.db.exec("nonsense");
      }),
    ).toThrow("nonsense");
    expect(requireProjectState(store, PROJECT_ID)).toEqual(state);
  });

  it("is still right after the disk was full", () => {
    const store = openTestStore();
    const state = seedProjectState(store, testSnapshot());
    const pages = store.db.pragma("page_count", { simple: true });
    // Forbids the file to grow beyond its present size. The clip's text of 1.2 million characters
    // then can't fit.
    store.db.pragma(`max_page_count = ${pages}`);
    const large = testSnapshot({ clips: [testClip({ ravoscript: "@1:1 C4 → 1\n".repeat(100_000) })] });
    expect(() => writeWorkingSnapshot(store, state, large, 2)).toThrow("database or disk is full");
    // On a full disk SQLite may roll back by itself, without the program asking for it; the
    // remembered state has to agree with the file even so.
    expect(requireProjectState(store, PROJECT_ID)).toEqual(state);
    expect(reopened(store)).toEqual(state);
  });

  it("gives way to what anybody else writes", () => {
    const directory = temporaryDirectory();
    const store = openTestStore(directory);
    seedProjectState(store, testSnapshot());
    // Written on the store's own connection, but not through the functions that keep the memory up
    // to date.
    store.db.exec("UPDATE project_state SET working_generation = 8");
    expect(requireProjectState(store, PROJECT_ID).workingGeneration).toBe(8);
    // A second connection stands for another program: its writes run no code of this store, which
    // must notice them all the same.
    const other = new Database(join(directory, "ravo-local.db"));
    other.exec("UPDATE project_state SET working_generation = 9");
    other.close();
    expect(requireProjectState(store, PROJECT_ID).workingGeneration).toBe(9);
    // A deleted row counts as a change too: the remembered state mustn't outlive it.
    store.db.exec("DELETE FROM project_state");
    expect(getProjectState(store, PROJECT_ID)).toBeNull();
  });

  it("holds what was written in part", () => {
    const store = openTestStore();
    seedProjectState(store, testSnapshot());
    const confirmedSnapshot = testSnapshot({ tracks: [testTrack({ name: "Bass", version: entityVersion(2) })] });
    // Only the confirmed snapshot is given, so the working one must keep its earlier content, in
    // memory as in the file.
    updateProjectState(store, PROJECT_ID, { confirmedSnapshot });
    const state = requireProjectState(store, PROJECT_ID);
    expect(state).toMatchObject({ confirmedSnapshot, workingSnapshot: testSnapshot() });
    expect(reopened(store)).toEqual(state);
  });
});

describe("the replay basis", () => {
  it("stands while unsettled work remains", () => {
    const store = openTestStore();
    const state = seedProjectState(store, testSnapshot({}, { tempo: 90 }));
    const entry = insertLogEntry(store, { status: "conflict" });
    setReplayBasis(store, PROJECT_ID, "stored_snapshot");
    // Writing a whole state leaves the basis alone, and clearing it does nothing while the entry
    // is in conflict.
    writeProjectState(store, { ...state, confirmedRevision: confirmedRevision(6) });
    clearReplayBasisWhenSettled(store, PROJECT_ID);
    expect(retainsStoredWorkingSnapshot(store, PROJECT_ID)).toBe(true);
    store.db.prepare("UPDATE project_operation_log SET status = 'confirmed' WHERE id = ?").run(entry);
    // Once nothing is unsettled the answer is no, even before the basis itself is cleared by the
    // next call.
    expect(retainsStoredWorkingSnapshot(store, PROJECT_ID)).toBe(false);
    clearReplayBasisWhenSettled(store, PROJECT_ID);
    expect(readReplayBasis(store, PROJECT_ID)).toBe("confirmed");
  });

  it("decides what new work applies to", () => {
    const store = openTestStore();
    const confirmed = seedProjectState(store, testSnapshot());
    const state = writeWorkingSnapshot(store, confirmed, testSnapshot({}, { tempo: 99 }), 2);
    // No entries are passed, so the base is the confirmed snapshot with its 120, and the stored 99
    // is ignored. With the other basis the stored snapshot is the base as it stands.
    expect(localProjectionBase(store, state, []).project.tempo).toBe(120);
    setReplayBasis(store, PROJECT_ID, "stored_snapshot");
    expect(localProjectionBase(store, state, []).project.tempo).toBe(99);
  });
});

it("counts a new generation only for other content", () => {
  const store = openTestStore();
  const state = seedProjectState(store, testSnapshot());
  // Another revision with the same content keeps generation 1; a changed tempo makes it 2.
  expect(generationAfterReplay(state, testSnapshot({ revision: 6 }))).toBe(1);
  expect(generationAfterReplay(state, testSnapshot({}, { tempo: 99 }))).toBe(2);
  // The working snapshot keeps its own tempo of 120 and its generation, and takes over only the
  // new revision; the 99 of the snapshot passed in doesn't reach it.
  const kept = retainWorkingSnapshot(state, confirmedRevision(6), testSnapshot({ revision: 6 }, { tempo: 99 }), 3);
  expect(kept).toMatchObject({ workingGeneration: workingGeneration(1), confirmedRevision: 6, updatedAt: 3 });
  expect(kept.workingSnapshot).toMatchObject({ revision: 6, project: { revision: 6, tempo: 120 } });
});
