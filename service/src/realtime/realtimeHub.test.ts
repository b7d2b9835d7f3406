import { mkdtempSync, rmSync } from "node:fs";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, it } from "vitest";
import { startService } from "../startService.ts";

it("outlives a stranger who breaks off a refused connection", async () => {
  const dataFolder = mkdtempSync(join(tmpdir(), "realtime-hub-test-"));
  const service = await startService({ dataFolder, host: "127.0.0.1", port: 0 });
  const { host, port } = new URL(service.url);
  const faults: unknown[] = [];
  const note = (error: unknown) => faults.push(error);
  process.on("uncaughtException", note);
  for (let count = 0; count < 150; count += 1) {
    const socket = connect(Number(port), "127.0.0.1").on("error", () => {});
    const lines = ["GET /elsewhere HTTP/1.1", `Host: ${host}`, "Connection: Upgrade", "Upgrade: websocket"];
    socket.write(`${lines.join("\r\n")}\r\n\r\n`, () => socket.resetAndDestroy());
  }
  await setTimeout(500);
  process.off("uncaughtException", note);
  expect(faults).toEqual([]);
  expect((await fetch(`${service.url}/signup`)).status).toBe(200);
  await service.close();
  rmSync(dataFolder, { recursive: true });
});
