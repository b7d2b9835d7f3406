/*
 * Runs the sign-in client against a small HTTP server on this machine and a map that plays the
 * protected storage. The server numbers its answers, so a token such as "access 2" tells which
 * request it came from. Tests steer the server through the shared refusal and offline variables,
 * and read what was asked from the request list; all of these are set anew before each test.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { connectAuthClient } from "./connectAuthClient.ts";
import { type AuthClientOptions, createAuthClient } from "./createAuthClient.ts";

const USER = { id: "u1", email: "me@example.com" };
/**
 * The end is an hour ahead, in seconds as the client expects, not in milliseconds.
 */
const sessionNumber = (count: number) => ({
  access_token: `access ${count}`,
  refresh_token: `refresh ${count}`,
  expires_at: Date.now() / 1000 + 3600,
  user: USER,
});

let backend: Server;
let backendUrl: string;
let requests: string[];
/** What the backend answers next, or the next session. */
let refusal: { status: number; body: string } | null;
let isOffline: boolean;
let stored: Map<string, string | null>;

beforeEach(async () => {
  [requests, refusal, isOffline, stored] = [[], null, false, new Map()];
  let count = 0;
  backend = createServer(async (request, response) => {
    // Dropping the socket makes the fetch fail as without a network. The request is neither noted
    // nor counted, so the numbering goes on as if it had not been sent.
    if (isOffline) return request.socket.destroy();
    requests.push(`${request.url} ${request.headers["x-ravo-backend-key"]} ${await text(request)}`);
    count += 1;
    // The count has gone up for a refusal too: after one refused request the next session is
    // number 2.
    response.writeHead(refusal?.status ?? 200).end(refusal?.body ?? JSON.stringify(sessionNumber(count)));
  });
  // Port 0 lets the system pick a free one. The address below ends in a slash, which the client
  // must strip, or the noted path would begin with two.
  await new Promise<void>((resolve) => backend.listen(0, "127.0.0.1", resolve));
  backendUrl = `http://127.0.0.1:${(backend.address() as AddressInfo).port}/`;
});
afterEach(() => {
  vi.useRealTimers();
  // Connections that fetch keeps open would otherwise hold the server up after close.
  backend.closeAllConnections();
  backend.close();
});

/**
 * The options are spread over the defaults one level deep: a test that passes secrets replaces the
 * whole storage, not single methods.
 */
function connect(options: Partial<AuthClientOptions> = {}) {
  return createAuthClient({
    backendUrl,
    backendAnonKey: "key",
    secrets: {
      getAuthToken: async () => stored.get("access"),
      getRefreshToken: async () => stored.get("refresh"),
      setRefreshToken: async (token) => {
        stored.set("refresh", token);
        return { success: true };
      },
    },
    onNotKept: () => {},
    ...options,
  });
}

it("signs in with a one-time code, is still signed in after a restart without network, and signs out", async () => {
  const first = connect();
  expect(await first.currentSession()).toEqual({ data: null, error: null });
  const { data } = await first.verifyCode({ kind: "magiclink", token: "123", email: "me@example.com" });
  expect(requests).toEqual(['/auth/verify key {"kind":"magiclink","token":"123","email":"me@example.com"}']);
  // Checking the code merely fetches a session; nobody is signed in until it is installed.
  expect((await first.currentSession()).data).toBeNull();
  await first.installSession(data!);
  expect(JSON.parse(stored.get("refresh")!)).toEqual({
    refresh_token: "refresh 1",
    user: USER,
    expires_at: data!.expires_at,
  });

  // The client stores just the refresh token, the user and the end, so the test puts the access
  // token in its place itself.
  stored.set("access", "access 1");
  isOffline = true;
  const next = connect();
  expect((await next.currentSession()).data).toEqual({
    access_token: "access 1",
    refresh_token: "refresh 1",
    user: USER,
    expires_at: data!.expires_at,
  });
  // Being offline is no reason to end the session: the kept one still serves, and the renewal
  // below succeeds with the same refresh token.
  expect((await next.refreshSession()).error).toBeInstanceOf(TypeError);
  isOffline = false;
  const heard = vi.fn();
  next.onSessionChange(heard);
  expect((await next.refreshSession()).data?.access_token).toBe("access 2");
  expect(heard).toHaveBeenCalledWith("refreshed", expect.objectContaining({ access_token: "access 2" }));

  expect(await next.signOut({ scope: "local" })).toEqual({ error: null });
  expect(requests.at(-1)).toBe('/auth/sign-out key {"scope":"local"}');
  expect(heard).toHaveBeenLastCalledWith("signed-out", null);
  expect(stored.get("refresh")).toBeNull();
});

it("uses each refresh token once, and lets nobody back in who has signed out meanwhile", async () => {
  const client = connect();
  await client.installSession(sessionNumber(0));
  // Both calls share one running renewal, so one request is made and both get session 1. Two
  // requests would have used "refresh 0" twice and brought session 2 as well.
  const answers = await Promise.all([client.refreshSession(), client.refreshSession()]);
  expect(answers.map(({ data }) => data?.access_token)).toEqual(["access 1", "access 1"]);
  // The renewal starts with the old session and the sign-out clears it before the answer arrives.
  // The client sees that the session is no longer the one it began with and drops the new one.
  const late = client.refreshSession();
  const signedOut = client.signOut({ scope: "local" });
  expect(await late).toEqual({ data: null, error: null });
  await signedOut;
  expect((await client.currentSession()).data).toBeNull();
});

it("ends a session that can't be renewed, says so, and keeps one that only can't be renewed now", async () => {
  const onEnded = vi.fn();
  const client = connect({ onEnded });
  await client.installSession(sessionNumber(0));
  // This body holds no error message to show, so the client names the status instead. A 500
  // doesn't say that the token is invalid, so the session stays.
  refusal = { status: 500, body: "out of order" };
  expect((await client.refreshSession()).error?.message).toBe("The sign-in service refused the request (500).");
  expect((await client.currentSession()).data?.access_token).toBe("access 0");
  expect(onEnded).not.toHaveBeenCalled();
  // The storage still holds the same "refresh 0", so there is no other token to try and the
  // session ends.
  refusal = { status: 400, body: '{"error":"Invalid Refresh Token: Already Used"}' };
  expect((await client.refreshSession()).error?.message).toBe("Invalid Refresh Token: Already Used");
  expect(await client.currentSession()).toEqual({ data: null, error: null });
  expect(onEnded).toHaveBeenCalledOnce();
});

it("goes on with another session where the studio's own service has one for its user", async () => {
  const onEnded = vi.fn();
  const client = connect({ onEnded });
  await client.installSession(sessionNumber(0));
  // Stands for another session put into storage behind the client's back, with a refresh token
  // that differs from the installed one.
  stored.set("refresh", JSON.stringify(sessionNumber(7)));
  const refusals = [{ status: 400, body: '{"error":"Invalid Refresh Token: Already Used"}' }, null];
  // Prepended, so that it sets the refusal before the server's own handler reads it: the first
  // request is refused, and the second, with "refresh 7", gets session 2.
  backend.prependListener("request", () => {
    refusal = refusals.shift() ?? null;
  });
  expect((await client.refreshSession()).data?.access_token).toBe("access 2");
  expect(requests.at(-1)).toContain("refresh 7");
  expect(onEnded).not.toHaveBeenCalled();
});

it("renews a session by itself before it ends", async () => {
  // AbortSignal and the clock stay real, and so does the network traffic; just the renewal timer
  // is moved by hand.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const client = connect();
  await client.installSession(sessionNumber(0));
  const renewed = new Promise((resolve) => client.onSessionChange((_, session) => resolve(session?.access_token)));
  // The session lasts 3,600 seconds and is renewed 60 before its end, so at about 3,540. Nothing
  // may be asked at 3,539, and the renewal must have begun at 3,541.
  await vi.advanceTimersByTimeAsync(3_539_000);
  expect(requests).toEqual([]);
  await vi.advanceTimersByTimeAsync(2_000);
  expect(await renewed).toBe("access 1");
  await client.signOut({ scope: "local" });
});

it("says that the next start will sign the user in again where a sign-out can't be stored", async () => {
  const onNotForgotten = vi.fn();
  const secrets = {
    getAuthToken: async () => null,
    getRefreshToken: async () => null,
    // Storing a token works and clearing it fails, so the loss shows at the sign-out and not
    // before.
    setRefreshToken: async (token: string | null) => ({ success: token !== null }),
  };
  const client = connect({ secrets, onNotForgotten });
  await client.installSession(sessionNumber(0));
  expect(onNotForgotten).not.toHaveBeenCalled();
  await client.signOut({ scope: "local" });
  expect(onNotForgotten).toHaveBeenCalledOnce();
});

it("says once that the sign-in can't be kept, and works until the studio ends", async () => {
  const [onNotKept, onNotForgotten] = [vi.fn(), vi.fn()];
  const noStorage = async () => Promise.reject(new Error("no keyring"));
  const client = connect({
    secrets: {
      getAuthToken: noStorage,
      getRefreshToken: noStorage,
      setRefreshToken: async () => ({ success: false, error: "no keyring" }),
    },
    onNotKept,
    onNotForgotten,
  });
  // Storage already failed when the client tried to restore a session, and fails again here and at
  // the renewal. The reason is still told once, and the session lives on in memory.
  await client.installSession(sessionNumber(0));
  expect((await client.refreshSession()).data?.access_token).toBe("access 1");
  expect(onNotKept.mock.calls).toEqual([["no keyring"]]);
  await client.signOut({ scope: "local" });
  // Nothing was ever kept, so there is nothing left that could sign the user in again.
  expect(onNotForgotten).not.toHaveBeenCalled();
});

it("tells a full disk from a computer without protected storage", async () => {
  const notices: string[] = [];
  onTestFinished(() => void vi.unstubAllGlobals());
  for (const reason of ["ENOSPC: no space left on device, write", "no keyring"]) {
    const refuse = () => Promise.reject(new Error(reason));
    vi.stubGlobal("corvaneDesktop", { getAuthToken: refuse, getRefreshToken: refuse });
    const notify = (_: string, text: string) => notices.push(text);
    const client = await connectAuthClient({ notify }, { backendUrl, backendAnonKey: "key" });
    // Waits for the restore to finish, and with it for the notice. Each round has a client of its
    // own, so the second reason is told too.
    await client!.currentSession();
  }
  expect(notices).toEqual([
    expect.stringMatching(/^Your disk is full/),
    expect.stringContaining("no protected storage"),
  ]);
});
