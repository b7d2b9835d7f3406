import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import {
  type ServiceProgram,
  type Studio,
  signInStudio,
  startServiceProgram,
  stopServiceProgram,
} from "../../api/service/testing/index.ts";
import { openSyncStudio, STUDIO_START_TIMEOUT_MS, type SyncStudio } from "../sync/testing/studio.ts";
import type { ProjectChat } from "./projectChats.ts";

let service: ServiceProgram;
let account: Studio;
let studio: SyncStudio;
let catalog: typeof import("./index.ts");
let conflicts: typeof import("./conflictRecovery.ts");
let session: typeof import("../../session/index.ts");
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
  composeStoreSlices(catalog.projectSlice, syncSlice).bind();
  catalog.projectChatsPort.bind({ getState: () => chats });
}, STUDIO_START_TIMEOUT_MS);
afterAll(async () => {
  await studio.close();
  await stopServiceProgram(service);
});
beforeEach(() => projects().loadProjects());
afterEach(() => {
  studio.network.set("up");
  studio.intercept = null;
  projects().setProject("", "");
  vi.clearAllMocks();
});

const projects = () => catalog.projectStore.getState();
const listed = () => projects().projects.map(({ id }) => id);
const openId = () => session.sessionStore.getState().projectId;
const entryOf = (projectId: string) => studio.page.bridge().getCatalogProject(projectId);
const cloudTracks = async (projectId: string) => (await account.api.getProjectSnapshot(projectId)).tracks.length;
const newTrack = () => ({ type: "track.create", track: { id: crypto.randomUUID(), name: "Bass" } }) as const;

async function open(projectId: string): Promise<void> {
  projects().setProject(projectId, "Song");
  await studio.page.open(projectId);
}

/** A project that the hosted service has too, with this device in step. */
async function publishNew(name: string): Promise<string> {
  const { id } = await projects().createProject(name);
  await open(id);
  expect(await projects().publishProject(id)).toMatchObject({ outcome: "finalized" });
  return id;
}

async function editElsewhere(projectId: string): Promise<void> {
  const { revision: baseRevision } = await account.api.getProject(projectId);
  await account.api.applyProjectOps(projectId, { clientOpId: crypto.randomUUID(), baseRevision, ops: [newTrack()] });
}

it("publishes a project, brings its chats along once, and shows only what is the user's", async () => {
  const id = await publishNew(" Demo ");
  expect(projects().projects[0]).toMatchObject({ id, name: "Demo", lifecycle: "cloud_backed" });
  expect(projects().projectPublicationInFlight.get(id)).toBe(false);
  expect(chats.createChat.mock.calls).toEqual([["New Chat", id]]);
  expect((await projects().duplicateProject(id)).name).toBe("Demo Copy");

  studio.page.signIn("somebody else");
  expect([openId(), listed()]).toEqual(["", []]);
  studio.network.set("down");
  await projects().loadProjects();
  expect(listed()).toEqual([]);
  studio.page.signIn(account.user.id);
  await projects().loadProjects();
  expect(listed()).toContain(id);
});

it("deletes at the service later, unless somebody has gone on with the project since", async () => {
  const [done, changed] = [await publishNew("Done"), await publishNew("Changed")];
  studio.network.set("down");
  for (const id of [done, changed]) await projects().deleteProject(id);
  expect([openId(), listed().includes(done), catalog.needsCloudDelete((await entryOf(done))!)]).toEqual([
    "",
    false,
    true,
  ]);
  await editElsewhere(changed);
  studio.network.set("up");
  expect(await projects().retryPendingCloudDeletes()).toEqual({
    ...{ attempted: 1, completed: 1, stillPending: 0 },
    completedProjectIds: [done],
  });
  await expect(account.api.getProject(done)).rejects.toMatchObject({ status: 404 });
  expect([listed().includes(changed), await cloudTracks(changed)]).toEqual([true, 1]);
  expect(studio.page.notices.at(-1)).toContain('"Changed" was changed on another device');
});

it("brings a project back that couldn't be deleted", async () => {
  const { id } = await projects().createProject("Kept");
  await open(id);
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
    if (isArchived && channel.startsWith("localproject/list")) throw new Error("busy");
    isArchived ||= channel === "localproject/archive-local-project";
    return send();
  };
  await projects().deleteProject(id);
  expect([openId(), listed().includes(id), session.sessionStore.getState().projectLoading]).toEqual(["", false, false]);
});

it("tells views of the projects that come and go, and sends what waits in those that aren't opened", async () => {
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
  await studio.page.edit([newTrack()]);
  await open(second);
  await vi.waitFor(() => expect(told).toEqual([`leave ${first}`, `local ${second}`]));
  projects().setProject(second, "Renamed");
  expect([told.length, session.sessionStore.getState().projectName, listed()[0]]).toEqual([2, "Renamed", second]);
  studio.network.set("up");
  await projects().loadProjects();
  await vi.waitFor(async () => expect(await cloudTracks(first)).toBe(1), 10_000);
  await open(first);
  await vi.waitFor(() => expect(told.at(-1)).toBe(`loaded ${first} object`));
  remove();
});

it("copies a conflicted project with all its local work, and gives that up only when the copy is whole", async () => {
  const id = await publishNew("Torn");
  studio.network.set("down");
  await studio.page.edit([newTrack()]);
  const [entry] = await studio.page.bridge().listOutboxEntries(id);
  await studio.page.bridge().markOutboxConflict(entry.outbox.clientOpId, "refused");
  const copy = await conflicts.copyConflictedProject(id, "Torn");
  expect([copy.project.name, copy.droppedCount, listed()[0]]).toEqual(["Torn (local copy)", 0, copy.project.id]);

  const events = {
    onClose: vi.fn(),
    onRecovered: vi.fn(),
    onNavigateToProject: vi.fn(async () => "cancelled" as const),
  };
  const tracksOf = async (projectId: string) =>
    (await studio.page.bridge().getProjectState(projectId))?.workingSnapshot.tracks.length;
  await conflicts.moveToConflictCopy(id, { ...copy, droppedCount: 1 }, events);
  expect([await tracksOf(copy.project.id), await tracksOf(id), events.onRecovered.mock.calls.length]).toEqual([
    1, 1, 0,
  ]);
  await conflicts.moveToConflictCopy(id, copy, events);
  expect([await tracksOf(copy.project.id), await tracksOf(id), studio.page.shownTracks().length]).toEqual([1, 0, 0]);
  expect([events.onRecovered.mock.calls.length, events.onClose.mock.calls.length]).toEqual([1, 0]);
});

it("gives up local work that can't be kept only when the user asks for it again", async () => {
  const id = await publishNew("Refused");
  const resolve = vi.spyOn(studio.page.coordinator, "resolveConflict");
  const conflict = { reason: "the track is gone", conflictedClientOpIds: [], occurredAt: 0 };
  resolve.mockResolvedValueOnce({ status: "conflict", conflict });
  const decision = { action: "keep-local", isBlocked: false } as const;
  const events = { onClose: vi.fn(), onRecovered: vi.fn() };
  const refusal = await conflicts
    .settleConflict(id, { ...decision, refusedKey: null }, events)
    .catch((error: InstanceType<typeof conflicts.LocalWorkRefusedError>) => error);
  expect(refusal?.message).toBe("Local changes could not be applied to the cloud version: the track is gone");
  expect(events.onClose).not.toHaveBeenCalled();
  await conflicts.settleConflict(id, { ...decision, refusedKey: refusal!.requestKey }, events);
  const [first, second] = resolve.mock.calls.map(([, , { requestKey }]) => requestKey);
  expect(second).toBe(`${first}:force`);
  expect(events.onClose).toHaveBeenCalledOnce();
});
