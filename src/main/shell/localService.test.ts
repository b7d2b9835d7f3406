/*
 * Runs the local service as a real child process in a temporary folder, and checks what the studio
 * builds upon it: signing in, starting again after an end, telling of failures. Two tests put
 * small scripts in the service's place, to learn its process id or to choose how each start goes.
 * A test that starts a service has to stop it at its end, before the folder is removed. The last
 * test starts nothing and checks only how addresses and the page's policy are derived.
 */
import { randomUUID } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createLocalSignIn, withConfirmationKey } from "../launch/localSignIn.ts";
import { REFRESH_TOKEN } from "../launch/signInSecrets.ts";
import { pagePolicy, studioAddresses } from "./addresses.ts";
import { createLocalService } from "./localService.ts";
import { tellServiceFailure } from "./serviceFailure.ts";

const PROGRAM = join(import.meta.dirname, "..", "..", "..", "service", "src", "main.ts");

let folder: string;
// A new folder holds no "port" file, so address() begins with the default one unless a test writes
// that file first.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "local-service-test-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

it("signs the user in from the start, and no more after a sign-out", async () => {
  const service = createLocalService(PROGRAM, folder);
  const preferences = new Map<string, unknown>();
  const openStore = async () => preferences;
  const owners: string[] = [];
  // Each call makes a new sign-in over the same preferences, as a later launch would, so what it
  // knows of earlier ones has to come from there.
  const start = () => createLocalSignIn(service, openStore, async () => owners);
  service.start(() => {});
  const signIn = start();

  const first = JSON.parse((await signIn.read(REFRESH_TOKEN))!);
  // The address is asked for only after the first read. Until the service has said where it
  // listens, address() gives the remembered or default one, where nobody may answer.
  const renewed = await fetch(`${service.address()}/auth/refresh`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ refresh_token: first.refresh_token }),
  });
  expect(await renewed.json()).toMatchObject({ access_token: expect.any(String), user: { id: first.user.id } });

  const handshake = await fetch(`${service.address()}/api/desktop-login/handshake`, { method: "POST", body: "{}" });
  const { confirmUrl } = (await handshake.json()) as { confirmUrl: string };
  const own = { localService: service, signInPage: confirmUrl };
  const open = (address: string) => withConfirmationKey(address, own, openStore);
  // Only the last part of the path is exchanged, so this page differs from the studio's own in
  // nothing but its id, and still gets no key.
  const strangers = confirmUrl.replace(/[^/]+$/, randomUUID());
  expect(await open(strangers)).toBe(strangers);
  expect(await open(confirmUrl)).toMatch(/\/desktop-login\/[^#]+#key=.{20,}$/);
  // The key is given out once: the same page, opened a second time, stays as it is.
  expect(await open(confirmUrl)).toBe(confirmUrl);
  // Being the noted sign-in page isn't enough. This one lies on another site than the service, so
  // its address must go out without a key.
  own.signInPage = "https://site.example/desktop-login/1";
  expect(await open(own.signInPage)).not.toContain("key");

  await signIn.write(REFRESH_TOKEN, "renewed");
  // Null signs the user out. The next sign-in over these preferences must find that noted, and not
  // sign in by itself again.
  await signIn.write(REFRESH_TOKEN, null);
  expect(await start().read(REFRESH_TOKEN)).toBeUndefined();
  await signIn.write(REFRESH_TOKEN, "signed in again");
  expect(JSON.parse((await start().read(REFRESH_TOKEN))!).user).toEqual(first.user);
  await service.stop();
});

it("finds the account again that the projects belong to, when the preferences that name it are lost", async () => {
  const service = createLocalService(PROGRAM, folder);
  service.start(() => {});
  const userId = randomUUID();
  await service.askAsOwner("/local/session", { userId });
  // The account without data here comes first in the list, so simply taking the first owner would
  // fail the test.
  const ofAnotherService = randomUUID();
  const preferences = new Map<string, unknown>();
  const signIn = createLocalSignIn(
    service,
    async () => preferences,
    async () => [ofAnotherService, userId],
  );

  expect(JSON.parse((await signIn.read(REFRESH_TOKEN))!).user.id).toBe(userId);
  expect([...preferences.values()]).toContain(userId);
  await service.stop();
});

it("starts a service again that has ended, and has whoever asks meanwhile wait for it", async () => {
  const program = join(folder, "service.mjs");
  writeFileSync(
    program,
    `import { writeFileSync } from "node:fs";
    writeFileSync(${JSON.stringify(join(folder, "pid"))}, String(process.pid));
    await import(${JSON.stringify(pathToFileURL(PROGRAM).href)});`,
  );
  // While the service is gone, another test's would take the usual port, and anybody one that the system gives away.
  writeFileSync(join(folder, "port"), String(10_000 + (process.pid % 10_000)));
  // The script writes its process id before it loads the real service, so the file names the
  // latest start.
  const readPid = () => Number(readFileSync(join(folder, "pid"), "utf8"));
  const service = createLocalService(program, folder);
  const onMoved = vi.fn();
  service.start(onMoved);
  const standings: boolean[] = [];
  const ask = () => service.askAsOwner("/local/session", { userId: randomUUID() });
  await ask();
  const [address, first] = [service.address(), readPid()];
  // The first start may have moved to another port if the chosen one was taken. Only moves after
  // the kill count.
  onMoved.mockClear();
  // Listening begins after the first start was answered, so the list holds just the end and the
  // return.
  service.onStanding((isRunning) => standings.push(isRunning));
  process.kill(first, "SIGKILL");
  // This may still meet the old address. The failed fetch is then repeated every 200 ms, until the
  // next service, which starts 500 ms after the early end, has said that it listens.
  expect(await ask()).toHaveProperty("refresh_token");
  expect(readPid()).not.toBe(first);
  expect(service.address()).toBe(address);
  expect(onMoved).not.toHaveBeenCalled();
  expect(standings).toEqual([false, true]);

  const last = readPid();
  await service.stop();
  // Signal 0 only asks whether the process exists. It must be gone as soon as stop() has resolved,
  // since the next studio needs the data free.
  expect(() => process.kill(last, 0)).toThrow("ESRCH");
});

it("says why the service can't start, and has the page loaded anew once it can", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const dataFolder = join(folder, "service");
  // A file stands where the data folder should be, so each start fails until it is removed.
  writeFileSync(dataFolder, "");
  const service = createLocalService(PROGRAM, dataFolder);
  const [error, onFirstStart] = [vi.fn(), vi.fn()];
  tellServiceFailure(service, { dialogs: { error }, onFirstStart });
  // The same callback goes to both, so the single call expected below also shows that the page
  // isn't loaded twice, whether the service has moved or not.
  service.start(onFirstStart);
  await vi.waitFor(() => expect(error).toHaveBeenCalledOnce(), 60_000);
  expect(error.mock.lastCall![1]).toMatch(/Error: EEXIST: .*\n\n.*then open Corvane Studio again\./s);
  expect(onFirstStart).not.toHaveBeenCalled();
  // The next try finds the path free. The pauses between tries double from 500 ms, hence the long
  // wait below.
  rmSync(dataFolder);
  await vi.waitFor(() => expect(onFirstStart).toHaveBeenCalledOnce(), 60_000);
  expect(error).toHaveBeenCalledOnce();
  await service.stop();
});

it("leaves the page alone when a service that once failed and then moved is started again", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const [program, starts] = [join(folder, "service.mjs"), join(folder, "starts")];
  // The first fails, the second ends, the third stays.
  const text = `import { appendFileSync, readFileSync } from "node:fs";
    appendFileSync(${JSON.stringify(starts)}, "+");
    const count = readFileSync(${JSON.stringify(starts)}).length;
    if (count > 1) console.log('{"listening":"http://127.0.0.1:1"}');
    if (count > 2) process.stdin.resume();`;
  writeFileSync(program, text);
  const service = createLocalService(program, folder);
  const [reload, onStanding] = [vi.fn(), vi.fn()];
  tellServiceFailure(service, { dialogs: { error: vi.fn() }, onFirstStart: reload });
  service.onStanding(onStanding);
  service.start(reload);
  // Only the third start tells true. The second names port 1 instead of the default 8787, which
  // counts as a move and calls reload; the third names the same address again, which only tells
  // the standing.
  await vi.waitFor(() => expect(onStanding).toHaveBeenCalledWith(true), 60_000);
  await service.stop();
  expect(reload).toHaveBeenCalledOnce();
});

it("says where everything is, and lets the page speak to nobody else", () => {
  const local = studioAddresses(false, { RAVO_SITE_URL: "https://site.example/" }, "http://127.0.0.1:8787");
  expect(local).toEqual({
    serviceBaseUrl: "http://127.0.0.1:8787",
    backendUrl: "http://127.0.0.1:8787",
    backendAnonKey: "studio",
    desktopSignInSiteUrl: "http://127.0.0.1:8787",
    siteUrl: "https://site.example",
    instrumentsRemoteBase: "http://127.0.0.1:8787/instruments/",
    crashReportDsn: "",
  });
  const endpoint = `https://${"a".repeat(32)}@crash.example/42`;
  const reported = studioAddresses(true, { RAVO_CRASH_REPORT_DSN: endpoint }, null);
  expect(reported.crashReportDsn).toBe(endpoint);
  expect(pagePolicy(reported)).toContain("connect-src 'self' blob: data: https: wss: https://crash.example;");
  expect(pagePolicy(local)).toContain(
    "connect-src 'self' blob: data: http://127.0.0.1:8787 https://site.example ws://127.0.0.1:8787 wss://site.example;",
  );
  // Where both variables are set, the first wins, and its closing slash isn't doubled before
  // "instruments/".
  const named = { AGENT_API_BASE_URL: "https://first.example/", RAVO_API_BASE_URL: "https://second.example" };
  expect(studioAddresses(false, named, null).instrumentsRemoteBase).toBe("https://first.example/instruments/");
  // No variable leads the sign-in of an installed studio elsewhere.
  expect(new Set(Object.values(studioAddresses(true, named, null)))).toEqual(new Set([""]));
});
