/*
 * Runs crash reporting against a local HTTP server that records each envelope together with its
 * authorization header. The module under test keeps its client in module state, so the order of
 * the tests matters: the first expects no client, and the third sets one up. All share one
 * temporary user data directory, whose kept reports must be gone before the last test counts its
 * own. That test crashes a child process and then plays the next start itself.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type CrashReportEnvelope, createDiagnosticEvent } from "@corvane/diagnostics";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { createCrashReportDelivery, parseCrashReportEndpoint } from "./crashReportDelivery.ts";
import * as observability from "./desktopObservability.ts";

/**
 * The endpoint parser accepts only a key of 32 hexadecimal digits.
 */
const publicKey = "0123456789abcdef0123456789abcdef";
/**
 * Fills up across the tests; the last one empties it before it looks for its own report.
 */
const received: (CrashReportEnvelope & { sentBy?: string })[] = [];
let server: Server;
let endpoint: string;
let userDataDirectory: string;

beforeAll(async () => {
  // The prefix contains a space and a word that the scrubber has to remove with the path; an
  // assertion below searches everything received for that word.
  userDataDirectory = mkdtempSync(join(tmpdir(), "Jane Doe-"));
  // Longer than this process ever stands still: it would hang up just when the next report comes.
  server = createServer({ keepAliveTimeout: 600_000 }, async (request, response) => {
    const envelope = JSON.parse(Buffer.concat(await request.toArray()).toString());
    received.push({ ...envelope, sentBy: request.headers.authorization });
    response.end();
  });
  // Port 0 lets the system pick a free port, so the endpoint can be put together only once the
  // server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  endpoint = `http://${publicKey}@127.0.0.1:${(server.address() as AddressInfo).port}/7`;
});
afterAll(() => {
  server.close().closeAllConnections();
  rmSync(userDataDirectory, { recursive: true });
});

const build = () => ({ appVersion: "1.2.3", isPackaged: false, buildMode: undefined, userDataDirectory });
const keptReports = () => readdirSync(join(userDataDirectory, "crash-reports"));

it("records dumps instead of sending anything when there is no endpoint", async () => {
  const crashDumpRecorder = { start: vi.fn(), setParameter: vi.fn() };
  // Unset and blank both count as no endpoint, so each pass ends at the local recorder.
  for (const endpoint of [undefined, "  "]) {
    observability.bootstrapDesktopObservability({ ...build(), endpoint, crashDumpRecorder });
  }
  observability.bindDesktopObservabilityInstallationId("i1");
  observability.reportShutdownStepTimeout("stop");
  // Without a client there is nothing to flush, so this completes without the wait of up to two
  // seconds.
  await observability.reportStartupFailure(new Error("x"), {});
  expect(observability.crashReportingEnabled).toBe(false);
  expect(crashDumpRecorder.start).toHaveBeenLastCalledWith({ upload: false, parameters: { appVersion: "1.2.3" } });
  // The installation id reaches the recorder because there is no client to tag with it.
  expect(crashDumpRecorder.setParameter).toHaveBeenCalledExactlyOnceWith("installationId", "i1");
});

it("takes only a complete and encrypted endpoint", () => {
  expect(parseCrashReportEndpoint(`https://${publicKey}@crash.example/42`)).toEqual({
    address: "https://crash.example/42",
    publicKey,
  });
  // One defect each: no encryption for a host other than the loopback address, no key, a project
  // that isn't a number, and no URL at all.
  for (const address of [
    `http://${publicKey}@crash.example/42`,
    "https://crash.example/42",
    `https://${publicKey}@crash.example/a`,
    "crash",
  ]) {
    expect(parseCrashReportEndpoint(address)).toBeNull();
  }
});

it("sends scrubbed reports and limited logs", async () => {
  // The spy is in place before the bootstrap starts watching the console. The count of 11 below
  // shows that watched calls still get through to it.
  const printed = vi.spyOn(console, "error").mockImplementation(() => {});
  // The spaces around the address have to be trimmed, or reporting would stay off.
  observability.bootstrapDesktopObservability({ ...build(), endpoint: ` ${endpoint} ` });
  expect(observability.crashReportingEnabled).toBe(true);
  observability.bindDesktopObservabilityInstallationId("i1");
  observability.setDesktopObservabilityUpdateChannel("nightly");

  // All eleven calls share the template "Lost:", whose limit is 10 a minute, so the last one is
  // printed but not sent.
  for (let count = 0; count < 11; count += 1) console.error("Lost:", `${userDataDirectory}/song ${count}`);
  expect(printed).toHaveBeenCalledTimes(11);
  observability.reportShutdownStepTimeout("stop audio");
  observability.reportStartDuration();
  const drift = { event: "agent.api.contract_drift", service: "ravo-agent" } as const;
  const attributes = { contractId: "a.b", method: "GET", issueCount: 1, issues: "x@a" } as const;
  const failed = { event: "agent.api.contract_failed", service: "ravo-agent", error: { code: "A" } } as const;
  const reason = "invalid_json" as const;
  // Three of these five become reports. The third event differs from the second only in
  // `issueCount` and is held back as a repeat, while status 201 counts as a failure of its own.
  // The last kind of event isn't reported at all.
  for (const event of [
    createDiagnosticEvent({ ...drift, attributes }),
    createDiagnosticEvent({ ...failed, attributes: { ...attributes, reason, statusCode: 200 } }),
    createDiagnosticEvent({ ...failed, attributes: { ...attributes, reason, statusCode: 200, issueCount: 2 } }),
    createDiagnosticEvent({ ...failed, attributes: { ...attributes, reason, statusCode: 201 } }),
    createDiagnosticEvent({ event: "app.started", service: "ravo-agent" }),
  ]) {
    observability.reportDiagnosticToCrashReports(event);
  }
  await observability.reportStartupFailure(new RangeError(`No ${userDataDirectory}/x`), { code: "ENOENT" });
  // It doesn't wait for long, and a busy machine takes longer.
  await vi.waitFor(() => expect([received.flatMap(({ log }) => log ?? []).length, keptReports()]).toEqual([10, []]));

  expect(received.every(({ sentBy }) => sentBy === `Bearer ${publicKey}`)).toBe(true);
  expect(received.flatMap(({ trace }) => trace ?? [])).toMatchObject([{ name: "start" }]);
  expect(JSON.stringify(received)).not.toContain("Doe");
  const logs = received.flatMap(({ log }) => log ?? []);
  expect(logs).toHaveLength(10);
  // The folder and `/song` both vanish into `<path>`, and the number after the space stays. One
  // digit is enough, as only songs 0 to 9 are admitted.
  expect(logs[0]).toMatchObject({ level: "error", message: expect.stringMatching(/^Lost: <path> \d$/) });

  const tags = { installation_id: "i1", update_channel: "nightly" };
  const events = received.flatMap(({ event }) => event ?? []).sort((a, b) => a.timestamp!.localeCompare(b.timestamp!));
  expect(events.map(({ message, level, tags }) => [message, level, tags])).toEqual(
    expect.arrayContaining([
      ["Shutdown step timed out", "warning", { ...tags, shutdown_step: "stop audio" }],
      [
        "API response contract drift",
        "warning",
        { ...tags, kind: "api-contract-drift", contract_id: "a.b", method: "GET" },
      ],
      ...["200", "201"].map((status_code) => [
        "API response contract failed",
        "error",
        { ...tags, kind: "api-contract", contract_id: "a.b", method: "GET", reason, status_code },
      ]),
    ]),
  );
  // The shutdown step, one contract drift, two contract failures and the startup error make five.
  expect(events).toHaveLength(5);
  expect(events.find(({ exception }) => exception)).toMatchObject({
    tags: { ...tags, code: "ENOENT", startup_failure: "true" },
    exception: {
      values: [
        {
          type: "RangeError",
          value: "No <path>",
          frames: expect.arrayContaining([expect.objectContaining({ file: "desktopObservability.test.ts" })]),
        },
      ],
    },
  });
  expect(received[0]).toMatchObject({ release: "ravo-studio@1.2.3", environment: "development" });
});

it("keeps the report of a crash and sends it after the next start", async () => {
  // The child gets the module's absolute address, because code given to `--eval` doesn't lie
  // beside the module and couldn't import it by the relative path.
  const crash = `
    import { bootstrapDesktopObservability } from ${JSON.stringify(import.meta.resolve("./desktopObservability.ts"))};
    bootstrapDesktopObservability(${JSON.stringify({ ...build(), endpoint, isPackaged: true })});
    console.warn("about to fail");
    throw new Error("Crashed at /home/x");`;
  // This process stands still meanwhile, and its server with it.
  const { status } = spawnSync(process.execPath, ["--input-type=module", "--eval", crash], {
    stdio: "ignore",
  });
  // Node exits with 1 after an uncaught exception, so watching for the exception hasn't kept the
  // child from dying of it.
  expect(status).toBe(1);
  // There is one file although the child also logged a warning: that went out as a log, and logs
  // aren't kept.
  expect(keptReports()).toHaveLength(1);
  // The text was scrubbed before it was written, not just before it is sent.
  expect(readFileSync(join(userDataDirectory, "crash-reports", keptReports()[0]), "utf8")).not.toContain("/home");

  received.length = 0;
  // Only `setTimeout` is faked, and only while the delivery sets its timer, so its 5000 ms pass at
  // once. Real timers are back before `waitFor` needs them.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  createCrashReportDelivery(parseCrashReportEndpoint(endpoint)!, join(userDataDirectory, "crash-reports"));
  vi.advanceTimersByTime(5000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(keptReports()).toEqual([]));
  // The child ran as a packaged build, hence "production". Its warning travels inside the event as
  // a breadcrumb.
  expect(received).toMatchObject([
    {
      environment: "production",
      event: { exception: { values: [{ value: "Crashed at <path>" }] }, breadcrumbs: [{ message: "about to fail" }] },
    },
  ]);
});
