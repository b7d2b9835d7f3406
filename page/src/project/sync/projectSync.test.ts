import type { EngineProjectSnapshot, ProjectOperation, ProjectSyncEvent } from "@corvane/project-ops";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import {
  type ServiceProgram,
  type Studio,
  signInStudio,
  startServiceProgram,
  stopServiceProgram,
} from "../../api/service/testing/index.ts";
import { describeCloudMissing } from "./coordinator/cloudMissing.ts";
import { listHistory } from "./coordinator/remoteHistory.ts";
import type { SyncCloud } from "./coordinator/syncCloud.ts";
import type { ProjectSyncStatus } from "./outbox/outboxDrainWorker.ts";
import { outboxRetryDelayMs } from "./outbox/retryDelay.ts";
import { useFakeTimeouts, useRealTimeouts } from "./testing/fakeTimeouts.ts";
import { openSyncStudio, type SyncStudio } from "./testing/studio.ts";

/**
 * These three live for the whole run, whereas `projectId` is set anew before each test. A test
 * that goes on with another project has to assign it, because the helpers below read it when they
 * are called.
 */
let service: ServiceProgram;
let account: Studio;
let studio: SyncStudio;
let projectId: string;
/** Answers in the service's place while they are set. */
let refuseEdit: (() => string | null) | null = null;
/**
 * Called once for each event that the service has answered, so it has no effect on an empty
 * history. One that throws makes the whole request fail.
 */
let changeHistory: ((event: ProjectSyncEvent) => ProjectSyncEvent) | null = null;
/**
 * Stands for the whole answer whatever range was asked for, and the service isn't asked at all
 * while it is set.
 */
let forgottenLater: ProjectSyncEvent | null = null;
/**
 * Goes with the made-up event: a page that opens a project while this is set starts from this
 * state instead of the service's.
 */
let forgottenCopy: EngineProjectSnapshot | null = null;

beforeAll(async () => {
  // Replaced for the whole run, since many tests provoke failures on purpose and what is logged
  // about them would bury a real one.
  for (const level of ["debug", "info", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  service = await startServiceProgram();
  account = await signInStudio(service);
  studio = await openSyncStudio(service, {
    standIn: (real) => ({
      // The refusal is asked for anew with each request, so that a function can count the tries or
      // change its mind. Null lets the edit through to the service; a refused one hasn't reached
      // it.
      async applyOps(...edit) {
        const refusal = refuseEdit?.();
        if (refusal) throw new Error(refusal);
        return real.applyOps(...edit);
      },
      async listSince(...range) {
        if (forgottenLater) return [forgottenLater];
        // The real request comes first, so a network that is down fails here before
        // `changeHistory` has a say.
        const events = await real.listSince(...range);
        return changeHistory ? events.map(changeHistory) : events;
      },
      // The copy is looked up at the time of the request, so a test can set and clear it while the
      // page runs.
      snapshot: async (id) => forgottenCopy ?? real.snapshot(id),
    }),
  });
});
// The page goes first, so that it doesn't spend its end trying to reach a service that has
// stopped.
afterAll(async () => {
  await studio.close();
  await stopServiceProgram(service);
});
beforeEach(async () => {
  projectId = await openNewProject();
});
// Real timers and the service's own answers are back before the network is, so that whatever the
// page catches up on then meets no leftover of the test. `studio.intercept` isn't among what is
// reset here: a test that sets it clears it itself.
afterEach(() => {
  useRealTimeouts();
  [refuseEdit, changeHistory, forgottenLater, forgottenCopy] = [null, null, null, null];
  studio.network.set("up");
});

/**
 * Creates the project on the service first and passes on the name that comes back, which need not
 * be just "Song" when there are others. It leaves `projectId` alone; whoever wants the new one as
 * the current project assigns the result.
 */
async function openNewProject(): Promise<string> {
  const { id, name } = await account.api.createProject("Song");
  await openProject(id, name);
  return id;
}

/**
 * The project has to be in this device's catalog, with its owner, before it can be opened. `boot`
 * then brings it in step with the service, so answers that are to shape the first copy must be set
 * before this is called.
 */
async function openProject(id: string, name: string): Promise<void> {
  await studio.page.bridge().mergeCloudBackedDiscovery({ projectId: id, name, ownerUserId: account.user.id });
  await studio.page.open(id);
  await studio.page.boot();
}

/**
 * Each call makes a new id, so two tracks of one name are still two tracks. The tests tell them
 * apart by name.
 */
const addTrack = (name: string): ProjectOperation => ({
  type: "track.create",
  track: { id: crypto.randomUUID(), name },
});
/**
 * Throws for the first event, hence needs a history with at least one. The tests that use it have
 * an edit on the service beforehand.
 */
function refuseHistory(answer: string): void {
  changeHistory = () => {
    throw new Error(answer);
  };
}

const onService = async (id = projectId) => (await account.api.getProjectSnapshot(id)).tracks.map(({ name }) => name);
/**
 * Includes edits that still wait to be sent, which is why it may differ from `onService`.
 */
const onPage = () => studio.page.shownTracks().map(({ name }) => name);

/** As another device does. */
async function editElsewhere(...ops: ProjectOperation[]): Promise<void> {
  // Takes the newest revision as the base, so that the edit counts as made on top of all that the
  // service has. Several such edits have to be awaited one by one, or two could start from the
  // same revision. This works while the page's network is down.
  const { revision: baseRevision } = await account.api.getProject(projectId);
  await account.api.applyProjectOps(projectId, { clientOpId: crypto.randomUUID(), baseRevision, ops });
}

describe("an edit that the service doesn't take", () => {
  // Runs after the outer hook, so the project has been opened on real timers and the fake ones
  // begin with the test itself.
  beforeEach(() => useFakeTimeouts("Date"));
  /** Lets the page's clock run until it has come to that. */
  async function until(isSo: () => boolean | Promise<boolean>): Promise<void> {
    // Asks before it moves the clock, so a condition that already holds costs no time. There is no
    // limit of its own: if the condition is never met, the test's time limit ends it.
    while (!(await isSo())) await vi.advanceTimersByTimeAsync(250);
  }

  // An error without a status, 503 and 401 count as an unreachable service. 403 doesn't, but
  // `saysNothingOfEdit` adds it, so it is waited out in the same way.
  it.each(["fetch failed", "API request failed (503)", "API request failed (401)", "API request failed (403)"])(
    "since it can't be reached (%s) is sent until it can, and said to wait",
    async (refusal) => {
      let tries = 0;
      const told: ProjectSyncStatus["status"][] = [];
      onTestFinished(studio.page.coordinator.worker.onStatus(({ status }) => told.push(status)));
      // Tries 1 to 12 are refused and the 13th goes through. Twelve is more than the eight
      // refusals after which an edit becomes the user's to decide on, so the test would end in a
      // conflict if these were counted.
      refuseEdit = () => (++tries > 12 ? null : refusal);
      await studio.page.edit([addTrack("Bass")]);
      await until(async () => (await onService()).length > 0);
      expect([tries, await studio.page.conflict()]).toEqual([13, null]);
      // The service has the edit a moment before the page has heard so and told it, hence a second
      // wait.
      await until(() => told.at(-1) === "synced");
      // Opening the project may tell its own "synced" only now, so their order says nothing.
      expect(new Set(told)).toEqual(new Set(["syncing", "offline", "synced"]));
    },
  );

  it("is sent as soon as the connection is back, however long its next try would wait", async () => {
    studio.network.set("down");
    await studio.page.edit([addTrack("Bass")]);
    // Waits of 1, 2, 4, 8, 16 and 30 seconds put the tries at about 1, 3, 7, 15, 31 and 61
    // seconds, and the next at 91. After 70 seconds the page is thus in the middle of a long wait.
    const end = Date.now() + 70_000;
    await until(() => Date.now() > end);
    studio.network.set("up");
    // On the page's clock, which hardly moves on meanwhile: the next try would come 20 seconds later.
    const upAt = Date.now();
    // Connecting takes real time, so the loop gives it turns while the page's clock moves by 5 ms
    // a round. It would take 3000 rounds to use up the 15 seconds allowed below.
    while ((await onService()).length === 0) {
      studio.page.client.tryNow();
      await vi.advanceTimersByTimeAsync(5);
    }
    // Well under the 20 seconds or so that were left, so the edit can't have gone out by its
    // ordinary retry.
    expect(Date.now() - upAt).toBeLessThan(15_000);
  });

  it("is sent again although its refusal can't be stored, and neither can that it waits again", async () => {
    // One refusal, then the list is empty and `pop` gives undefined, which lets the next try
    // through. 500 isn't among the passing statuses, so it counts as an answer to the edit and has
    // to be stored as one.
    const answers = ["API request failed (500)"];
    refuseEdit = () => answers.pop() ?? null;
    const failed: string[] = [];
    studio.intercept = (channel, _, send) => {
      const isOutcome = /retry|release/i.test(channel);
      // The first three attempts to store an outcome fail, whichever of the two kinds they are,
      // and the fourth and later ones go through. All else reaches the store throughout.
      if (!isOutcome || failed.length === 3) return send();
      failed.push(channel);
      // Doesn't begin with the words that `saysStoreIsFull` looks for, so this is handled as any
      // failure of the store and not as a full disk.
      return Promise.reject(new Error("The disk is full"));
    };
    await studio.page.edit([addTrack("Bass")]);
    await until(async () => (await onService()).length > 0);
    // Makes sure that the store did fail as often as planned; otherwise the edit's arrival would
    // prove nothing.
    expect(failed).toHaveLength(3);
    studio.intercept = null;
  });

  it("is the user's to decide on after the eighth refusal", async () => {
    const statuses: ProjectSyncStatus[] = [];
    studio.page.coordinator.worker.onStatus((status) => statuses.push(status));
    const unreachable = ["fetch failed", "fetch failed"];
    // The first two calls find no service and the later ones are refused with 500.
    const refusal = vi.fn(() => unreachable.pop() ?? "API request failed (500)");
    refuseEdit = refusal;
    await studio.page.edit([addTrack("Bass")]);
    await until(async () => (await studio.page.conflict()) !== null);
    // Ten calls for eight refusals: the two that didn't reach the service are not counted against
    // the edit.
    expect(refusal).toHaveBeenCalledTimes(2 + 8);
    // Who refuses can be reached.
    expect(statuses.findLast(({ status }) => status !== "conflict")?.status).toBe("syncing");
    // The seven waits between eight refusals. The sixth would be 1000 × 2^5 = 32,000 ms and is cut
    // to 30,000, as are those after it; together they come to 91 seconds.
    expect([1, 2, 3, 4, 5, 6, 7].map(outboxRetryDelayMs)).toEqual([1000, 2000, 4000, 8000, 16_000, 30_000, 30_000]);
    expect(await studio.page.conflict()).toMatchObject({
      reason: "API request failed (500)",
      snapshot: { projectId, tracks: [] },
      project: { name: expect.any(String) },
    });
    // The service would take the edit now, yet a drain must not send it: a conflict stays until
    // the user has decided, even if its cause is gone.
    refuseEdit = null;
    await studio.page.coordinator.worker.drainProject(projectId);
    expect(await onService()).toEqual([]);
    await studio.page.keepLocal();
    await until(() => statuses.at(-1)?.status === "synced");
    expect(await onService()).toEqual(["Bass"]);
    expect(statuses.at(-1)).toEqual({ projectId, status: "synced", pendingCount: 0 });
  });
});

it("sends the edits of projects that aren't open, but not another user's", async () => {
  const refusal = vi.fn(() => "fetch failed");
  refuseEdit = refusal;
  await studio.page.edit([addTrack("On the train")]);
  // Wait for a failed try before going on, so that the edit is known to be in the outbox when the
  // other project opens.
  await vi.waitFor(() => expect(refusal).toHaveBeenCalled());
  const edited = projectId;
  // The result is dropped on purpose: `projectId` goes on naming the edited project, which is no
  // longer the open one.
  await openNewProject();
  // Each test before has made a "Song".
  expect(await studio.page.listUnsentProjects()).toEqual([expect.stringMatching(/^Song/)]);
  // Listed while the owner is signed in and handed over unchanged both times, so that what is sent
  // depends on who is signed in and not on a different list.
  const projects = await studio.page.bridge().listCatalogProjects();
  studio.page.signIn("somebody else");
  refuseEdit = null;
  await studio.page.coordinator.sendWaitingEdits(projects);
  // Asks for this project directly too, so that neither way sends another user's edits.
  await studio.page.coordinator.worker.drainProject(edited);
  expect(await onService(edited)).toEqual([]);
  studio.page.signIn(account.user.id);
  await studio.page.coordinator.sendWaitingEdits(projects);
  await vi.waitFor(async () => expect(await onService(edited)).toEqual(["On the train"]));
  await vi.waitFor(async () => expect(await studio.page.listUnsentProjects()).toEqual([]));
});

it("sends what has waited for a sound, also when another project is open by then", async () => {
  const edited = projectId;
  // Answers as a store with nothing to claim, which is how an edit looks from outside while its
  // sound is still on the way.
  const claim = vi.fn(async () => ({ ok: true, data: null }));
  studio.intercept = (channel, _, send) => (channel === "localproject/claim-next-outbox-entry" ? claim() : send());
  await studio.page.edit([addTrack("Rain")]);
  await vi.waitFor(() => expect(claim).toHaveBeenCalled());
  await openNewProject();
  studio.intercept = null;
  // The store's word that the sound has arrived names the earlier project, and has to set off its
  // sending although another one is open.
  studio.tell("localproject/asset-transfer-complete", { projectId: edited });
  await vi.waitFor(async () => expect(await onService(edited)).toEqual(["Rain"]));
});

it("says nothing of the edits of a project that is on this device only", async () => {
  const { bridge, open, edit, coordinator, queue } = studio.page;
  const { catalog } = await bridge().createLocalProject({ name: "Mine", ownerUserId: account.user.id });
  await open(catalog.projectId);
  await edit([addTrack("Bass")]);
  // Without an entry that waits, `flushAll` would have nothing to say anyway and the silence below
  // would prove nothing.
  expect(await queue().listByProject(catalog.projectId, ["pending"])).toHaveLength(1);
  const told = vi.fn();
  const stop = coordinator.worker.onStatus(({ projectId: id }) => id === catalog.projectId && told());
  await coordinator.flushAll();
  stop();
  expect(told).not.toHaveBeenCalled();
});

it("says which edits can't be sent, and sends the others", async () => {
  const { bridge, edit, notices } = studio.page;
  studio.network.set("down");
  await edit([addTrack("With rain")]);
  await edit([addTrack("Bass")]);
  // The first entry is the edit made first, the one "With rain". The network is down so that both
  // are still in the outbox here.
  const [{ outbox }] = await bridge().listOutboxEntries(projectId);
  studio.intercept = async (channel, _, send) => {
    const isFirstClaim = channel === "localproject/claim-next-outbox-entry";
    // Cleared before the entry is marked, because that call goes through the same bridge and would
    // land here again. The claim itself goes on afterwards and so finds the first edit dead and
    // the second one free.
    if (isFirstClaim) studio.intercept = null;
    // As the store finds out just then.
    if (isFirstClaim) await bridge().markOutboxDead(outbox.clientOpId, "The recording “Rain” couldn't be uploaded");
    return send();
  };
  studio.network.set("up");
  // The first request may still go to a connection that is gone.
  await vi.waitFor(async () => {
    await studio.page.coordinator.worker.drainProject(projectId);
    expect(await onService()).toEqual(["Bass"]);
  });
  // The notice is the stored reason with a sentence added, so the reason has to read well as the
  // start of it.
  expect(notices).toContain("The recording “Rain” couldn't be uploaded. What needs it stays on this device.");
});

it("changes nothing when the user keeps their work without a connection, and takes one decision after the other", async () => {
  const { coordinator, edit, conflict } = studio.page;
  await edit([addTrack("Bass")]);
  // "Bass" must be on the service before the network goes, so that "Mine" is the one edit in
  // dispute.
  await coordinator.worker.drainProject(projectId);
  studio.network.set("down");
  await edit([addTrack("Mine")]);
  await editElsewhere(addTrack("Theirs"));
  const [{ outbox }] = await studio.page.bridge().listOutboxEntries(projectId);
  await studio.page.queue().markConflict(outbox.clientOpId, "refused");
  // A new key for each decision, since the same key again stands for a repeated request and not
  // for a second decision.
  const decide = (action: "keep-local" | "restore-cloud") =>
    coordinator.resolveConflict(projectId, action, { requestKey: crypto.randomUUID() });
  expect(await decide("keep-local")).toEqual({
    status: "unavailable",
    reason: "Couldn't reach the cloud copy; nothing was discarded",
  });
  // An answer of "unavailable" has to leave the page as it was, local work included.
  expect(onPage()).toEqual(["Bass", "Mine"]);
  studio.network.set("up");
  // Asked for without waiting in between. Both must be resolved in turn; neither may run into the
  // half-done work of the other or be turned away because of it.
  const answers = await Promise.all([decide("keep-local"), decide("restore-cloud")]);
  expect(answers).toMatchObject([{ status: "resolved" }, { status: "resolved" }]);
  expect(await conflict()).toBeNull();
  // Compares the two sides with each other, sorted, because what counts is that they agree again
  // and not in which order the tracks came.
  await vi.waitFor(async () => expect(onPage().sort()).toEqual((await onService()).sort()));
});

describe("a history that can't be replayed here", () => {
  // Takes the id away from each new track, so that the operation can no longer be carried out
  // here. Other operations stay as they are.
  const withoutIds = (event: ProjectSyncEvent): ProjectSyncEvent => ({
    ...event,
    operations: event.operations.map((op) => (op.type === "track.create" ? { ...op, track: { name: "?" } } : op)),
  });

  // Cuts the page off first, so that it can't receive the edit live and must ask for the history,
  // which is altered by then. The network is still down afterwards; the caller decides what
  // happens before it returns.
  async function missOneEdit(): Promise<void> {
    studio.network.set("down");
    await editElsewhere(addTrack("Theirs"));
    changeHistory = withoutIds;
  }

  it("is replaced by the service's copy without a word when nothing is at stake", async () => {
    await missOneEdit();
    studio.network.set("up");
    await studio.page.boot();
    await vi.waitFor(() => expect(onPage()).toEqual(["Theirs"]));
    await vi.waitFor(async () => expect(await studio.page.conflict()).toBeNull());
  });

  it("waits for the user when there is local work, which is then put on top", async () => {
    await missOneEdit();
    await studio.page.edit([addTrack("Mine")]);
    studio.network.set("up");
    await studio.page.boot();
    const { coordinator, notices } = studio.page;
    await vi.waitFor(async () => expect(await coordinator.isProjectSyncBlocked(projectId)).toBe(true));
    // Keeping local work needs a history to put it on top of, so the plain decision is answered
    // with the conflict itself and names the block that has to be repaired first.
    expect(await coordinator.resolveConflict(projectId, "keep-local", { requestKey: "a" })).toMatchObject({
      status: "conflict",
      conflict: { syncBlocked: "cloud_history_needs_repair" },
    });
    expect((await coordinator.previewBlockedRepair(projectId)).preview.pendingCount).toBe(1);
    // The second round uses the same key "b" and must get the first one's answer without applying
    // the change again. The history stays unusable all the while, so the repair can't depend on
    // replaying it.
    for (const _ of ["first", "repeated"]) {
      const repair = await coordinator.repairBlockedProject(projectId, "reapply", { requestKey: "b", escalate: true });
      expect(repair).toMatchObject({ status: "applied", reapplied: 1 });
    }
    // One notice for two requests shows that the repeated one did no work of its own.
    expect(notices.filter((notice) => notice === "Sync repaired, 1 local change re-applied")).toHaveLength(1);
    await vi.waitFor(async () => expect((await onService()).sort()).toEqual(["Mine", "Theirs"]));
    expect(onPage().sort()).toEqual(["Mine", "Theirs"]);
  });
});

it("tells of the conflict that it finds when a project is opened", async () => {
  const { client, coordinator, boot, conflict, edit, queue } = studio.page;
  // The page may open the project anew by itself, as soon as it hears of the other edit.
  const told = vi.fn();
  onTestFinished(coordinator.onConflictContext(told));
  // The timers are not moved on in this test, so the refused edit stays "retrying" instead of
  // being sent again before the conflict is found.
  useFakeTimeouts();
  refuseEdit = () => "API request failed (500)";
  await edit([addTrack("Mine")]);
  // Lets the event loop turn with `setImmediate`, because a wait by timeout would not end on fake
  // timers.
  while (queue().listStatuses(["retrying"]).length === 0) await new Promise(setImmediate);
  client.disconnect();
  // Deleting a track that isn't there can't be replayed, and with the edit still waiting there is
  // local work at stake. That makes it a conflict.
  changeHistory = (event) => ({ ...event, operations: [{ type: "track.delete", trackId: "unknown" }] });
  await editElsewhere(addTrack("Theirs"));
  await boot();
  expect(told).toHaveBeenCalledExactlyOnceWith({ projectId, context: await conflict() });
});

it("offers no way out by the service's copy when that has gone", async () => {
  // The same question before and after the deletion, to show that the answer comes from the
  // service's present state.
  expect(await studio.page.coordinator.askForCloudCopy(projectId)).toBe("usable");
  await account.api.deleteProject(projectId);
  expect(await studio.page.coordinator.askForCloudCopy(projectId)).toBe("outdated");
  // Both decisions need the service's copy, the one to put edits on top of and the other to take
  // over, so with that gone neither may change anything.
  for (const action of ["keep-local", "restore-cloud"] as const) {
    const answer = await studio.page.coordinator.resolveConflict(projectId, action, { requestKey: action });
    expect(answer).toEqual({ status: "unavailable", reason: "This device has the newer copy." });
  }
});

it("doesn't call a project synced that was deleted on another device", async () => {
  await studio.page.edit([addTrack("Mine")]);
  await vi.waitFor(async () => expect(await onService()).toEqual(["Mine"]));
  await account.api.deleteProject(projectId);
  const reason = "This project was deleted on another device. This device still has it.";
  // No edit is listed in this conflict, because it concerns the project as a whole; "Mine" had
  // been accepted long before.
  await vi.waitFor(async () =>
    expect(await studio.page.conflict()).toMatchObject({ conflictedClientOpIds: [], reason }),
  );
  expect(onPage()).toEqual(["Mine"]);
  // Begins once the conflict is there, so an earlier "synced" isn't counted. From here on, an edit
  // and two lost connections are all reasons to tell a status, and "conflict" must win over each.
  const statuses = listStatuses();
  loseConnectionForAWhile();
  await studio.page.edit([addTrack("More")]);
  loseConnectionForAWhile();
  expect(new Set(statuses)).toEqual(new Set(["conflict"]));
});

/** What is told of the project from now on. Edits of earlier ones may still find their way. */
function listStatuses(): string[] {
  // The caller gets the list itself and not a copy, so it goes on growing until the test has
  // finished.
  const statuses: string[] = [];
  const { worker } = studio.page.coordinator;
  onTestFinished(worker.onStatus((told) => told.projectId === projectId && statuses.push(told.status)));
  return statuses;
}

/**
 * Two losses in a row, as when trying to connect fails again, then a connection. Nothing is
 * awaited, and the callers check right after it, so the worker has to tell its status within these
 * calls.
 */
function loseConnectionForAWhile(): void {
  const { worker } = studio.page.coordinator;
  for (const _ of ["at once", "a little later"]) worker.connectionLost(projectId);
  worker.connectionMade(projectId);
}

it("says that a project was deleted with the first edit that finds out", async () => {
  await studio.page.edit([addTrack("Mine")]);
  await vi.waitFor(async () => expect(await onService()).toEqual(["Mine"]));
  // Without a connection the page can't be told of the deletion, which leaves the answer to the
  // next edit as the way to learn of it.
  studio.page.client.disconnect();
  await account.api.deleteProject(projectId);
  await studio.page.edit([addTrack("More")]);
  const reason = "This project was deleted on another device. This device still has it.";
  await vi.waitFor(async () =>
    expect(await studio.page.conflict()).toMatchObject({ conflictedClientOpIds: [], reason }),
  );
  expect(onPage()).toEqual(["Mine", "More"]);
});

it("says that a project was deleted while there was no connection as soon as there is one", async () => {
  await editElsewhere(addTrack("Theirs"));
  await vi.waitFor(() => expect(onPage()).toEqual(["Theirs"]));
  studio.network.set("down");
  // Nothing waits to be sent here, so no edit's answer can give the deletion away: coming back
  // online has to be enough.
  await account.api.deleteProject(projectId);
  studio.network.set("up");
  const reason = "This project was deleted on another device. This device still has it.";
  await vi.waitFor(async () => expect(await studio.page.conflict()).toMatchObject({ reason }));
  expect(onPage()).toEqual(["Theirs"]);
});

it("says that edits wait before it asks the service what it has", async () => {
  await editElsewhere(addTrack("Theirs"));
  await vi.waitFor(() => expect(onPage()).toEqual(["Theirs"]));
  refuseEdit = () => "fetch failed";
  await studio.page.edit([addTrack("Mine")]);
  const told: string[] = [];
  const tell = (from: string, status: string) => from === projectId && told.push(status);
  onTestFinished(studio.page.coordinator.worker.onStatus((each) => tell(each.projectId, each.status)));
  // Puts the question for the history in the same list as the statuses, which makes their order
  // visible.
  changeHistory = (event) => {
    told.push("asked");
    return event;
  };
  await studio.page.boot();
  // Needed for the next check to mean something: had the history not been asked for, its absence
  // from first place would prove nothing.
  expect(told).toContain("asked");
  expect(told[0]).not.toBe("asked");
});

it("takes in what others have changed during an export once that has ended", async () => {
  const { holdOthersChanges } = await import("./outbox/othersChanges.ts");
  const release = holdOthersChanges(projectId);
  const told: ProjectSyncStatus["status"][] = [];
  onTestFinished(studio.page.coordinator.worker.onStatus(({ status }) => told.push(status)));
  await editElsewhere(addTrack("Theirs"));
  // Kept as a promise, since the release that lets the change in comes further down.
  const catchingUp = studio.page.coordinator.catchUpFromConfirmed(projectId);
  await vi.waitFor(() => expect(told.at(-1)).toBe("syncing"));
  // A round trip to the store gives a change that was wrongly let in time to show before the page
  // is checked.
  await studio.page.bridge().listProjectAssets(projectId);
  expect(onPage()).toEqual([]);
  release();
  await catchingUp;
  await vi.waitFor(() => expect(onPage()).toEqual(["Theirs"]));
  await vi.waitFor(() => expect(told.at(-1)).toBe("synced"));
});

it("takes in what others have changed once there is room on the disk, and doesn't call the project synced until then", async () => {
  const told: ProjectSyncStatus[] = [];
  onTestFinished(studio.page.coordinator.worker.onStatus((status) => told.push(status)));
  const taking = vi.spyOn(studio.page.bridge(), "applyRemoteCatchUp");
  onTestFinished(() => taking.mockRestore());
  const reason = "Your disk is full, so this couldn’t be saved. Make room on it, then try again.";
  // Fails once and then works as usual, as if room had been made. The text begins with the words
  // that `saysStoreIsFull` looks for, so it is told as a reason to wait and not as a conflict.
  taking.mockRejectedValueOnce(new Error(reason));
  await editElsewhere(addTrack("Theirs"));
  await vi.waitFor(() => expect(onPage()).toEqual(["Theirs"]));
  // Even with nothing to send, the status stays "syncing" and carries the reason. Both go once the
  // change has been stored.
  expect(told).toContainEqual({ projectId, status: "syncing", pendingCount: 0, reason });
  await vi.waitFor(() => expect(told.at(-1)).toEqual({ projectId, status: "synced", pendingCount: 0 }));
});

/** As a restored backup does. Answers what it has lost. */
async function letServiceLoseEdit(...lost: ProjectOperation[]): Promise<ProjectOperation[]> {
  await studio.page.edit([addTrack("Mine")]);
  await vi.waitFor(async () => expect(await onService()).toEqual(["Mine"]));
  const [event] = await account.api.listProjectOperationsSince(projectId, 0);
  const trackId = crypto.randomUUID();
  const clip = { id: crypto.randomUUID(), trackId, name: "Verse", ravoscript: "N: C4 @1:1 → 1" };
  // The clip names the track's id, so the track has to come first. Callers play these back to the
  // service later and take the first two by position, so added operations go to the end.
  const operations: ProjectOperation[] = [
    { type: "track.create", track: { id: trackId, name: "Later" } },
    { type: "clip.create", clip },
    ...lost,
  ];
  // The page is given an event one revision past what the service has. If "Mine" is revision 1,
  // this device gets to 2 while the service stays at 1.
  forgottenLater = { ...event!, clientOpId: "later", operations, revision: event!.revision + 1 };
  await studio.page.coordinator.catchUpFromConfirmed(projectId);
  // From here on the service answers for itself again and knows nothing of the event. The page
  // hasn't compared yet, which is why there is no conflict on the next line.
  forgottenLater = null;
  expect([onPage(), await studio.page.conflict()]).toEqual([["Mine", "Later"], null]);
  return operations;
}

async function letServiceFallBehind(...lost: ProjectOperation[]): Promise<ProjectOperation[]> {
  const operations = await letServiceLoseEdit(...lost);
  // A new connection makes the page compare what it has with the service, and that is when the
  // loss comes to light.
  await studio.page.client.reconnectNow(projectId);
  const reason = "This device has the newer copy.";
  await vi.waitFor(async () => expect(await studio.page.conflict()).toMatchObject({ reason }));
  expect(onPage()).toEqual(["Mine", "Later"]);
  return operations;
}

it("doesn't call a project synced of which the service has only an older state, until it has the later one again", async () => {
  const later = await letServiceFallBehind();
  // This device has the new name at once, and the service only with the edits that wait.
  const name = "Renamed meanwhile";
  await studio.page.bridge().renameLocalProject({ projectId, name });
  await studio.page.edit([{ type: "project.update", updates: { name } }, addTrack("Last")]);
  // The same operations with the same ids bring the service to the state that this device has,
  // although they arrive there as a new edit.
  await editElsewhere(...later);
  await studio.page.client.reconnectNow(projectId);
  await vi.waitFor(async () => expect(await studio.page.conflict()).toBeNull());
  await vi.waitFor(async () => expect(await onService()).toEqual(["Mine", "Later", "Last"]));
  expect(await account.api.getProject(projectId)).toMatchObject({ name });
});

it("says so also in a later session", async () => {
  await letServiceFallBehind();
  await studio.restart();
  await studio.page.open(projectId);
  await studio.page.boot();
  // Listens to the worker of the restarted page, so the conflict it tells must have been kept in
  // the store and not just in memory.
  const statuses = listStatuses();
  loseConnectionForAWhile();
  expect(new Set(statuses)).toEqual(new Set(["conflict"]));
});

it("goes on with a conflict's project also when that is settled while the project still opens", async () => {
  const later = await letServiceFallBehind();
  await studio.restart();
  await studio.page.open(projectId);
  studio.intercept = async (channel, _, send) => {
    if (channel !== "localproject/has-pending-local-work") return send();
    // Cleared before anything else, because keeping the local work uses the store too. The
    // decision thus falls in the middle of opening, between the question for local work and its
    // answer.
    studio.intercept = null;
    await editElsewhere(...later);
    await studio.page.keepLocal();
    return send();
  };
  await studio.page.boot();
  // Shows that opening did ask that question, and so that the decision was made at the intended
  // moment.
  expect(studio.intercept).toBeNull();
  expect(await studio.page.conflict()).toBeNull();
  // Opening began when there was a conflict, and must not leave the project paused on the strength
  // of what it saw then.
  expect(studio.page.coordinator.worker.isPaused(projectId)).toBe(false);
});

it.each([
  { lost: "a track", hasTrackBack: false },
  { lost: "the master's level", hasTrackBack: true },
])("goes on saying so when others have gone on from a state without $lost", async ({ hasTrackBack }) => {
  // Loses three things: a track, its clip and the master's level. The cases below give back either
  // nothing of it or all but the level.
  const [track, clip] = await letServiceFallBehind({ type: "project.update", updates: { masterVolumeDb: -6 } });
  // Either way the service gets one new revision and is level with this device by number. That the
  // contents differ has to be noticed, even if just one setting is missing.
  await editElsewhere(...(hasTrackBack ? [track!, clip!] : [addTrack("Other")]));
  const { client, coordinator } = studio.page;
  // Subscribed before the reconnect, so that the revision can't be told before someone listens.
  const told = new Promise((resolve) => onTestFinished(client.onSnapshotRevision(resolve)));
  await client.reconnectNow(projectId);
  await told;
  // It takes its turn after what was told.
  const [known] = await account.api.listProjectOperationsSince(projectId, 0);
  // An event that this device has long had changes nothing. Waiting for it means that the work
  // queued for the project before it is done.
  await coordinator.handleRealtimeEvent(known!);
  const reason = "This device has the newer copy.";
  expect(await studio.page.conflict()).toMatchObject({ reason });
  expect(onPage()).toEqual(["Mine", "Later"]);

  // By now they have made more than was lost: nothing of that fits what is here, unless all of it is taken.
  await editElsewhere(addTrack("Beyond"));
  const history = await account.api.listProjectOperationsSince(projectId, 0);
  await coordinator.handleRealtimeEvent(history.at(-1)!);
  const decide = (action: "keep-local" | "restore-cloud") =>
    coordinator.resolveConflict(projectId, action, { requestKey: action });
  expect(await decide("keep-local")).toEqual({ status: "unavailable", reason });
  expect(onPage()).toEqual(["Mine", "Later"]);
  // Taking all of the service's copy is the one decision left, because it doesn't need the two
  // histories to fit together.
  expect(await decide("restore-cloud")).toMatchObject({ status: "resolved" });
  expect(onPage()).toEqual(await onService());
});

it.each([
  { others: ["Other"], way: "as far as" },
  { others: ["Other", "More"], way: "further than" },
])(
  "makes no mixture when the service has lost edits and others have come $way this device since",
  async ({ others }) => {
    await letServiceLoseEdit();
    studio.network.set("down");
    // One after the other, each on the revision that the last one made. "Other" makes the service
    // level with this device, "More" puts it one ahead.
    for (const name of others) await editElsewhere(addTrack(name));
    studio.network.set("up");
    const { client, coordinator, conflict } = studio.page;
    await client.reconnectNow(projectId);
    const reason = "This device has the newer copy.";
    await vi.waitFor(async () => expect(await conflict()).toMatchObject({ reason }));
    expect(onPage()).toEqual(["Mine", "Later"]);

    const decide = (action: "keep-local" | "restore-cloud") =>
      coordinator.resolveConflict(projectId, action, { requestKey: action });
    expect(await decide("keep-local")).toEqual({ status: "unavailable", reason });
    expect(await decide("restore-cloud")).toMatchObject({ status: "resolved" });
    // From here on it is the service's history, also where this device has known another one.
    await client.reconnectNow(projectId);
    await editElsewhere(addTrack("Last"));
    // "Later" is gone, as the user chose, and new edits arrive live again.
    await vi.waitFor(() => expect(onPage()).toEqual(["Mine", ...others, "Last"]));
    expect(await conflict()).toBeNull();
  },
);

describe("a service that has lost edits, and has come as far as this device since", () => {
  const reason = "This device has the newer copy.";
  const theirs = ["Mine", "Other"];
  beforeEach(async () => {
    await letServiceLoseEdit();
    // Waits for the loss to be noticed, so that what follows is surely done offline. The listener
    // comes first, or the signal could be missed.
    const lost = new Promise((resolve) => onTestFinished(studio.page.client.onConnectionLost(resolve)));
    studio.network.set("down");
    await lost;
    // Takes the very revision number that "Later" has on this device. The numbers agree, so just
    // comparing the events behind them shows the difference.
    await editElsewhere(addTrack("Other"));
  });
  async function editOffline(): Promise<void> {
    await studio.page.edit([addTrack("Last")]);
    // Lets the worker try and fail once, so that the edit has already been through the outbox when
    // the connection returns.
    await studio.page.coordinator.worker.drainProject(projectId);
  }

  /** The first request may still go to a connection that is gone. */
  const untilCompared = () =>
    vi.waitFor(async () => {
      await studio.page.coordinator.worker.drainProject(projectId);
      expect(await studio.page.conflict()).toMatchObject({ reason });
    });

  it.each(["before", "after"])("is sent no edit that was made %s it was there again", async (time) => {
    // An edit that waited and one made on the new connection take different ways to the worker.
    // Neither may go out before the histories have been compared.
    if (time === "before") await editOffline();
    studio.network.set("up");
    if (time === "after") await studio.page.edit([addTrack("Last")]);
    await untilCompared();
    // The edit stays on the page while the service has just what the others made.
    expect([onPage(), await onService()]).toEqual([["Mine", "Later", "Last"], theirs]);
  });

  it.each(["fetch failed", "API request failed (500)"])(
    "is sent none either while it only says: %s",
    async (answer) => {
      await editOffline();
      // The service can be reached but won't show its history, so the page can't know whether the
      // two still agree. Until it does, it holds the edit back and also claims no conflict.
      refuseHistory(answer);
      studio.network.set("up");
      const told = vi.fn();
      onTestFinished(studio.page.coordinator.worker.onStatus(({ status }) => told(status)));
      await vi.waitFor(() => expect(told).toHaveBeenLastCalledWith("offline"));
      expect([await onService(), await studio.page.conflict()]).toEqual([theirs, null]);
      // With an answer at last the comparison can be made, and it ends in the conflict and not in
      // sending.
      changeHistory = null;
      await untilCompared();
      expect(await onService()).toEqual(theirs);
    },
  );
});

it("says that the service is out of reach also when nothing waits to be sent", async () => {
  const told = vi.fn();
  onTestFinished(studio.page.coordinator.worker.onStatus(({ status }) => told(status)));
  studio.network.set("down");
  await vi.waitFor(() => expect(told).toHaveBeenLastCalledWith("offline"));
  // Forgets what was told so far, so that the "syncing" checked below must belong to the return of
  // the connection.
  told.mockClear();
  studio.network.set("up");
  await vi.waitFor(() => expect(told).toHaveBeenLastCalledWith("synced"));
  // On a slow line it takes long until the project has come.
  expect(told).toHaveBeenCalledWith("syncing");
});

it("says so also of a project that is opened meanwhile", async () => {
  // Its first opening tells that it is in step, and may do so late.
  await studio.page.coordinator.worker.drainProject(projectId);
  const told = vi.fn();
  onTestFinished(studio.page.coordinator.worker.onStatus((said) => said.projectId === projectId && told(said.status)));
  studio.page.client.disconnect();
  studio.network.set("down");
  // Opening fails twice, as it does when tried again. Neither time may the page fall back to
  // saying "synced" because nothing waits.
  for (const _ of ["at once", "a little later"]) await expect(studio.page.boot()).rejects.toThrow();
  expect(told).toHaveBeenLastCalledWith("offline");
  expect(told).not.toHaveBeenCalledWith("synced");
  studio.network.set("up");
  await studio.page.boot();
  await vi.waitFor(() => expect(told).toHaveBeenLastCalledWith("synced"));
});

it("sends edits to a service that doesn't know how to say what it has", async () => {
  await editElsewhere(addTrack("Theirs"));
  await vi.waitFor(() => expect(onPage()).toEqual(["Theirs"]));
  // By `isRefusal` a 404 is final: it is no passing status, and 404 / 100 rounds down to 4. The
  // edit is therefore sent without a comparison, whereas "fetch failed" or a 500 would hold it
  // back.
  refuseHistory("API request failed (404)");
  studio.page.coordinator.worker.connectionLost(projectId);
  await studio.page.edit([addTrack("Mine")]);
  await vi.waitFor(async () => expect(await onService()).toEqual(["Theirs", "Mine"]));
});

it("notices that the service has lost edits also when this device has had them with the whole project", async () => {
  const { id, name } = await account.api.createProject("Song");
  // Assigned before the edit, because `editElsewhere` reads it.
  projectId = id;
  await editElsewhere(addTrack("Other"));
  const [other] = await account.api.listProjectOperationsSince(id, 0);
  const copy = await account.api.getProjectSnapshot(id);
  // Keeps the real event's revision and changes its `clientOpId`, so that this device and the
  // service agree on the number but not on the edit behind it. The copy gets another track name to
  // match.
  forgottenLater = { ...other!, clientOpId: "lost" };
  forgottenCopy = { ...copy, tracks: copy.tracks.map((track) => ({ ...track, name: "Lost" })) };
  await openProject(id, name);
  expect(onPage()).toEqual(["Lost"]);
  // Cleared once the page has the made-up copy. This device got that state as a whole and not by
  // replaying, and must still notice that the service's edit is another one.
  [forgottenLater, forgottenCopy] = [null, null];
  await studio.page.client.reconnectNow(id);
  const reason = "This device has the newer copy.";
  await vi.waitFor(async () => expect(await studio.page.conflict()).toMatchObject({ reason }));
  expect(onPage()).toEqual(["Lost"]);
});

it("lets an edit wait while the service has only an older state, and sends it once that has the later one again", async () => {
  const later = await letServiceLoseEdit();
  studio.network.set("down");
  await studio.page.edit([addTrack("Last")]);
  studio.network.set("up");
  await vi.waitFor(async () => {
    // Drained anew in each round, since one that meets a dead connection compares nothing.
    await studio.page.coordinator.worker.drainProject(projectId);
    expect(await studio.page.conflict()).not.toBeNull();
  });
  expect(await studio.page.conflict()).toMatchObject({ reason: "This device has the newer copy." });
  // Once the service has the lost operations again, the waiting edit goes out without a decision
  // by the user.
  await editElsewhere(...later);
  await studio.page.client.reconnectNow(projectId);
  await vi.waitFor(async () => expect(await onService()).toEqual(["Mine", "Later", "Last"]));
});

it("keeps no local changes on top of what others have made since the service lost edits", async () => {
  await letServiceLoseEdit();
  studio.network.set("down");
  await studio.page.edit([addTrack("Last")]);
  const [{ outbox }] = await studio.page.bridge().listOutboxEntries(projectId);
  // Gives the edit an ordinary conflict, which could be settled by keeping local work if the
  // service still had the history below it.
  await studio.page.queue().markConflict(outbox.clientOpId, "refused");
  await editElsewhere(addTrack("Other"));
  studio.network.set("up");
  const reason = "This device has the newer copy.";
  const answer = await studio.page.coordinator.resolveConflict(projectId, "keep-local", { requestKey: "keep" });
  expect(answer).toEqual({ status: "unavailable", reason });
  // The reason given for the old conflict has made way for the new one, so the user reads why
  // keeping their work isn't possible now.
  expect(await studio.page.conflict()).toMatchObject({ reason });
  expect([onPage(), await onService()]).toEqual([
    ["Mine", "Later", "Last"],
    ["Mine", "Other"],
  ]);
});

it("goes on with a project that the service didn't find for a while", async () => {
  studio.network.set("down");
  await editElsewhere(addTrack("Theirs"));
  // Meets the page while it opens, where a history that isn't found is taken as a conflict at
  // first.
  refuseHistory("API request failed (404)");
  studio.network.set("up");
  await studio.page.boot();
  expect(await studio.page.conflict()).not.toBeNull();
  await studio.page.edit([addTrack("Mine")]);
  // The project is found again. Opening it has to lift the conflict and send the edit made
  // meanwhile, without a decision by the user.
  changeHistory = null;
  await studio.page.boot();
  expect(await studio.page.conflict()).toBeNull();
  await vi.waitFor(async () => expect((await onService()).sort()).toEqual(["Mine", "Theirs"]));
});

it("lets a project that is on this device open although the service doesn't answer", async () => {
  const ask = (userId = account.user.id) => studio.page.askForCloudAccess(projectId, userId, { isOnThisDevice: true });
  expect(await ask()).toMatchObject({ access: "allowed", project: { id: projectId } });
  // A clear answer that this user isn't let in counts, even though the project is on this device.
  expect(await ask("somebody else")).toEqual({ access: "denied" });
  studio.network.set("silent");
  // Set before the question is asked, so that the time limit for the answer runs on the fake
  // clock. Three seconds without a word are enough to settle for "offline".
  useFakeTimeouts();
  const answer = ask();
  await vi.advanceTimersByTimeAsync(3000);
  expect(await answer).toEqual({ access: "offline" });
});

it("reads a long history page by page", async () => {
  const asked: number[] = [];
  const cloud = {
    async listSince(_: string, from: number, limit: number) {
      asked.push(from);
      // A history of 2500 events. The page from 2000 has min(1000, 500) = 500 of them, fewer than
      // asked for, and so is known to be the last without a fourth request.
      return Array.from({ length: Math.min(limit, 2500 - from) }, (_, index) => ({ revision: from + index + 1 }));
    },
  } as unknown as SyncCloud;
  const lengths: number[] = [];
  for await (const { length } of listHistory(cloud, "p", 0)) lengths.push(length);
  expect([asked, lengths]).toEqual([
    [0, 1000, 2000],
    [1000, 1000, 500],
  ]);
});

// Kinds with a count of zero are left out, and with nothing missing there is no sentence at all.
// The verb follows the total: one lane "is" on this device, three things or more "are".
it.each([
  [[0, 0, 0], null],
  [[2, 1, 0], "The cloud copy is missing 2 tracks and 1 clip that are on this device"],
  [[0, 0, 1], "The cloud copy is missing 1 automation lane that is on this device"],
  [[1, 2, 3], "The cloud copy is missing 1 track, 2 clips and 3 automation lanes that are on this device"],
])("says of %j missing tracks, clips and lanes: %s", ([tracks, clips, lanes], text) => {
  // Just the number of ids matters to the sentence, so they may all be the same.
  const ids = (count: number) => Array<string>(count).fill("id");
  expect(describeCloudMissing({ tracks: ids(tracks), clips: ids(clips), automationLanes: ids(lanes) })).toBe(text);
});
