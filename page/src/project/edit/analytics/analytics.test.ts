/*
 * Checks what the analytics of note edits, and of what becomes of an agent's change, hand to the
 * tracker. A spy takes the place of the tracker's method, and the tests read its calls back. Which
 * agent changes have been seen is kept by the module and isn't reset here, so the order of the
 * tests matters: with "song" already seen, the manual edit of the first test would send a second
 * event.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { telemetryTracker } from "../../../telemetry/telemetryTracker.ts";
import { bindPageState } from "../../core/testing/pageState.ts";
import { getLastAgentProjectRunId, markAgentProjectChangeSeen, trackChangeDisposition } from "./changeDisposition.ts";
import { trackLiveRecordingCommit, trackManualMidiEdit } from "./midiEditAnalytics.ts";

const [C4, D4, E4] = ["C4", "D4", "E4"].map((pitch) => `N: ${pitch} @1:1 → 1`);
let unbind: () => void;
const track = vi.spyOn(telemetryTracker, "track").mockReturnValue();
beforeEach(() => {
  unbind = bindPageState();
  track.mockClear();
});
afterEach(() => unbind());

const sent = () => track.mock.calls.map(([event, projectId, properties]) => ({ event, projectId, ...properties }));

it("tells how many notes an edit has changed, and nothing when it has changed none", () => {
  const place = { projectId: "song", trackId: " bass ", clipId: null };
  // Neither is sent: the first changes nothing, and the second has no track, given or shown.
  trackManualMidiEdit(C4!, C4!, "update", place);
  trackManualMidiEdit(C4!, D4!, "update", { projectId: "song" });
  expect(sent()).toEqual([]);

  trackManualMidiEdit(C4!, `${D4}\n${E4}`, "create", { ...place, beforeVersion: 3 });
  // The first line can't be parsed, so lines starting with "N:" are counted instead, which makes
  // 2. The net is -2, but the given 5 goes before it.
  trackLiveRecordingCommit({ ...place, beforeScript: `N: nonsense\n${C4}`, afterScript: "", removedNoteCount: 5 });
  expect(sent()).toEqual([
    {
      event: "manual_midi_edit_committed",
      projectId: "song",
      source: "manual",
      operation: "create",
      trackId: "bass",
      clipId: null,
      beforeVersion: 3,
      afterVersion: 3,
      beforeNoteCount: 1,
      afterNoteCount: 2,
      addedNoteCount: 1,
      removedNoteCount: 0,
      netNoteDelta: 1,
    },
    expect.objectContaining({ operation: "insert", beforeNoteCount: 2, addedNoteCount: 0, removedNoteCount: 5 }),
  ]);
});

it("tells that the user goes on where the agent has worked", () => {
  markAgentProjectChangeSeen(" song ", "run 1", "notes");
  // The same run without a feature keeps "notes".
  markAgentProjectChangeSeen("song", "run 1");
  trackManualMidiEdit("", C4!, "create", { projectId: "song", trackId: "bass" });
  const seen = { event: "change_disposition", projectId: "song", runId: "run 1", feature: "notes" };
  // The edit's own event is at index 0, and what it says of the agent's change follows it.
  expect(sent()[1]).toEqual({ ...seen, action: "edit_after" });
  // "run 0" isn't the run seen last, so it doesn't get that one's feature.
  trackChangeDisposition({ action: "undo", projectId: "song", runId: "run 0" });
  markAgentProjectChangeSeen("song", "run 2");
  trackChangeDisposition({ action: "undo", projectId: "song" });
  expect(sent().slice(2)).toMatchObject([
    { runId: "run 0", feature: "unknown" },
    { runId: "run 2", feature: "unknown" },
  ]);
  expect([getLastAgentProjectRunId("song"), getLastAgentProjectRunId("other")]).toEqual(["run 2", null]);
});
