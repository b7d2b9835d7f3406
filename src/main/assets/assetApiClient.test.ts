/*
 * Checks the client against a small local HTTP server, so that paths, headers, bodies and broken
 * connections are real ones. The server notes each request and gives the one answer that the test
 * has chosen. Further tests cover the delays between attempts, the listeners for sign-ins, and how
 * the studio's own client picks its address and takes over a stored token.
 */
import { createServer, type IncomingMessage, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { AssetApiClient, AssetApiError } from "./assetApiClient.ts";
import { type AssetApiSetup, createAssetApiClient } from "./defaultAssetApiClient.ts";
import { computeTransferRetryDelayMs, isUnansweredRequest } from "./transferRetries.ts";

interface Answer {
  readonly status?: number;
  readonly body?: string;
  /** Ends the connection in the middle of the body. */
  readonly breaksOff?: boolean;
}

/** A service that notes what it is asked, and always answers the same. */
async function startService({ status = 200, body = "{}", breaksOff = false }: Answer = {}) {
  const requests: object[] = [];
  const server: Server = createServer(async (request, response) => {
    requests.push({
      method: request.method,
      path: request.url,
      type: request.headers["content-type"],
      authorization: request.headers.authorization,
      body: await readBody(request),
    });
    // The header promises 1000 bytes, and the connection ends after fewer, so the client gets a
    // good status but fails while reading the body.
    response.writeHead(status, breaksOff ? { "Content-Length": 1000 } : {});
    // The socket is destroyed only once the piece has been written, or the client might not even
    // see the headers.
    if (breaksOff) response.write(body, () => request.socket.destroy());
    else response.end(body);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  // `fetch` keeps connections open for later use, and closing alone would wait for them.
  const stop = () => new Promise((resolve) => server.close(resolve).closeAllConnections());
  // A test may have stopped the server itself. Closing it again only hands an error to `resolve`,
  // so the promise still settles.
  onTestFinished(() => void stop());
  const apiBaseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { client: new AssetApiClient({ apiBaseUrl, authToken: "token" }), requests, stop };
}

async function readBody(request: IncomingMessage): Promise<string> {
  const chunks = await request.toArray();
  return Buffer.concat(chunks).toString();
}

const content = { contentHash: "a".repeat(64), byteLength: 8 };

it("asks each question at its own address, with the token", async () => {
  const { client, requests } = await startService({ body: '{"state":"available","objectKey":"key"}' });
  const reservation = await client.reserveProjectAsset("my song", "a/b", { ...content, mediaType: undefined } as never);
  expect(reservation).toEqual({ state: "available", objectKey: "key" });
  await client.finalizeProjectAsset("p", "a", { ...content, objectKey: "key" });
  await client.authorizeProjectAssetDownload("p", "a");
  await client.scheduleProjectAssetGc("p");
  await client.collectProjectAssetGc("p");
  const common = { method: "POST", type: "application/json", authorization: "Bearer token" };
  // Bodies are compared as text, so the order of the keys counts. The undefined `mediaType` is
  // missing from the first one because JSON leaves such fields out.
  expect(requests).toEqual(
    [
      ["/agent/projects/my%20song/assets/a%2Fb/reservation", content],
      ["/agent/projects/p/assets/a/finalization", { ...content, objectKey: "key" }],
      ["/agent/projects/p/assets/a/download-authorization", {}],
      ["/agent/projects/p/assets/gc/schedule", {}],
      ["/agent/projects/p/assets/gc/collect", {}],
    ].map(([path, body]) => ({ ...common, path, body: JSON.stringify(body) })),
  );
});

it("asks nothing while nobody is signed in", async () => {
  const { client, requests } = await startService();
  client.setAuthToken(null);
  await expect(client.authorizeProjectAssetDownload("p", "a")).rejects.toThrow("auth_required");
  // The refusal has to come before anything is sent, not from the service.
  expect(requests).toEqual([]);
});

it.each([
  [404, "", "Request failed: 404"],
  [409, "It is there already", "It is there already"],
])("passes a refusal on with its status %i", async (status, body, message) => {
  const { client } = await startService({ status, body });
  const refusal = client.scheduleProjectAssetGc("p");
  await expect(refusal).rejects.toThrow(new AssetApiError(message, status));
  await expect(refusal).rejects.toMatchObject({ status });
  expect(isUnansweredRequest(await refusal.catch((error) => error))).toBe(false);
});

it("tells a request that got no answer from one that was answered badly", async () => {
  const ask = async (answer: Answer, isRunning = true) => {
    const { client, stop } = await startService(answer);
    // The port is closed by now, so the connection itself is refused.
    if (!isRunning) await stop();
    return isUnansweredRequest(await client.scheduleProjectAssetGc("p").catch((error) => error));
  };
  expect(await ask({}, false)).toBe(true);
  expect(await ask({ body: "{", breaksOff: true })).toBe(true);
  expect(await ask({ body: "<html>" })).toBe(false);
  // `fetch` reports a failed connection as a TypeError as well, so the type alone mustn't decide.
  expect(isUnansweredRequest(new TypeError("undefined is not a function"))).toBe(false);
});

it("waits longer after each failure, but never longer than half a minute", () => {
  // The first two delays are equal, then each doubles: 16000 for 5. For 6 it would be 32000, which
  // is held at 30000, and so is the delay for 99.
  expect([0, 1, 2, 3, 4, 5, 6, 7, 99].map(computeTransferRetryDelayMs)).toEqual([
    1000, 1000, 2000, 4000, 8000, 16000, 30000, 30000, 30000,
  ]);
});

it("tells whoever listens of a sign-in, and keeps it when only the address changes", () => {
  const client = new AssetApiClient({ apiBaseUrl: "http://a" });
  const heard: (string | null)[] = [];
  const stop = client.onAuthTokenChanged(() => heard.push(client.getAuthToken()));
  client.setAuthToken("token");
  client.configure({ apiBaseUrl: "http://b" });
  expect([client.getApiBaseUrl(), client.getAuthToken()]).toEqual(["http://b", "token"]);
  client.configure({ apiBaseUrl: "http://b", authToken: null });
  expect(client.getAuthToken()).toBeNull();
  stop();
  client.setAuthToken("other");
  // Three changes aren't heard of: neither call of `configure` tells the listeners, and "other"
  // comes after listening has stopped.
  expect(heard).toEqual(["token"]);
});

describe("the client that the studio starts with", () => {
  const create = (options: Partial<AssetApiSetup> = {}) =>
    createAssetApiClient({ isPackaged: false, environment: {}, readStoredToken: async () => null, ...options });

  it("can be led elsewhere by a variable only while the studio is being developed", () => {
    const environment = { RAVO_API_BASE_URL: "http://second" };
    const both = { ...environment, AGENT_API_BASE_URL: "http://first" };
    // When both variables are set, AGENT_API_BASE_URL wins; the other counts only without it.
    expect(create({ environment: both }).getApiBaseUrl()).toBe("http://first");
    expect(create({ environment }).getApiBaseUrl()).toBe("http://second");
    expect(create().getApiBaseUrl()).toMatch(/^http:\/\/127\.0\.0\.1:/);
    // The variables are the same as in the first case, so only `isPackaged` can make the
    // difference.
    expect(create({ environment: both, isPackaged: true }).getApiBaseUrl()).toBe("");
  });

  it("takes over the last sign-in, unless the page has been faster", async () => {
    const readStoredToken = async () => "stored";
    const [client, signedOut, signedIn] = [1, 2, 3].map(() => create({ readStoredToken }));
    const listener = vi.fn();
    client!.onAuthTokenChanged(listener);
    // Signing out sets the token to the null that it had anyway. The client must still notice it,
    // or the stored token would sign the user in again.
    signedOut!.setAuthToken(null);
    signedIn!.setAuthToken("new");
    // Reading the stored token ends in a later microtask; one turn of the event loop lets that
    // happen first.
    await new Promise(setImmediate);
    expect([client, signedOut, signedIn].map((each) => each!.getAuthToken())).toEqual(["stored", null, "new"]);
    // Taking over the stored token has to tell the listeners, just as a sign-in from the page
    // does.
    expect(listener).toHaveBeenCalledOnce();
  });

  it("is signed out when the stored sign-in can't be read", async () => {
    const warn = vi.spyOn(console, "warn").mockReturnValue();
    const client = create({ readStoredToken: () => Promise.reject(new Error("no keyring")) });
    // The failure is dealt with in the background, so the test waits a turn before it looks.
    await new Promise(setImmediate);
    expect(client.getAuthToken()).toBeNull();
    expect(warn).toHaveBeenCalledOnce();
    warn.mockRestore();
  });
});
