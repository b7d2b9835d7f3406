/*
 * Checks the settling of pending log entries in its three settings: within an edit, for one
 * project by itself, and in the pass over all projects. Most cases open a store with a backlog,
 * trigger a fold and read back the log, the outbox and the snapshots. Each entry sets a tempo of
 * its own, so the confirmed tempo tells which entry was settled last. The last case does without a
 * store and feeds the pass prepared answers and clock times.
 */
import { join } from "node:path";
import type { CatalogLifecycle } from "@corvane/agent";
import type { ProjectOperation } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { testAudioClip } from "../../testing/audioClips.ts";
import { openTestStore } from "../../testing/openTestStore.ts";
import { insertLogEntry, PROJECT_ID, testAsset, testId, testSnapshot, testTrack } from "../../testing/projects.ts";
import { openSeededStore } from "../../testing/seededStore.ts";
import { close } from "../openStore.ts";
import { seedProjectState } from "../projectSeed.ts";
import { getProjectState } from "../projectState.ts";
import { requireProjectState } from "../projectStateRows.ts";
import { readReplayBasis, setReplayBasis } from "../replayBasis.ts";
import type { LocalProjectStore } from "../store.ts";
import { type FoldResult, NOTHING_FOLDED } from "./historyFold.ts";
import { foldLocalFirstBacklog, foldLocalFirstBacklogs, listLocalFirstFoldCandidates } from "./historyFoldPass.ts";
import { applyLocalMutation } from "./localMutation.ts";

const tempo = (bpm: number): ProjectOperation => ({ type: "project.update", updates: { tempo: bpm } });
/**
 * The id follows from the tempo, so edits within one store need different tempos to count as
 * different requests.
 */
const edit = (store: LocalProjectStore, bpm: number) =>
  applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId: `tempo ${bpm}`, ops: [tempo(bpm)] });

/** Of each entry in the log, whether it still waits. An entry is queued as long as it does. */
function waiting(store: LocalProjectStore): boolean[] {
  const rows = store.db
    .prepare(
      `SELECT status, operation_id FROM project_operation_log AS log
       LEFT JOIN sync_outbox AS outbox ON outbox.operation_id = log.id ORDER BY local_sequence`,
    )
    .all() as { status: string; operation_id: string | null }[];
  // Checked at each call: a confirmed entry must have left the outbox, and one that is pending or
  // in conflict must still be in it.
  for (const row of rows) expect(row.operation_id !== null).toBe(row.status !== "confirmed");
  return rows.map(({ status }) => status !== "confirmed");
}

/** A project with entries 1 to 3 on top of its confirmed tempo of 120. */
function openBacklog(lifecycle: CatalogLifecycle = "local_only"): LocalProjectStore {
  const store = openSeededStore(lifecycle);
  for (const bpm of [101, 102, 103]) insertLogEntry(store, { ops: [tempo(bpm)], queued: true });
  getProjectState(store, PROJECT_ID);
  return store;
}

/**
 * Starts an upload fenced at the given entry. Entries up to and including it may be settled, later
 * ones have to stay.
 */
function publish(store: LocalProjectStore, fence: number): void {
  store.db
    .prepare(
      `INSERT INTO publication_attempts (
         attempt_id, project_id, state, fenced_working_generation, fenced_local_sequence, fenced_snapshot_json,
         required_asset_ids_json, created_at, updated_at
       ) VALUES ('attempt', ?, 'uploading', 1, ?, '{}', '[]', 1, 1)`,
    )
    .run(PROJECT_ID, fence);
}

describe("an edit of a project that no service knows", () => {
  it("settles everything before it", () => {
    const store = openBacklog();
    // The edit becomes entry 4. The fold stops before the newest, so 1 to 3 are settled and the
    // confirmed tempo goes from 120 to 103, while 104 is only in the working snapshot.
    const { state } = edit(store, 104);
    expect(waiting(store)).toEqual([false, false, false, true]);
    // Settling does not raise the revision: `writeFold` pins the new snapshot to the confirmed
    // revision, however many entries went into it.
    expect(state.confirmedSnapshot).toMatchObject({ revision: 5, project: { tempo: 103, revision: 5 } });
    // Opening the same directory again shows that the result was stored and not just held in
    // memory. The next edit, at 105, then settles entry 4, hence 104.
    close(store);
    const later = openTestStore(join(store.db.name, ".."));
    expect(getProjectState(later, PROJECT_ID)).toEqual(state);
    expect(edit(later, 103 + 2).state.confirmedSnapshot.project.tempo).toBe(104);
  });

  it("leaves what a publication has yet to replay", () => {
    const store = openBacklog("publishing");
    publish(store, 2);
    // The limit is the lower of the fence, 2, and the entry before the newest, 3. So 1 and 2 are
    // settled, and 3 waits together with the new one.
    expect(edit(store, 104).state.confirmedSnapshot.project.tempo).toBe(102);
    expect(waiting(store)).toEqual([false, false, true, true]);
    // No pending entry is left up to the fence, so this edit settles nothing, yet the working
    // snapshot still follows it.
    expect(edit(store, 105).state.workingSnapshot.project.tempo).toBe(105);
    expect(waiting(store)).toEqual([false, false, true, true, true]);
  });

  it.each<[string, CatalogLifecycle, (store: LocalProjectStore) => unknown]>([
    ["the service is to get them", "cloud_backed", () => {}],
    ["the project is archived", "archived", () => {}],
    ["an entry is in conflict", "local_only", (store) => insertLogEntry(store, { status: "conflict", queued: true })],
    [
      "a conflict is noted",
      "local_only",
      ({ db }) => db.prepare("INSERT INTO project_conflicts VALUES (?, '{}', '[]')").run(PROJECT_ID),
    ],
  ])("settles nothing when %s", (_, lifecycle, prepare) => {
    const store = openBacklog(lifecycle);
    prepare(store);
    edit(store, 104);
    expect(waiting(store)).not.toContain(false);
    // The query for the start-up pass has to agree with the check made within an edit.
    expect(listLocalFirstFoldCandidates(store)).toEqual([]);
  });
});

describe("a project whose working snapshot stands for itself", () => {
  function openStoredSnapshot(): LocalProjectStore {
    const store = openBacklog();
    // Nothing that the log can give.
    const { db } = store;
    db.exec(
      `UPDATE project_state SET working_snapshot_json = json_set(working_snapshot_json, '$.project.name', 'Old')`,
    );
    // From here on the fold may not replay from the confirmed snapshot and has to take one at
    // hand.
    setReplayBasis(store, PROJECT_ID, "stored_snapshot");
    return store;
  }

  it("is settled with the next edit, by the snapshot that it was made on", () => {
    const store = openStoredSnapshot();
    const { state } = edit(store, 104);
    // No entry sets a name, so "Old" beside 103 shows that the confirmed snapshot came from the
    // stored working one.
    expect(state.confirmedSnapshot.project).toMatchObject({ name: "Old", tempo: 103 });
    expect(waiting(store)).toEqual([false, false, false, true]);
    expect(readReplayBasis(store, PROJECT_ID)).toBe("confirmed");
    expect(getProjectState(store, PROJECT_ID)).toEqual(state);
  });

  it("is settled whole at start-up, unless a publication forbids it", () => {
    const store = openStoredSnapshot();
    publish(store, 2);
    // The working snapshot stands for all three entries and cannot be cut at entry 2, so a fence
    // before the newest forbids the whole fold.
    expect(foldLocalFirstBacklog(store, PROJECT_ID)).toEqual(NOTHING_FOLDED);
    store.db.exec("UPDATE publication_attempts SET state = 'cancelled'");
    // With the attempt cancelled there is no fence. No edit is being committed either, so the
    // newest entry is settled as well.
    expect(foldLocalFirstBacklog(store, PROJECT_ID).folded).toBe(3);
    const { confirmedSnapshot, workingSnapshot } = requireProjectState(store, PROJECT_ID);
    expect(confirmedSnapshot).toEqual(workingSnapshot);
    expect(readReplayBasis(store, PROJECT_ID)).toBe("confirmed");
  });
});

it("keeps the files of what the settled entries removed", () => {
  const clips = [testAudioClip(8), testAudioClip(7, { id: testId(4), name: "Stays", startBeat: 8 })];
  const tracks = [testTrack({ trackKind: "audio" })];
  const store = openSeededStore("local_only", testSnapshot({ tracks, clips }));
  const patch = { asset: testAsset(9, { durationSeconds: 4 }) };
  // This swaps file 7 for 9, and the deletion below removes the clip that plays 8. Both old files
  // are pinned to the deletion, the last entry settled, because `pinHistoryAssets` compares only
  // the snapshots before and after the whole fold.
  insertLogEntry(store, { ops: [{ type: "clip.update", clipId: testId(4), patch }] });
  const last = insertLogEntry(store, { ops: [{ type: "clip.delete", clipId: clips[0]!.id }] });
  // Needed as the newest entry, so that the two before it can be settled.
  edit(store, 104);
  // What was brought has no record here, and so no file to keep.
  const pins = store.db.prepare("SELECT operation_id, asset_id FROM operation_asset_dependencies ORDER BY asset_id");
  expect(pins.all()).toEqual([7, 8].map((number) => ({ operation_id: last, asset_id: testId(number) })));
});

describe("the pass at start-up", () => {
  it("settles all but the newest entry, the project opened last first", async () => {
    const store = openBacklog();
    seedProjectState(store, testSnapshot({ projectId: testId(50) }));
    for (const bpm of [101, 102]) insertLogEntry(store, { projectId: testId(50), ops: [tempo(bpm)], queued: true });
    store.db
      .prepare(
        `INSERT INTO local_project_catalog (project_id, lifecycle, name, created_at, updated_at, opened_at)
         VALUES (?, 'publish_blocked', 'Other', 1, 1, 1)`,
      )
      .run(testId(50));
    expect(listLocalFirstFoldCandidates(store)).toEqual([testId(50), PROJECT_ID]);
    const repository = {
      listLocalFirstFoldCandidates: () => listLocalFirstFoldCandidates(store),
      foldLocalFirstBacklog: (projectId: string) => foldLocalFirstBacklog(store, projectId),
    };
    const summary = await foldLocalFirstBacklogs(repository, { log: () => {} });
    // One of two entries in the other project and two of three in this one make 3.
    expect(summary).toMatchObject({ candidates: 2, foldedProjects: 2, foldedOperations: 3, failedProjects: 0 });
    expect(requireProjectState(store, PROJECT_ID).confirmedSnapshot.project.tempo).toBe(102);
    // One pending entry is left in each, and the query asks for more than one, so a second pass
    // would find nothing to do.
    expect(listLocalFirstFoldCandidates(store)).toEqual([]);
  });

  it("goes on after a project that fails, and says so", async () => {
    // One answer for each outcome that is counted: settled, skipped and failed. The failure comes
    // last, and the summary must still be logged after it.
    const answers: Record<string, () => FoldResult> = {
      first: () => ({ folded: 2 }),
      second: () => NOTHING_FOLDED,
      third: () => {
        throw new Error("disk I/O error");
      },
    };
    const lines: string[] = [];
    // The clock is read once at the start and once at the end: 22.6 - 10 = 12.6, rounded to 13.
    const times = [10, 22.6];
    const options = { log: (line: string) => lines.push(line), now: () => times.shift() ?? 0 };
    const pass = (projectIds: string[]) =>
      foldLocalFirstBacklogs(
        { listLocalFirstFoldCandidates: () => projectIds, foldLocalFirstBacklog: (id) => answers[id]!() },
        options,
      );
    expect(await pass(Object.keys(answers))).toEqual({
      candidates: 3,
      foldedProjects: 1,
      foldedOperations: 2,
      skippedProjects: 1,
      failedProjects: 1,
      elapsedMs: 13,
    });
    expect(lines).toEqual([
      "[localProject] local history fold failed for third: disk I/O error",
      "[localProject] local history fold: 2 ops settled in 1/3 projects (1 skipped, 1 failed) in 13 ms",
    ]);
    // Without candidates not even the summary is logged, so the two lines from before remain the
    // only ones.
    await pass([]);
    expect(lines).toHaveLength(2);
  });
});
