/*
 * Exercises the project store against a running service program, with two clients on it: a studio
 * page whose network can be cut and whose bridge calls can be intercepted, and an account whose
 * own API client plays the other device. The page, the account and the projects they make are
 * shared by all tests, while hooks reset the network, the interception, the open project and the
 * recorded calls around each one. Tests act through the store's actions, then compare three
 * places: the store, the device's own catalog and snapshots, and what the service answers to the
 * account.
 */
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import * as fc from "fast-check";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import {
  type ServiceProgram,
  type Studio,
  signInStudio,
  startServiceProgram,
  stopServiceProgram,
} from "../../api/service/testing/index.ts";
import { memoryStorage } from "../../appState/testing/memoryStorage.ts";
import { type EditWish, editWishes, makeEdit } from "../sync/testing/generatedEdits.ts";
import { openSyncStudio, type SyncStudio } from "../sync/testing/studio.ts";
import type { ProjectChat } from "./projectChats.ts";
import type { NavigateToProject } from "./projectCreation.ts";

/**
 * These are filled in `beforeAll`. The `typeof import` annotations are types only, so none of
 * those modules is loaded before the studio has been opened.
 */
let service: ServiceProgram;
let account: Studio;
let studio: SyncStudio;
let catalog: typeof import("./index.ts");
let conflicts: typeof import("./conflictRecovery.ts");
let session: typeof import("../../session/index.ts");
/**
 * Stands in for the chat slice. `loadChats` leaves an empty list for the project, so a publication
 * finds no chats there, and the mocks record which projects the catalog asks about.
 */
const chats = {
  availableChats: [] as ProjectChat[],
  currentChatId: null,
  chatsByProjectId: new Map<string, ProjectChat[]>(),
  loadChats: vi.fn(async (projectId: string) => void chats.chatsByProjectId.set(projectId, [])),
  loadChatsForProject: vi.fn(async () => []),
  createChat: vi.fn(async () => ({}) as ProjectChat),
  switchChat: vi.fn(),
  resetActiveChats: vi.fn(),
  adoptBootstrappedChat: vi.fn(),
};

beforeAll(async () => {
  // `mockReturnValue()` keeps the console quiet. `vi.clearAllMocks` later forgets only the calls,
  // so it stays quiet for the whole run.
  for (const level of ["debug", "info", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  service = await startServiceProgram();
  account = await signInStudio(service);
  studio = await openSyncStudio(service);
  // The studio's page has modules of its own.
  catalog = await import("./index.ts");
  conflicts = await import("./conflictRecovery.ts");
  session = await import("../../session/index.ts");
  const { composeStoreSlices } = await import("../../store/index.ts");
  const { syncSlice } = await import("../sync/syncSlice.ts");
  // Publication and conflicts need the sync slice beside the project slice. The chats port is
  // bound separately, because `projectList.ts` reaches chats only through `projectChats()`.
  composeStoreSlices(catalog.projectSlice, syncSlice).bind();
  catalog.projectChatsPort.bind({ getState: () => chats });
});
afterAll(async () => {
  await studio.close();
  await stopServiceProgram(service);
});
// The returned promise makes each test wait for the first list. From then on `listedAtService`
// holds the names at the service, which is what `followServiceProjects` compares with.
beforeEach(() => {
  vi.stubGlobal("localStorage", memoryStorage());
  return projects().loadProjects();
});
// A test may fail while the network is down or a call is intercepted, so both are put back here
// and not at the end of the tests. The empty id closes whatever project is open.
afterEach(() => {
  studio.network.set("up");
  studio.intercept = null;
  projects().setProject("", "");
  vi.clearAllMocks();
});

/**
 * Read anew on each call: a state object taken earlier keeps the old `projects` array after the
 * store has changed.
 */
const projects = () => catalog.projectStore.getState();
const listed = () => projects().projects.map(({ id }) => id);
const openId = () => session.sessionStore.getState().projectId;
const entryOf = (projectId: string) => studio.page.bridge().getCatalogProject(projectId);
/**
 * Asks through the account's client, so it tells what has reached the service even while the
 * studio's network is down.
 */
const cloudTracks = async (projectId: string) => (await account.api.getProjectSnapshot(projectId)).tracks.length;
const newTrack = (name = "Bass") => ({ type: "track.create", track: { id: crypto.randomUUID(), name } }) as const;

/**
 * Two steps make a project open: the store gets its id and name, then the studio's page opens it
 * for syncing. The store's name becomes "Song", whatever the project was called.
 */
async function open(projectId: string): Promise<void> {
  projects().setProject(projectId, "Song");
  await studio.page.open(projectId);
}

/** A project that the hosted service has too, with this device in step. */
async function publishNew(name: string): Promise<string> {
  // The expectation belongs to the helper, so a publication that doesn't finish fails here and not
  // in some later step that relies on the service having the project.
  const { id } = await projects().createProject(name);
  await open(id);
  expect(await projects().publishProject(id)).toMatchObject({ outcome: "finalized" });
  return id;
}

/**
 * Plays another device. The base revision is read just before the edit, so the service sees an
 * edit made on its current state.
 */
async function editElsewhere(projectId: string): Promise<void> {
  const { revision: baseRevision } = await account.api.getProject(projectId);
  await account.api.applyProjectOps(projectId, { clientOpId: crypto.randomUUID(), baseRevision, ops: [newTrack()] });
}

it("publishes a project, brings its chats along once, and shows only what is the user's", async () => {
  const id = await publishNew(" Demo ");
  expect(projects().projects[0]).toMatchObject({ id, name: "Demo", lifecycle: "cloud_backed" });
  // The entry stays in the map as `false` once publication has ended; it isn't removed.
  expect(projects().projectPublicationInFlight.get(id)).toBe(false);
  expect(chats.createChat.mock.calls).toEqual([["New Chat", id]]);
  expect((await projects().duplicateProject(id)).name).toBe("Demo Copy");

  // Signing in as another user empties the store at once, through the slice's `connect`
  // subscription, with no load in between.
  studio.page.signIn("somebody else");
  expect([openId(), listed()]).toEqual(["", []]);
  // Without the service the list comes from the device's catalog, which still holds the first
  // user's projects. The empty result therefore shows that the entries are filtered by user. The
  // same offline load finds the project again once its owner is back.
  studio.network.set("down");
  await projects().loadProjects();
  expect(listed()).toEqual([]);
  studio.page.signIn(account.user.id);
  await projects().loadProjects();
  expect(listed()).toContain(id);
});

it("shows a publication that the service hasn't answered as one that goes on, and can be cancelled", async () => {
  const { id } = await projects().createProject("Waiting");
  await open(id);
  const lifecycle = () => projects().projects.find((project) => project.id === id)?.lifecycle;
  // The request fails, yet the page can't know whether the service got it. The project therefore
  // stays at "publishing" and doesn't fall back to "local_only" until the cancellation succeeds.
  studio.network.set("down");
  await expect(projects().publishProject(id)).rejects.toThrow();
  expect(lifecycle()).toBe("publishing");
  // Whoever signs out now is told that it isn't there yet.
  expect(await catalog.listUnsentProjects()).toContain("Waiting");
  studio.network.set("up");
  expect(await projects().cancelProjectPublication(id)).toMatchObject({ outcome: "cancelled" });
  expect(lifecycle()).toBe("local_only");
});

it("deletes at the service later, unless somebody has gone on with the project since", async () => {
  const [done, changed] = [await publishNew("Done"), await publishNew("Changed")];
  // Only the studio's page is cut off. The account's client still gets through, which lets
  // `editElsewhere` change one of the two projects before the deletions are retried.
  studio.network.set("down");
  for (const id of [done, changed]) await projects().deleteProject(id);
  expect([openId(), listed().includes(done), catalog.needsCloudDelete((await entryOf(done))!)]).toEqual([
    "",
    false,
    true,
  ]);
  await editElsewhere(changed);
  studio.network.set("up");
  // Two deletions were waiting, but the counts cover one: the project with the new track is left
  // out of `attempted` as well, returns to the list and keeps its track at the service.
  expect(await projects().retryPendingCloudDeletes()).toEqual({
    attempted: 1,
    completed: 1,
    stillPending: 0,
    completedProjectIds: [done],
  });
  await expect(account.api.getProject(done)).rejects.toMatchObject({ status: 404 });
  expect([listed().includes(changed), await cloudTracks(changed)]).toEqual([true, 1]);
  expect(studio.page.notices.at(-1)).toContain('"Changed" was changed on another device');
});

it("deletes at the service as soon as that answers again, though nothing has changed there", async () => {
  const id = await publishNew("Deleted without it");
  await projects().loadProjects();
  studio.network.set("down");
  await projects().deleteProject(id);
  studio.network.set("up");
  // `followServiceProjects` retries waiting deletions before it compares names, so the deletion
  // doesn't depend on a difference in the list.
  await projects().followServiceProjects();
  await expect(account.api.getProject(id)).rejects.toMatchObject({ status: 404 });
});

it("deletes at the service as soon as that no longer refuses it, though nothing has changed there", async () => {
  const id = await publishNew("Kept by the service");
  const { getAgentApiService } = await import("../../api/agentApiServiceHolder.ts");
  // Here the service can be reached but refuses. The holder is imported at this point to get the
  // page's own instance; a spy on another one wouldn't touch the calls that the store makes.
  const refused = vi.spyOn(getAgentApiService(), "deleteProject").mockRejectedValue(new Error("Not now"));
  await projects().deleteProject(id);
  // Both ways of retrying run into the refusal, and the deletion has to outlast them to succeed
  // after `mockRestore`.
  await projects().followServiceProjects();
  await projects().loadProjects();
  refused.mockRestore();
  await projects().followServiceProjects();
  await expect(account.api.getProject(id)).rejects.toMatchObject({ status: 404 });
});

it("lists what was deleted on another device only where it is still there", async () => {
  // The device has content of this project, so its entry has a track count. The next one is known
  // only from the service's list, and `findGone` drops a "cloud_backed" entry without a track
  // count once the service no longer lists it.
  const here = await publishNew("Opened");
  const { project } = await account.api.bootstrapProject("Never opened");
  await projects().loadProjects();
  expect(listed()).toEqual(expect.arrayContaining([here, project.id]));
  for (const id of [here, project.id]) await account.api.deleteProject(id);
  await projects().loadProjects();
  expect([listed().includes(here), listed().includes(project.id)]).toEqual([true, false]);
  // Offline there is no list to compare with. The project stays hidden because `goneProjectIds` is
  // kept from the last load that reached the service.
  studio.network.set("down");
  await projects().loadProjects();
  expect(listed()).not.toContain(project.id);
});

it("finds what another device has published or renamed without loading the list each time", async () => {
  const { project } = await account.api.bootstrapProject("From elsewhere");
  const follow = projects().followServiceProjects;
  const nameOf = () => projects().projects.find(({ id }) => id === project.id)?.name;
  await follow();
  expect(nameOf()).toBe("From elsewhere");
  const { projects: before } = projects();
  await follow();
  // Compares the array itself, not its contents: a load would have stored a new array even with
  // equal projects.
  expect(projects().projects).toBe(before);
  await account.api.updateProject(project.id, { name: "Renamed elsewhere" });
  await follow();
  expect(nameOf()).toBe("Renamed elsewhere");
  // What was listed without the service is only what this device has.
  studio.network.set("down");
  // An offline load sets `listedAtService` to null, which equals no list of names, so the next
  // follow loads again though nothing was renamed.
  await projects().loadProjects();
  const { projects: own } = projects();
  studio.network.set("up");
  await follow();
  expect(projects().projects).not.toBe(own);
});

it("lists the chats anew of a project where another device has begun or renamed one", async () => {
  const { project, chat } = await account.api.bootstrapProject("With a chat");
  await projects().loadProjects();
  // A project seen for the first time has no earlier state to differ from, so listing it doesn't
  // load its chats.
  expect(chats.loadChatsForProject).not.toHaveBeenCalled();
  await account.api.createChat({ projectId: project.id, title: "Another" });
  await projects().followServiceProjects();
  expect(chats.loadChatsForProject).toHaveBeenCalledExactlyOnceWith(project.id, { force: true });
  // Renaming leaves the number of chats as it was. The change shows only in `chatsUpdatedAt`, the
  // second half of the text that `followChats` compares.
  await account.api.updateChat(chat.id, { title: "Renamed" });
  await projects().followServiceProjects();
  expect(chats.loadChatsForProject).toHaveBeenCalledTimes(2);
});

it("brings a project back that couldn't be deleted", async () => {
  const { id } = await projects().createProject("Kept");
  await open(id);
  // Lets every bridge call through except the one that archives, so the deletion fails at that
  // step and the store has to restore the open project, its place in the list and its name.
  studio.intercept = async (channel, _, send) => {
    if (channel === "localproject/archive-local-project") throw new Error("disk full");
    return send();
  };
  await expect(projects().deleteProject(id)).rejects.toThrow("disk full");
  expect([openId(), listed().includes(id), session.sessionStore.getState().projectName]).toEqual([id, true, "Kept"]);
});

it("keeps a deleted project deleted when the others can't be read just then", async () => {
  const { id } = await projects().createProject("Gone");
  await open(id);
  let isArchived = false;
  studio.intercept = async (channel, _, send) => {
    // The check comes before the flag is set, so lists read up to the archiving succeed and those
    // after it fail. The deletion must still resolve, without bringing the project back or leaving
    // `projectLoading` on.
    if (isArchived && channel.startsWith("localproject/list")) throw new Error("busy");
    isArchived ||= channel === "localproject/archive-local-project";
    return send();
  };
  await projects().deleteProject(id);
  expect([openId(), listed().includes(id), session.sessionStore.getState().projectLoading]).toEqual(["", false, false]);
});

it("tells views of the projects that come and go, and sends what waits in those that aren't opened", async () => {
  // `publishNew` leaves the first project open, while the second is only created. That is why
  // opening the second reports a leave for the first.
  const [first, { id: second }] = [await publishNew("First"), await projects().createProject("Second")];
  const told: string[] = [];
  const remove = catalog.registerProjectLifecycleHooks({
    leave: (id) => told.push(`leave ${id}`),
    open: (id) => ({
      localFirst: () => told.push(`local ${id}`),
      loaded: (layout) => told.push(`loaded ${id} ${typeof layout}`),
    }),
  });
  studio.network.set("down");
  // This edit can't be sent and stays with the first project, which is then left.
  await studio.page.edit([newTrack()]);
  await open(second);
  await vi.waitFor(() => expect(told).toEqual([`leave ${first}`, `local ${second}`]));
  // The same id with another name is a rename, not an opening: the hooks aren't run, so the count
  // stays at two.
  projects().setProject(second, "Renamed");
  expect([told.length, session.sessionStore.getState().projectName, listed()[0]]).toEqual([2, "Renamed", second]);
  studio.network.set("up");
  await projects().loadProjects();
  // `loadProjects` doesn't wait for `sendWaitingEdits`, so the track may arrive at the service
  // some time after the load has resolved.
  await vi.waitFor(async () => expect(await cloudTracks(first)).toBe(1));
  await open(first);
  await vi.waitFor(() => expect(told.at(-1)).toBe(`loaded ${first} object`));
  remove();
});

describe("a conflicted project that is copied", () => {
  const finishRecording = async () => true;
  const copy = (id: string) => conflicts.copyConflictedProject(id, "Torn", { finishRecording });
  /** As the studio does, once the user has left the project. */
  const openCopy: NavigateToProject = async (id, name, afterOpen) => {
    projects().setProject(id, name);
    await afterOpen?.();
    return "completed";
  };
  const snapshotOf = async (id: string) => (await studio.page.bridge().getProjectState(id))!.workingSnapshot;

  // Marks every waiting edit of the project as refused, which puts it in conflict without needing
  // a real one at the service.
  async function refuse(id: string): Promise<void> {
    const entries = await studio.page.bridge().listOutboxEntries(id);
    for (const { outbox } of entries) await studio.page.bridge().markOutboxConflict(outbox.clientOpId, "refused");
  }

  it("is copied once however often the way to the copy fails, and has its work until that is open", async () => {
    const id = await publishNew("Torn");
    studio.network.set("down");
    await studio.page.edit([newTrack()]);
    await refuse(id);
    const made = await copy(id);
    expect([made.project.name, listed()[0]]).toEqual(["Torn (local copy)", made.project.id]);
    const onClose = vi.fn();
    // A cancelled navigation must change nothing: the original keeps its one track and the dialog
    // isn't closed.
    await conflicts.moveToConflictCopy(id, made, { onClose, onNavigateToProject: async () => "cancelled" });
    expect([(await snapshotOf(id)).tracks.length, onClose.mock.calls.length]).toEqual([1, 0]);
    // The window may have been closed on it.
    projects().setProject("", "");
    await projects().loadProjects();
    await open(id);
    expect((await copy(id)).project.id).toBe(made.project.id);

    await studio.page.edit([newTrack("Lead")]);
    // The copy was made with one track, and the original now has two. Giving up its local work
    // here would lose "Lead", so it keeps both.
    await conflicts.moveToConflictCopy(id, made, { onClose, onNavigateToProject: openCopy });
    expect([(await snapshotOf(id)).tracks.length, studio.page.notices.at(-1)]).toEqual([
      2,
      '"Torn" was changed after it had been copied, and keeps its local changes',
    ]);
    await open(id);
    const whole = await copy(id);
    expect((await snapshotOf(whole.project.id)).tracks).toHaveLength(2);
    await conflicts.moveToConflictCopy(id, whole, { onClose, onNavigateToProject: openCopy });
    // None of the tracks ever reached the service, so the original drops from two to zero once the
    // copy holds both. `onClose` has run for the two completed moves, not for the cancelled one.
    expect([(await snapshotOf(id)).tracks.length, onClose.mock.calls.length]).toEqual([0, 2]);
  });

  it("then follows the service also when that has lost edits, and others have gone on without them", async () => {
    const id = await publishNew("Torn");
    const lost = { clientOpId: "lost", ops: [newTrack("Lost")], source: "http", occurredAt: 1 } as const;
    const { confirmedRevision } = (await studio.page.bridge().getProjectState(id))!;
    const revision = (confirmedRevision + 1) as typeof confirmedRevision;
    // Hands the device an operation as if the service had confirmed it, one revision past the last
    // it knew. The service itself has never had "Lost".
    await studio.page.bridge().applyRemoteCatchUp({ projectId: id, operations: [{ ...lost, revision }] });
    const reason = "This device has the newer copy.";
    await studio.page.queue().setConflictContext(id, { reason, conflictedClientOpIds: [], occurredAt: 1 });
    for (const name of ["Theirs", "Later"]) {
      const { revision: baseRevision } = await account.api.getProject(id);
      const request = { clientOpId: crypto.randomUUID(), baseRevision, ops: [newTrack(name)] };
      await account.api.applyProjectOps(id, request);
    }
    const made = await copy(id);
    await conflicts.moveToConflictCopy(id, made, { onClose: () => {}, onNavigateToProject: openCopy });
    const namesIn = async (project: string) => (await snapshotOf(project)).tracks.map(({ name }) => name);
    // The lost track survives only in the copy, and the original shows exactly what the service
    // has.
    expect([await namesIn(made.project.id), await namesIn(id)]).toEqual([["Lost"], ["Theirs", "Later"]]);
  });

  it("is copied as it is on the screen, whatever was done on both sides", async () => {
    const wishes = fc.array(editWishes, { maxLength: 8, size: "max" });
    // Runs without a conflict return early and count as passed. The check after the property makes
    // sure that at least one run got as far as the copy.
    let conflictCount = 0;
    const property = fc.asyncProperty(wishes, wishes, wishes, async (mine, theirs, later) => {
      const id = await publishNew("Torn");
      const track = { id: crypto.randomUUID(), name: "Bass", initialClipId: crypto.randomUUID(), ravoscript: "" };
      await studio.page.edit([{ type: "track.create", track }]);
      // Both sides have to start from the same track and clip, so the first edit must be at the
      // service before the network goes down.
      await studio.page.coordinator.worker.drainProject(id);
      const editHere = async (wish: EditWish) => {
        // A wish is turned into an operation against the current snapshot, and yields none where
        // it doesn't fit, in which case the edit is skipped.
        const operation = makeEdit(await snapshotOf(id), wish);
        if (operation) await studio.page.edit([operation]);
      };
      const editThere = async (wish: EditWish) => {
        const snapshot = await account.api.getProjectSnapshot(id);
        const operation = makeEdit(snapshot, wish);
        const request = { clientOpId: crypto.randomUUID(), baseRevision: snapshot.revision };
        // The service may refuse an edit, for instance one whose base has moved on. That is just
        // another history to test, so it doesn't fail the run.
        if (operation) await account.api.applyProjectOps(id, { ...request, ops: [operation] }).catch(() => {});
      };
      studio.network.set("down");
      // One splits the clip at a beat that the other cuts off.
      for (const wish of [{ kind: "split clip", pick: 0, value: 7 } as const, ...mine]) await editHere(wish);
      for (const wish of [{ kind: "resize clip", pick: 0, value: 0 } as const, ...theirs]) await editThere(wish);
      studio.network.set("up");
      await studio.page.boot();
      if (!(await studio.page.conflict())) return;
      conflictCount += 1;
      // Goes on editing both sides while the conflict stands, so the copy has to include work done
      // after it arose.
      for (const wish of later) await Promise.all([editHere(wish), editThere(wish)]);

      const seen = () => partsOf({ tracks: studio.page.shownTracks(), clips: studio.page.shownClips() });
      const before = seen();
      const made = await copy(id);
      expect(partsOf(await snapshotOf(made.project.id))).toEqual(before);
      await conflicts.moveToConflictCopy(id, made, { onClose: () => {}, onNavigateToProject: openCopy });
    });
    // The fixed seed gives the same twelve cases each time, and `endOnFailure` reports the first
    // failing one without searching for a smaller one.
    await fc.assert(property, { numRuns: 12, seed: 4, endOnFailure: true });
    expect(conflictCount).toBeGreaterThan(0);
  }, 120_000);

  // Sorted lines make the comparison independent of the order in which tracks and clips are held.
  const partsOf = ({ tracks, clips }: Pick<EngineProjectSnapshot, "tracks" | "clips">) =>
    [
      ...tracks.map(({ id, name }) => `${id} ${name}`),
      ...clips.map((clip) => `${clip.id} ${clip.name} ${clip.startBeat} ${clip.lengthBeats} ${clip.ravoscript}`),
    ].sort();
});

it("gives up local work that can't be kept only when the user asks for it again", async () => {
  const id = await publishNew("Refused");
  const resolve = vi.spyOn(studio.page.coordinator, "resolveConflict");
  const conflict = { reason: "the track is gone", conflictedClientOpIds: [], occurredAt: 0 };
  // Only the first call gets this answer; the second goes on to the real `resolveConflict`.
  resolve.mockResolvedValueOnce({ status: "conflict", conflict });
  const decision = { action: "keep-local", isBlocked: false } as const;
  const events = { onClose: vi.fn() };
  const refusal = await conflicts
    .settleConflict(id, { ...decision, refusedKey: null }, events)
    .catch((error: InstanceType<typeof conflicts.LocalWorkRefusedError>) => error);
  expect(refusal?.message).toBe("Local changes could not be applied to the cloud version: the track is gone");
  expect(events.onClose).not.toHaveBeenCalled();
  // Passing back the key of the refused request is what tells a deliberate second try from a first
  // one. It turns the request key into the same key with ":force" added.
  await conflicts.settleConflict(id, { ...decision, refusedKey: refusal!.requestKey }, events);
  const [first, second] = resolve.mock.calls.map(([, , { requestKey }]) => requestKey);
  expect(second).toBe(`${first}:force`);
  expect(events.onClose).toHaveBeenCalledOnce();
});
