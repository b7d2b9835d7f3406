/*
 * Drives the sync store through its setters while the session has "open" as its project. The tests
 * compare two things that can differ: the fields shown for the open project, and the record kept
 * for each project by its id.
 */
import { beforeEach, expect, it } from "vitest";
import { sessionSlice, sessionStore } from "../../session/sessionSlice.ts";
import { composeStoreSlices } from "../../store/composeStoreSlices.ts";
import { syncSlice, syncStore } from "./syncSlice.ts";

const conflict = (projectId?: string) => ({
  conflictedClientOpIds: ["a"],
  reason: "why",
  occurredAt: 1,
  ...(projectId && {
    snapshot: { projectId, revision: 1, project: { id: projectId, name: "", revision: 1 }, tracks: [], clips: [] },
  }),
});

beforeEach(() => {
  const unbind = composeStoreSlices(sessionSlice, syncSlice).bind();
  sessionStore.setState({ projectId: "open" });
  // Vitest runs a returned function after each test, so one binding ends before the next is made.
  return unbind;
});

it("shows how the open project stands, and remembers the others for when they are opened", () => {
  const shown = () => {
    const { projectSyncStatus, projectSyncPendingCount, projectConflictContext } = syncStore.getState();
    return [projectSyncStatus, projectSyncPendingCount, projectConflictContext];
  };
  const actions = syncStore.getState();
  actions.setProjectSyncStatus("syncing", 3);
  actions.setProjectSyncStatus("offline", 2, "other");
  expect(shown()).toEqual(["syncing", 3, null]);

  actions.setProjectConflictContext(conflict("other"));
  expect(shown()).toEqual(["syncing", 3, null]);
  actions.applySyncStateForProject("other");
  // The 2 is from the offline report: a conflict replaces the record's status but keeps its count.
  expect(shown()).toEqual(["conflict", 2, conflict("other")]);
  actions.applySyncStateForProject("unheard of");
  expect(shown()).toEqual(["syncing", 0, null]);
});

it("keeps saying that there was a conflict until the next report", () => {
  const { setProjectConflictContext, setProjectSyncStatus } = syncStore.getState();
  // Without a snapshot the context names no project, so it counts for the open one.
  setProjectConflictContext(conflict());
  setProjectSyncStatus("conflict", 1);
  setProjectConflictContext(null);
  const { projectSyncStatus, projectSyncByProjectId } = syncStore.getState();
  // Clearing the context resets the record from conflict to synced, but of the shown fields it
  // changes only the context.
  expect(projectSyncStatus).toBe("conflict");
  expect(projectSyncByProjectId.get("open")).toEqual({ status: "synced", pendingCount: 1, conflictContext: null });
});
