/*
 * Runs a built page inside the real studio, against a small local server that plays the hosted
 * service. A test stubs the service's addresses, builds and opens the page, and then drives it by
 * sending expressions to the studio's process, which answers with their values. The server notes
 * what it was asked, so both sides can be checked: what the page shows, and which requests it made
 * with which headers.
 */
import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";

const PAGE = join(import.meta.dirname, "..");
const WORKSPACE = join(PAGE, "..", "workspace");
const STUDIO = join(PAGE, "..", "src", "main", "shell", "testing", "drivenStudio.ts");

let folder: string;
let studio: ChildProcess | null;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "page-test-"));
  // Without this, a test that fails before its studio starts would try to kill the one before.
  studio = null;
});
afterEach(async () => {
  vi.unstubAllEnvs();
  studio?.kill("SIGKILL");
  // Tried again until it works, since the killed process may hold files in the folder for a moment
  // longer.
  await vi.waitFor(() => rmSync(folder, { recursive: true, force: true }));
});

/** Builds the page that lies in this folder, and opens it in the real studio, which shows it to nobody. */
async function open(root: string) {
  const { build } = await import("vite");
  const built = join(folder, "built");
  const outDir = join(built, "renderer");
  await build({
    root,
    configFile: join(WORKSPACE, "vite.config.ts"),
    logLevel: "warn",
    build: { outDir, emptyOutDir: true },
  });

  // The child gets no way to the desktop session of whoever runs the test.
  const { DISPLAY: _, WAYLAND_DISPLAY: __, DBUS_SESSION_BUS_ADDRESS: ___, ...env } = process.env;
  // The empty execArgv keeps the test runner's own Node flags from the child; silent pipes its
  // output, which the error messages quote.
  const child = fork(STUDIO, ["headless browser", join(folder, "data"), built], { env, execArgv: [], silent: true });
  studio = child;
  let output = "";
  for (const stream of [child.stdout, child.stderr]) stream?.on("data", (text) => (output += text));
  let asked = 0;
  async function inPage(expression: string): Promise<unknown> {
    asked += 1;
    const id = asked;
    child.send({ id, expression });
    for (;;) {
      // Answers to other questions are passed over, so calls that overlap each wait for their own
      // id.
      const [answer] = await once(child, "message");
      if (answer.id !== id) continue;
      if (answer.error) throw new Error(`${answer.error}\n${output}`);
      return answer.value;
    }
  }
  return {
    inPage,
    shows: (expression: string, value: unknown) =>
      vi.waitFor(async () => expect(await inPage(expression)).toEqual(value), { interval: 50 }),
    async quit() {
      child.kill("SIGTERM");
      const [code] = await once(child, "exit");
      expect(code, output).toBe(0);
    },
  };
}

it("signs in, asks the hosted service as that user, and signs out", async () => {
  const asked: string[] = [];
  const session = { access_token: "access", refresh_token: "refresh", user: { id: "u1" } };
  const service = createServer((request, response) => {
    const { method, url, headers } = request;
    response.setHeader("Access-Control-Allow-Origin", headers.origin ?? "");
    response.setHeader("Access-Control-Allow-Headers", headers["access-control-request-headers"] ?? "");
    // Preflight requests are answered before the list is written, so it holds only the page's
    // actual requests.
    if (method === "OPTIONS") return void response.end();
    asked.push(`${url} ${headers.authorization ?? ""} ${headers["x-ravo-client-version"] ?? ""}`);
    response.end(JSON.stringify(url === "/agent/feature-flags" ? { flags: { "clips-view": true } } : session));
  });
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await once(service.listen(0, "127.0.0.1"), "listening");
  const address = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
  // These must be set before the page is opened, because the studio's process copies the
  // environment when it starts.
  vi.stubEnv("RAVO_API_BASE_URL", address);
  vi.stubEnv("RAVO_BACKEND_URL", address);
  vi.stubEnv("RAVO_BACKEND_ANON_KEY", "key");

  const page = await open(join(import.meta.dirname, "testing", "sessionPage"));
  const seen = { isLoading: false, user: null, isReady: true, starts: 1, status: "selecting" };
  await page.shows("probe.seen()", seen);
  await page.inPage("probe.signIn()");
  await page.shows("probe.seen()", { ...seen, user: "u1" });
  expect(await page.inPage("probe.flags()")).toEqual({ flags: { "clips-view": true } });
  await page.inPage("probe.logout()");
  await page.shows("probe.seen()", seen);
  // The page may show the user as signed out before the last request has arrived, so the list is
  // waited for.
  await vi.waitFor(() =>
    expect(asked).toEqual([
      "/auth/verify  ",
      "/agent/feature-flags Bearer access 1.2.3",
      "/auth/sign-out Bearer access ",
    ]),
  );
  expect(await page.inPage("probe.notices")).toEqual([
    expect.stringContaining("you will sign in again at every start"),
  ]);
  await page.quit();
  // Connections that are kept alive would otherwise hold up the closing of the server.
  service.closeAllConnections();
  service.close();
});
