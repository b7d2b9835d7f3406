/*
 * Runs AgentApiService against a real HTTP server on the loopback address. A test queues status
 * and body pairs in answers, calls the service, then reads from asked what arrived, in order of
 * arrival. Reports to the desktop's diagnostics land in the emit mock. The studio's compatibility
 * is shared by all tests: afterEach can clear a recommendation but not a required update, so the
 * test that requires one has to stay last.
 */
import { createServer, type IncomingHttpHeaders, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { safeParseDiagnosticEvent } from "@corvane/diagnostics";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { AgentApiError, describeApiError } from "./agentApiError.ts";
import { AgentApiService } from "./agentApiService.ts";
import {
  clearStudioUpdateRecommendation,
  getStudioCompatibility,
  handleStudioUpdateRequiredResponse,
  markStudioUpdateRequired,
  onStudioCompatibilityChanged,
  recommendStudioUpdate,
} from "./studioCompatibility.ts";

let server: Server;
let baseUrl: string;
let asked: { line: string; body: string; headers: IncomingHttpHeaders }[];
let answers: [status: number, body: unknown][];
const emit = vi.fn();

beforeEach(async () => {
  [asked, answers] = [[], []];
  globalThis.corvaneDesktop = { diagnostics: { emit } } as never;
  server = createServer(async (request, response) => {
    asked.push({ line: `${request.method} ${request.url}`, body: await text(request), headers: request.headers });
    // Answers are used up from the front. With none left the server says 200 and {"ok":true},
    // enough for tests that look only at what was sent. A string goes out untouched, which allows
    // empty bodies and broken JSON.
    const [status, body] = answers.shift() ?? [200, { ok: true }];
    response.writeHead(status).end(typeof body === "string" ? body : JSON.stringify(body));
  });
  // Port 0 lets the system pick a free port, so the base address is known only after listening has
  // begun.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  for (const level of ["debug", "error"] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => {
  clearStudioUpdateRecommendation();
  globalThis.corvaneDesktop = undefined;
  vi.restoreAllMocks();
  emit.mockReset();
  // The client may keep its sockets open for reuse. Ending them here lets the server close without
  // waiting for them.
  server.closeAllConnections();
  server.close();
});

describe("a request", () => {
  it("says who asks from which studio, and is repeated once with a new session", async () => {
    // The service gets a function that reads this variable, so the repeated request picks up the
    // new token without being configured again.
    let token = "old";
    const refresh = vi.fn(async () => {
      token = "new";
    });
    const service = new AgentApiService(baseUrl, () => token, refresh, "installation", "1.2.3");
    // The first two answers serve the first call, which succeeds on its repeat. The last two serve
    // the second call: its repeat is refused too, and that refusal reaches the caller. Each call
    // refreshes once, hence two refreshes in all.
    answers = [
      [401, "{}"],
      [200, { chats: [] }],
      [401, ""],
      [401, { error: "Signed out", code: "AUTH" }],
    ];
    expect(await service.listChats("p 1")).toEqual({ chats: [] });
    expect(asked.map(({ line, headers }) => [line, headers.authorization])).toEqual([
      ["GET /agent/chats?projectId=p+1", "Bearer old"],
      ["GET /agent/chats?projectId=p+1", "Bearer new"],
    ]);
    expect(asked[1].headers).toMatchObject({
      "content-type": "application/json",
      "x-ravo-platform": "desktop",
      "x-ravo-installation-id": "installation",
      "x-ravo-client-version": "1.2.3",
    });
    await expect(service.listChats("p")).rejects.toMatchObject({ status: 401, code: "AUTH", message: "Signed out" });
    expect(refresh).toHaveBeenCalledTimes(2);
  });

  it("fails for good when the session can't be renewed", async () => {
    const service = new AgentApiService(
      baseUrl,
      () => null,
      async () => Promise.reject(new Error("gone")),
    );
    // One answer for each of the two settings calls. If the first were repeated after its failed
    // refresh, it would use up both, and the second would get the default 200 instead of a 401.
    answers = [
      [401, ""],
      [401, ""],
    ];
    await expect(service.getUserSettings()).rejects.toThrow("Token refresh unsuccessful. Please log in again.");
    expect(asked[0].headers).not.toHaveProperty("authorization");
    // Configuring without a refresh function removes the earlier one, so a 401 now surfaces as an
    // ordinary refusal.
    service.configure(baseUrl, () => null);
    await expect(service.getUserSettings()).rejects.toThrow("API request failed (401)");
    await expect(service.refreshAuthSession()).rejects.toThrow("Session recovery is unavailable");
  });

  it.each([
    new TypeError("Failed to fetch"),
    new AgentApiError("Be back soon", { status: 503 }),
    new AgentApiError("Something went wrong in the service.", { status: 500 }),
  ])("asks nobody to sign in again because the network or the service is away, or has failed: %s", async (error) => {
    const service = new AgentApiService(
      baseUrl,
      () => "old",
      () => Promise.reject(error),
    );
    answers = [[401, ""]];
    // The very same error object has to come through, unlike the plain Error in the test above,
    // which is replaced by a request to log in again.
    await expect(service.getUserSettings()).rejects.toBe(error);
  });

  it("carries what was changed of a project, and isn't sent for nothing", async () => {
    const service = new AgentApiService(baseUrl, () => null);
    // Seven calls lead to five requests. This one has only an undefined field and the next only a
    // null, which the layout variant leaves out, so neither is sent.
    await service.updateProject("p", { name: undefined });
    await service.updateProjectLayout("p", { description: null });
    // Out of range values are clamped to 300 and 20, and NaN becomes 120. Null passes unchanged,
    // because it clears the tempo.
    for (const tempo of [500, 0, Number.NaN, null]) await service.updateProject("p", { tempo });
    await service.updateProjectLayout("p", { layout: { arrangementZoomBars: 8 }, name: "Song", key: null });
    expect(asked.map(({ body }) => body)).toEqual([
      '{"tempo":300}',
      '{"tempo":20}',
      '{"tempo":120}',
      '{"tempo":null}',
      '{"layout":{"arrangementZoomBars":8},"name":"Song"}',
    ]);
  });

  it("sends a support report with its files", async () => {
    const service = new AgentApiService(baseUrl, () => null);
    const attachments = [new File(["one"], "one.txt"), new File(["two"], "two.txt")];
    await service.submitSupportReport({ message: "help", context: { a: 1 }, attachments });
    // Parses the recorded body again with the content type it came with, since that header holds
    // the boundary between the parts.
    const form = await new Response(asked[0].body, {
      headers: { "content-type": asked[0].headers["content-type"]! },
    }).formData();
    expect([form.get("message"), form.get("context")]).toEqual(["help", '{"a":1}']);
    expect(form.getAll("attachments").map((file) => (file as File).name)).toEqual(["one.txt", "two.txt"]);
  });
});

describe("an answer", () => {
  const chat = { id: "c", userId: "u", projectId: "p", createdAt: "", updatedAt: "" };

  // In the last row only the numeric id counts as an issue; the unknown key does not. The report
  // writes the position in the list as an asterisk and contains neither the value nor that key.
  it.each([
    [204, "", "unexpected_empty", 0],
    [200, " ", "unexpected_empty", 0],
    [200, "<html>", "invalid_json", 0],
    [200, { chats: [chat, { ...chat, id: 7, "my song": 1 }] }, "invalid_shape", 1],
  ])("%i %j breaks the contract: %s", async (status, body, reason, issueCount) => {
    answers = [[status, body]];
    const service = new AgentApiService(baseUrl, () => null);
    await expect(service.listChats("p")).rejects.toMatchObject({
      name: "AgentApiContractError",
      code: "API_RESPONSE_INVALID",
      contractId: "chats.list",
      status,
      reason,
      issueCount,
    });
    // An answer that can't be read also makes the studio recommend an update to itself.
    expect(getStudioCompatibility()).toEqual({ status: "update_recommended" });
    const event = emit.mock.calls[0][0];
    expect(safeParseDiagnosticEvent(event).success).toBe(true);
    expect(event.attributes.issues).toBe(issueCount ? "invalid_type@chats.*.id" : undefined);
  });

  it("with choices that this studio doesn't know is taken and reported, however many there are", async () => {
    const key = { provider: "x", configured: true };
    answers = [[200, { keys: Array(20).fill(key) }]];
    // Entries with an unknown provider are dropped and the call still succeeds. All 20 are counted
    // in the report, but only the first 8 are listed.
    expect(await new AgentApiService(baseUrl, () => null).getProviderKeys()).toEqual({ keys: [] });
    const event = emit.mock.calls[0][0];
    expect(safeParseDiagnosticEvent(event).success).toBe(true);
    expect(event.attributes).toMatchObject({ contractId: "account.providerKeys", issueCount: 20 });
    expect(event.attributes.issues.split(";")).toEqual(Array(8).fill("unknown_enum@keys.*.provider"));
  });

  it("has no null where a track has no instrument and a project no time", async () => {
    const track = {
      id: "t",
      name: "",
      ravoscript: "",
      version: "3",
      orderIndex: 0,
      recordArmed: false,
      monitorEnabled: false,
    };
    const event = {
      eventId: "e",
      projectId: "p",
      revision: 1,
      actorId: "u",
      clientOpId: "o",
      source: "http",
      occurredAt: "",
      operations: [],
      tracks: [{ ...track, instrumentId: null }],
      clips: [],
      deletedClipIds: [],
      deletedTrackIds: [],
      project: { id: "p", name: "Song", revision: 1, updatedAt: null },
    };
    answers = [[200, { events: [event] }]];
    const [read] = await new AgentApiService(baseUrl, () => null).listProjectOperationsSince("p", 4);
    // The limit was not given, so it is missing from the query altogether.
    expect(asked[0].line).toBe("GET /agent/projects/p/ops?fromRevision=4");
    // The version arrives as the string "3" and is read as a number, while the null instrumentId
    // is gone.
    expect(read.tracks).toEqual([{ ...track, version: 3 }]);
    expect(read.project).toEqual({ id: "p", name: "Song", revision: 1 });
  });
});

// The second row finds JSON inside other text and trims its message. The rest fall back to the
// general sentence: no payload, 201 characters where 200 are allowed, a quoted project field in
// capitals, and a message that looks like JSON.
it.each([
  ["plain text", "API request failed (500)"],
  ['before {"error":"  Too many projects "} after', "Too many projects"],
  [{ error: "x".repeat(201) }, "API request failed (500)"],
  [{ error: 'unexpected "TRACKS" in body' }, "API request failed (500)"],
  [{ message: "{}" }, "API request failed (500)"],
])("shows of the refusal %j: %s", async (body, message) => {
  answers = [[500, body]];
  await expect(new AgentApiService(baseUrl, () => null).getChat("c")).rejects.toMatchObject({ message, status: 500 });
});

it("describes whatever was thrown", () => {
  // The status comes from the three digits in parentheses, the code and message from the JSON that
  // follows them.
  expect(describeApiError(new Error('Failed (404): {"code":"GONE","error":"No such chat"}'))).toMatchObject({
    status: 404,
    code: "GONE",
    message: "No such chat",
  });
  expect(describeApiError("odd")).toMatchObject({ name: undefined, status: undefined, message: "odd" });
  expect(describeApiError(undefined).message).toBe("");
});

// The scheme changes from http to ws or https to wss, and a trailing slash is not doubled. Without
// a version there is no query, and a base that is no URL just gets the path appended.
it.each([
  ["https://service.example/", "1.2 beta", "wss://service.example/agent/realtime?clientVersion=1.2+beta"],
  ["http://127.0.0.1:80", undefined, "ws://127.0.0.1:80/agent/realtime"],
  ["service", undefined, "service/agent/realtime"],
])("finds the live connection of %s", (base, version, address) => {
  expect(new AgentApiService(base, () => null, undefined, undefined, version).getRealtimeUrl()).toBe(address);
});

it("never takes back that an update is required", async () => {
  const heard = vi.fn();
  onStudioCompatibilityChanged(heard);
  const body = { error: "Too old", code: "STUDIO_UPDATE_REQUIRED", minimumVersion: "2.0.0" };
  // Neither the right body under status 400 nor a 426 with an empty body counts as a required
  // update.
  expect([handleStudioUpdateRequiredResponse(400, body), handleStudioUpdateRequiredResponse(426, {})]).toEqual([
    false,
    false,
  ]);
  recommendStudioUpdate();
  clearStudioUpdateRecommendation();
  // One call for the recommendation and one for clearing it.
  expect(heard).toHaveBeenCalledTimes(2);
  answers = [[426, body]];
  await expect(new AgentApiService(baseUrl, () => null).getChat("c")).rejects.toThrow("Too old");
  markStudioUpdateRequired("2.0.0");
  recommendStudioUpdate();
  clearStudioUpdateRecommendation();
  expect(getStudioCompatibility()).toEqual({ status: "update_required", minimumVersion: "2.0.0" });
  // Only the step to "required" was announced. Marking the same version again, recommending and
  // clearing change nothing, so the listener stays silent.
  expect(heard).toHaveBeenCalledTimes(3);
});
