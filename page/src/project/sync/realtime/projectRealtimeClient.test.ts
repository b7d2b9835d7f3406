/*
 * Runs the realtime client against a started service program, through a network that can be
 * switched off. The friend's studio doesn't go through that network, so it can change the project
 * while the client is cut off. What the client reports is written to one list, and most checks
 * compare that list, order included. Timeouts are faked, so a test has to let time pass itself
 * before reconnects and timeouts happen.
 */
import { randomUUID } from "node:crypto";
import type { ProjectSyncEvent } from "@corvane/project-ops";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import {
  type ServiceProgram,
  type Studio,
  signInStudio,
  startServiceProgram,
  stopServiceProgram,
} from "../../../api/service/testing/index.ts";
import { getStudioCompatibility } from "../../../api/studioCompatibility.ts";
import { useFakeTimeouts, useRealTimeouts } from "../testing/fakeTimeouts.ts";
import { openStudioNetwork, type StudioNetwork } from "../testing/studioNetwork.ts";
import { ProjectRealtimeClient } from "./projectRealtimeClient.ts";
import { reconnectDelayMs } from "./reconnectDelay.ts";

let service: ServiceProgram;
let friend: Studio;
let own: Studio;
let network: StudioNetwork;
let client: ProjectRealtimeClient;
let projectId: string;
let heard: string[];

beforeAll(async () => {
  for (const level of ["debug", "info", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  service = await startServiceProgram();
  friend = await signInStudio(service);
});
afterAll(() => stopServiceProgram(service));
beforeEach(async () => {
  useFakeTimeouts();
  network = await openStudioNetwork(service.url);
  own = await signInStudio({ ...service, url: network.url });
  client = new ProjectRealtimeClient(own.api);
  projectId = (await friend.api.createProject("Song")).id;
  heard = [];
  client.onSnapshot(({ revision }) => heard.push(`snapshot ${revision}`));
  client.onSnapshotRevision(({ revision }) => heard.push(`at ${revision}`));
  client.onEvent(({ revision }) => heard.push(`event ${revision}`));
  client.onResyncNeeded(() => heard.push("resync"));
});
afterEach(() => {
  client.disconnect();
  network.close();
  useRealTimeouts();
});

const setTempo = (baseRevision: number, tempo = 90) => ({
  clientOpId: randomUUID(),
  baseRevision,
  ops: [{ type: "project.update", updates: { tempo } } as const],
});
/**
 * Goes on from the given revision to the next, with a tempo of its own: edit(1) sets 91 and makes
 * revision 2.
 */
const edit = (baseRevision: number): Promise<unknown> =>
  friend.api.applyProjectOps(projectId, setTempo(baseRevision, 90 + baseRevision));
const hears = (...texts: string[]) => vi.waitFor(() => expect(heard).toEqual(texts), { interval: 20 });

/**
 * Taken while the module loads, before useFakeTimeouts runs, because pass needs real waits.
 */
const realSetTimeout = setTimeout;

/** Lets so much time pass, with what the connection does in it. */
async function pass(seconds: number): Promise<void> {
  for (let step = 0; step < seconds * 4; step += 1) {
    // Small steps with a short real pause let sockets and requests answer between the faked
    // timers; one big jump would leave them hardly any chance to.
    await vi.advanceTimersByTimeAsync(250);
    await new Promise((resolve) => realSetTimeout(resolve, 2));
  }
}

it("tells of the project and its changes, and comes back by itself however often that fails", async () => {
  await client.connect(projectId);
  await edit(1);
  await hears("snapshot 1", "at 1", "event 2");
  network.set("down");
  await pass(70);
  // Seventy seconds hold several failed tries, as the first six waits make about 55 (1 + 2 + 4 + 8
  // + 10 + 30), yet the loss is told once.
  expect(heard.slice(3)).toEqual(["resync"]);
  await edit(2);
  network.set("up");
  // Covers a wait of 30 to 31 seconds, the longest that the last test expects, so that the next
  // try comes within it.
  await pass(32);
  await hears("snapshot 1", "at 1", "event 2", "resync", "snapshot 3", "at 3");
  await edit(3);
  await hears("snapshot 1", "at 1", "event 2", "resync", "snapshot 3", "at 3", "event 4");

  network.set("down");
  await pass(70);
  network.set("up");
  // The usual long wait isn't passed through here, so the reconnect is left to tryNow.
  client.tryNow();
  await vi.waitFor(() => expect(heard.slice(7)).toEqual(["resync", "snapshot 4", "at 4"]), { interval: 20 });
});

it("waits longer for a large project on a slow line, rather than beginning anew each time", async () => {
  await client.connect(projectId);
  // Hands each message to its listener 25 seconds late on the faked clock, and leaves the other
  // events prompt.
  class SlowSocket extends WebSocket {
    override addEventListener(type: string, listener: EventListenerOrEventListenerObject): void {
      const late = (event: Event) => void setTimeout(() => (listener as EventListener)(event), 25_000);
      super.addEventListener(type, type === "message" ? late : listener);
    }
  }
  vi.stubGlobal("WebSocket", SlowSocket);
  network.set("down");
  await edit(1);
  network.set("up");
  while (heard.length < 3) await pass(1);
  expect(heard).toEqual(["snapshot 1", "at 1", "snapshot 2", "at 2"]);
});

it("leaves it to the caller what follows a first connection that can't be made", async () => {
  network.set("down");
  await expect(client.connect(projectId)).rejects.toThrow("Realtime connection failed");
  network.set("up");
  await pass(5);
  // After a failed first connect the client makes no tries of its own, even with the network back.
  expect(heard).toEqual([]);
  await expect(client.connect(randomUUID())).rejects.toMatchObject({ snapshot: { revision: 0 } });
  await client.connectForEventsOnly(projectId);
  await hears("at 1");
  await edit(1);
  await hears("at 1", "event 2");
});

it("renews the session when the service asks for that", async () => {
  await client.connect(projectId);
  const refresh = vi.spyOn(own.api, "refreshAuthSession").mockResolvedValue();
  await own.auth.signOut({ scope: "local" });
  own = await signInStudio({ ...service, url: network.url });
  while (refresh.mock.calls.length === 0) await pass(1);
});

it("doesn't come back to a service that wants a newer studio", async () => {
  await client.connect(projectId);
  // The first message over the new socket is swallowed and met with a close event of code 4426, as
  // if the service had sent it.
  const subscribe = vi.spyOn(WebSocket.prototype, "send").mockImplementation(function (this: WebSocket) {
    this.dispatchEvent(new CloseEvent("close", { code: 4426 }));
    this.close();
  });
  network.set("down");
  network.set("up");
  // The first three waits add up to 7 seconds, so a client that kept trying would have sent again
  // by now.
  await pass(15);
  expect(subscribe).toHaveBeenCalledOnce();
  expect(getStudioCompatibility()).toEqual({ status: "update_required", minimumVersion: null });
  subscribe.mockRestore();
});

it("sends edits over the socket on the newest base, and over HTTP when that gives no answer", async () => {
  await client.connect(projectId);
  await edit(1);
  await hears("snapshot 1", "at 1", "event 2");
  // The edit names revision 1 while the project is at 2; that it ends at 3 shows that the client
  // put it on the newest base.
  expect(await client.applyOps(projectId, setTempo(1))).toMatchObject({ revision: 3, source: "realtime" });
  expect(heard).not.toContain("event 3");
  await expect(client.applyProjectOpsHttp(projectId, setTempo(1))).rejects.toMatchObject({ status: 409 });

  const send = vi.spyOn(WebSocket.prototype, "send").mockReturnValue();
  const answer: Promise<ProjectSyncEvent> = client.applyOps(projectId, setTempo(3, 100));
  // One second more than OPERATION_ACK_TIMEOUT_MS, so the wait for the swallowed edit runs out and
  // the edit goes over HTTP.
  await pass(16);
  send.mockRestore();
  expect(await answer).toMatchObject({ revision: 4, source: "http" });
});

it("waits longer and longer between its tries", () => {
  expect([1, 2, 3, 4, 5].map(reconnectDelayMs)).toEqual([1000, 2000, 4000, 8000, 10_000]);
  // Only the whole seconds are compared, so the sixth wait may be anything from 30 up to just
  // under 31 seconds.
  expect(Math.floor(reconnectDelayMs(6) / 1000)).toBe(30);
});
