import { appendFileSync, mkdirSync, renameSync, statSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { type DiagnosticEvent, redactSupportLogText, safeParseDiagnosticEvent } from "@corvane/diagnostics";
import { type ConsoleLogEntry, ConsoleLogTail } from "./consoleLogTail.ts";
import type { CrashDumpSummary } from "./crashDumps.ts";
import { SidecarStderrTail } from "./sidecarStderrTail.ts";

export const STUDIO_LOG_MAX_BYTES = 512 * 1024;
export const IN_MEMORY_EVENT_CAP = 500;
export const IN_MEMORY_BYTE_CAP = 256 * 1024;
export const SUPPORT_DIAGNOSTIC_BUNDLE_SCHEMA_VERSION = 1;

/** How much of this run the store has lost. */
interface DropCounters {
  events: number;
  stderrLines: number;
  consoleLines: number;
}

/** What a support report tells about this run. */
export interface SupportDiagnosticBundle {
  schemaVersion: number;
  capturedAt: string;
  eventCount: number;
  byteSize: number;
  dropCounters: DropCounters;
  events: DiagnosticEvent[];
  sidecarStderrTail: string;
  consoleTail: string;
  crashDumps: CrashDumpSummary[];
}

export interface ProductionLogStore {
  /** False when the value is no valid event. */
  appendEvent(value: unknown): boolean;
  appendSidecarStderr(chunk: string): void;
  appendConsoleLog(entry: ConsoleLogEntry): void;
  getBundle(options?: { capturedAt?: string; crashDumps?: readonly CrashDumpSummary[] }): SupportDiagnosticBundle;
  getDropCounters(): DropCounters;
}

/** `logsDirectory` lies in the user-data directory. */
export function createProductionLogStore(logsDirectory: string): ProductionLogStore {
  mkdirSync(logsDirectory, { recursive: true });
  const studioLog = join(logsDirectory, "studio.ndjson");
  const stderrLog = join(logsDirectory, "sidecar-stderr.log");
  const privateFolders = [dirname(logsDirectory), homedir()];
  const redact = (text: string) => redactSupportLogText(text, { privateFolders });

  const ring: { event: DiagnosticEvent; bytes: number }[] = [];
  let ringBytes = 0;
  const stderr = new SidecarStderrTail(redact);
  const consoleLog = new ConsoleLogTail(redact);
  const dropCounters: DropCounters = { events: 0, stderrLines: 0, consoleLines: 0 };

  function keepInRing(event: DiagnosticEvent, bytes: number): void {
    ring.push({ event, bytes });
    ringBytes += bytes;
    while (ring.length > IN_MEMORY_EVENT_CAP || ringBytes > IN_MEMORY_BYTE_CAP) {
      ringBytes -= ring.shift()!.bytes;
      dropCounters.events += 1;
    }
  }

  return {
    appendEvent(value) {
      const result = safeParseDiagnosticEvent(value);
      if (!result.success) {
        dropCounters.events += 1;
        return false;
      }
      const text = JSON.stringify(result.data);
      keepInRing(result.data, Buffer.byteLength(text));
      try {
        appendWithRotation(studioLog, `${text}\n`);
      } catch {
        dropCounters.events += 1;
      }
      return true;
    },

    appendSidecarStderr(chunk) {
      const before = stderr.droppedLines;
      stderr.appendChunk(chunk);
      dropCounters.stderrLines += stderr.droppedLines - before;
      try {
        writeFileSync(stderrLog, stderr.text);
      } catch {
        dropCounters.stderrLines += 1;
      }
    },

    appendConsoleLog(entry) {
      const before = consoleLog.droppedLines;
      consoleLog.appendEntry(entry);
      dropCounters.consoleLines += consoleLog.droppedLines - before;
    },

    getBundle({ capturedAt = new Date().toISOString(), crashDumps = [] } = {}) {
      const events = ring.map(({ event }) => structuredClone(event));
      return {
        schemaVersion: SUPPORT_DIAGNOSTIC_BUNDLE_SCHEMA_VERSION,
        capturedAt,
        eventCount: events.length,
        byteSize: Buffer.byteLength(JSON.stringify(events)) + stderr.size + consoleLog.size,
        dropCounters: { ...dropCounters },
        events,
        sidecarStderrTail: stderr.text,
        consoleTail: consoleLog.text,
        crashDumps: crashDumps.map(({ filename, mtimeMs, sizeBytes }) => ({ filename, mtimeMs, sizeBytes })),
      };
    },

    getDropCounters: () => ({ ...dropCounters }),
  };
}

function appendWithRotation(path: string, line: string): void {
  const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  // The rename replaces the generation before, so there is no moment at which both are gone.
  if (size + Buffer.byteLength(line) > STUDIO_LOG_MAX_BYTES) renameSync(path, `${path}.1`);
  appendFileSync(path, line);
}
