/*
 * Checks the session keeper against a stubbed client and platform adapter: what it holds as its
 * state, which token it hands on and which user it makes known. Tests start a keeper, wait until
 * it has loaded, and then either report events as the client would or ask it for a session.
 * Several hold back an answer to let a sign-out or sign-in come in between. The authenticated user
 * is read through module functions, not from the keeper.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { AuthClient, AuthClientSession, SessionAnswer } from "./authClient.ts";
import { getAuthenticatedUserId, onAuthenticatedUserChanged, requireAuthenticatedUserId } from "./authenticatedUser.ts";
import { createSessionKeeper } from "./sessionKeeper.ts";

const session = (name: string): AuthClientSession => ({
  access_token: `access ${name}`,
  refresh_token: "refresh",
  user: { id: name },
});
/**
 * Has a refresh token but no access token, so it can't be used before it is renewed.
 */
const EXPIRED: AuthClientSession = { refresh_token: "refresh", user: { id: "one" } };
const answer = (data: AuthClientSession | null): SessionAnswer => ({ data, error: null });
const failure = (message: string): SessionAnswer => ({ data: null, error: new Error(message) });

/**
 * Holds a single listener, which is enough for one keeper. Unsubscribing puts an empty function
 * back, so a later report reaches nobody.
 */
function createClient(current: AuthClientSession | null) {
  let listener: Parameters<AuthClient["onSessionChange"]>[0] = () => {};
  return {
    currentSession: vi.fn(async () => answer(current)),
    refreshSession: vi.fn(async () => answer(session("renewed"))),
    signOut: vi.fn(async (): Promise<{ error: Error | null }> => ({ error: null })),
    verifyCode: vi.fn(),
    installSession: vi.fn(),
    onSessionChange(next: typeof listener) {
      listener = next;
      return () => {
        listener = () => {};
      };
    },
    report: (event: Parameters<typeof listener>[0], next: AuthClientSession | null) => listener(event, next),
  };
}

const adapter = { getAuthToken: vi.fn(async () => "stored"), setAuthToken: vi.fn(async (_: string | null) => {}) };

async function start(client: ReturnType<typeof createClient> | null) {
  const keeper = createSessionKeeper();
  const stop = keeper.start(adapter, client);
  expect(keeper.state.getState().isLoading).toBe(true);
  await vi.waitFor(() => expect(keeper.state.getState().isLoading).toBe(false));
  // Forgets the token handed over during the start, so that the tests count just what comes after
  // it.
  adapter.setAuthToken.mockClear();
  return { ...keeper, stop };
}

beforeEach(() => {
  // Fakes the clock alone: tests can step through the pause after a failure while promises and
  // timeouts run as usual.
  vi.useFakeTimers({ toFake: ["Date"] });
  vi.spyOn(console, "error").mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.clearAllMocks();
});

it("follows the client's session, and hands its token to the main process", async () => {
  const client = createClient(session("one"));
  const { state, stop } = await start(client);
  // The refresh token is left out of the state.
  expect(state.getState().session).toEqual({ access_token: "access one", user: { id: "one" } });
  expect(requireAuthenticatedUserId()).toBe("one");

  const users = vi.fn();
  onAuthenticatedUserChanged(users);
  client.report("refreshed", session("two"));
  // A session without an access token counts as none. The second sign-out then changes nothing, so
  // null is handed over once and the listeners hear it once.
  client.report("signed-out", EXPIRED);
  client.report("signed-out", null);
  expect(adapter.setAuthToken.mock.calls).toEqual([["access two"], [null]]);
  expect(users.mock.calls).toEqual([["two"], [null]]);
  expect(requireAuthenticatedUserId).toThrow("Sign in is required before creating a local project.");
  stop();
  // After the stop this sign-in must not be heard.
  client.report("signed-in", session("three"));
  expect(state.getState().session).toBeNull();
});

it("takes the stored token where there is no client, and leaves it when it can't be read", async () => {
  // Without a client the session is the bare token, with no user known.
  expect((await start(null)).state.getState().session).toEqual({ access_token: "stored" });
  adapter.getAuthToken.mockRejectedValueOnce(new Error("locked"));
  expect((await start(null)).state.getState().session).toBeNull();
  expect(adapter.setAuthToken).not.toHaveBeenCalled();
});

it("signs out locally when the session can't be read", async () => {
  const client = createClient(null);
  client.currentSession.mockResolvedValueOnce(failure("broken"));
  expect((await start(client)).state.getState().session).toBeNull();
});

it("answers all who ask meanwhile with one run", async () => {
  const client = createClient(session("one"));
  const { ensureSession } = await start(client);
  // The second caller joins the run that the first began, so its forceRefresh has no effect. The
  // next call stands alone and does renew.
  const answers = await Promise.all([ensureSession(), ensureSession({ forceRefresh: true })]);
  expect(answers[0]).toBe(answers[1]);
  // Once at the start and once for the shared run.
  expect(client.currentSession).toHaveBeenCalledTimes(2);
  expect(client.refreshSession).not.toHaveBeenCalled();
  expect((await ensureSession({ forceRefresh: true }))?.access_token).toBe("access renewed");
});

it.each([new Error("Network request failed"), new DOMException("signal timed out", "TimeoutError")])(
  "leaves the service alone for ten seconds after a failure that may pass, and no longer: %s",
  async (error) => {
    const client = createClient(EXPIRED);
    const { ensureSession } = await start(client);
    client.refreshSession.mockResolvedValue({ data: null, error });
    const ask = () => ensureSession({ forceRefresh: true });
    await expect(ask()).rejects.toThrow(error.message);
    // Five seconds after the failure the same error comes back without a new request.
    vi.advanceTimersByTime(5000);
    await expect(ask()).rejects.toThrow(error.message);
    // A usable session is handed out even during the pause and in spite of forceRefresh.
    client.currentSession.mockResolvedValueOnce(answer(session("one")));
    expect((await ask())?.access_token).toBe("access one");
    // This one has an access token that ended a second ago, so it is no way round the pause.
    client.currentSession.mockResolvedValueOnce(answer({ ...session("one"), expires_at: Date.now() / 1000 - 1 }));
    await expect(ask()).rejects.toThrow(error.message);
    // Just the first ask reached the service; the start and the three asks after it did not.
    expect(client.refreshSession).toHaveBeenCalledTimes(1);
    // 5,000 and 6,000 make eleven seconds since the failure, so the ten are over and the service
    // is asked again.
    vi.advanceTimersByTime(6000);
    client.refreshSession.mockResolvedValue(answer(session("renewed")));
    expect((await ask())?.access_token).toBe("access renewed");
  },
);

it("signs out when the session is gone for good", async () => {
  const client = createClient(session("one"));
  const { ensureSession, state } = await start(client);
  // The message also says "network", like a failure that may pass, and is in capitals. The invalid
  // token must win over the first, and the case must not matter.
  client.refreshSession.mockResolvedValueOnce(failure("INVALID REFRESH TOKEN: network"));
  await expect(ensureSession({ forceRefresh: true })).rejects.toThrow("INVALID");
  expect([state.getState().session, getAuthenticatedUserId()]).toEqual([null, null]);
  expect(adapter.setAuthToken.mock.calls).toEqual([[null]]);
});

it("signs out also when the service can't be told, and whatever is answered later", async () => {
  const client = createClient(session("one"));
  const { ensureSession, logout, state } = await start(client);
  const slow = Promise.withResolvers<SessionAnswer>();
  client.refreshSession.mockReturnValueOnce(slow.promise);
  const late = ensureSession({ forceRefresh: true });
  // The caller learns that the service wasn't told, but the user is signed out here all the same.
  client.signOut.mockResolvedValueOnce({ error: new Error("offline") });
  await expect(logout()).rejects.toThrow("offline");
  // The renewal that began before the sign-out now brings a good session. It must be dropped, or
  // the user would be signed in again, so the waiting caller gets null.
  slow.resolve(answer(session("one")));
  expect(await late).toBeNull();
  expect([state.getState().session, getAuthenticatedUserId()]).toEqual([null, null]);
});

it("leaves alone who signs in while the service is still being told of the last user", async () => {
  const client = createClient(session("one"));
  const { logout, state } = await start(client);
  const slow = Promise.withResolvers<{ error: null }>();
  client.signOut.mockReturnValueOnce(slow.promise);
  const loggedOut = logout();
  // The state is cleared before the service has answered, which leaves room for another user to
  // sign in meanwhile.
  expect(state.getState().session).toBeNull();
  client.report("signed-in", session("two"));
  slow.resolve({ error: null });
  await loggedOut;
  expect(state.getState().session?.access_token).toBe("access two");
  // The null comes from the start of the sign-out. A second one after the service's answer would
  // take the new user's token away.
  expect(adapter.setAuthToken.mock.calls).toEqual([[null], ["access two"]]);
});
