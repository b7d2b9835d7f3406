/*
 * Drives the undo history through its real entry points: gestures, recorded steps, reserved places
 * and moves between the undo and redo lists. The record helper announces a change at once and
 * returns a function that later reports its outcome, so a test can look at the history between the
 * two. Results are read from the current history's lists or from the published availability. Each
 * test starts its own project session, because the history belongs to the session.
 */
import { afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { bindEventChannelPolicy } from "../../../store/eventChannel.ts";
import { endProjectSession, type ProjectSession, startProjectSession } from "../projectSession.ts";
import { bindPageState } from "../testing/pageState.ts";
import { getHistoryAvailability, historyScopeMatches, onHistoryAvailability } from "./historyAvailability.ts";
import { beginHistoryGesture, isNewestGesture, waitForHistoryIdle } from "./historyGesture.ts";
import { type HistoryOptions, recordHistoryStep } from "./recordHistoryStep.ts";
import { reserveHistoryPlace } from "./reserveHistoryPlace.ts";
import { currentHistory, moveHistoryEntry } from "./undoHistory.ts";

let session: ProjectSession;
beforeAll(() => bindPageState());
beforeEach(() => {
  session = startProjectSession("project");
});
afterEach(() => endProjectSession());

const BASIS = {
  before: { tracks: {}, clips: {}, automationLanes: {} },
  after: { tracks: {}, clips: {}, automationLanes: {} },
};
let key = 0;
/**
 * The key differs for each call. "lost" is sent as an accepted outcome without a step, which
 * settling turns into the status "lost". For a discarded gesture settle is null, and reporting the
 * outcome does nothing.
 */
const record = (options: HistoryOptions) => {
  key += 1;
  const settle = recordHistoryStep(session, `${key}`, options);
  return (status: "accepted" | "lost" | "rejected" | "unknown") =>
    settle?.(
      status === "accepted" || status === "lost"
        ? { status: "accepted", step: status === "lost" ? null : BASIS }
        : { status },
    );
};
const undoable = () => currentHistory()!.undo.map(({ steps }) => steps.map(({ status }) => status));

it("keeps an entry for a gesture while it may grow, and drops what came to nothing", async () => {
  const gesture = beginHistoryGesture("device");
  const release = gesture.reserve();
  const idle = vi.fn();
  const waiting = waitForHistoryIdle(currentHistory()!).then(idle);
  record({ label: "device", gesture })("rejected");
  expect(undoable()).toEqual([[]]);
  gesture.seal();
  // Gives a wrongly woken waiter its turn to call idle before the check.
  await Promise.resolve();
  expect(idle).not.toHaveBeenCalled();
  release();
  // A second release must not count: reservations would fall to -1, and a later reserve would
  // bring them only to 0, which no longer holds a sealed gesture open.
  release();
  await waiting;
  expect(undoable()).toEqual([]);

  record({ label: "mixer" })("lost");
  record({ label: "mixer" })("rejected");
  record({ label: "mixer" })("unknown");
  expect(undoable()).toEqual([["lost"], ["unknown"]]);
});

it("lets late changes join a gesture, but not one that was discarded or undone", () => {
  const gesture = beginHistoryGesture("mixer");
  record({ label: "mixer", gesture })("accepted");
  gesture.seal();
  record({ label: "mixer", gesture })("accepted");
  expect(undoable()).toEqual([["accepted", "accepted"]]);

  const history = currentHistory()!;
  // Stands in for an undo by swapping the lists. The gesture's entry is no longer in undo, so the
  // next change gets an entry of its own, which also empties redo.
  history.redo = history.undo;
  history.undo = [];
  const recorded = history.recordedSteps;
  record({ label: "mixer", gesture })("accepted");
  expect([undoable(), history.redo, history.recordedSteps - recorded]).toEqual([[["accepted"]], [], 1]);

  const discarded = beginHistoryGesture("mixer");
  record({ label: "mixer", gesture: discarded })("accepted");
  discarded.seal(true);
  record({ label: "mixer", gesture: discarded })("accepted");
  expect(undoable()).toHaveLength(1);
  startProjectSession("other");
  expect(getHistoryAvailability().canUndo).toBe(false);
  expect(recordHistoryStep(session, "detached", { label: "mixer" })).toBeNull();
});

it("lets nothing more join a gesture once a later edit was undone: that could be redone past it", () => {
  const gesture = beginHistoryGesture("note-edit");
  record({ label: "note-edit", gesture })("accepted");
  const place = reserveHistoryPlace("automation");
  // The reserved automation entry lies on top, but is skipped while its changes are still being
  // prepared.
  expect(isNewestGesture(gesture)).toBe(true);
  place.release();
  record({ label: "mixer" })("accepted");
  expect(isNewestGesture(gesture)).toBe(false);
  const history = currentHistory()!;
  // The mixer entry has madeAt 2 and recordedSteps is 3, so nothing counts as newer and it goes to
  // redo. The gesture's entry is last in undo again, yet the filled redo list keeps it from being
  // newest.
  moveHistoryEntry(history, history.undo.at(-1)!, "undo", history.recordedSteps);
  expect(isNewestGesture(gesture)).toBe(false);
});

it("is as before when a step can't be announced", () => {
  record({ label: "mixer" })("accepted");
  // A shallow copy is enough, since the lists are replaced and never changed in place.
  const before = { ...currentHistory()! };
  vi.spyOn(console, "error").mockReturnValue();
  const [rethrow, stopFailing] = [
    bindEventChannelPolicy("rethrow"),
    onHistoryAvailability(() => {
      throw new Error("no menu");
    }),
  ];
  const gesture = beginHistoryGesture("mixer");
  for (const options of [{ label: "mixer" }, { label: "mixer", gesture }] as const) {
    expect(() => record(options)).toThrow("no menu");
    expect(currentHistory()).toMatchObject({ undo: before.undo, redo: before.redo });
  }
  stopFailing();
  rethrow();
  // The failed attempt set the gesture's entry back to null, so this change makes a new one.
  record({ label: "mixer", gesture })("accepted");
  expect(undoable()).toEqual([["accepted"], ["accepted"]]);
});

it("knows the clip that a gesture has made", () => {
  const gesture = beginHistoryGesture("note-edit", { trackId: "t1", clipId: null });
  // The step is left pending: its scope is published before any outcome is known.
  record({ label: "note-edit", scope: { trackId: "t1", clipId: "c1" }, gesture });
  expect(getHistoryAvailability().undoScopes).toEqual([{ trackId: "t1", clipId: "c1" }]);
});

it("knows whose notes can be undone", () => {
  const scopes = [
    { trackId: "t1", clipId: "c1" },
    { trackId: "t1", clipId: null },
  ];
  for (const scope of scopes) record({ label: "note-edit", scope });
  expect(getHistoryAvailability().undoScopes).toEqual(scopes);
  const matches = (trackId: string, clipId?: string) => historyScopeMatches(scopes, { trackId, clipId });
  // With a clip only the clip's id is compared, so t2 with c1 matches. Without one, the scope must
  // have a null clip and the same track: t1 matches, t2 doesn't.
  expect([matches("t2", "c1"), matches("t1"), matches("t1", "c2"), matches("t2")]).toEqual([true, true, false, false]);
});
