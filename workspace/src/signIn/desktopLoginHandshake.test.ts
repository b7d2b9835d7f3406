/*
 * Runs the handshake against a pretended site under fake timers, so that minutes of polling pass
 * at once. The stubbed fetch notes each request as a short line in requests and lets answer decide
 * the reply: a new handshake h1, h2 and so on for a POST, otherwise the shared status. A test
 * steers the sign-in by changing status, by queueing single answers or by moving the clock. The
 * hooks set all this up anew for each test.
 */
import { followService } from "@corvane/page/api";
import type { AuthClient, AuthClientSession } from "@corvane/page/session";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createDesktopLoginHandshake } from "./desktopLoginHandshake.ts";

const SESSION: AuthClientSession = { access_token: "access", refresh_token: "refresh", user: { id: "u1" } };
/**
 * With shouldRetry true the same status would count as expired.
 */
const PENDING = { status: "pending", shouldRetry: false };
const CONFIRMED = { status: "confirmed", userEmail: "mara@example.org", otpCode: "123" };

const authClient = {
  verifyCode: vi.fn<AuthClient["verifyCode"]>(),
  installSession: vi.fn<AuthClient["installSession"]>(),
};
/** Answers one request: by default a new handshake for a POST, and for the others what `status` says. */
const answer = vi.fn<(request: string, url: URL) => unknown>();
let status: unknown;
let begun: number;
let requests: string[];

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  authClient.verifyCode.mockReset().mockResolvedValue({ data: SESSION, error: null });
  authClient.installSession.mockReset().mockResolvedValue({ data: SESSION, error: null });
  [status, begun, requests] = [PENDING, 0, []];
  answer.mockReset().mockImplementation((request, url) => {
    if (!request.startsWith("POST")) return status;
    begun += 1;
    return { handshakeId: `h${begun}`, handshakeSecret: "s", confirmUrl: `${url.origin}/confirm`, expiresAt: "soon" };
  });
  // A line holds the method, the last part of the path and the query, as in "GET h1?secret=s". A
  // number from answer becomes a reply with that HTTP status, anything else a successful JSON
  // reply, and an error thrown there makes the fetch itself fail.
  vi.stubGlobal("fetch", async (url: URL, { method = "GET" } = {}) => {
    const request = `${method} ${url.pathname.split("/").at(-1)}${url.search}`;
    requests.push(request);
    const body = await answer(request, url);
    return typeof body === "number" ? new Response("{}", { status: body }) : Response.json(body);
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

function createLogin(sites = ["https://site.example/some/path/"]) {
  const openExternal = vi.fn();
  const login = createDesktopLoginHandshake(() => ({ authClient: authClient as never, sites, openExternal }));
  const phase = () => login.state.getState().phase;
  return { ...login, openExternal, phase };
}

/**
 * Moves the clock by nothing but lets waiting promise callbacks run, so that an answer already
 * given takes effect.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);
const STATUS = "GET h1?secret=s";

test("asks at once, then every three seconds, and with the claim that the browser sends back", async () => {
  const login = createLogin();
  await login.startHandshake();
  expect(login.openExternal).toHaveBeenCalledExactlyOnceWith("https://site.example/confirm");
  // startHandshake resolves only after its first question, so both requests are there before the
  // clock has moved.
  expect(requests).toEqual(["POST handshake", STATUS]);
  // The first two links are ignored: one is no address, the other names another handshake. The
  // third asks at once with its claim. The fourth finds that question still open and sends
  // nothing, and having no claim it leaves the earlier one in place. The plus is read as a space
  // and written as a plus again.
  login.takeDeepLink("nonsense");
  login.takeDeepLink("zuruvoravevuru://auth?handshake=h0&claim=old");
  login.takeDeepLink("zuruvoravevuru://auth?handshake=h1&claim=c+1");
  login.takeDeepLink("zuruvoravevuru://auth?handshake=h1");
  await vi.advanceTimersByTimeAsync(3000);
  expect(requests.slice(2)).toEqual([`${STATUS}&claim=c+1`, `${STATUS}&claim=c+1`]);
  status = CONFIRMED;
  await vi.advanceTimersByTimeAsync(3000);
  expect(authClient.verifyCode).toHaveBeenCalledWith({ kind: "magiclink", token: "123", email: "mara@example.org" });
  expect(authClient.installSession).toHaveBeenCalledExactlyOnceWith(SESSION);
  expect(login.state.getState()).toMatchObject({ phase: "success", userEmail: "mara@example.org", error: null });
  await vi.advanceTimersByTimeAsync(9000);
  // Nine seconds would have room for three more questions. Only the one that brought the
  // confirmation and the final DELETE are there, so success has stopped the timer.
  expect(requests.slice(4)).toEqual([`${STATUS}&claim=c+1`, "DELETE h1?secret=s"]);
});

// A number stands for an HTTP status, and the last answer has no status field, so it doesn't fit
// the schema.
test.each([
  ["This login request expired. Please try again.", { status: "expired" }],
  ["This login request expired. Please try again.", { status: "pending", shouldRetry: true }],
  ["Confirmation payload is missing required fields. Please try again.", { ...CONFIRMED, otpCode: "" }],
  ["Handshake status request failed (503)", 503],
  ["Failed to check login status.", { state: "?" }],
])("says %j", async (message, given) => {
  status = given;
  const login = createLogin();
  await login.startHandshake();
  expect(login.state.getState()).toMatchObject({ phase: "error", error: message, handshakeId: "h1" });
  await vi.advanceTimersByTimeAsync(9000);
  // The POST and a single question: the failure has cleared the timer.
  expect(requests).toHaveLength(2);
});

test("gives up after five minutes or a hundred questions", async () => {
  const login = createLogin();
  await login.startHandshake();
  await vi.advanceTimersByTimeAsync(300_000);
  // Questions go out at 0, 3, and so on up to 297 seconds, a hundred in all, and the POST makes
  // 101 requests. At 300 seconds the time limit isn't yet exceeded, since it must be more than
  // 300,000 ms, so the count ends it.
  expect([login.phase(), requests.length]).toEqual(["error", 101]);
  expect(login.state.getState().error).toBe("Maximum polling attempts reached. Please try again.");

  const slow = createLogin();
  await slow.startHandshake();
  // Only the date jumps, not the timers, so the limit is passed after a single question.
  vi.setSystemTime(Date.now() + 300_001);
  await vi.advanceTimersByTimeAsync(3000);
  expect(slow.state.getState().error).toBe("Login request timed out. Please try again.");

  // The first queued answer is the usual one, for the POST; the second, for the question, never
  // comes. Later ticks skip asking but still check the time, and the one at 303 seconds gives up.
  answer.mockImplementationOnce(answer.getMockImplementation()!).mockReturnValueOnce(new Promise(() => {}));
  const unanswered = createLogin();
  void unanswered.startHandshake();
  await vi.advanceTimersByTimeAsync(303_000);
  expect(unanswered.state.getState().error).toBe("Login request timed out. Please try again.");
});

test("tries the next site when one doesn't begin, and says why the last one didn't", async () => {
  const hosts: string[] = [];
  answer.mockImplementation((_, { hostname }) => {
    hosts.push(hostname);
    if (hostname === "one.example") throw new TypeError("Failed to fetch");
    return hostname === "two.example" ? 500 : { handshakeId: "h1" };
  });
  const errors = [];
  // The blank address is dropped before anything is asked. After that come a site that can't be
  // reached, one that fails over to a second answering 500, and one whose answer lacks the secret.
  for (const sites of [
    [""],
    ["http://one.example"],
    ["http://one.example", "http://two.example/"],
    ["http://x.example"],
  ]) {
    const login = createLogin(sites);
    await login.startHandshake();
    errors.push(login.state.getState().error);
  }
  expect(errors).toEqual([
    "Desktop login is unavailable in this environment.",
    "The sign-in can't be reached. Check your connection, then start over.",
    "Failed to start desktop login (500)",
    "Failed to start desktop login handshake.",
  ]);
  expect(hosts).toEqual(["one.example", "one.example", "two.example", "x.example"]);
});

test("asks nobody who has taken the port of a service that is started again", async () => {
  const onServiceStanding = (tell: (isRunning: boolean) => void) => {
    tell(false);
    return () => tell(true);
  };
  // The service's standing isn't handed to the login but kept by the api module, so it is undone
  // when the test ends.
  onTestFinished(followService({ onServiceStanding }));
  const login = createLogin();
  await login.startHandshake();
  expect([login.phase(), requests]).toEqual(["error", []]);
});

test("an answer that comes late changes nothing", async () => {
  const login = createLogin();
  const late = Promise.withResolvers<unknown>();
  answer.mockImplementationOnce(answer.getMockImplementation()!).mockReturnValueOnce(late.promise);
  void login.startHandshake();
  await settle();
  await login.cancelHandshake();
  late.resolve(CONFIRMED);
  await settle();
  expect([login.phase(), authClient.verifyCode.mock.calls.length]).toEqual(["cancelled", 0]);

  // "Start over" while the old handshake is still being asked for, or while its code is being verified.
  const expired = Promise.withResolvers<unknown>();
  // This start is h2 and its question stays open. The start after the reset is h3, so the late
  // "expired" belongs to a run that is no longer current and must not end the new one.
  answer.mockImplementationOnce(answer.getMockImplementation()!).mockReturnValueOnce(expired.promise);
  void login.startHandshake();
  await settle();
  login.reset();
  void login.startHandshake();
  await settle();
  expect(requests.at(-1)).toBe("GET h3?secret=s");
  expired.resolve({ status: "expired" });
  await settle();
  expect(login.phase()).toBe("waiting");

  const verified = Promise.withResolvers<{ data: AuthClientSession; error: null }>();
  authClient.verifyCode.mockReturnValueOnce(verified.promise);
  status = CONFIRMED;
  await vi.advanceTimersByTimeAsync(3000);
  expect(login.phase()).toBe("verifying");
  await login.cancelHandshake();
  verified.resolve({ data: SESSION, error: null });
  await settle();
  expect([login.phase(), authClient.installSession.mock.calls.length]).toEqual(["cancelled", 0]);
});

test("tells the site also when the screen has gone with the new session", async () => {
  const login = createLogin();
  status = CONFIRMED;
  // The screen goes away while the session is being installed. The run is then no longer current,
  // yet the DELETE must still go out.
  authClient.installSession.mockImplementationOnce(async () => {
    login.dispose();
    return { data: SESSION, error: null };
  });
  await login.startHandshake();
  expect(requests.at(-1)).toBe("DELETE h1?secret=s");
});
