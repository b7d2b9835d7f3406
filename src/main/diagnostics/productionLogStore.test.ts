import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { createDiagnosticEvent, serializeDiagnosticEvent } from "@corvane/diagnostics";
import { afterEach, beforeEach, expect, it } from "vitest";
import { listCrashDumpSummaries } from "./crashDumps.ts";
import { createProductionLogStore, type ProductionLogStore, STUDIO_LOG_MAX_BYTES } from "./productionLogStore.ts";

const event = createDiagnosticEvent({ event: "app.started", service: "ravo-desktop" });
const line = `${serializeDiagnosticEvent(event)}\n`;
const timestamp = "2026-03-04T05:06:07.089Z";

let folder: string;
let logs: string;
let store: ProductionLogStore;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "Jane Doe-"));
  logs = join(folder, "logs");
  store = createProductionLogStore(logs);
});
afterEach(() => rmSync(folder, { recursive: true }));

function logged(entry: { message: string; location?: string }): string {
  store.appendConsoleLog({ source: "renderer", level: "warning", timestamp, ...entry });
  return store.getBundle().consoleTail.split("\n").at(-1)!;
}

it("moves the event log aside before it grows past its size", () => {
  const log = join(logs, "studio.ndjson");
  writeFileSync(`${log}.1`, "older");
  writeFileSync(log, "x".repeat(STUDIO_LOG_MAX_BYTES - line.length));
  expect(store.appendEvent(event)).toBe(true);
  expect([statSync(log).size, readFileSync(`${log}.1`, "utf8")]).toEqual([STUDIO_LOG_MAX_BYTES, "older"]);

  store.appendEvent(event);
  expect([readFileSync(log, "utf8"), statSync(`${log}.1`).size]).toEqual([line, STUDIO_LOG_MAX_BYTES]);
});

it("keeps the last 500 events, counts what it lost and refuses what is no event", () => {
  for (let count = 0; count < 501; count += 1) store.appendEvent(event);
  expect(store.appendEvent({ ...event, text: "x" })).toBe(false);
  const bundle = store.getBundle({ capturedAt: timestamp });
  expect(bundle).toMatchObject({
    schemaVersion: 1,
    capturedAt: timestamp,
    eventCount: 500,
    dropCounters: { events: 2 },
  });
  expect(bundle.byteSize).toBe(JSON.stringify(bundle.events).length);
  expect(readFileSync(join(logs, "studio.ndjson"), "utf8")).toBe(line.repeat(501));
});

it("keeps an event that can't be written", () => {
  mkdirSync(join(logs, "studio.ndjson"));
  expect(store.appendEvent(event)).toBe(true);
  expect(store.getBundle()).toMatchObject({ eventCount: 1, dropCounters: { events: 1 } });
});

it("writes a console entry as one redacted line", () => {
  expect(logged({ message: ` lost\n\t${folder}/a.cor `, location: ` ${homedir()}/page.js:7 ` })).toBe(
    `${timestamp} [renderer/warning] lost <path> (<path>)`,
  );
  expect(logged({ message: " \n" })).toContain("lost");
  const cut = logged({ message: `x${"ü".repeat(1000)}` });
  expect([Buffer.byteLength(cut), cut.at(-1)]).toEqual([1026, "\u{FFFD}"]);
  for (let count = 0; count < 200; count += 1) logged({ message: "x".repeat(1024) });
  const { consoleTail, dropCounters } = store.getBundle();
  expect(consoleTail.length).toBe(127 * 1025 + 1024 - 1025);
  expect(dropCounters.consoleLines).toBe(202 - 127);
});

it("stamps the audio host's lines and writes the tail down", () => {
  store.appendSidecarStderr(`${timestamp} ready\r\nopen /tmp/x\n\n  \n`);
  const { sidecarStderrTail, dropCounters } = store.getBundle();
  const now = "\\d{4}-\\S+Z";
  expect(sidecarStderrTail).toMatch(new RegExp(`^${timestamp} ready\n${now} open <path>\n${now}   $`));
  expect(dropCounters.stderrLines).toBe(1);
  expect(readFileSync(join(logs, "sidecar-stderr.log"), "utf8")).toBe(sidecarStderrTail);
});

it("recognises a secret or a path that is broken in two, wherever it breaks", () => {
  const token = "eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiJqYW5lIn0.c2lnbmF0dXJl";
  const whole = `GET /a?token=opensesame&page=2 as ${token} from ${folder}/secretsong.wav done`;
  for (let at = 1; at < whole.length; at += 1) {
    store.appendSidecarStderr(whole.slice(0, at));
    store.appendSidecarStderr(`${whole.slice(at)}\n`);
  }
  const { sidecarStderrTail } = store.getBundle();
  expect(sidecarStderrTail).toContain("?token=<redacted>&page=2 as <redacted> from <path> do\n");
  for (const secret of ["sesame", "open", "Jzd", "c2ln", "bmF0", "Doe", "song", "wav"]) {
    expect(sidecarStderrTail).not.toContain(secret);
  }
});

it("lists crash dumps, newest first", () => {
  const dumps = join(folder, "dumps");
  expect([null, dumps].map(listCrashDumpSummaries)).toEqual([[], []]);
  mkdirSync(join(dumps, "folder.dmp"), { recursive: true });
  for (const [name, time] of [
    ["old.dmp", 1000],
    ["new.DUMP", 2000],
    ["other.txt", 3000],
  ] as const) {
    writeFileSync(join(dumps, name), "12345");
    utimesSync(join(dumps, name), time, time);
  }
  const crashDumps = listCrashDumpSummaries(dumps);
  expect(crashDumps).toEqual([
    { filename: "new.DUMP", mtimeMs: 2_000_000, sizeBytes: 5 },
    { filename: "old.dmp", mtimeMs: 1_000_000, sizeBytes: 5 },
  ]);
  expect(store.getBundle({ crashDumps }).crashDumps).toEqual(crashDumps);
  expect(existsSync(join(logs, "sidecar-stderr.log"))).toBe(false);
});
