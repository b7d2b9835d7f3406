/*
 * Runs publications from a studio page against a running service program and checks both ends:
 * result and lifecycle on the page, tracks at the service. The tests share one service, account
 * and studio, and each gets a project of its own with the track Bass. `studio.intercept` sits
 * between page and store, `studio.network` between page and service; the tests use them to place
 * an edit, an outage or a changed reply at a chosen step.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import {
  type ServiceProgram,
  type Studio,
  signInStudio,
  startServiceProgram,
  stopServiceProgram,
} from "../../../api/service/testing/index.ts";
import { openSyncStudio, type SyncStudio } from "../testing/studio.ts";
import type { ProjectPublicationCoordinator } from "./publicationCoordinator.ts";

let service: ServiceProgram;
let account: Studio;
let studio: SyncStudio;
let publications: ProjectPublicationCoordinator;
let projectId: string;
const ASSET = "5a929c5a-aa34-4a6f-81cc-e747c9393d3a";

beforeAll(async () => {
  // Keeps the log quiet; the spies also let a test count the warnings of failed recoveries.
  for (const level of ["debug", "info", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  service = await startServiceProgram();
  account = await signInStudio(service);
  studio = await openSyncStudio(service);
  publications = studio.page.publications()!;
});
afterAll(async () => {
  await studio.close();
  await stopServiceProgram(service);
});
beforeEach(async () => {
  const { catalog } = await studio.page.bridge().createLocalProject({ ownerUserId: account.user.id });
  projectId = catalog.projectId;
  await studio.page.open(projectId);
  await addTrack("Bass");
});
afterEach(() => {
  // The studio outlives the test, so an outage or intercept left behind would reach the next
  // project.
  studio.intercept = null;
  studio.network.set("up");
});

const addTrack = (name: string) =>
  studio.page.edit([{ type: "track.create", track: { id: crypto.randomUUID(), name } }]);
const published = async () => (await account.api.getProjectSnapshot(projectId)).tracks.map(({ name }) => name);
const lifecycle = async () => (await studio.page.bridge().getCatalogProject(projectId))?.lifecycle;

/** Runs something at the moment in which the page has called the store so. */
function after(channel: string, act: () => void): void {
  // The store has done its part before `act` runs, and the page gets the reply only afterwards.
  // `act` isn't awaited, and a later call of this replaces the intercept.
  studio.intercept = async (called, _, send) => {
    const reply = await send();
    if (called === `localproject/${channel}`) act();
    return reply;
  };
}

it("brings a project to the service, and what is edited meanwhile after it", async () => {
  // The fence is already taken when this track is added, so the service gets Bass alone and the
  // second track has to follow as an edit.
  after("capture-publication-fence", () => void addTrack("Meanwhile"));
  const result = await publications.startOrResumePublication({ projectId });
  expect(result).toMatchObject({ outcome: "finalized", localCutover: { catalog: { lifecycle: "cloud_backed" } } });
  expect(await published()).toEqual(["Bass"]);
  await studio.page.boot();
  await vi.waitFor(async () => expect(await published()).toEqual(["Bass", "Meanwhile"]));
  expect(await publications.resumePublicationAfterUploads({ projectId })).toBeNull();
});

it("learns of a success whose answer was lost, and doesn't take it back", async () => {
  // With no sounds to upload, the one state change is that to `finalizing`. The finalize request
  // therefore still reaches the service, and its answer is what gets lost.
  after("update-publication-attempt-state", () => studio.network.set("deaf"));
  await expect(publications.startOrResumePublication({ projectId })).rejects.toThrow();
  await expect(publications.cancelActivePublication({ projectId })).rejects.toThrow(
    "The project may be published already: without the hosted service, that can't be cancelled",
  );
  expect(await lifecycle()).toBe("publishing");
  studio.network.set("up");
  // The service can answer now, and its 409 stops the cancel before the store is asked.
  await expect(publications.cancelActivePublication({ projectId })).rejects.toMatchObject({ status: 409 });
  // Recovery passes over attempts whose project belongs to another user.
  studio.page.signIn("somebody else");
  expect(await publications.recoverPublicationUploadAttempts()).toEqual([]);
  studio.page.signIn(account.user.id);
  const [{ resume }] = await publications.recoverPublicationUploadAttempts();
  expect(resume).toMatchObject({ projectId, outcome: "recovered_finalized" });
  expect([await lifecycle(), await published()]).toEqual(["cloud_backed", ["Bass"]]);
});

it("goes on as soon as the service can be reached, also when the network never seemed to be gone", async () => {
  const outcomes: (string | undefined)[] = [];
  const stop = studio.page.keepRecoveringPublications((entries) =>
    outcomes.push(...entries.map(({ resume }) => resume?.outcome)),
  );
  onTestFinished(stop);
  after("capture-publication-fence", () => studio.network.set("down"));
  await expect(publications.startOrResumePublication({ projectId })).rejects.toThrow();
  // The attempt is still `preparing`, so a recovery captures the fence again, and the intercept
  // would take the network down each time.
  studio.intercept = null;
  // One more warning shows that a recovery has failed while the network was down, so that the
  // success below comes from a later retry.
  const warnings = vi.mocked(console.warn).mock.calls.length;
  await vi.waitFor(() => expect(vi.mocked(console.warn).mock.calls.length).toBeGreaterThan(warnings));
  studio.network.set("up");
  await vi.waitFor(() => expect(outcomes).toEqual(["finalized"]));
  expect([await lifecycle(), await published()]).toEqual(["cloud_backed", ["Bass"]]);
});

it("is taken up by one recovery at a time, however often that is due", async () => {
  let [running, most, asked] = [0, 0, 0];
  studio.intercept = async (channel, _, send) => {
    if (channel !== "localproject/list-pending-publication-attempts") return send();
    asked += 1;
    running += 1;
    most = Math.max(most, running);
    // Holds each listing open for 50 ms, so that a second one would overlap if recoveries didn't
    // wait for each other.
    await new Promise((resolve) => setTimeout(resolve, 50));
    running -= 1;
    return send();
  };
  // A callback that throws is logged and must not end the chain: otherwise the second recovery
  // would never ask for the list.
  const fail = () => {
    throw new Error("The list can't be shown");
  };
  onTestFinished(studio.page.keepRecoveringPublications(fail));
  await vi.waitUntil(() => running === 1);
  // Both sign-ins fall into the first recovery. One queues another run, the next finds it waiting,
  // so `asked` ends at 2 and not 3. The last id is the account's own, which later tests need.
  for (const id of ["somebody else", account.user.id]) studio.page.signIn(id);
  await vi.waitUntil(() => asked === 2 && running === 0);
  expect(most).toBe(1);
});

it("goes on after the service has failed over a step", async () => {
  const outcomes: (string | undefined)[] = [];
  onTestFinished(
    studio.page.keepRecoveringPublications((entries) => outcomes.push(...entries.map(({ resume }) => resume?.outcome))),
  );
  const send = globalThis.fetch;
  const fetching = vi.spyOn(globalThis, "fetch").mockImplementation(async (...request) => {
    if (!String(request[0]).endsWith("/publication/finalize")) return send(...request);
    // Only the first finalize fails: the mock is gone before it answers, so the retry reaches the
    // service, which hasn't seen the request until then. Hence `finalized` and not
    // `recovered_finalized`.
    fetching.mockRestore();
    return Response.json({ error: "Internal error" }, { status: 500 });
  });
  await expect(publications.startOrResumePublication({ projectId })).rejects.toMatchObject({ status: 500 });
  await vi.waitFor(() => expect(outcomes).toEqual(["finalized"]));
});

it("begins anew once the project no longer plays what held it up", async () => {
  // The first fence holds a sound that this device doesn't have.
  let firstAttemptId: string | null = null;
  studio.intercept = async (channel, _, send) => {
    const reply = (await send()) as { data: { attempt: { attemptId: string; requiredAssetIds: string[] } } };
    if (channel !== "localproject/capture-publication-fence") return reply;
    const { attempt } = reply.data;
    // `??=` keeps the first id, so the fence of a later attempt passes unchanged.
    firstAttemptId ??= attempt.attemptId;
    if (attempt.attemptId === firstAttemptId) attempt.requiredAssetIds = [ASSET];
    return reply;
  };
  const message = `Asset ${ASSET} is referenced by the project but has no local catalog record.`;
  expect(await publications.startOrResumePublication({ projectId })).toMatchObject({
    outcome: "blocked",
    blockingError: message,
    assetIssues: [{ assetId: ASSET, code: "missing" }],
    attempt: { state: "blocked", lastError: message },
  });
  expect(await publications.resumePublicationAfterUploads({ projectId })).toBeNull();
  // This start revives the blocked attempt and meets the same issue, but the working snapshot
  // doesn't use the sound. So the attempt is cancelled and another begins under a new id.
  const retried = await publications.startOrResumePublication({ projectId });
  expect(retried).toMatchObject({ outcome: "finalized" });
  expect(retried.attemptId).not.toBe(firstAttemptId);
});

it("is taken back without a network as long as it can't have happened", async () => {
  after("capture-publication-fence", () => studio.network.set("down"));
  await expect(publications.startOrResumePublication({ projectId })).rejects.toThrow();
  studio.intercept = async (channel, _, send) => {
    const reply = (await send()) as { data: { requiredAssetIds?: string[] } };
    // A failed upload blocks only an attempt that requires its sound, and this project has none.
    if (channel === "localproject/get-current-publication-attempt") reply.data.requiredAssetIds = [ASSET];
    return reply;
  };
  const upload = { projectId, assetId: ASSET, direction: "upload", bytesTransferred: 0, byteLength: 9 } as const;
  const failed = await publications.blockPublicationOnFailedUpload({
    ...upload,
    transferState: "failed",
    refusal: "No room.",
  });
  expect([failed?.attempt.lastError, await lifecycle()]).toEqual(["Audio upload failed: No room.", "publish_blocked"]);
  studio.intercept = null;
  // The service can't be reached, but the attempt never got to `finalizing`, so the store cancels
  // it without the service's word.
  expect(await publications.cancelActivePublication({ projectId })).toMatchObject({
    outcome: "cancelled",
    serverCleanup: { succeeded: false },
  });
  expect(await lifecycle()).toBe("local_only");
  expect(await publications.cancelActivePublication({ projectId })).toEqual({
    outcome: "no_active_attempt",
    projectId,
  });
});

it.each([[[]], [["Mine"]]])("goes on with what another device has published of it, and keeps %j", async (own) => {
  // Taken before any own track is added, so the service starts from Bass only.
  const { workingSnapshot: snapshot } = (await studio.page.storedState())!;
  const attemptId = crypto.randomUUID();
  await account.api.prepareProjectPublication(projectId, { attemptId, name: "Song", description: null });
  const copied = { attemptId, clientOpId: crypto.randomUUID(), snapshot, requiredAssetIds: [] };
  const { revision } = await account.api.finalizeProjectPublication(projectId, copied);
  const ops = [{ type: "track.create", track: { id: crypto.randomUUID(), name: "Theirs" } }] as const;
  await account.api.applyProjectOps(projectId, { clientOpId: crypto.randomUUID(), baseRevision: revision, ops });

  const renameOwn = () => {
    // The rename happens once: the second copy has to be made undisturbed.
    studio.intercept = null;
    void studio.page.edit([{ type: "track.update", trackId: ownId, updates: { name: "Renamed meanwhile" } }]);
  };
  for (const name of own) await addTrack(name);
  const ownId = (await studio.page.storedState())!.workingSnapshot.tracks.at(-1)!.id;
  // Only with Mine is a copy made. The rename lands after it, so the generations differ, the copy
  // is archived and the joining starts over; the second copy has the new name.
  after("duplicate-local-project", renameOwn);
  const joined = await publications.startOrResumePublication({ projectId });
  expect([joined.outcome, await lifecycle()]).toEqual(["recovered_finalized", "cloud_backed"]);
  const tracksOf = async (id: string) =>
    (await studio.page.bridge().getProjectState(id))?.workingSnapshot.tracks.map(({ name }) => name);
  expect(await tracksOf(projectId)).toEqual(["Bass", "Theirs"]);
  const copy = "localCopy" in joined ? await tracksOf(joined.localCopy!.projectId) : null;
  expect(copy).toEqual(own.length > 0 ? ["Bass", "Renamed meanwhile"] : null);
  const copies = (await studio.page.bridge().listCatalogProjects()).filter(({ name }) => name.includes("local copy"));
  // The archived first copy isn't listed, which leaves one for Mine and none for the empty case.
  expect(copies).toHaveLength(own.length);
});
