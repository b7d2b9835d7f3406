import { createHash, randomUUID } from "node:crypto";
import { once } from "node:events";
import type { EngineProjectSnapshot, ProjectOperation, ProjectSyncEvent } from "@corvane/project-ops";
import { testClip, testSnapshot, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import {
  type ServiceProgram,
  type Studio,
  signInStudio,
  startServiceProgram,
  stopServiceProgram,
} from "./testing/index.ts";

let service: ServiceProgram;
let desk: Studio;
let laptop: Studio;
beforeAll(async () => {
  service = await startServiceProgram();
  [desk, laptop] = [await signInStudio(service), await signInStudio(service)];
});
afterAll(() => stopServiceProgram(service));

const newTrack = (name: string): ProjectOperation => ({ type: "track.create", track: { id: randomUUID(), name } });
const edit = (baseRevision: number, op: ProjectOperation, clientOpId = randomUUID()) => ({
  clientOpId,
  baseRevision,
  ops: [op],
});
const namesOf = ({ tracks }: Pick<EngineProjectSnapshot, "tracks">) => tracks.map(({ name }) => name);

/** The live connection as the page opens it, with everything that comes over it. */
async function connect({ api, token }: Studio, projectId: string) {
  const address = `${api.getRealtimeUrl()}&${new URLSearchParams({ token: token() })}`;
  const socket = new WebSocket(address);
  const heard: { type: string; event: ProjectSyncEvent; snapshot: EngineProjectSnapshot }[] = [];
  socket.addEventListener("message", ({ data }) => heard.push(JSON.parse(data)));
  const closed = new Promise<number>((resolve) => socket.addEventListener("close", ({ code }) => resolve(code)));
  socket.addEventListener("open", () => socket.send(JSON.stringify({ type: "subscribe", projectId })));
  const next = (type: string) =>
    vi.waitFor(() => {
      const message = heard.find((each) => each.type === type);
      if (!message) throw new Error(`No ${type} came.`);
      return heard.splice(heard.indexOf(message), 1)[0];
    });
  return { socket, next, closed };
}

it("lets two studios work on one project, and refuses an edit that was made against an older one", async () => {
  const { project, chat } = await desk.api.bootstrapProject("Song");
  expect(chat).toMatchObject({ projectId: project.id, userId: desk.user.id });
  const { revision } = await laptop.api.getProjectSnapshot(project.id);
  const live = await connect(laptop, project.id);
  expect((await live.next("snapshot")).snapshot.revision).toBe(revision);

  const first = edit(revision, newTrack("Bass"));
  const event = await desk.api.applyProjectOps(project.id, first);
  expect(event).toMatchObject({ revision: revision + 1, actorId: desk.user.id, source: "http" });
  expect((await live.next("event")).event).toMatchObject({ eventId: event.eventId, tracks: [{ name: "Bass" }] });

  const late = laptop.api.applyProjectOps(project.id, edit(revision, newTrack("Lead")));
  await expect(late).rejects.toMatchObject({ status: 409, payload: { snapshot: { revision: revision + 1 } } });
  live.socket.send(
    JSON.stringify({ type: "apply_ops", projectId: project.id, ...edit(revision + 1, newTrack("Lead")) }),
  );
  expect((await live.next("applied")).event).toMatchObject({ revision: revision + 2, source: "realtime" });

  expect(await desk.api.applyProjectOps(project.id, first)).toEqual(event);
  const history = await desk.api.listProjectOperationsSince(project.id, revision);
  expect(history.map((each) => each.revision)).toEqual([revision + 1, revision + 2]);
  expect(namesOf(await desk.api.getProjectSnapshot(project.id))).toEqual(["Bass", "Lead"]);

  await laptop.auth.signOut({ scope: "local" });
  expect(await live.closed).toBe(4001);
  laptop = await signInStudio(service);
});

it("merges the layout, changes settings as edits, and refuses what doesn't fit the project", async () => {
  const { id } = await desk.api.createProject();
  await desk.api.updateProjectLayout(id, { layout: { arrangementZoomBars: 8 } });
  await desk.api.updateProjectLayout(id, { layout: { pianoRollNoteZoom: 2 } });
  await desk.api.updateProject(id, { tempo: 90 });
  expect(await laptop.api.getProject(id)).toMatchObject({ arrangementZoomBars: 8, pianoRollNoteZoom: 2, tempo: 90 });
  expect((await laptop.api.listProjectOperationsSince(id, 0))[0].operations).toEqual([
    { type: "project.update", updates: { tempo: 90 } },
  ]);
  const { revision } = await desk.api.getProjectSnapshot(id);
  const unfit = edit(revision, { type: "track.delete", trackId: randomUUID() });
  await expect(desk.api.applyProjectOps(id, unfit)).rejects.toMatchObject({ status: 422, code: "P0001" });
  const item = (await desk.api.listProjects()).projects.find((each) => each.id === id);
  expect(item).toMatchObject({ trackCount: 0, chatCount: 0, revision });
});

it("keeps what it has accepted when it is killed", async () => {
  const doomed = await startServiceProgram();
  const studio = await signInStudio(doomed);
  const project = await studio.api.createProject("Kept");
  let accepted = 0;
  const editing = (async () => {
    for (let revision = 1; ; revision++) {
      await studio.api.applyProjectOps(project.id, edit(revision, newTrack(`Track ${revision}`)));
      accepted = revision;
    }
  })().catch(() => {});
  await vi.waitFor(() => expect(accepted).toBeGreaterThan(20));
  doomed.child.kill("SIGKILL");
  await Promise.all([editing, once(doomed.child, "exit")]);

  const again = await startServiceProgram({ dataFolder: doomed.dataFolder });
  const { api } = await signInStudio(again, studio.user.id);
  const snapshot = await api.getProjectSnapshot(project.id);
  // The last edit may have been accepted without its answer having come.
  expect([accepted, accepted + 1]).toContain(snapshot.tracks.length);
  expect(snapshot.revision).toBe(snapshot.tracks.length + 1);
  expect(await api.listProjectOperationsSince(project.id, 0)).toHaveLength(snapshot.tracks.length);
  await stopServiceProgram(again);
});

it("publishes a project with its sounds, once, and gives them to the other studio", async () => {
  const sound = Buffer.from("RIFF, more or less".repeat(1000));
  const contentHash = createHash("sha256").update(sound).digest("hex");
  const [projectId, assetId, attemptId] = [uuid("b", 1), randomUUID(), randomUUID()];
  const askFiles = async (studio: Studio, step: string, body = {}) => {
    const answer = await fetch(`${service.url}/agent/projects/${projectId}/assets/${step}`, {
      method: "POST",
      headers: { Authorization: `Bearer ${studio.token()}` },
      body: JSON.stringify(body),
    });
    return { status: answer.status, ...(await answer.json()) };
  };
  const identity = { contentHash, byteLength: sound.length };
  const snapshot = testSnapshot({ tracks: [testTrack(1)], clips: [testClip(1)] });
  const finalize = (id: string) =>
    desk.api.finalizeProjectPublication(projectId, {
      attemptId: id,
      clientOpId: randomUUID(),
      snapshot,
      requiredAssetIds: [assetId],
    });

  const preparation = { attemptId, name: "Song", description: null };
  expect(await desk.api.prepareProjectPublication(projectId, preparation)).toMatchObject({
    idempotent: false,
    state: "prepared",
    visibility: "staging",
  });
  await expect(finalize(attemptId)).rejects.toMatchObject({
    status: 409,
    payload: { blockingReason: "1 sound hasn't been uploaded yet." },
  });
  await expect(laptop.api.getProjectSnapshot(projectId)).rejects.toMatchObject({ status: 404 });

  const { upload, objectKey } = await askFiles(desk, `${assetId}/reservation`, { ...identity, mediaType: "audio/wav" });
  expect(objectKey).toBe(`projects/${projectId}/assets/${assetId}/${contentHash}`);
  const tus = { "Tus-Resumable": "1.0.0", Authorization: `Bearer ${desk.token()}` };
  const metadata = Object.entries(upload.metadata).map(([name, value]) => `${name} ${btoa(String(value))}`);
  const created = await fetch(upload.endpoint, {
    method: "POST",
    headers: { ...tus, "Upload-Length": String(sound.length), "Upload-Metadata": metadata.join(",") },
  });
  const place = created.headers.get("location")!;
  const send = (offset: number, body: Buffer<ArrayBuffer>) =>
    fetch(place, { method: "PATCH", headers: { ...tus, "Upload-Offset": String(offset) }, body });
  await send(0, sound.subarray(0, 5000));
  expect((await askFiles(desk, `${assetId}/download-authorization`)).status).toBe(404);
  const resumed = await fetch(place, { method: "HEAD", headers: tus });
  expect(resumed.headers.get("upload-offset")).toBe("5000");
  expect((await send(5000, sound.subarray(5000))).status).toBe(204);
  expect(await askFiles(desk, `${assetId}/finalization`, identity)).toMatchObject({ status: 200 });
  expect(await askFiles(desk, `${assetId}/reservation`, identity)).toMatchObject({ state: "available" });

  const published = await finalize(attemptId);
  expect(published).toMatchObject({ idempotent: false, revision: 1, projectName: "Song" });
  expect(await finalize(attemptId)).toEqual({ ...published, idempotent: true });
  expect(await desk.api.prepareProjectPublication(projectId, { ...preparation, attemptId: "second" })).toMatchObject({
    state: "blocked",
    blockingReason: "This project is published already. Duplicate it, and publish the copy.",
  });
  await expect(finalize("second")).rejects.toMatchObject({ status: 409 });
  await expect(desk.api.cancelProjectPublication(projectId, { attemptId })).rejects.toMatchObject({ status: 409 });

  expect(await laptop.api.getProjectSnapshot(projectId)).toMatchObject({ tracks: snapshot.tracks, revision: 1 });
  const { signedUrl, ...download } = await askFiles(laptop, `${assetId}/download-authorization`);
  expect(download).toMatchObject({ ...identity, mediaType: "audio/wav", objectKey });
  expect(Buffer.from(await (await fetch(signedUrl)).arrayBuffer())).toEqual(sound);
  expect((await fetch(signedUrl.replace(/.$/, "~"))).status).toBe(404);
  expect(await askFiles(desk, "gc/schedule")).toMatchObject({ scheduled: [], unscheduled: [] });
  expect(await askFiles(desk, "gc/collect")).toMatchObject({ collected: [], skippedReferenced: [] });
});

it("keeps the files that a chat names, whichever of them came first", async () => {
  const { project, chat } = await desk.api.bootstrapProject("Song");
  const byteLength = 9;
  const contentHash = createHash("sha256").update("A comment").digest("hex");
  const headers = { "Tus-Resumable": "1.0.0", Authorization: `Bearer ${desk.token()}` };
  const ask = async (step: string, body = {}) => {
    const address = `${service.url}/agent/projects/${project.id}/assets/${step}`;
    return (await fetch(address, { method: "POST", headers, body: JSON.stringify(body) })).json();
  };
  async function upload(assetId: string): Promise<void> {
    const { endpoint, metadata } = (await ask(`${assetId}/reservation`, { contentHash, byteLength })).upload;
    const pairs = Object.entries(metadata).map(([name, value]) => `${name} ${btoa(String(value))}`);
    const length = { "Upload-Length": String(byteLength), "Upload-Metadata": pairs.join(",") };
    const created = await fetch(endpoint, { method: "POST", headers: { ...headers, ...length } });
    const place = created.headers.get("location")!;
    await fetch(place, { method: "PATCH", headers: { ...headers, "Upload-Offset": "0" }, body: "A comment" });
    expect(await ask(`${assetId}/finalization`, { contentHash, byteLength })).toMatchObject({ state: "available" });
  }
  const [early, late, unnamed] = [randomUUID(), randomUUID(), randomUUID()];
  await upload(early);
  await desk.api.saveChatMessages(chat.id, [{ id: "1", role: "user", parts: [{ type: "text", text: early + late }] }]);
  await upload(late);
  await upload(unnamed);
  expect(await ask("gc/schedule")).toMatchObject({ scheduled: [{ assetId: unnamed }] });
});

it("cancels a publication, after which the project can be published again", async () => {
  const projectId = randomUUID();
  const attempt = (attemptId: string) => ({ attemptId, name: "Song", description: null });
  await desk.api.prepareProjectPublication(projectId, attempt("one"));
  const canceled = { state: "cancelled", visibility: null };
  expect(await desk.api.cancelProjectPublication(projectId, { attemptId: "one" })).toMatchObject({
    ...canceled,
    idempotent: false,
    stagingProjectRemoved: true,
  });
  expect(await desk.api.cancelProjectPublication(projectId, { attemptId: "one" })).toMatchObject({
    ...canceled,
    idempotent: true,
  });
  expect(await desk.api.prepareProjectPublication(projectId, attempt("two"))).toMatchObject({ state: "prepared" });
  expect(await desk.api.getProjectPublicationStatus(projectId, "three")).toMatchObject({ state: "not_found" });
});

it("lets no user see or touch another's project", async () => {
  const { project, chat } = await desk.api.bootstrapProject("Mine");
  const stranger = await signInStudio(service, randomUUID());
  const { api } = stranger;
  expect(await api.listProjects()).toEqual({ projects: [] });
  expect(await api.listChats(project.id)).toEqual({ chats: [] });
  const attempts = [
    api.getProject(project.id),
    api.getProjectSnapshot(project.id),
    api.listProjectOperationsSince(project.id, 0),
    api.applyProjectOps(project.id, edit(1, newTrack("Theirs"))),
    api.updateProject(project.id, { name: "Theirs" }),
    api.deleteProject(project.id),
    api.createChat({ projectId: project.id, title: "Theirs" }),
    api.loadChatMessages(chat.id),
    api.saveChatMessages(chat.id, []),
    api.deleteChat(chat.id),
  ];
  for (const answer of await Promise.allSettled(attempts)) expect(answer).toMatchObject({ reason: { status: 404 } });
  const takeover = api.prepareProjectPublication(project.id, { attemptId: "a", description: null });
  await expect(takeover).rejects.toMatchObject({ status: 403 });
  const live = await connect(stranger, project.id);
  expect((await live.next("reject")).snapshot).toMatchObject({ projectId: project.id, tracks: [] });
  live.socket.close();
});

it("answers hostile requests clearly, and goes on", async () => {
  const headers = { Authorization: `Bearer ${desk.token()}` };
  const ask = async (method: string, route: string, body?: string) => {
    const answer = await fetch(service.url + route, { method, headers, body });
    return { status: answer.status, ...(await answer.json()) };
  };
  const { id } = await desk.api.createProject();
  const ops = `/agent/projects/${id}/ops`;
  const track = `{"type":"track.create","track":{"name":"T","__proto__":{"id":"x"}}}`;
  for (const [status, method, route, body] of [
    [404, "GET", "/../../etc/passwd"],
    [404, "GET", "/files/%2e%2e%2f%2e%2e/owner-key"],
    [400, "GET", "/agent/projects/%zz"],
    [405, "DELETE", "/agent/projects"],
    [400, "POST", ops, "{"],
    [400, "POST", ops, "[".repeat(100_000)],
    [400, "POST", ops, `{"clientOpId":"a","baseRevision":1,"ops":[]}`],
    [400, "POST", ops, `{"clientOpId":"a","baseRevision":1,"ops":[${track}]}`],
    [400, "GET", `${ops}?fromRevision=1%20OR%201=1`],
    [413, "POST", "/agent/projects", JSON.stringify({ name: "x".repeat(2_000_000) })],
  ] as const) {
    expect(await ask(method, route, body), `${method} ${route}`).toMatchObject({ status, error: expect.any(String) });
  }
  const live = await connect(desk, id);
  await live.next("snapshot");
  live.socket.send("nonsense");
  expect(await live.closed).toBe(1008);
  expect(await desk.api.getProjectSnapshot(id)).toMatchObject({ revision: 1, tracks: [] });
});
