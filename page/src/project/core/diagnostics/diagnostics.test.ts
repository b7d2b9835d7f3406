/*
 * Checks the diagnostics of changes to a project: which agent call a change is traced to, what a
 * sync conflict reports, and how the end of a change's way is told. Events are caught by a fake
 * desktop bridge on the global object, which pushes them into one array. The bridge, the array and
 * the page's registry are shared by the tests, so they are reset after each.
 */
import type { DiagnosticEvent } from "@corvane/diagnostics";
import { confirmedRevision, entityVersion, type ProjectOperation } from "@corvane/project-ops";
import { afterEach, expect, it, vi } from "vitest";
import { testClip, testId, testProject, testTrack } from "../testing/projects.ts";
import { CorrelationRegistry, correlationRegistry } from "./correlationRegistry.ts";
import { buildSyncConflictAttributes, emitSyncConflictDiagnostic } from "./syncConflictDiagnostic.ts";
import { createTerminalSyncDiagnostics } from "./terminalSyncDiagnostics.ts";

const events: DiagnosticEvent[] = [];
/**
 * Without `localProject` the bridge only takes events; a test that needs answers from the store
 * passes its own.
 */
const usePage = (localProject?: object) => {
  globalThis.corvaneDesktop = {
    diagnostics: { emit: (event: DiagnosticEvent) => events.push(event) },
    localProject,
  } as never;
};
afterEach(() => {
  globalThis.corvaneDesktop = undefined;
  // Emptied in place, because the bridge pushes into this very array.
  events.length = 0;
  correlationRegistry.clear();
});

it("knows which of the agent's calls made a change, until newer ones take its place", () => {
  const registry = new CorrelationRegistry(2);
  for (const id of ["A", "B"]) {
    registry.setToolContext(id, { chatId: id });
    registry.bindClientOperation(id, `change ${id}`);
  }
  // The second binding takes the change away from B, so that it must outlive B below.
  registry.bindClientOperation("B", "moved");
  registry.bindClientOperation("A", "moved");
  // Setting A again makes B the oldest, so the order is B, A. With C there are three calls for two
  // places, and B goes, together with "change B".
  registry.setToolContext("A", { chatId: "A again" });
  registry.setToolContext("C", { chatId: "C" });
  const chatOf = (clientOpId: string) => registry.getByClientOpId(clientOpId)?.chatId;
  expect([chatOf("change A"), chatOf("moved"), chatOf("change B")]).toEqual(["A again", "A again", undefined]);
  expect([registry.getLatest()?.chatId, registry.size]).toEqual(["C", 2]);
  expect(() => new CorrelationRegistry(0)).toThrow("Correlation registry capacity must be a positive integer");
});

it("tells of a conflict what was expected and what was there", () => {
  usePage();
  // Three operations but two entities, as the last two are for the same clip. The deletion has no
  // expected version, so the 3 of the update is what the report must give.
  const ops: ProjectOperation[] = [
    { type: "track.update", trackId: testId(1), updates: { version: entityVersion(1), name: "Bass" } },
    { type: "clip.update", clipId: testId(11), patch: { expectedVersion: entityVersion(3), name: "Verse" } },
    { type: "clip.delete", clipId: testId(11) },
  ];
  // The clip is at version 5 here, where the update expected 3: this is the one stale entity.
  const serverSnapshot = testProject("p", [testTrack(1)], [testClip(11, 1, { version: entityVersion(5) })]);
  const attributes = buildSyncConflictAttributes({
    entry: { ops, coalesceKey: "clip", confirmedRevisionAtClaim: confirmedRevision(5) },
    message: "Clip VERSION conflict at revision 5",
    serverSnapshot,
  });
  // Both revisions are 5, although the clip's versions are 3 and 5. This is a case where `drift`
  // has to be true.
  expect(attributes).toEqual({
    conflictClass: "version",
    opTypes: "track.update,clip.update,clip.delete",
    entityCount: 2,
    staleEntityCount: 1,
    entityKind: "clip",
    entityId: testId(11),
    sentExpectedVersion: 3,
    serverVersion: 5,
    baseRevision: 5,
    serverRevision: 5,
    coalesced: true,
    drift: true,
  });
  // The project id has a space in it. It must not cost the event, which still has to come with the
  // client operation id.
  emitSyncConflictDiagnostic({ projectId: "no identifier", clientOpId: "a" }, attributes);
  expect(events).toMatchObject([{ event: "project.sync.conflict", context: { clientOpId: "a" } }]);
  // With neither a snapshot nor a claimed revision, no revision is expected in the result, even
  // though the message names revision 2.
  const overlap = buildSyncConflictAttributes({ entry: { ops: [] }, message: "overlaps at revision 2" });
  expect(overlap).toEqual({
    conflictClass: "overlap",
    opTypes: "",
    entityCount: 0,
    staleEntityCount: 0,
    coalesced: false,
  });
});

it("says once how a change's way ended, with what the store knows of it", async () => {
  // Any other channel is answered with null.
  const answers: Record<string, unknown> = {
    "localproject/get-local-mutation-by-client-op-id": { affectedClipIds: ["c1"] },
  };
  usePage({ invoke: async (channel: string) => ({ ok: true, data: answers[channel] ?? null }), on: () => () => {} });
  correlationRegistry.setToolContext("call", { chatId: "chat" });
  correlationRegistry.bindClientOperation("call", "a");
  const emitSyncDiagnosticTerminal = createTerminalSyncDiagnostics();
  const syncEvent = { projectId: "p", revision: 7 };
  emitSyncDiagnosticTerminal({ clientOpId: "a", event: "project.sync.acknowledged", syncEvent });
  // The event holds answers of the store, which come asynchronously, so it isn't there yet when
  // the call returns.
  await vi.waitFor(() => expect(events).toHaveLength(1));
  expect(events[0]).toMatchObject({
    context: { chatId: "chat", projectId: "p", clientOpId: "a" },
    attributes: { revision: 7, operationReadable: true, outboxCleared: true, affectedClipId: "c1" },
  });
  // Nothing is awaited here: the rejection has to be there as soon as the call returns. The
  // acknowledgement that follows for the same change must not add a second event.
  emitSyncDiagnosticTerminal({ clientOpId: "b", event: "project.sync.rejected", outcome: "dead" });
  emitSyncDiagnosticTerminal({ clientOpId: "b", event: "project.sync.acknowledged", syncEvent });
  expect(events.slice(1)).toMatchObject([
    { event: "project.sync.rejected", error: { code: "PROJECT_SYNC_DEAD", recoverable: false } },
  ]);
});
