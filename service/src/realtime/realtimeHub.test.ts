/*
 * Runs the realtime hub inside a real service, on a free port and with a data folder of its own
 * that is removed at the end. One test follows a chat's new title from one signed-in studio to
 * another. The other breaks off many refused connections and checks that the service still
 * answers.
 */
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { SESSION_ROUTES } from "@corvane/api-contracts";
import { expect, it, vi } from "vitest";
import { startService } from "../startService.ts";

it("tells the user's other studios of a chat's new title", async () => {
  const dataFolder = mkdtempSync(join(tmpdir(), "realtime-hub-test-"));
  const service = await startService({ dataFolder, host: "127.0.0.1", port: 0 });
  // The folder was empty before, so the key is there only once the service has started.
  const ownerKey = readFileSync(join(dataFolder, "owner-key"), "utf8");
  const ask = async (method: string, route: string, body: object, headers: Record<string, string> = {}) => {
    const answer = await fetch(service.url + route, { method, headers, body: JSON.stringify(body) });
    return (await answer.json()) as Record<string, string>;
  };
  // Each call opens a session of its own, so desk and laptop are two studios of one user.
  const signIn = async () => {
    const { refresh_token } = await ask("POST", "/local/session", {}, { "X-Ravo-Owner-Key": ownerKey });
    const { access_token: token } = await ask("POST", SESSION_ROUTES.refresh, { refresh_token });
    return { token, headers: { Authorization: `Bearer ${token}` } };
  };
  const [desk, laptop] = [await signIn(), await signIn()];
  const { id: projectId } = await ask("POST", "/agent/projects", { name: "Song" }, desk.headers);
  const { id: chatId } = await ask("POST", "/agent/chats", { projectId }, desk.headers);
  const heard = await Promise.all(
    [desk, laptop].map(async ({ token }) => {
      const messages: { type: string }[] = [];
      const socket = new WebSocket(`${service.url.replace("http", "ws")}/agent/realtime?token=${token}`);
      // Set before the socket opens, so no early message is lost.
      socket.onmessage = ({ data }) => messages.push(JSON.parse(data));
      await once(socket, "open");
      socket.send(JSON.stringify({ type: "subscribe", projectId }));
      // The first message is the snapshot that answers the subscription. Without waiting for it,
      // the new title could arrive before the studio is listening to the project.
      await vi.waitFor(() => expect(messages).toHaveLength(1));
      return messages;
    }),
  );
  await ask("PATCH", `/agent/chats/${chatId}`, { title: "A slow song" }, desk.headers);
  await vi.waitFor(() => expect(heard[1]!.at(-1)).toEqual({ type: "chat", projectId, chatId }));
  // The desk changed the title itself, so it has still heard nothing but its snapshot.
  expect(heard[0]).toHaveLength(1);
  await service.close();
  rmSync(dataFolder, { recursive: true });
});

it("outlives a stranger who breaks off a refused connection", async () => {
  const dataFolder = mkdtempSync(join(tmpdir(), "realtime-hub-test-"));
  const service = await startService({ dataFolder, host: "127.0.0.1", port: 0 });
  const { host, port } = new URL(service.url);
  const faults: unknown[] = [];
  const note = (error: unknown) => faults.push(error);
  // The service runs in this same process, so an error event nobody handles would arrive here.
  process.on("uncaughtException", note);
  // Whether the reset comes before or after the service writes its refusal is a matter of timing,
  // hence the many tries.
  for (let count = 0; count < 150; count += 1) {
    const socket = connect(Number(port), "127.0.0.1").on("error", () => {});
    const lines = ["GET /elsewhere HTTP/1.1", `Host: ${host}`, "Connection: Upgrade", "Upgrade: websocket"];
    // A reset, unlike an ordinary end, can show up as an error on the service's side of the
    // connection.
    socket.write(`${lines.join("\r\n")}\r\n\r\n`, () => socket.resetAndDestroy());
  }
  // Leaves late errors time to surface while they are still being noted.
  await setTimeout(500);
  process.off("uncaughtException", note);
  expect(faults).toEqual([]);
  expect((await fetch(`${service.url}/signup`)).status).toBe(200);
  await service.close();
  rmSync(dataFolder, { recursive: true });
});
