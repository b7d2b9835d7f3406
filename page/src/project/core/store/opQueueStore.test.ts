/*
 * Checks the page's copy of the outbox, first over the real store and then over a bridge that can
 * do no more than list. The first test leads three changes of one project through claim, retry,
 * giving up, reset and confirmation, so each step builds on the states before it. The other two
 * bound how much the copy holds and read damaged conflict records.
 */
import type { OutboxJoinRow } from "@corvane/agent";
import { confirmedRevision } from "@corvane/project-ops";
import { afterAll, beforeAll, expect, it } from "vitest";
import { openProject, openStudioPage, type StudioPage } from "../testing/openStudioPage.ts";
import { testId, testProject, testTrack } from "../testing/projects.ts";
import { type LocalProjectBridge, requireLocalProjectBridge } from "./localProjectBridge.ts";
import {
  DesktopOpQueueStore,
  getOpQueueStore,
  readConflictContextRecord,
  SYNCED_ENTRIES_KEPT,
} from "./opQueueStore.ts";

let page: StudioPage;
beforeAll(async () => {
  page = await openStudioPage();
});
afterAll(() => page.close());

it("follows the store's outbox, and takes up again all that was given up", async () => {
  const projectId = testId(900);
  await openProject(testProject(projectId, [testTrack(1)], []));
  for (const [index, clientOpId] of ["a", "b", "c"].entries()) {
    const ops = [{ type: "project.update", updates: { tempo: 90 + index } } as const];
    const metadata = { __originatingTool: " edit_project " };
    await requireLocalProjectBridge().applyLocalMutation({ projectId, clientOpId, ops, metadata });
  }
  const queue = getOpQueueStore();
  const states = async () =>
    (await queue.listByProject(projectId)).map(({ clientOpId, state }) => `${clientOpId} ${state}`);

  // The change applied first is claimed first. Its claim carries revision 5, which testProject
  // seeds, and the tool's name has lost the spaces around it.
  const claimed = await queue.claimNext(projectId);
  expect(claimed).toMatchObject({
    clientOpId: "a",
    state: "syncing",
    confirmedRevisionAtClaim: 5,
    originatingTool: "edit_project",
  });
  await queue.scheduleRetry("a", "offline", Date.now() + 60_000);
  const retried = await queue.getEntry("a");
  expect(retried).toMatchObject({ state: "retrying", attemptCount: 1, confirmedRevisionAtClaim: undefined });
  // Emptying the returned list must leave the remembered entry whole, since getEntry hands out a
  // copy of the operations.
  (retried!.ops as unknown[]).pop();
  expect((await queue.getEntry("a"))?.ops).toHaveLength(1);

  await queue.markDead("a", "no");
  await queue.markConflict("b", "no");
  expect((await queue.listByProject(projectId, ["conflict"])).map(({ clientOpId }) => clientOpId)).toEqual(["b"]);
  // Just a is named, yet b comes back from its conflict too: resetting a given-up entry restores
  // its whole project.
  await queue.resetToPending("a");
  expect(await states()).toEqual(["a pending", "b pending", "c pending"]);

  const confirmation = {
    projectId,
    clientOpId: "a",
    remoteRevision: confirmedRevision(6),
    ops: [],
    source: "http",
  } as const;
  await requireLocalProjectBridge().confirmOperation(confirmation);
  // The confirmation was itself a call to the store, so the list is emptied to show that
  // markSynced adds none.
  page.calls.length = 0;
  queue.markSynced("a", confirmedRevision(6));
  queue.markSynced("unknown", confirmedRevision(6));
  expect(page.calls).toEqual([]);
  expect(queue.listAll(["synced"])).toMatchObject([{ clientOpId: "a", remoteRevision: 6 }]);
  expect((await states()).sort()).toEqual(["a synced", "b pending", "c pending"]);
});

it("doesn't hold what an hour's edits have changed", async () => {
  let waiting: OutboxJoinRow[] = [];
  const bridge = { listOutboxEntries: async () => waiting } as unknown as LocalProjectBridge;
  const queue = new DesktopOpQueueStore(bridge);
  const edit = async (index: number) => {
    const clientOpId = `edit ${index}`;
    const row = { outbox: { clientOpId, projectId: "p", state: "pending" }, operation: { ops: [] } };
    // The store settles the others of a project that is on this device only.
    waiting = [row as unknown as OutboxJoinRow];
    queue.rememberEntry(waiting[0]!.outbox, waiting[0]!.operation);
    await Promise.resolve();
  };
  for (let index = 0; index < 1000; index += 1) await edit(index);
  // At 200 entries the store is asked and lists only the latest edit, so the older ones go. If n
  // are left, the next look comes at 2n + 200, which keeps the total below 300.
  expect(queue.listAll().length).toBeLessThan(300);
  expect(queue.listAll().at(-1)?.clientOpId).toBe("edit 999");

  // More than SYNCED_ENTRIES_KEPT are left at this point, so marking them one by one makes
  // markSynced drop the oldest.
  for (const { clientOpId } of queue.listAll()) queue.markSynced(clientOpId, confirmedRevision(6));
  expect(queue.listAll()).toHaveLength(SYNCED_ENTRIES_KEPT);
});

it("reads a conflict without its snapshot when that is broken", () => {
  const context = { conflictedClientOpIds: ["a"], reason: "why", occurredAt: 1 };
  // A broken snapshot costs only itself, but a record with an unusable reason reads as null.
  expect(readConflictContextRecord({ ...context, snapshot: 3 })).toEqual({ ...context, snapshot: undefined });
  expect([readConflictContextRecord(null), readConflictContextRecord({ reason: 3 })]).toEqual([null, null]);
});
