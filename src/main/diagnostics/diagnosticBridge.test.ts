/*
 * Tests how diagnostic events leave the page and how the development tools that want them are
 * found. The first group passes messages through the bridge to the store and on to an HTTP server,
 * the second checks the environment settings, and the third has a local socket play the driver
 * that hands those settings over. The page's message channel is a stub whose listener the tests
 * call directly, while the servers are real ones on this machine.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { createServer as createHttpServer, type IncomingHttpHeaders } from "node:http";
import { type AddressInfo, createServer, type Server, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DesktopPage, PageRequest } from "@corvane/desktop";
import { createDiagnosticEvent, type DiagnosticEvent } from "@corvane/diagnostics";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import {
  type DevelopmentDiagnosticConfig,
  DRIVER_PRODUCER_HANDOFF_ENV,
  disablePackagedDiagnosticEnvironment,
  resolveDevelopmentDiagnosticConfig,
} from "./developmentDiagnostics.ts";
import { registerDiagnosticBridge } from "./diagnosticBridge.ts";
import {
  consumeDriverProducerHandoff,
  MAX_HANDOFF_BYTES,
  resolveDriverProducerHandoffSocket,
} from "./driverProducerHandoff.ts";

/**
 * The valid settings that the tests vary. None of them contacts this endpoint: the forwarding test
 * puts its own server's address in its place.
 */
const config = { sessionId: "dev-1", endpoint: "http://127.0.0.1:9/v1/events", ingestToken: "t" };

async function listening<S extends Server>(
  server: S,
  at: { port: number; host: string } | { path: string },
): Promise<S> {
  // Waits until the server really listens: before that, `address()` has no port to give and a
  // socket path can't be connected to.
  await new Promise<void>((resolve) => server.listen(at, resolve));
  return server;
}

describe("events from the page", () => {
  const studioPage = { id: 1 } as DesktopPage;

  function open(config: DevelopmentDiagnosticConfig | null) {
    const stored: DiagnosticEvent[] = [];
    // The `!` holds because the bridge registers its listener during the call below. If it did so
    // later, `receive` would be returned undefined.
    let receive!: (request: PageRequest, payload: unknown) => void;
    registerDiagnosticBridge({
      requests: {
        onMessage(channel, listener) {
          expect(channel).toBe("diagnostics/event");
          receive = listener;
        },
      },
      // Compares the object itself and not its `id`, so a bare object is enough to play the page.
      isTrustedSender: (sender) => sender === studioPage,
      config,
      onEvent: (event) => stored.push(event),
    });
    return { stored, receive };
  }

  // Names another service and session than the tests expect afterwards, which shows what the
  // bridge replaces.
  const sent = createDiagnosticEvent({
    event: "agent.tool.started",
    service: "ravo-desktop",
    attributes: { toolName: "read" },
    context: { sessionId: "other", runId: "r1" },
  });

  it("are stored as the page's own, when the studio page sends valid ones", () => {
    const { stored, receive } = open(null);
    // Three refusals: no sender, a page other than the studio's, and the right page with an event
    // that has the unknown member `text`.
    receive({ sender: null }, sent);
    receive({ sender: { id: 2 } as DesktopPage }, sent);
    receive({ sender: studioPage }, { ...sent, text: "x" });
    expect(stored).toEqual([]);
    receive({ sender: studioPage }, sent);
    // Without development settings only the service is replaced; the session stays "other".
    expect(stored).toEqual([{ ...sent, service: "ravo-agent" }]);
  });

  it("are also forwarded to the development tools", async () => {
    // The request handler settles this promise, so the test waits for the forwarded request itself
    // and needs no polling.
    const { promise, resolve } = Promise.withResolvers<{ headers: IncomingHttpHeaders; body: string }>();
    const server = await listening(
      createHttpServer(async (request, response) => {
        resolve({ headers: request.headers, body: Buffer.concat(await request.toArray()).toString() });
        response.end("ok");
      }),
      { port: 0, host: "127.0.0.1" },
    );
    const endpoint = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/events`;
    const { stored, receive } = open({ ...config, endpoint });
    receive({ sender: studioPage }, sent);
    const { headers, body } = await promise;
    expect(headers).toMatchObject({ authorization: "Bearer t", "content-type": "application/json" });
    // The store and the tools get the same event, already rewritten: "dev-1" has replaced the
    // session "other", while `runId` is left alone.
    expect(JSON.parse(body)).toEqual(stored[0]);
    expect(stored[0]).toMatchObject({ service: "ravo-agent", context: { sessionId: "dev-1", runId: "r1" } });
    server.close();
  });
});

describe("the development settings", () => {
  const environment = (members: object = {}) => ({
    RAVO_DEV_SESSION_ID: config.sessionId,
    RAVO_DIAGNOSTICS_INGEST_ENDPOINT: config.endpoint,
    RAVO_DIAGNOSTICS_INGEST_TOKEN: config.ingestToken,
    ...members,
  });

  it.each([
    ["http://127.0.0.1:1/v1/events", true],
    ["http://127.0.0.1/v1/events", true],
    ["http://localhost:1/v1/events", false],
    ["https://127.0.0.1:1/v1/events", false],
    ["http://127.0.0.1:1/v1/events/", false],
    ["http://127.0.0.1:1/v1/events?", false],
    ["http://127.0.0.1:1/v1/events#a", false],
    ["http://127.0.0.1:1@example.com/v1/events", false],
    ["", false],
  ])("with the endpoint %j count: %s", (endpoint, isValid) => {
    const resolved = resolveDevelopmentDiagnosticConfig(
      false,
      environment({ RAVO_DIAGNOSTICS_INGEST_ENDPOINT: endpoint }),
    );
    expect(resolved).toEqual(isValid ? { ...config, endpoint } : null);
  });

  it("need a valid session and a token, and no packaged build", () => {
    // The space makes the session id invalid.
    expect(resolveDevelopmentDiagnosticConfig(false, environment({ RAVO_DEV_SESSION_ID: "a b" }))).toBeNull();
    expect(resolveDevelopmentDiagnosticConfig(false, environment({ RAVO_DIAGNOSTICS_INGEST_TOKEN: "" }))).toBeNull();
    expect(resolveDevelopmentDiagnosticConfig(true, environment())).toBeNull();
  });

  it("are removed from a packaged build", () => {
    const all = environment({ [DRIVER_PRODUCER_HANDOFF_ENV]: "/x", RAVO_DRIVER_DIAGNOSTICS_BRIDGE: "1", PATH: "/bin" });
    disablePackagedDiagnosticEnvironment(false, all);
    // The first call, for an unpackaged build, has left all six variables in place. The second
    // works on the same object and deletes everything but `PATH`.
    expect(Object.keys(all)).toHaveLength(6);
    disablePackagedDiagnosticEnvironment(true, all);
    expect(all).toEqual({ PATH: "/bin" });
  });
});

// The driver here listens on a socket in the file system, and on Windows the hand-off isn't looked
// for at all, as the last test shows.
describe.skipIf(process.platform === "win32")("the driver's hand-off", () => {
  let folder: string;
  let path: string;
  // `splice(0)` empties the list while closing, so the next test starts with none and no server is
  // closed twice.
  const servers: Server[] = [];
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), "handoff-"));
    path = join(folder, "s");
  });
  afterEach(() => {
    for (const server of servers.splice(0)) server.close();
    rmSync(folder, { recursive: true });
  });

  // Plays the driver: listens at `path`, lets `answer` deal with the connection and returns what
  // the consumer makes of it. The error listener on the socket matters when the consumer hangs up
  // early, since an unhandled socket error would bring down the test process.
  async function consume(answer: (socket: Socket) => void, timeoutMs = 60_000) {
    servers.push(
      await listening(
        createServer((socket) => answer(socket.on("error", () => {}))),
        { path },
      ),
    );
    const environment = { [DRIVER_PRODUCER_HANDOFF_ENV]: path };
    try {
      return await consumeDriverProducerHandoff(false, environment, "linux", timeoutMs);
    } finally {
      // Stands in `finally` because the variable has to be gone after a failure as well as after a
      // success.
      expect(environment).toEqual({});
    }
  }

  // `more` is a member the consumer doesn't know. The result has to equal `config`, so neither it
  // nor the version may be passed on.
  const message = (members: object = {}) => JSON.stringify({ schemaVersion: 1, ...config, more: true, ...members });

  it("is read until the driver closes, up to its size", async () => {
    // JSON allows spaces at the end, so the padding brings a valid message to exactly the limit.
    // One byte more is refused below.
    await expect(consume((socket) => socket.end(message().padEnd(MAX_HANDOFF_BYTES)))).resolves.toEqual(config);
  });

  // Content that can't be used gives null; a connection that goes wrong rejects, as the next test
  // shows.
  it.each([
    ["another version", message({ schemaVersion: 2 })],
    ["a token that is no text", message({ ingestToken: 1 })],
    ["no record", "[]"],
    ["no JSON", "{"],
  ])("gives nothing for %s", async (_, text) => {
    await expect(consume((socket) => socket.end(text))).resolves.toBeNull();
  });

  it("fails for a driver that says too much, nothing, or isn't there", async () => {
    await expect(consume((socket) => socket.end(message().padEnd(MAX_HANDOFF_BYTES + 1)))).rejects.toThrow(
      "Driver producer handoff was oversized",
    );
    // The first server is closed only after the test and still holds the old path, so the second
    // needs another.
    path += "2";
    // This driver accepts the connection and says nothing, so the limit of 50 ms ends the wait.
    await expect(consume(() => {}, 50)).rejects.toThrow("Driver producer handoff timed out");
    const gone = { [DRIVER_PRODUCER_HANDOFF_ENV]: join(folder, "gone") };
    await expect(consumeDriverProducerHandoff(false, gone, "linux")).rejects.toThrow("ENOENT");
  });

  it("isn't looked for where there can be none", async () => {
    const at = (path: string) => ({ [DRIVER_PRODUCER_HANDOFF_ENV]: path });
    // The slash and 99 letters make 100 characters, which is still accepted; the `x` added in the
    // list below makes 101, which isn't.
    const long = `/${"x".repeat(99)}`;
    expect(resolveDriverProducerHandoffSocket(false, at(long), "darwin")).toBe(long);
    for (const [packaged, path, platform] of [
      [true, "/x", "linux"],
      [false, "/x", "win32"],
      [false, "x", "linux"],
      [false, `${long}x`, "linux"],
    ] as const) {
      const environment = at(path);
      await expect(consumeDriverProducerHandoff(packaged, environment, platform)).resolves.toBeNull();
      // The variable is removed even where its value is turned down.
      expect(environment).toEqual({});
    }
  });
});
