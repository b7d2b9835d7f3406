// Signs in as a user does: in the studio, and in the browser on the page of the hosted service.
import { join } from "node:path";
import { type ServiceProgram, startServiceProgram, stopServiceProgram } from "@corvane/page/api/service/testing";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { buildTestPage, type TestPages } from "./testing/openTestPage.ts";

/**
 * These live in the studio's page, not in the test process. Only functions that run in the page,
 * such as those given to evaluate, can use them.
 */
declare const opened: string[];
declare const announced: string[];
declare const linkHandlers: ((address: string) => void)[];

let service: ServiceProgram;
let pages: TestPages;
beforeAll(async () => {
  [service, pages] = await Promise.all([
    startServiceProgram(),
    buildTestPage(join(import.meta.dirname, "testing", "signInPage")),
  ]);
});
// Both variables are assigned together, after both starts have succeeded. If one start fails both
// stay undefined, and the guards keep this hook from adding an error of its own.
afterAll(async () => {
  await pages?.close();
  if (service) await stopServiceProgram(service);
});

/**
 * The function in the middle runs in the page and can't see this file's variables, so the
 * service's address reaches it as an argument. One test service stands behind all four addresses.
 */
const openStudio = () =>
  pages.open(
    "studio",
    (url) => {
      const addresses = { serviceBaseUrl: url, backendUrl: url, backendAnonKey: "key", siteUrl: url };
      const handlers: ((address: string) => void)[] = [];
      const announced: string[] = [];
      Object.assign(globalThis, {
        announced,
        linkHandlers: handlers,
        corvaneDesktop: {
          addresses,
          // Without stored tokens the studio starts signed out, which brings up the sign-in
          // screen.
          getAuthToken: async () => undefined,
          getRefreshToken: async () => undefined,
          setRefreshToken: async () => ({ success: true }),
          announceSignInPage: async (address: string) => void announced.push(address),
          onDeepLink: (handler: (address: string) => void) => {
            handlers.push(handler);
            return () => handlers.splice(handlers.indexOf(handler), 1);
          },
        },
      });
    },
    service.url,
  );

/** The addresses that the studio has opened since, once there are so many. */
async function takeOpened(page: Page, count = 1): Promise<string[]> {
  await page.waitForFunction((least) => opened.length >= least, count);
  // The count is only a lower bound: splice(0) hands over whatever is there and empties the list,
  // so the next call counts from zero again.
  return page.evaluate(() => opened.splice(0));
}

test("the user allows the sign-in in the browser, and the studio opens", async () => {
  const studio = await openStudio();
  await studio.getByRole("button", { name: "Create one" }).click();
  await studio.getByRole("button", { name: "Sign in with browser" }).click();
  await studio.getByText("Waiting for your browser…").waitFor();
  const [signUp, confirmUrl] = await takeOpened(studio, 2);
  expect(signUp).toBe(`${service.url}/signup`);
  await studio.getByRole("button", { name: "Open browser again" }).click();
  expect(await takeOpened(studio)).toEqual([confirmUrl]);
  // Announced once for the first opening and once for the second. The sign-up address is missing
  // because it goes straight to the adapter.
  expect(await studio.evaluate(() => announced)).toEqual([confirmUrl, confirmUrl]);

  // The main process adds the key when it opens the address.
  const { key } = await service.askAsOwner<{ key: string }>("/local/confirmation");
  const browser = await studio.context().newPage();
  await browser.goto(`${confirmUrl}#key=${key}`);
  await browser.getByRole("button", { name: "Allow this computer" }).click();
  // Plays the link by which the browser returns to the studio; the id is the last part of the
  // confirmation address. It carries no claim, so all it does is make the studio ask at once
  // instead of at the next tick.
  await studio.evaluate(
    (id) => linkHandlers.at(-1)?.(`zuruvoravevuru://auth?handshake=${id}`),
    new URL(confirmUrl!).pathname.split("/").at(-1),
  );
  await studio.getByText("Signed in as").waitFor();
  await browser.getByText("You are signed in.").waitFor();
});

test("the user cancels, starts over, and learns what went wrong", async () => {
  const studio = await openStudio();
  await studio.getByRole("button", { name: "Sign in with browser" }).click();
  await studio.getByRole("button", { name: "Cancel" }).click();
  await studio.getByRole("button", { name: "Sign in with browser" }).click();
  const [cancelled, givenUp] = await takeOpened(studio, 2);
  const { key } = await service.askAsOwner<{ key: string }>("/local/confirmation");
  // Cancelling has told the service to drop the first handshake, so even the right key finds
  // nothing there.
  expect((await fetch(cancelled!, { method: "POST", body: JSON.stringify({ key }) })).status).toBe(404);

  await studio.getByText("Waiting for your browser…").waitFor();
  // The next question to the service now fails, and that alone turns the waiting screen into the
  // error.
  await studio.context().setOffline(true);
  expect(await studio.getByRole("alert").textContent()).toBe(
    "The service on this computer doesn't answer. Close the studio, then open it again.",
  );
  await studio.context().setOffline(false);
  await studio.getByRole("button", { name: "Start over" }).click();
  await studio.getByText("Waiting for your browser…").waitFor();

  const browser = await studio.context().newPage();
  await browser.clock.install();
  // Starting over after an error doesn't tell the service, so the second handshake can still be
  // allowed. No studio asks for it any more, though.
  await browser.goto(`${givenUp}#key=${key}`);
  await browser.getByRole("button", { name: "Allow this computer" }).click();
  const heading = async () => {
    // Each check moves the page's clock on by a second, so the page's own wait runs out without
    // that time really passing.
    await browser.clock.runFor(1000);
    return browser.getByRole("heading").textContent();
  };
  await expect.poll(heading, { timeout: 60_000 }).toBe("Nobody is signed in");
});
