/*
 * Tests the transfer worker end to end: real stores and files, and a hosted service behind a line
 * that can be cut, throttled and mended. Each test opens one or two devices, imports a sound or
 * adopts one from elsewhere, and then drives the worker by tick with a chosen time, or by start
 * where it has to react to a sign-in. The outcome is read from the transfer's row, the files and
 * the messages to the pages. A recurring question is what counts as a failed attempt: eight of
 * them give a transfer up, while a broken line, a refusal or a full disk counts for nothing.
 */
import { createHash, randomBytes, randomUUID } from "node:crypto";
import { once } from "node:events";
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import type { AssetTransferProgress, ProjectAsset } from "@corvane/agent";
import { redactGeneratedAssetProvenance } from "@corvane/sound-catalog";
import { afterAll, afterEach, beforeAll, expect, it, onTestFinished, vi } from "vitest";
import { AssetApiClient, AssetApiError } from "../assets/index.ts";
import { SqliteLocalProjectRepository } from "../localProject/index.ts";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { AssetTransferWorker } from "./assetTransferWorker.ts";
import { type HostedService, startHostedService } from "./testing/hostedService.ts";
import { isConnectionFailure, refusalText } from "./transferErrors.ts";
import { defaultTusUploadRunner } from "./tusUpload.ts";

/**
 * Added to the time handed to tick, so that a transfer that was put off is due again without any
 * real waiting.
 */
const HOUR = 60 * 60_000;

/**
 * Shared by the tests, and so is its line: a test that limits the line has to mend it at the end,
 * or the next ones inherit the limit.
 */
let service: HostedService;
beforeAll(async () => {
  service = await startHostedService();
});
afterAll(() => service.stop());
afterEach(() => vi.restoreAllMocks());

/** A device with a store of its own. Its worker does nothing until it is told to. */
function openDevice() {
  const { line, token } = service;
  const repo = new SqliteLocalProjectRepository(join(temporaryDirectory(), "ravo-local.db"));
  const apiClient = new AssetApiClient({ apiBaseUrl: line.url, authToken: token });
  const told: AssetTransferProgress[] = [];
  const createWorker = () =>
    new AssetTransferWorker({
      getRepository: () => repo,
      apiClient,
      // The channel's name is dropped. Not every payload is about progress, in spite of the cast:
      // a completed transfer is followed by one that the first test checks for its projectId
      // alone.
      tellPages: (_, payload) => told.push(payload as AssetTransferProgress),
      pollMs: 20,
    });
  const worker = createWorker();
  onTestFinished(async () => {
    // The worker uses the store, so it has to be at rest before the store is closed.
    await worker.stop();
    repo.close();
  });

  async function addProject(id: string) {
    await repo.mergeCloudBackedDiscovery({ projectId: id, name: "Song" });
  }
  // The import also queues the upload: the transfer's row can be read before any tick.
  async function importSound(projectId: string, content: Uint8Array): Promise<ProjectAsset> {
    const sourcePath = join(temporaryDirectory(), "take.wav");
    writeFileSync(sourcePath, content);
    return repo.importCollectedAsset({ projectId, assetId: randomUUID(), sourcePath, mediaType: "audio/wav" });
  }
  // Reads the row itself, because the count of attempts and the last error are what most tests
  // turn on.
  const transferOf = (assetId: string) =>
    repo.store.db.prepare("SELECT * FROM asset_transfers WHERE asset_id = ?").get(assetId) as {
      id: string;
      state: string;
      attempt_count: number;
      last_error: string | null;
    };
  const pathOf = ({ projectId, localRelativePath }: ProjectAsset) =>
    join(repo.getProjectsBaseDir(), projectId, localRelativePath!);
  return { repo, apiClient, told, worker, createWorker, addProject, importSound, transferOf, pathOf };
}

/** What a second device is told of an asset by the chat that names it. */
function adopt(repo: SqliteLocalProjectRepository, { projectId, assetId, contentHash, byteLength }: ProjectAsset) {
  const [chatId, attachmentId] = [randomUUID(), randomUUID()];
  // The media type stays unknown here, and the first test accordingly expects the downloaded file
  // to end in ".bin".
  const file = { contentHash: contentHash!, byteLength, kind: "audio", mediaType: null } as const;
  repo.adoptRemoteChatAttachment({ projectId, assetId, chatId, attachmentId, ...file });
}

it("takes up an upload where the line broke or the studio ended, and another device gets the same file", async () => {
  const { line } = service;
  const desk = openDevice();
  const { id: projectId } = await service.createProject();
  await desk.addProject(projectId);
  const content = randomBytes(20 * 1024 * 1024);
  const sound = await desk.importSound(projectId, content);

  // The line breaks at 8 of 20 MiB. That puts the transfer back to "pending" but isn't counted as
  // an attempt.
  line.cutAfter = 8 * 1024 * 1024;
  await desk.worker.tick();
  expect(desk.transferOf(sound.assetId)).toMatchObject({ state: "pending", attempt_count: 0 });
  expect(desk.told.slice(-2)).toMatchObject([{ transferState: "active" }, { transferState: "pending" }]);
  // Offline for minutes.
  for (let minutes = 1; minutes <= 10; minutes++) await desk.worker.tick(Date.now() + minutes * 60_000);
  expect(desk.transferOf(sound.assetId)).toMatchObject({ state: "pending", attempt_count: 0 });

  // The bounds below work only if sentBytes starts over with each mend: the service needs 20 MiB
  // in all, yet fewer than 15 are counted at the end.
  line.mend();
  const uploading = desk.worker.tick(Date.now() + HOUR);
  await vi.waitFor(() => expect(line.sentBytes).toBeGreaterThan(2 * 1024 * 1024), { interval: 1 });
  // Stops in the middle of the upload, once more than 2 MiB are on their way.
  await desk.worker.stop();
  // The rest isn't waited for.
  expect(line.sentBytes).toBeLessThan(10 * 1024 * 1024);
  await uploading;
  // Stopping doesn't hand the transfer back. The row stays "active" with nobody working on it,
  // just as after a crash, and the new worker below has to take it up from there.
  expect(desk.transferOf(sound.assetId)).toMatchObject({ state: "active", attempt_count: 0 });

  line.mend();
  await desk.createWorker().tick();
  expect(desk.transferOf(sound.assetId)).toMatchObject({ state: "completed", attempt_count: 0 });
  // The first 6 MiB had arrived as a whole.
  expect(line.sentBytes).toBeLessThan(15 * 1024 * 1024);
  expect(await desk.repo.getProjectAsset(projectId, sound.assetId)).toMatchObject({ remoteState: "available" });
  expect(desk.told.slice(-2)).toMatchObject([
    { transferState: "completed", remoteState: "available", bytesTransferred: content.length },
    { projectId },
  ]);

  // The second device has a store of its own and knows the sound only by its hash and length.
  const laptop = openDevice();
  await laptop.addProject(projectId);
  adopt(laptop.repo, sound);
  expect(await laptop.worker.fetchAsset(projectId, sound.assetId)).toBe("present");
  const downloaded = (await laptop.repo.getProjectAsset(projectId, sound.assetId))!;
  expect(downloaded.localRelativePath).toBe(`assets/${sound.assetId}/${sound.contentHash}.bin`);
  expect(content.equals(readFileSync(laptop.pathOf(downloaded)))).toBe(true);
  // The download must leave no partial file behind.
  expect(readdirSync(join(laptop.repo.getProjectsBaseDir(), projectId, "temp"))).toEqual([]);
  expect(await laptop.worker.downloadNow(projectId, sound.assetId, 1000)).toBe("not_pending");
});

it("lets a project that is refused hold up nobody, and tries it again for another sign-in", async () => {
  const { apiClient, worker, addProject, importSound, transferOf } = openDevice();
  const [refused, allowed] = [await service.createProject(), await service.createProject()];
  for (const { id } of [refused, allowed]) await addProject(id);
  const sounds: ProjectAsset[] = [];
  // Two sounds belong to the refused project and one to the allowed project, which comes last and
  // mustn't have to wait for the others.
  for (const { id } of [refused, refused, allowed]) sounds.push(await importSound(id, randomBytes(1000)));
  const statesOf = () => sounds.map(({ assetId }) => transferOf(assetId).state);

  const reserve = vi.spyOn(apiClient, "reserveProjectAsset");
  // Only the first request is refused. The other sound of that project is then set aside without
  // asking, so three sounds cost two requests, and the third tick adds none.
  reserve.mockRejectedValueOnce(new AssetApiError("Forbidden", 403));
  await worker.tick();
  await worker.tick();
  expect(statesOf()).toEqual(["active", "active", "completed"]);
  await worker.tick();
  expect(reserve).toHaveBeenCalledTimes(2);

  reserve.mockRejectedValueOnce(new AssetApiError("Forbidden", 403));
  // An hour later the project gets another try and is refused again; its second sound is merely
  // back in the queue.
  await worker.tick(Date.now() + HOUR);
  expect(statesOf()).toEqual(["active", "pending", "completed"]);
  worker.start();
  // Signing out ends the refusal, as it held for that sign-in only: both sounds return to
  // "pending" and wait for a token.
  apiClient.setAuthToken(null);
  await vi.waitFor(() => expect(statesOf()).toEqual(["pending", "pending", "completed"]));
  apiClient.setAuthToken(service.token);
  await vi.waitFor(() => expect(statesOf()).toEqual(["completed", "completed", "completed"]));
  // Being refused twice has not used up any attempt.
  expect(transferOf(sounds[0]!.assetId).attempt_count).toBe(0);
});

it("lets an upload whose connection keeps breaking hold up nobody, and gives it up only while others arrive", async () => {
  const { line } = service;
  const { worker, addProject, importSound, transferOf } = openDevice();
  const [{ id: here }, { id: elsewhere }] = [await service.createProject(), await service.createProject()];
  for (const id of [here, elsewhere]) await addProject(id);
  const take = await importSound(here, randomBytes(20 * 1024 * 1024));
  const small = [await importSound(here, randomBytes(10_000)), await importSound(elsewhere, randomBytes(10_000))];
  // Each tick is an hour later than the one before, across all calls, so no retry delay is still
  // running.
  let hours = 0;
  const tick = async (times: number) => {
    for (let count = 0; count < times; count++) await worker.tick(Date.now() + ++hours * HOUR);
  };
  onTestFinished(() => line.mend());

  // 1 MiB is too little for the big file to leave anything behind that it could go on from, but
  // plenty for 10,000 bytes.
  line.bytesPerConnection = 1024 * 1024;
  await tick(4);
  expect(small.map(({ assetId }) => transferOf(assetId).state)).toEqual(["completed", "completed"]);
  // One attempt is counted, because the small files got through on the same line and so the fault
  // lies with this upload.
  expect(transferOf(take.assetId)).toMatchObject({ state: "pending", attempt_count: 1 });
  // With no other to compare it with, the line may be down.
  await tick(10);
  // Ten more failures on their own raise the count by just one, from 1 to 2.
  expect(transferOf(take.assetId)).toMatchObject({ state: "pending", attempt_count: 2 });
  // In each round a small file arrives, which shows that the line works, and so one failure of the
  // big one counts: 2 + 6 = 8, where it is given up.
  for (let count = 0; count < 6; count++) {
    await importSound(elsewhere, randomBytes(10_000));
    await tick(2);
  }
  expect(transferOf(take.assetId)).toMatchObject({ state: "failed", attempt_count: 8 });
});

it("keeps an upload for as long as something else answers in the service's place that it is away", async () => {
  const { apiClient, worker, addProject, importSound, transferOf } = openDevice();
  const { id } = await service.createProject();
  await addProject(id);
  const { assetId } = await importSound(id, randomBytes(1000));
  const reserve = vi.spyOn(apiClient, "reserveProjectAsset");
  // A 503 is taken as the service being away, not as a fault of the file, so ten hours of it leave
  // the count at 0.
  reserve.mockRejectedValue(new AssetApiError("Service Unavailable", 503));
  for (let hour = 1; hour <= 10; hour++) await worker.tick(Date.now() + hour * HOUR);
  expect(transferOf(assetId)).toMatchObject({ state: "pending", attempt_count: 0 });
  reserve.mockRestore();
  await worker.tick(Date.now() + 11 * HOUR);
  expect(transferOf(assetId).state).toBe("completed");
});

it("begins an upload anew when the service has another address than where it was interrupted", async () => {
  const { repo, worker, addProject, importSound, transferOf } = openDevice();
  const { id } = await service.createProject();
  await addProject(id);
  const take = await importSound(id, randomBytes(20_000));
  // The server is opened only to learn a free port and closed again, so that nothing answers at
  // the address recorded below.
  const former = createServer().listen(0, "127.0.0.1");
  await once(former, "listening");
  const { port } = former.address() as AddressInfo;
  former.close();
  const { id: transferId } = transferOf(take.assetId);
  repo.updateAssetTransferUploadUrl(transferId, `http://127.0.0.1:${port}/files/uploads/${id}/${take.assetId}`, 1);
  // One tick is enough: the dead address is dropped and the upload begun anew within the same
  // pass, rather than put off as a broken line.
  await worker.tick();
  expect(transferOf(take.assetId)).toMatchObject({ state: "completed" });
});

it("doesn't blame an upload that gets further with each connection", async () => {
  const { line } = service;
  const { worker, addProject, importSound, transferOf } = openDevice();
  const { id } = await service.createProject();
  await addProject(id);
  const take = await importSound(id, randomBytes(20 * 1024 * 1024));
  onTestFinished(() => line.mend());
  // Enough for part of the file to arrive for good each time; in the first test a cut at 8 MiB
  // left 6 MiB.
  line.bytesPerConnection = 8 * 1024 * 1024;
  for (let hour = 1; transferOf(take.assetId).state === "pending" && hour < 20; hour++) {
    // Something else arrives before each try, which in the test above made the failures count.
    // Here they don't, since the upload has moved on in between.
    await importSound(id, randomBytes(10_000));
    await worker.tick(Date.now() + hour * HOUR);
  }
  expect(transferOf(take.assetId)).toMatchObject({ state: "completed", attempt_count: 0 });
});

it("goes on with a download where the line broke, also when it never holds for the whole file", async () => {
  const { line } = service;
  const [desk, laptop] = [openDevice(), openDevice()];
  const { id } = await service.createProject();
  for (const { addProject } of [desk, laptop]) await addProject(id);
  const content = randomBytes(6 * 1024 * 1024);
  const take = await desk.importSound(id, content);
  // The service must have the file before the second device can ask for it.
  await desk.worker.tick();
  adopt(laptop.repo, take);
  onTestFinished(() => line.mend());
  // The file has 6 MiB, so no single connection can bring it whole; each has to go on from what
  // the last one left on the disk.
  line.answeredBytesPerConnection = 2 * 1024 * 1024;
  // The limit of 40 only keeps a download that makes no progress from running on without end.
  for (let hour = 1; laptop.transferOf(take.assetId).state === "pending" && hour < 40; hour++) {
    // Others arrive in between.
    if (hour % 2 === 0) await laptop.importSound(id, randomBytes(10_000));
    await laptop.worker.tick(Date.now() + hour * HOUR);
  }
  expect(laptop.transferOf(take.assetId)).toMatchObject({ state: "completed", attempt_count: 0 });
  const arrived = (await laptop.repo.getProjectAsset(id, take.assetId))!;
  expect(content.equals(readFileSync(laptop.pathOf(arrived)))).toBe(true);
  expect(readdirSync(join(laptop.repo.getProjectsBaseDir(), id, "temp"))).toEqual([]);
});

it("goes on with a download where it stood also when the sign-in has run out meanwhile", async () => {
  const { line } = service;
  const [desk, laptop] = [openDevice(), openDevice()];
  const { id } = await service.createProject();
  for (const { addProject } of [desk, laptop]) await addProject(id);
  const take = await desk.importSound(id, randomBytes(6 * 1024 * 1024));
  await desk.worker.tick();
  adopt(laptop.repo, take);
  onTestFinished(() => line.mend());
  // 4 of 6 MiB arrive in the first try, and the rest is left for after the sign-in.
  line.answeredBytesPerConnection = 4 * 1024 * 1024;
  await laptop.worker.tick();
  line.mend();
  const progress = () => laptop.told.filter(({ transferState }) => transferState === "active");
  const reached = progress().at(-1)!.bytesTransferred;
  laptop.apiClient.setAuthToken("run out");
  // With a token that the service doesn't accept, the transfer is held as "active", like that of a
  // refused project, and the partial file has to survive this.
  await laptop.worker.tick(Date.now() + HOUR);
  expect(laptop.transferOf(take.assetId)).toMatchObject({ state: "active" });
  // Emptied so that the first entry is the first report after the new sign-in. Had the download
  // begun again, that report could lie below what was reached before.
  laptop.told.length = 0;
  laptop.worker.start();
  laptop.apiClient.setAuthToken(service.token);
  await vi.waitFor(() => expect(laptop.transferOf(take.assetId)).toMatchObject({ state: "completed" }));
  expect(progress()[0]?.bytesTransferred).toBeGreaterThan(reached);
});

it("keeps a download for as long as the disk is full, and takes up one that was given up when somebody asks", async () => {
  const { repo, apiClient, told, worker, addProject, transferOf } = openDevice();
  const { id: projectId } = await service.createProject();
  await addProject(projectId);
  // The hash has to fit the four bytes of the data URL below, which stands in for the service's
  // storage and needs no network.
  const contentHash = createHash("sha256").update("four").digest("hex");
  const sound = { projectId, assetId: randomUUID(), contentHash, byteLength: 4 } as ProjectAsset;
  adopt(repo, sound);
  const authorization = { ...sound, signedUrl: "data:,four" };
  vi.spyOn(apiClient, "authorizeProjectAssetDownload").mockResolvedValue(authorization as never);
  // Nothing can be written there: a file stands where the folder belongs.
  const assets = join(repo.getProjectsBaseDir(), projectId, "assets");
  mkdirSync(dirname(assets), { recursive: true });
  writeFileSync(assets, "");
  for (let hour = 1; hour <= 10; hour++) await worker.tick(Date.now() + hour * HOUR);
  // A folder that can't be made is treated like a full disk: the file itself isn't at fault, so
  // ten failures count for nothing.
  expect(transferOf(sound.assetId)).toMatchObject({ state: "pending", attempt_count: 0 });
  expect(transferOf(sound.assetId).last_error).toMatch(/EEXIST|ENOTDIR/);

  rmSync(assets);
  // The database has no room either. The transfer mustn't stay in nobody's hands.
  const full = Object.assign(new Error("database or disk is full"), { code: "SQLITE_FULL" });
  // The first failure stops the download, the second the attempt to put it back in the queue. The
  // row therefore stays "active", though the pages are told "pending", and the next tick must find
  // it all the same.
  for (const step of ["prepareAssetDownload", "retryAssetTransfer"] as const) {
    vi.spyOn(repo, step).mockImplementationOnce(() => {
      throw full;
    });
  }
  vi.spyOn(console, "error").mockReturnValue();
  await worker.tick(Date.now() + 20 * HOUR);
  expect(transferOf(sound.assetId).state).toBe("active");
  expect(told.at(-1)).toMatchObject({ transferState: "pending", refusal: expect.stringContaining("disk is full") });
  await worker.tick(Date.now() + 21 * HOUR);
  expect(transferOf(sound.assetId)).toMatchObject({ state: "completed", attempt_count: 0 });

  // Brings about by hand what eight failures would have left: no file, and a transfer that has
  // failed for good.
  rmSync(assets, { recursive: true });
  repo.store.db.exec("UPDATE project_assets SET local_state = 'missing'");
  repo.store.db.exec("UPDATE asset_transfers SET state = 'failed', attempt_count = 8");
  expect(await repo.getProjectAsset(projectId, sound.assetId)).toMatchObject({ isGivenUp: true });
  expect(await repo.listProjectAssets(projectId)).toMatchObject([{ isGivenUp: true }]);
  // Asking for the file directly overrides that and sets the count back to 0.
  expect(await worker.downloadNow(projectId, sound.assetId, 5000)).toBe("completed");
  expect(transferOf(sound.assetId)).toMatchObject({ state: "completed", attempt_count: 0 });
});

it("gives up a file that has changed after eight tries, says so, and tries again after the next sign-in", async () => {
  const { apiClient, told, worker, addProject, importSound, transferOf, pathOf } = openDevice();
  const { id } = await service.createProject();
  await addProject(id);
  const sound = await importSound(id, randomBytes(1000));
  // The file now has 1004 bytes where the store recorded 1000, so each try fails before anything
  // is sent.
  appendFileSync(pathOf(sound), "more");
  for (let attempt = 1; attempt <= 7; attempt++) await worker.tick(Date.now() + HOUR);
  // Seven failures pass in silence; the pages hear of it only when the eighth ends the matter.
  expect(told).toEqual([]);
  await worker.tick(Date.now() + HOUR);
  const last_error = `Asset byte length mismatch for ${sound.assetId}`;
  expect(transferOf(sound.assetId)).toMatchObject({ state: "failed", attempt_count: 8, last_error });
  expect(told).toMatchObject([{ assetId: sound.assetId, direction: "upload", transferState: "failed" }]);

  // Cuts off the four added bytes, which gives back the very content that was imported.
  truncateSync(pathOf(sound), 1000);
  worker.start();
  // It is the same token as before: setting it is enough to count as a new sign-in and revive
  // failed transfers.
  apiClient.setAuthToken(service.token);
  await vi.waitFor(() => expect(transferOf(sound.assetId).state).toBe("completed"));
});

it("survives that a file is deleted while it is uploaded", async () => {
  const { worker, told, addProject, importSound, transferOf, pathOf } = openDevice();
  const { id } = await service.createProject();
  await addProject(id);
  const sound = await importSound(id, randomBytes(20 * 1024 * 1024));
  // The next message to the pages serves as the moment in the middle of the upload: instead of
  // being noted, it deletes the file.
  vi.spyOn(told, "push").mockImplementationOnce(() => {
    rmSync(pathOf(sound));
    return 0;
  });
  await worker.tick();
  const last_error = expect.stringContaining("ENOENT");
  // Unlike a broken line, a file that can't be read counts as an attempt.
  expect(transferOf(sound.assetId)).toMatchObject({ state: "pending", attempt_count: 1, last_error });
});

it("uploads a generated sound of a bundle, whose prompt nobody knows", async () => {
  vi.spyOn(console, "info").mockReturnValue();
  const { repo, apiClient, worker, addProject, importSound, transferOf } = openDevice();
  const { id } = await service.createProject();
  await addProject(id);
  const { assetId } = await importSound(id, randomBytes(1000));
  const provenance = {
    version: 1,
    origin: "generated",
    generatedAt: "2026-01-01T00:00:00.000Z",
    prompt: "a dusty kick",
    provider: "someone",
    model: "something",
    normalization: {
      profileId: "kick",
      profileVersion: "1",
      sourceMediaType: "audio/wav",
      sourceChannels: 2,
      sourceSampleRate: 44100,
      sourceDurationSeconds: 2,
      outputChannels: 2,
      outputSampleRate: 48000,
      outputDurationSeconds: 2,
      trimStartFrames: 0,
      trimEndFrames: 0,
      gainDb: -1.5,
      peakDbfs: -1,
    },
  } as const;
  // The provenance is stored as a bundle would carry it, with the prompt taken out.
  const redacted = JSON.stringify(redactGeneratedAssetProvenance(provenance));
  repo.store.db.prepare("UPDATE project_assets SET generated_provenance_json = ?").run(redacted);
  const reserve = vi.spyOn(apiClient, "reserveProjectAsset");
  await worker.tick();
  expect(transferOf(assetId).state).toBe("completed");
  // The third argument is what the service is told of the asset. Without a prompt the provenance
  // is left out altogether, and the upload goes through.
  expect(reserve.mock.calls[0]?.[2]).not.toHaveProperty("generatedProvenance");
});

it("tells a file that the service has no more from one that can't be reached, and keeps no damaged one", async () => {
  const { repo, apiClient, worker, addProject } = openDevice();
  const { id: projectId } = await service.createProject();
  await addProject(projectId);
  const sound = { projectId, assetId: randomUUID(), contentHash: "a".repeat(64), byteLength: 3 } as ProjectAsset;
  adopt(repo, sound);
  // The service has not been given this asset, and its answer to that is told apart from a failure
  // to reach it.
  expect(await worker.fetchAsset(projectId, sound.assetId)).toBe("gone");

  // Four bytes come where the hash asks for something else. The download is thrown away, and the
  // answer is "unreachable", since the service does claim to have the file.
  const signedUrl = "data:,four";
  vi.spyOn(apiClient, "authorizeProjectAssetDownload").mockResolvedValue({ ...sound, signedUrl } as never);
  expect(await worker.fetchAsset(projectId, sound.assetId)).toBe("unreachable");
  expect(repo.store.db.prepare("SELECT last_error FROM asset_transfers").pluck().get()).toContain("hash mismatch");
  expect(existsSync(join(repo.getProjectsBaseDir(), projectId, "assets", sound.assetId))).toBe(false);
});

it("forgets an immediate download whose time is over before its turn comes", async () => {
  const { repo, apiClient, worker, addProject, importSound } = openDevice();
  const { id: projectId } = await service.createProject();
  await addProject(projectId);
  await importSound(projectId, randomBytes(1000));
  const authorize = vi.spyOn(apiClient, "authorizeProjectAssetDownload");
  // Holds the upload at its first request, so that the worker is busy and the download below can't
  // get its turn.
  const { promise: held, resolve: letGo } = Promise.withResolvers<never>();
  vi.spyOn(apiClient, "reserveProjectAsset").mockReturnValueOnce(held);
  const uploading = worker.tick();
  const wanted = { projectId, assetId: randomUUID(), contentHash: "a".repeat(64), byteLength: 3 } as ProjectAsset;
  adopt(repo, wanted);
  // The 20 ms run out while it is still waiting.
  expect(await worker.downloadNow(projectId, wanted.assetId, 20)).toBe("timeout");
  letGo({ state: "available", objectKey: "key" } as never);
  await uploading;
  // Gives the worker the chance to begin whatever it may still have queued; only then does it mean
  // something that no download was asked for.
  await new Promise(setImmediate);
  expect(authorize).not.toHaveBeenCalled();
  // After stop the answer comes as "stopped", not as a timeout after 1000 ms.
  const waiting = worker.stop().then(() => worker.downloadNow(projectId, wanted.assetId, 1000));
  expect(await waiting).toBe("stopped");
});

it("notices that an upload doesn't move any more, and that this is the line's fault", async () => {
  // Accepts connections and requests but answers none, so the upload hangs without any error of
  // its own.
  const deaf = createServer(() => {}).listen(0, "127.0.0.1");
  // Closing alone would wait for the hanging connection.
  onTestFinished(() => void deaf.close().closeAllConnections());
  await once(deaf, "listening");
  const sourcePath = join(temporaryDirectory(), "take.wav");
  writeFileSync(sourcePath, "la");
  // Only the timeouts are faked; the network has to go on for real, or the request would not
  // arrive.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const upload = defaultTusUploadRunner({
    sourcePath,
    endpoint: `http://127.0.0.1:${(deaf.address() as AddressInfo).port}`,
    chunkSize: 1000,
    uploadSize: 2,
    metadata: {},
    authToken: "token",
    onProgress: () => {},
    onUploadUrlAvailable: () => {},
    onChunkArrived: () => {},
    signal: new AbortController().signal,
  }).catch((error) => error);
  // The clock may move only once the request is out, when the upload is really waiting for an
  // answer.
  await once(deaf, "request");
  vi.advanceTimersByTime(5 * 60_000);
  // The rejection was turned into a value above, so the error itself can be examined here.
  expect(isConnectionFailure(await upload)).toBe(true);
});

it("passes on what the service tells the user about a refusal, and nothing else", () => {
  // The text is taken from the "error" field of a JSON body. A page of HTML, or an error that
  // didn't come from the service, gives undefined.
  expect(refusalText(new AssetApiError('{"error":"Your storage is full.","code":"QUOTA"}', 413))).toBe(
    "Your storage is full.",
  );
  expect(refusalText(new AssetApiError("<h1>Bad gateway</h1>", 502))).toBeUndefined();
  expect(refusalText(new Error("Asset byte length mismatch"))).toBeUndefined();
});
