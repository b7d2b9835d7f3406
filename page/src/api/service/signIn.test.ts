/*
 * Runs a real service process and signs in to it in two ways: with the owner key from its data
 * folder, through `signInStudio`, and with a handshake. A handshake is opened by a post and
 * confirmed with a key or password at the path of its `confirmUrl`; its status then yields a code
 * that the auth client trades for a session. The tests share that one process and its data folder,
 * so accounts and handshakes of one test are still there for the next.
 */
import { randomUUID } from "node:crypto";
import { statSync } from "node:fs";
import { request } from "node:http";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type ServiceProgram, signInStudio, startServiceProgram, stopServiceProgram } from "./testing/index.ts";

const STUDIO = "http://app.corvaneapp.localhost:4711";
const HANDSHAKE = "/api/desktop-login/handshake";

let service: ServiceProgram;
beforeAll(async () => {
  // The tests that confirm with "open sesame" depend on this password.
  service = await startServiceProgram({ environment: { RAVO_SERVICE_PASSWORD: "open sesame" } });
});
afterAll(() => stopServiceProgram(service));

const post = (route: string, body: object, headers: Record<string, string> = {}) =>
  fetch(service.url + route, { method: "POST", body: JSON.stringify(body), headers });

it("signs the studio in by itself, stays signed in after a lost answer, and ends with the sign-out", async () => {
  const { auth, api, user } = await signInStudio(service);
  expect(user.email).toContain("@");
  expect(await api.listProjects()).toEqual({ projects: [] });

  const { data } = await auth.currentSession();
  const refresh = async (refresh_token: string | undefined) => {
    const answer = await post("/auth/refresh", { refresh_token });
    return answer.json();
  };
  // The same refresh token is sent twice, as by a client that never received the first answer.
  // Both requests have to succeed, with different successors.
  const lost = await refresh(data?.refresh_token);
  const taken = await refresh(data?.refresh_token);
  expect(lost.refresh_token).not.toBe(taken.refresh_token);
  // Using `taken` settles which successor counts. This has to come before the loop, since until
  // then the first token was still accepted a second time.
  expect((await refresh(taken.refresh_token)).user).toEqual(user);
  for (const old of [data?.refresh_token, lost.refresh_token]) {
    expect(await refresh(old)).toMatchObject({ error: "Invalid Refresh Token: Already Used" });
  }

  // The refreshes above went through `post` and not through `auth`, so they didn't replace the
  // token that the client keeps.
  expect(await auth.signOut({ scope: "local" })).toEqual({ error: null });
  await expect(api.listProjects()).rejects.toMatchObject({ status: 401 });
});

it("gives the account back that the studio knows, also to a service without any data", async () => {
  // The service has never seen this id, so the first sign-in has to set the account up under it
  // and the second has to find it again.
  const known = randomUUID();
  expect((await signInStudio(service, known)).user.id).toBe(known);
  expect((await signInStudio(service, known)).user.id).toBe(known);
  expect((await signInStudio(service)).user.id).not.toBe(known);
});

it("gives a session to nobody who merely reaches the port", async () => {
  // The mask drops the file type and leaves the permissions: 0o100600 becomes 0o600, so only the
  // file's owner can read the key that `askAsOwner` sends.
  expect(statSync(join(service.dataFolder, "owner-key")).mode & 0o777).toBe(0o600);
  for (const route of ["/local/session", "/local/confirmation"]) {
    expect((await post(route, {})).status).toBe(403);
    expect((await post(route, {}, { "X-Ravo-Owner-Key": "guess" })).status).toBe(403);
  }
  const handshake = await (await post(HANDSHAKE, {})).json();
  // `post` puts `service.url` in front, so only the path of the absolute address is wanted.
  const page = new URL(handshake.confirmUrl).pathname;
  for (const guess of [{}, { key: "guess" }, { password: "guess" }]) expect((await post(page, guess)).ok).toBe(false);
  // Asked with the right secret, the handshake must still be pending: the wrong guesses neither
  // confirmed it nor used it up.
  const status = await fetch(`${service.url}${HANDSHAKE}/${handshake.handshakeId}?secret=${handshake.handshakeSecret}`);
  expect(await status.json()).toMatchObject({ status: "pending" });
  expect((await fetch(`${service.url}${HANDSHAKE}/${handshake.handshakeId}?secret=guess`)).status).toBe(404);
});

it.each(["key", "password"])("signs in through the service's own page, confirmed with a %s", async (means) => {
  const { handshakeId, handshakeSecret, confirmUrl } = await (await post(HANDSHAKE, { deviceLabel: "Desk" })).json();
  const statusUrl = `${service.url}${HANDSHAKE}/${handshakeId}?secret=${handshakeSecret}`;
  const status = async () => (await fetch(statusUrl)).json();
  const page = await fetch(confirmUrl);
  expect(page.headers.getSetCookie()).toEqual([]);
  expect(await page.text()).toContain("Allow this computer");
  expect(await status()).toMatchObject({ status: "pending", shouldRetry: false, deviceLabel: "Desk" });

  // The key comes from a route that itself demands the owner key, and its answer is posted
  // unchanged as the confirmation.
  const confirmation =
    means === "key" ? await service.askAsOwner<{ key: string }>("/local/confirmation") : { password: "open sesame" };
  const path = new URL(confirmUrl).pathname;
  expect((await post(path, confirmation, { Origin: new URL(confirmUrl).origin })).ok).toBe(true);
  // A handshake takes one confirmation. The missing Origin isn't what fails here, as the test with
  // the other computer confirms without one.
  expect((await post(path, confirmation)).ok).toBe(false);

  // Renamed because `status` is already the function that asks.
  const { status: confirmed, userEmail, otpCode } = await status();
  expect(confirmed).toBe("confirmed");
  // A studio without an id of its own has to get the same account that the code stands for, or the
  // comparison below fails.
  const { auth, user } = await signInStudio(service);
  const code = { kind: "magiclink", token: otpCode, email: userEmail } as const;
  expect((await auth.verifyCode(code)).data?.user).toEqual(user);
  // The code works once. Only after it was traded does the handshake count as consumed.
  expect((await auth.verifyCode(code)).error?.message).toContain("isn't valid any more");
  expect(await status()).toMatchObject({ status: "consumed" });
  expect((await fetch(statusUrl, { method: "DELETE" })).ok).toBe(true);
});

// Elsewhere a machine has only one address of its own without being set up for more.
it.runIf(process.platform === "linux")("lets nobody hold up or end a sign-in from another computer", async () => {
  // Opened from the usual address before the flood, so that it is the one at risk of being pushed
  // out.
  const { confirmUrl } = await (await post(HANDSHAKE, {})).json();
  const path = new URL(confirmUrl).pathname;
  const postFromElsewhere = (route: string, body: object) =>
    new Promise<void>((resolve) => {
      const options = { method: "POST", localAddress: "127.0.0.2", agent: false };
      // The body has to be drained, or "end" would never come.
      const asked = request(service.url + route, options, (answer) => answer.resume().on("end", resolve));
      // A connection that is refused or cut also counts as over, so the test goes on whichever way
      // the service turns the caller away.
      asked.on("error", () => resolve()).end(JSON.stringify(body));
    });
  for (let count = 0; count < 201; count += 1) await postFromElsewhere(HANDSHAKE, {});
  const guesses = Array.from({ length: 5 }, () => postFromElsewhere(path, { password: "guess" }));
  // The first wrong guess is being answered by now, which takes a second.
  await Promise.race([guesses[0], setTimeout(300)]);
  // Five guesses at a second each would take about 5 s in one queue. With at most 0.3 s gone, the
  // right password would wait some 4.7 s behind them, well over the limit of 3 s.
  const startedAt = performance.now();
  expect((await post(path, { password: "open sesame" })).ok).toBe(true);
  expect(performance.now() - startedAt).toBeLessThan(3000);
  // No request may be left open when `afterAll` stops the service.
  await Promise.all(guesses);
});

it("answers the studio's page, and no other web page", async () => {
  const ask = (headers: Record<string, string>) => fetch(`${service.url}/agent/projects`, { headers });
  // No token is sent, hence the 401. The headers must be there even so, since a browser hides an
  // answer without them from the page, which then couldn't tell that it has to sign in.
  const refused = await ask({ Origin: STUDIO });
  expect(refused.status).toBe(401);
  expect(Object.fromEntries(refused.headers)).toMatchObject({
    "access-control-allow-origin": STUDIO,
    "access-control-allow-credentials": "true",
    "access-control-expose-headers": expect.stringContaining("x-ravo-context-compacted"),
    vary: "Origin",
  });
  const preflight = await fetch(`${service.url}/agent/projects`, {
    method: "OPTIONS",
    headers: { Origin: STUDIO, "Access-Control-Request-Headers": "authorization,x-ravo-platform" },
  });
  expect(preflight.headers.get("access-control-allow-headers")).toBe("authorization,x-ravo-platform");
  // The first begins with the studio's host name and would pass a comparison of beginnings; "null"
  // is what browsers send for a page without an origin of its own.
  for (const origin of ["http://app.corvaneapp.localhost.evil.example", "http://localhost:3000", "null"]) {
    const answer = await ask({ Origin: origin });
    expect([answer.status, answer.headers.get("access-control-allow-origin")]).toEqual([403, null]);
  }
});
