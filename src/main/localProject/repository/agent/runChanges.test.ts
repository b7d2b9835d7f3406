/*
 * Plays agent turns into a seeded store and checks the summary that is then read back for a run.
 * Several tests alter the stored rows by SQL between the turn and the reading, to show what the
 * summary makes of canceled, damaged or lost records. One test skips the store and hands plain
 * data to summarizeRunChanges.
 */
import type { ProjectOperation } from "@corvane/project-ops";
import { expect, it, vi } from "vitest";
import { playAgentTurn } from "../../testing/agentWork.ts";
import {
  insertLogEntry,
  PROJECT_ID,
  TRACK_ID,
  testClip,
  testId,
  testSnapshot,
  testTrack,
} from "../../testing/projects.ts";
import { openSeededStore } from "../../testing/seededStore.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import type { LocalProjectStore } from "../store.ts";
import { summarizeRunChanges } from "./runChangeSummary.ts";
import { listRunChangeSummary } from "./runChanges.ts";

const [CLIP_ID, OTHER_ID, NEW_ID] = [3, 4, 50].map(testId) as [string, string, string];

const rename = (name: string, trackId = OTHER_ID): ProjectOperation => ({
  type: "track.update",
  trackId,
  updates: { name },
});
const deletion = (trackId = OTHER_ID): ProjectOperation => ({ type: "track.delete", trackId });
/**
 * The id is fixed, so a rename or deletion given NEW_ID in the same run concerns this very track.
 */
const creation = (name: string): ProjectOperation => ({ type: "track.create", track: { id: NEW_ID, name } });

/** A bass with a clip, and another track. */
function openSong() {
  const tracks = [testTrack({ name: "Bass" }), testTrack({ id: OTHER_ID, name: "Other", orderIndex: 1 })];
  return openSeededStore("cloud_backed", testSnapshot({ tracks, clips: [testClip()] }));
}

/**
 * Each operation becomes a change of its own, and Object.fromEntries keeps the order of the
 * arguments.
 */
function summaryOf(store: LocalProjectStore, ...operations: ProjectOperation[]) {
  playAgentTurn(store, "run", {
    changes: Object.fromEntries(operations.map((one, index) => [`change-${index}`, [one]])),
  });
  return listRunChangeSummary(store, "run");
}

it("tells what a run did to each track in the end", () => {
  const store = openSong();
  const settings = { type: "project.update", updates: { tempo: 90 } } as const;
  const edit = { type: "clip.update", clipId: CLIP_ID, patch: { name: "Verse" } } as const;
  // The clip edit counts as an edit of Bass, the track it lies on. The new track stays "added"
  // though it was renamed, and takes its last name, Strings. The tempo shows only in
  // projectSettings.
  expect(summaryOf(store, edit, creation("Pad"), settings, rename("Strings", NEW_ID), rename("Lead"))).toEqual({
    tracks: [
      { name: "Bass", change: "edited" },
      { name: "Strings", change: "added" },
      { name: "Lead", change: "edited" },
    ],
    projectSettings: true,
  });
  expect(listRunChangeSummary(store, "unknown")).toEqual({ tracks: [], projectSettings: false });
});

it("says nothing of a track that came and went, nor of what wasn't applied", () => {
  const store = openSong();
  // Created and deleted within the run, Pad is neither added nor removed.
  expect(summaryOf(store, creation("Pad"), deletion(NEW_ID), rename("Lead"))).toMatchObject({
    tracks: [{ name: "Lead", change: "edited" }],
  });
  // The steps stay in the store, but their operations no longer have a lifecycle that the query
  // accepts.
  store.db.exec("UPDATE agent_run_operations SET lifecycle = 'canceled'");
  expect(listRunChangeSummary(store, "run")).toEqual({ tracks: [], projectSettings: false });
});

it("goes by what the steps say they touched, too", () => {
  // The clip leads to track c and the lane to track d. The last three add nothing: one names a
  // track that isn't there, one has no type, one has no colon.
  const refs = ["track:a", "clip:c", "automation_lane:l", "project:p", "track:gone", ":a", "a"];
  // The null is passed over and " b " is trimmed to b. B comes first below because operations are
  // taken before references.
  const run = {
    operations: [null, { type: "clip.create", clip: { id: "x", trackId: " b " } }],
    affectedEntityReferences: refs,
  };
  const tracks = ["a", "b", "c", "d"].map((id) => ({ id, name: id.toUpperCase() }));
  const parts = { clips: [{ id: "c", trackId: "c" }], automationLanes: [{ id: "l", trackId: "d" }] };
  const summary = summarizeRunChanges({ ...run, tracks, ...parts });
  expect(summary.tracks.map(({ name }) => name)).toEqual(["B", "A", "C", "D"]);
  expect(summary.projectSettings).toBe(true);
});

const removed = (name: string) => ({ tracks: [{ name, change: "removed" }], projectSettings: false });
/**
 * A removed track without a known name is counted, not listed.
 */
const unnamed = { tracks: [], projectSettings: false, unnamedRemoved: 1 };

it("finds the last name of a deleted track", () => {
  const store = openSong();
  const apply = (clientOpId: string, ...ops: ProjectOperation[]) =>
    applyLocalMutation(store, { projectId: PROJECT_ID, clientOpId, ops });
  apply("older", rename("Older"));
  apply("newer", rename("First"), rename("Second"));
  // This is newer than the renames but carries no name, so the search has to go on past it.
  apply("level", { type: "track.update", trackId: OTHER_ID, updates: { volume: 0.5 } });
  // Broken JSON, bare values, a list without records and an operations field that is no list: none
  // may stop the search.
  const damaged = [
    "{",
    "1",
    '"track.create"',
    '["track.create", [1], null]',
    '{"operations":{"a":{"type":"track.create"}}}',
  ];
  for (const json of damaged) {
    const id = insertLogEntry(store, { status: "confirmed" });
    store.db.prepare("UPDATE project_operation_log SET ops_json = ? WHERE id = ?").run(json, id);
  }
  expect(summaryOf(store, deletion())).toEqual(removed("Second"));
});

it("looks for names through five hundred mutations", () => {
  const store = openSong();
  store.db.transaction(() => {
    insertLogEntry(store, { ops: [rename("Far")], status: "confirmed" });
    // With the run's own deletion on top, Far is the 501st entry from the newest, one too deep.
    for (let count = 0; count < 499; count += 1) insertLogEntry(store, { status: "confirmed" });
  })();
  playAgentTurn(store, "run", { changes: { gone: [deletion()] } });
  expect(listRunChangeSummary(store, "run")).toEqual(unnamed);
  // Taking out one filler entry makes Far the 500th, which is still reached.
  store.db.exec("DELETE FROM project_operation_log WHERE local_sequence = 2");
  expect(listRunChangeSummary(store, "run")).toEqual(removed("Far"));
});

it("asks the agent's other runs for what the log has lost", () => {
  const store = openSong();
  playAgentTurn(store, "early", { changes: { a: [rename("Early")], b: [rename("Late")] } });
  playAgentTurn(store, "run", { changes: { gone: [deletion()] } });
  store.db.exec("UPDATE project_operation_log SET status = 'tombstoned' WHERE client_op_id IN ('a', 'b')");
  // With equal times, created_at can't tell which rename came last, yet Late must win.
  store.db.exec("UPDATE agent_run_operations SET created_at = 1 WHERE run_id = 'early'");
  expect(listRunChangeSummary(store, "run")).toEqual(removed("Late"));
});

it("says less of a damaged run rather than nothing", () => {
  const store = openSong();
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  playAgentTurn(store, "run", { changes: { a: [rename("Lead")], b: [rename("Low", TRACK_ID)] } });
  // Both JSON columns of step a are broken, so nothing is left to tell of Lead, while step b is
  // read as usual.
  store.db.exec("UPDATE agent_run_operations SET operations_json = '{' WHERE operation_id = 'operation-a'");
  store.db.exec("UPDATE agent_run_steps SET affected_entity_references_json = '{' WHERE step_id = 'step-a'");
  expect(listRunChangeSummary(store, "run")).toMatchObject({ tracks: [{ name: "Low", change: "edited" }] });
  // One warning is for the operations, the other for the references.
  expect(warn).toHaveBeenCalledTimes(2);
  warn.mockRestore();
});
