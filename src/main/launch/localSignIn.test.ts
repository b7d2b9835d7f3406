/*
 * Runs two sign-ins in turn over one preferences map and a mocked service. The map is all that
 * passes from the first to the second, so the last read shows what was stored.
 */
import { expect, it, vi } from "vitest";
import { createLocalSignIn } from "./localSignIn.ts";
import { AUTH_TOKEN, REFRESH_TOKEN } from "./signInSecrets.ts";

it("waits for a service that is slow to begin, and lets only who is signed in sign out", async () => {
  const session = { refresh_token: "fresh", user: { id: "me" } };
  // Only the first call fails, so the read below succeeds after one pause of 500 ms.
  const askAsOwner = vi.fn(async () => session).mockRejectedValueOnce(new Error("The service doesn't answer."));
  const preferences = new Map<string, unknown>();
  let isRunning = true;
  const service = { askAsOwner, isRunning: () => isRunning };
  const start = () =>
    createLocalSignIn(
      service,
      async () => preferences,
      async () => [],
    );

  const first = start();
  expect(JSON.parse((await first.read(REFRESH_TOKEN))!)).toEqual(session);
  // Another service has refused it: the page knew only the address that its own had before.
  await first.write(REFRESH_TOKEN, null);
  await first.write(AUTH_TOKEN, null);
  // No token was written since the session was given, so neither null counted as a sign-out.
  expect(await first.read(REFRESH_TOKEN)).toBeDefined();

  await first.write(AUTH_TOKEN, "token");
  expect(await first.read(AUTH_TOKEN)).toBe("token");
  isRunning = false;
  expect(await first.read(AUTH_TOKEN)).toBeUndefined();
  await first.write(REFRESH_TOKEN, "renewed");
  await first.write(REFRESH_TOKEN, null);
  // The stored sign-out ends this read before the service is asked.
  expect(await start().read(REFRESH_TOKEN)).toBeUndefined();
});
