/*
 * Starts the service as a child process on a temporary folder, puts a small TCP relay in front of
 * it, and signs in through that relay. Tests talk to the relay's address and can cut it, mend it
 * or limit what a connection carries, while the service itself keeps running. The order is fixed:
 * the service must report its port before the relay can open, and the relay must be open before
 * the first question.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { connect, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { SESSION_ROUTES } from "@corvane/api-contracts";

const PROGRAM = join(import.meta.dirname, "../../../../service/src/main.ts");

export type HostedService = Awaited<ReturnType<typeof startHostedService>>;

/** The hosted service in small, as a program of its own, behind a line that can be cut. */
export async function startHostedService() {
  const dataFolder = mkdtempSync(join(tmpdir(), "corvane-service-"));
  const child = spawn(process.execPath, [PROGRAM], {
    stdio: ["pipe", "pipe", "inherit"],
    env: { ...process.env, PORT: "0", RAVO_SERVICE_DATA: dataFolder },
  });
  const [started] = await once(child.stdout, "data");
  const line = await openLine(Number(new URL(JSON.parse(String(started)).listening).port));

  async function ask<Answer>(route: string, body: object, headers: Record<string, string>): Promise<Answer> {
    const answer = await fetch(line.url + route, { method: "POST", headers, body: JSON.stringify(body) });
    if (!answer.ok) throw new Error(await answer.text());
    return (await answer.json()) as Answer;
  }
  const ownerKey = readFileSync(join(dataFolder, "owner-key"), "utf8");
  const { refresh_token } = await ask<{ refresh_token: string }>(
    "/local/session",
    {},
    { "X-Ravo-Owner-Key": ownerKey },
  );
  const { access_token: token } = await ask<{ access_token: string }>(SESSION_ROUTES.refresh, { refresh_token }, {});
  const createProject = () =>
    ask<{ id: string; name: string }>("/agent/projects", { name: "Song" }, { Authorization: `Bearer ${token}` });
  async function stop(): Promise<void> {
    line.close();
    child.stdin.end();
    // A process that has ended already sends no second "exit", and waiting for it would hang. The
    // folder goes only after the process has.
    if (child.exitCode === null) await once(child, "exit");
    rmSync(dataFolder, { recursive: true, force: true });
  }
  return { line, token, createProject, stop };
}

/** Passes everything on, and counts what goes to the service. */
async function openLine(port: number) {
  const sockets = new Set<Socket>();
  const line = {
    url: "",
    sentBytes: 0,
    isCut: false,
    missingFrames: 0,
    /** Cuts the line once so many bytes have been sent. */
    cutAfter: Number.POSITIVE_INFINITY,
    /** What one connection carries to the service before it breaks. */
    bytesPerConnection: Number.POSITIVE_INFINITY,
    /** What one connection brings from there before it breaks. */
    answeredBytesPerConnection: Number.POSITIVE_INFINITY,
    cut() {
      line.isCut = true;
      // Otherwise a line that is mended later would still have the old limit and be cut again.
      line.cutAfter = Number.POSITIVE_INFINITY;
      for (const socket of sockets) socket.destroy();
    },
    mend() {
      line.isCut = false;
      line.sentBytes = 0;
      line.bytesPerConnection = Number.POSITIVE_INFINITY;
      line.answeredBytesPerConnection = Number.POSITIVE_INFINITY;
    },
    close() {
      // Closing only refuses new connections; cutting ends those that are still open.
      server.close();
      line.cut();
    },
  };
  const server = createServer((near) => {
    if (line.isCut) {
      near.destroy();
      return;
    }
    const far = connect(port, "127.0.0.1");
    for (const [socket, other] of [
      [near, far],
      [far, near],
    ] as const) {
      sockets.add(socket);
      // In Node an "error" event that nobody listens to is thrown, and a cut line would then end
      // the test run.
      socket.on("error", () => {});
      socket.on("close", () => {
        sockets.delete(socket);
        other.destroy();
      });
    }
    near.on("data", ({ length }) => {
      line.sentBytes += length;
      // The sum runs over all connections since the last mending. With a limit of 1000, two pieces
      // of 600 bytes cut the line at the second, as 1200 is more than 1000.
      if (line.sentBytes > line.cutAfter) line.cut();
      if (near.bytesRead > line.bytesPerConnection) near.destroy();
    });
    far.on("data", () => {
      // This listener comes before the pipe's, so the piece in hand isn't counted yet. With a
      // limit of 1000 and pieces of 600 bytes, it sees 0, 600 and 1200, and breaks at the third.
      if (near.bytesWritten > line.answeredBytesPerConnection) near.destroy();
    });
    near.pipe(far);
    far.pipe(near);
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  line.url = `http://127.0.0.1:${(server.address() as { port: number }).port}`;
  return line;
}
